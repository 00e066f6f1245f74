import type { RequestData } from '@/common/http'
import { isSameId } from '@/common/ids'
import { cleanDecimal } from '@/common/number-format'
import { ReactiveObject } from '@/common/reactive-object'
import { CUSTOM_RANGE, type DateRange, getPresetDateRange, NO_DATE_RANGE, TODAY } from '@/common/time-preset'
import { toast } from '@/platform/overlay'
import { scanCode } from '@/platform/scanner'
import { normaliseSearchText } from '@/rules/phone-numbers'

export type SearchValues = Record<string, string>

/** One field of a search panel, typed or chosen in a picker. */
export interface SearchField {
  /** The key in `SearchValues` for the displayed text, such as "supplierName". */
  textKey: string
  /** The key in `SearchValues` for the value that identifies the chosen option, such as "supplierId". */
  idKey?: string
  placeholder: string
  icon?: string
  /** Whether the field takes a number, with at most two decimals. */
  isNumber?: boolean
  /** Buttons at the end of a text field. */
  buttons?: readonly FieldButton[]
  /** Whether the field takes the full width of the panel. */
  isWide?: boolean
  /** Whether the collapsed panel hides the field while it has no value. */
  isHiddenWhenCollapsed?: boolean
  hasClear?: boolean
  isEnabled?: (values: SearchValues) => boolean
  /** Whether the panel currently shows the field. A hidden field keeps its value. */
  isShown?: () => boolean
  /**
   * The `idKey` of another field. When the user changes that field, this one is cleared. A warehouse depends on its organisation, for
   * example.
   */
  dependsOn?: string
  /** Lets the user choose a value. */
  openPicker?: (values: SearchValues) => Promise<{ id?: string; text?: string } | undefined>
}

/** A value without which the user can't search, and the message to show if it is missing. */
export interface RequiredValue {
  key: string
  message: string
}

interface FieldButton {
  icon: string
  label: string
  /** Runs the button's action, and returns whether the list must be reloaded. */
  run: (form: SearchForm, field: SearchField) => Promise<boolean>
}

/** Returns a button that scans a code with the camera and searches for it. By default, the values of the other fields also apply. */
export const createScanButton = ({ ignoreOtherFields = false } = {}): FieldButton => ({
  icon: 'iconsaoma',
  label: '扫码',
  run: ignoreOtherFields ? scanAndSearchForCodeOnly : scanAndSearchWithAllFields,
})

/** Searches for a scanned code, whatever the other fields contain. After a failed scan, the field keeps its text. */
async function scanAndSearchForCodeOnly(form: SearchForm, field: SearchField): Promise<boolean> {
  const code = await scanCode('扫码失败')
  if (!code) return false
  form.setFieldValue(field, code)
  return form.startSearch(field)
}

/** Searches for a scanned code and the values of the other fields. */
async function scanAndSearchWithAllFields(form: SearchForm, field: SearchField): Promise<boolean> {
  const code = await scanCode()
  // a failed scan clears the field, so that its old text isn't mistaken for the scanned code
  form.setFieldValue(field, code)
  return code !== '' && form.startSearch()
}

interface SearchFormOptions {
  requiredValues?: readonly RequiredValue[]
  /** The initial date range: an index of `timePresets`, or `NO_DATE_RANGE`. By default today. Null for a form without dates. */
  initialDatePreset?: number | null
  /** The initial values, which a reset restores. */
  initialValues?: SearchValues
}

/** The values and dates of a search, as they were when the user started it. */
interface AppliedSearch {
  values: RequestData
  /** Undefined for a search without dates. */
  range: DateRange | undefined
  /** The chosen preset, such as "今天" (today): an index of `timePresets`, or `NO_DATE_RANGE`. */
  timeType: number
}

/**
 * The values of a search panel. They only take effect when the user starts a search, for example with "查询". They are then copied to
 * `appliedSearch`, which is used for every page and every reload of the list.
 */
export class SearchForm extends ReactiveObject {
  values: SearchValues
  range: DateRange
  timeType: number
  isExpanded = false
  /** The current search. Before the user starts one, it contains the initial values and dates. */
  appliedSearch: AppliedSearch

  constructor(
    readonly fields: readonly SearchField[],
    private readonly options: SearchFormOptions = {},
  ) {
    super()
    this.timeType = options.initialDatePreset ?? TODAY
    this.range = getPresetDateRange(this.timeType)
    this.values = { ...options.initialValues }
    this.appliedSearch = this.createSearchSnapshot()
  }

