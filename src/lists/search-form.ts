import { ReactiveObject } from '@/common/behaviour'
import type { RequestData } from '@/common/http'
import { isSameId } from '@/common/ids'
import { cleanDecimal } from '@/common/number-format'
import { ANY_DAY, CUSTOM_RANGE, type DateRange, getPresetRange, TODAY } from '@/common/time-preset'
import { toast } from '@/platform/overlay'
import { scanCode } from '@/platform/scanner'
import { getSearchText } from '@/rules/phone-numbers'

export type SearchValues = Record<string, string>

/** One field of a search panel, typed or chosen in a picker. */
export interface SearchField {
  /** The name in `SearchValues` for the text that the field shows. */
  key: string
  /** The name in `SearchValues` for the id or key of the chosen option. */
  id?: string
  placeholder: string
  icon?: string
  /** Whether the field takes a number, with at most two decimals. */
  number?: boolean
  /** Buttons at the end of a typed field. */
  buttons?: readonly FieldButton[]
  /** Whether the field takes the full width of the panel. */
  wide?: boolean
  /** Whether the collapsed panel hides the field while it has no value. */
  folded?: boolean
  hasClear?: boolean
  isEnabled?: (values: SearchValues) => boolean
  /** Whether the panel contains the field at the moment. A field that is left out keeps its value. */
  isShown?: () => boolean
  /** The `id` of the field that this one depends on. Choosing another organisation, for example, empties the warehouse. */
  within?: string
  /** Lets the user choose a value, and returns its id and text. */
  openPicker?: (
    values: SearchValues,
  ) => Promise<readonly [id: string | undefined, text: string | undefined] | undefined>
}

interface FieldButton {
  icon: string
  label: string
  /** Returns whether the list has to be searched now. */
  run: (form: SearchForm, field: SearchField) => Promise<boolean>
}

/**
 * Returns a button that scans a code with the camera and searches for it, together with the other fields or `alone`. Without
 * `alone`, a failed scan empties the field, so that nobody takes its old text for the scanned code.
 */
export const createScanButton = (alone = false): FieldButton => ({
  icon: 'iconsaoma',
  label: '扫码',
  async run(form, field) {
    const code = await scanCode(alone ? '扫码失败' : undefined)
    if (code || !alone) form.set(field, code)
    return code !== '' && form.start(alone ? field : undefined)
  },
})

interface Options {
  /** The required values, each with the message to show if it is missing. */
  checks?: readonly (readonly [key: string, message: string])[]
  /** The preset range of days that the form opens with, or null for a form without dates. */
  preset?: number | null
  /** The initial values, which a reset restores. */
  values?: SearchValues
}

/**
 * The values of a search panel. They only take effect when the user taps "查询": this copies them to `applied`, which is used
 * for all further pages and reloads.
 */
export class SearchForm extends ReactiveObject {
  values: SearchValues
  range: DateRange
  timeType: number
  expanded = false
  /** The current search: a copy of the values from when it started. Before the first search, the initial values and dates. */
  applied: { values: RequestData; range: DateRange | undefined; timeType: number }

  constructor(
    readonly fields: readonly SearchField[],
    private readonly options: Options = {},
  ) {
    super()
    this.timeType = options.preset ?? TODAY
    this.range = getPresetRange(this.timeType)
    this.values = { ...options.values }
    this.applied = this.copy()
  }

  get hasDates(): boolean {
    return this.options.preset !== null
  }

  private copy(only?: SearchField) {
    const filled = Object.entries(this.values)
      .map(([key, value]) => [key, typeof value === 'string' ? getSearchText(value.trim()) : value] as const)
      .filter(([key, value]) => value !== '' && (!only || key === only.key))
    const range = this.hasDates && this.timeType !== ANY_DAY ? { ...this.range } : undefined
    return { values: Object.fromEntries(filled), range, timeType: this.timeType }
  }

  /** Updates the days of a preset such as "今天", so that a list that is reloaded after midnight shows the new day. */
  updateDates(): void {
    const { range, timeType } = this.applied
    if (range && timeType !== CUSTOM_RANGE) this.applied.range = getPresetRange(timeType)
  }

  /** The message for the first required value that is missing. */
  get validationError(): string | undefined {
    return this.options.checks?.find(([key]) => !this.values[key])?.[1]
  }

  /** Starts a search by all fields, or by one alone. If a required value is missing, shows a message and returns false. */
  start(only?: SearchField): boolean {
    const { validationError } = this
    if (validationError) toast(validationError)
    else this.apply(only)
    return !validationError
  }

  apply(only?: SearchField): void {
    // "今天" is the day on which the search starts, not the day on which the panel was opened
    if (this.timeType !== CUSTOM_RANGE) this.range = getPresetRange(this.timeType)
    this.applied = this.copy(only)
  }

  /** Restores the initial values and dates. A form that opened without dates gets today's. */
  reset(): void {
    const preset = this.options.preset ?? TODAY
    this.values = { ...this.options.values }
    this.timeType = preset === ANY_DAY ? TODAY : preset
    this.apply()
  }

  setTime(timeType: number, { start, end }: DateRange): void {
    this.timeType = timeType
    this.range = { start, end }
  }

  set(field: SearchField, text: string, id = ''): void {
    this.values[field.key] = text
    if (!field.id || isSameId(this.values[field.id], id)) return
    this.values[field.id] = id
    for (const inner of this.fields) if (inner.within === field.id) this.set(inner, '')
  }

  /** Cleans up a typed number when the user leaves its field. */
  cleanUpNumber(field: SearchField): void {
    if (field.number) this.set(field, cleanDecimal(this.values[field.key] ?? ''))
  }

  isEnabled(field: SearchField, values = this.values): boolean {
    return field.isEnabled?.(values) ?? true
  }

  /** Tells the user which field to fill before a disabled one, and makes sure that it is visible. */
  private showMissingField(field: SearchField): void {
    const missingField = this.fields.find(
      ({ id }) => id && !this.values[id] && this.isEnabled(field, { ...this.values, [id]: 'chosen' }),
    )
    if (!missingField) return
    toast(missingField.placeholder)
    if (missingField.folded) this.expanded = true
  }

  async pick(field: SearchField): Promise<void> {
    if (!this.isEnabled(field)) return this.showMissingField(field)
    const choice = await field.openPicker?.(this.values)
    if (choice) this.set(field, choice[1] ?? '', choice[0])
  }
}
