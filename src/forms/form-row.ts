import { isSameId } from '@/common/ids'
import type { PriceKind } from '@/common/session'
import { appendNameInBrackets } from '@/lists/card-rows'
import { isMissing } from '@/rules/amounts'

/** A row of a document's header or of a record's form. `Page` is the editor that contains the row. */
export interface FormRow<Page, Chosen = unknown> {
  label: string
  field: string
  /**
   * How the user enters the value in the row itself: as text, number, telephone number, password, date, attachments or colour. A row
   * without a type has `options` or opens a picker. Passwords ("secret") are masked and never stored in drafts.
   */
  type?: 'ipt' | 'num' | 'tel' | 'secret' | 'time' | 'file' | 'colour'
  /** Whether the value is required. If so, the label has the theme colour. */
  must?: boolean
  /** Whether the value is shown as a price or an amount. */
  hasNum?: boolean
  /** Maximum number of decimals; 4 by default. */
  decimals?: number
  /** Maximum number of characters. */
  maxLength?: number
  /** Whether the value is a barcode. If so, the next scanned code replaces it. */
  isCode?: boolean
  /** Whether the row only accepts a telephone number. Spaces, dashes and +86 are removed, because copied contacts contain them. */
  isPhone?: boolean
  /** The kind of price in this row. Users who may not see this kind of price can't edit it. Null if everybody may see it. */
  priceKind?: PriceKind | null
  /** Returns the value to show. By default, this is the value of the form's field. */
  getValue?: (page: Page) => unknown
  /** Returns the text after the value, such as its unit. */
  getSuffix?: (page: Page) => string
  /** Placeholder for an empty value, instead of the default one. */
  placeholder?: string
  /** Options that are shown as buttons in the row. */
  options?: readonly RowOption[]
  /** Returns the notes to show below the row, such as the names of the chosen stores. */
  getNotes?: (page: Page) => readonly string[]
  /**
   * Removes the note with this index, together with the store or other record that it names. Without this function, notes have no delete
   * button.
   */
  removeNote?: (page: Page, index: number) => unknown
  /** Returns the validation error to show below the row. */
  getValidationError?: (page: Page) => string | undefined
  /** Stores the entered value, if setting the form's field isn't enough. */
  setValue?: (page: Page, value: unknown) => void
  /**
   * Checks the value or updates other fields. Runs when the user leaves the field after changing its value, and when they first leave a
   * field that the form has filled in.
   */
  onLeave?: (page: Page) => unknown
  /** Runs when the user presses Enter in the field. By then, the field has lost the focus. */
  onEnter?: (page: Page) => unknown
  /** Buttons after the field. */
  buttons?: readonly RowButton<Page>[]
  isShown?: (page: Page) => boolean
  isEnabled?: (page: Page) => boolean
  /** The field that the user has to fill in before this row. Until then, a tap on this row takes them to that field. */
  dependsOn?: string
  /** Lets the user choose a value. Returns the changes that follow from the choice, or undefined if there are none. */
  openPicker?: (page: Page) => Promise<Chosen | undefined>
  /**
   * The form's field that contains the id or key of the chosen option. If the user chooses the same option again, the form only fills in
   * fields that are still empty, and keeps the user's changes in the others.
   */
  idField?: string
}

/** Whether the user has chosen the same option again. `newValues` are the form fields that the choice sets, including `idField`. */
export function isSameOptionChosen(
  { idField }: Pick<FormRow<never>, 'idField'>,
  form: object,
  newValues: object | undefined,
): boolean {
  if (!idField || !newValues) return false
  const currentId = (form as Record<string, unknown>)[idField]
  const chosenId = (newValues as Record<string, unknown>)[idField]
  return !isMissing(currentId) && isSameId(currentId, chosenId)
}

/** Returns those of the `chosen` fields that are still empty in the form, or undefined if there are none. */
export function pickFieldsMissingInForm<Fields extends object>(
  form: Fields,
  chosen: Partial<Fields> = {},
): Partial<Fields> | undefined {
  const missingFields: Partial<Fields> = {}
  for (const field of Object.keys(chosen) as (keyof Fields)[]) {
    if (isMissing(form[field]) && !isMissing(chosen[field])) missingFields[field] = chosen[field]
  }
  return Object.keys(missingFields).length > 0 ? missingFields : undefined
}

const createRowFactory =
  (type: 'ipt' | 'num') =>
  <Page, Chosen = unknown>(
    label: string,
    field: string,
    properties?: Partial<FormRow<Page, Chosen>>,
  ): FormRow<Page, Chosen> => ({ label, field, type, ...properties })

export const createTextRow = createRowFactory('ipt')
export const createNumberRow = createRowFactory('num')

/** Returns the form's fields without the passwords, which must not be stored on the phone. */
export const removePasswords = <Fields extends object>(
  fields: Fields,
  rows: readonly Pick<FormRow<never>, 'type' | 'field'>[],
): Partial<Fields> => {
  const passwordFields = rows.filter(({ type }) => type === 'secret').map(({ field }) => field)
  const otherEntries = Object.entries(fields).filter(([field]) => !passwordFields.includes(field))
  return Object.fromEntries(otherEntries) as Partial<Fields>
}

export interface RowOption {
  text: string
  value: unknown
  isDisabled?: boolean
  /** Whether the option means "no". It is grey when chosen, not coloured. */
  isNo?: boolean
}

/** Returns a numbered line for each chosen record, such as "1.总店（001）". */
export const formatNumberedList = (chosen: readonly { name?: string; no?: string }[]): string[] =>
  chosen.map(({ name, no }, at) => `${at + 1}.${appendNameInBrackets(name, no)}`)

/** Returns the warning for a user who has chosen some organisations, and now switches to all of them. */
export const getAllOrganisationsWarning = (chosen: readonly unknown[]): string =>
  `已选择的${chosen.length}个机构将改为所有机构`

export const yesNoOptions: readonly RowOption[] = [
  { text: '否', value: false, isNo: true },
  { text: '是', value: true },
]

interface RowButton<Page> {
  /** Icon to show instead of the label. */
  icon?: string
  label: string
  /** Whether the button deletes something. */
  isDestructive?: boolean
  /** Whether the button is shown even if this row can't be edited. In a read-only form, no row has buttons. */
  isShownIfDisabled?: boolean
  isShown?: (page: Page) => boolean
  run: (page: Page) => unknown
}

/** Returns the row for a field of the form. For `supplierId`, this can be the row that shows `supplierName`. */
export function findRowForField<Row extends { readonly field: string }>(
  rows: readonly Row[],
  field: string,
): Row | undefined {
  const exactRow = rows.find(row => row.field === field)
  return exactRow ?? rows.find(row => removeFieldSuffix(row.field) === removeFieldSuffix(field))
}

/** Returns what the fields of one choice have in common: `supplierId` and `supplierName` both become `supplier`. */
export const removeFieldSuffix = (field: string): string => field.replace(/(Id|Name|Text)$/, '')
