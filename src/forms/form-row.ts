import { sameId } from '@/common/ids'
import type { PriceKind } from '@/common/session'
import { within } from '@/lists/card-rows'
import { isMissing } from '@/rules/amounts'

/** One row of a document's header or of a record's form, drawn for the page that it belongs to. */
export interface FormRow<Page, Chosen = unknown> {
  label: string
  field: string
  /**
   * A text, a number (also of a telephone), a date, a colour or the attachments are entered in the row itself; any other row
   * lets the user choose.
   * A secret is a text that nobody sees, and that is never kept among unsaved work.
   */
  type?: 'ipt' | 'num' | 'tel' | 'secret' | 'time' | 'file' | 'colour'
  /** Its caption is drawn in the theme colour. */
  must?: boolean
  /** Shown as a price or an amount. */
  hasNum?: boolean
  /** So many decimals can be typed; 4 when not given. */
  decimals?: number
  /** So many characters can be typed. */
  max?: number
  /** A barcode: what a scanner types takes the place of what the field holds. */
  isCode?: boolean
  /** A telephone number, and nothing else: out of the contacts it comes with blanks, dashes and its country. */
  isPhone?: boolean
  /** The kind of the price that it shows: who may not see it finds no field either. */
  kind?: PriceKind | null
  /** What it shows, where that isn't the page's field. */
  value?: (page: Page) => unknown
  /** What stands beside the value. */
  mark?: (page: Page) => string
  /** What stands in place of a missing value, where that isn't the usual prompt. */
  hint?: string
  /** A few values to choose among in the row itself; one that is off can't be chosen. */
  options?: readonly RowOption[]
  /** What stands beneath the row, line by line. */
  notes?: (page: Page) => readonly string[]
  /** Takes out what one of these lines names. */
  dropNote?: (page: Page, at: number) => unknown
  /** What is wrong with the value. */
  slip?: (page: Page) => string | undefined
  /** Takes what is entered, where that isn't the page's field at once. */
  write?: (page: Page, value: unknown) => void
  /** Follows once the user has changed a typed value, or has seen one that the form filled by itself, and gone on. */
  left?: (page: Page) => unknown
  /** What Enter does in the row's field, besides leaving it. */
  entered?: (page: Page) => unknown
  /** Buttons behind a field. */
  buttons?: readonly RowButton<Page>[]
  shown?: (page: Page) => boolean
  enabled?: (page: Page) => boolean
  /** The field of the form that has to be filled before. Until then a tap says so, and leads to its row. */
  after?: string
  /** Lets the user choose and says what the choice changes. */
  pick?: (page: Page) => Promise<Chosen | undefined>
  /**
   * The field by which the form knows what was chosen. Who chooses the same once more keeps all that has been entered since:
   * of what the choice brings, only what is missing comes.
   */
  known?: string
}

/** Whether the form has just what is chosen in a row. */
export function isHeld({ known = '' }: Pick<FormRow<never>, 'known'>, form: object, chosen: object = {}): boolean {
  const [held, id] = [form, chosen].map(fields => (fields as Record<string, unknown>)[known])
  return !isMissing(held) && sameId(held, id)
}

/** Of what a choice brings, what isn't there yet; nothing where all of it is. */
export function lacking<Fields extends object>(
  there: Fields,
  brought: Partial<Fields> = {},
): Partial<Fields> | undefined {
  const fields = Object.entries(brought).filter(
    ([field, value]) => !isMissing(value) && isMissing(there[field as keyof Fields]),
  )
  return fields.length > 0 ? (Object.fromEntries(fields) as Partial<Fields>) : undefined
}

const typedRow =
  (type: 'ipt' | 'num') =>
  <Page, Chosen = unknown>(
    label: string,
    field: string,
    more?: Partial<FormRow<Page, Chosen>>,
  ): FormRow<Page, Chosen> => ({ label, field, type, ...more })

/** A row into which a text is typed. */
export const textRow = typedRow('ipt')
/** A row into which a figure is typed. */
export const numberRow = typedRow('num')

/** What of a form may lie on the device. */
export const withoutSecrets = <Fields extends object>(
  fields: Fields,
  rows: readonly Pick<FormRow<never>, 'type' | 'field'>[],
): Fields => {
  const secrets = rows.filter(({ type }) => type === 'secret').map(({ field }) => field)
  return Object.fromEntries(Object.entries(fields).filter(([field]) => !secrets.includes(field))) as Fields
}

export interface RowOption {
  text: string
  value: unknown
  off?: boolean
  /** It says no: chosen, it isn't in the colour of what is on. */
  no?: boolean
}

/** A row's notes where several were chosen: "1.总店（001）". */
export const numberedNames = (chosen: readonly { name?: string; no?: string }[]): string[] =>
  chosen.map(({ name, no }, at) => `${at + 1}.${within(name, no)}`)

/** What is said before what was for chosen organisations becomes one for all. */
export const widening = (chosen: readonly unknown[]): string => `已选择的${chosen.length}个机构将改为所有机构`

export const yesOrNo: readonly RowOption[] = [
  { text: '否', value: false, no: true },
  { text: '是', value: true },
]

interface RowButton<Page> {
  /** Its label is written out where no picture says it. */
  icon?: string
  label: string
  /** It deletes. */
  danger?: boolean
  /** It also stands beside a field that can't be edited now. */
  always?: boolean
  shown?: (page: Page) => boolean
  run: (page: Page) => unknown
}

/** The row for a field of the form: a choice is shown by its name or text, and known by its id. */
export function rowFor<Row extends { readonly field: string }>(rows: readonly Row[], field: string): Row | undefined {
  const bare = (name: string) => name.replace(/(Id|Name|Text)$/, '')
  return rows.find(row => row.field === field) ?? rows.find(row => bare(row.field) === bare(field))
}