  get hasDateFilter(): boolean {
    return this.options.initialDatePreset !== null
  }

  /** Returns a copy of the current dates and of the filled fields. With `onlyField`, the other fields are left out. */
  private createSearchSnapshot(onlyField?: SearchField): AppliedSearch {
    const values: SearchValues = {}
    for (const [key, value] of Object.entries(this.values)) {
      // `onlyField` contains a scanned code, so it has a text, but no id
      if (onlyField && key !== onlyField.textKey) continue
      const searchValue = typeof value === 'string' ? normaliseSearchText(value.trim()) : value
      if (searchValue !== '') values[key] = searchValue
    }

    const { timeType } = this
    const hasDates = this.hasDateFilter && timeType !== NO_DATE_RANGE
    return { values, range: hasDates ? { ...this.range } : undefined, timeType }
  }

  /** Recalculates the dates of a preset such as "今天" (today), so that a list that is reloaded after midnight shows the new day. */
  refreshPresetDateRange(): void {
    const { range, timeType } = this.appliedSearch
    if (range && timeType !== CUSTOM_RANGE) this.appliedSearch.range = getPresetDateRange(timeType)
  }

  /** The message for the first required value that is missing, if there is one. */
  get validationError(): string | undefined {
    return this.options.requiredValues?.find(({ key }) => !this.values[key])?.message
  }

  /** Starts a search with the dates and either all fields or `onlyField`. If a value is missing, shows a message and returns false. */
  startSearch(onlyField?: SearchField): boolean {
    const { validationError } = this
    if (validationError) {
      toast(validationError)
      return false
    }
    this.applySearchValues(onlyField)
    return true
  }

  applySearchValues(onlyField?: SearchField): void {
    // "今天" is the day on which the search starts, not the day on which the panel was opened
    if (this.timeType !== CUSTOM_RANGE) this.range = getPresetDateRange(this.timeType)
    this.appliedSearch = this.createSearchSnapshot(onlyField)
  }

  /** Restores the initial values and dates. If the form started without a date range, today is selected. */
  restoreInitialValues(): void {
    const preset = this.options.initialDatePreset ?? TODAY
    this.values = { ...this.options.initialValues }
    this.timeType = preset === NO_DATE_RANGE ? TODAY : preset
    this.applySearchValues()
  }

  setDateRange(timeType: number, { start, end }: DateRange): void {
    this.timeType = timeType
    this.range = { start, end }
  }

  /** Sets the displayed text of a field and the id of its chosen option. If the id changes, fields that depend on it are cleared. */
  setFieldValue(field: SearchField, text: string, id = ''): void {
    this.values[field.textKey] = text
    if (!field.idKey || isSameId(this.values[field.idKey], id)) return

    this.values[field.idKey] = id
    for (const otherField of this.fields) {
      if (otherField.dependsOn === field.idKey) this.setFieldValue(otherField, '')
    }
  }

  /** Called when the user leaves a field. Only number fields are changed. */
  removeNonNumericCharacters(field: SearchField): void {
    if (field.isNumber) this.setFieldValue(field, cleanDecimal(this.values[field.textKey] ?? ''))
  }

  isFieldEnabled(field: SearchField, values = this.values): boolean {
    return field.isEnabled?.(values) ?? true
  }

  /** Returns the empty field that the user must fill in before they can use `field`, such as the organisation of a warehouse. */
  private findFieldToFillFirst(field: SearchField): SearchField | undefined {
    return this.fields.find(({ idKey }) => {
      if (!idKey || this.values[idKey]) return false
      // try whether `field` would be enabled if this field had a value
      return this.isFieldEnabled(field, { ...this.values, [idKey]: 'any value' })
    })
  }

  /** Tells the user which other field they must fill in before they can use `field`. The panel expands if it hides that other field. */
  private showFieldToFillFirst(field: SearchField): void {
    const fieldToFill = this.findFieldToFillFirst(field)
    if (!fieldToFill) return
    toast(fieldToFill.placeholder)
    if (fieldToFill.isHiddenWhenCollapsed) this.isExpanded = true
  }

  async chooseFieldValue(field: SearchField): Promise<void> {
    if (!this.isFieldEnabled(field)) return this.showFieldToFillFirst(field)
    const choice = await field.openPicker?.(this.values)
    if (choice) this.setFieldValue(field, choice.text ?? '', choice.id)
  }
}
