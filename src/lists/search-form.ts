import { Behaviour } from '@/common/behaviour'
import type { Parameters } from '@/common/http'
import { sameId } from '@/common/ids'
import { cleanDecimal } from '@/common/number-format'
import { ANY_DAY, type DateRange, OWN_RANGE, presetRange, TODAY } from '@/common/time-preset'
import { toast } from '@/platform/overlay'
import { scanCode } from '@/platform/scanner'
import { sought } from '@/rules/phone-numbers'

export type SearchValues = Record<string, string>

/** One field of a search panel: typed, or chosen from a picker. */
export interface SearchField {
  /** Where the shown text is kept, and where the id or key of what was chosen. */
  key: string
  id?: string
  placeholder: string
  icon?: string
  /** Takes a number with at most two decimals. */
  number?: boolean
  /** Buttons behind a typed field; each says whether the list is to be searched now. */
  buttons?: readonly FieldButton[]
  /** Takes a line of its own. */
  wide?: boolean
  /** Shown only while the panel is expanded. */
  folded?: boolean
  hasClear?: boolean
  enabled?: (values: SearchValues) => boolean
  /** Left out of the panel while this says no; what it holds stays. */
  shown?: () => boolean
  /** The id of the choice that this one lies in: another organisation has other warehouses. */
  within?: string
  /** Lets the user choose; answers the id and the text. */
  pick?: (values: SearchValues) => Promise<readonly [id: string | undefined, text: string | undefined] | undefined>
}

interface FieldButton {
  icon: string
  label: string
  run: (form: SearchForm, field: SearchField) => Promise<boolean>
}

/**
 * Reads a field's text with the camera, and searches by it: with the other fields, or alone until the next search. Among
 * other fields, a failed scan leaves no earlier text behind that would be taken for what was scanned.
 */
export const scanButton = (alone = false): FieldButton => ({
  icon: 'iconsaoma',
  label: '扫码',
  async run(form, field) {
    const code = await scanCode(alone ? '扫码失败' : undefined)
    if (code || !alone) form.set(field, code)
    return code !== '' && form.start(alone ? field : undefined)
  },
})

interface Options {
  /** What must be filled before a search, and what is said when it isn't. */
  checks?: readonly (readonly [key: string, message: string])[]
  /** The range of days that the form opens with; null for a form without dates. */
  preset?: number | null
  /** What the fields hold at first, and again after a reset. */
  values?: SearchValues
}

/**
 * What the user searches by. Typing and choosing change nothing until "查询": pages, and reloads later on, use the copy
 * that was taken then.
 */
export class SearchForm extends Behaviour {
  values: SearchValues
  range: DateRange
  timeType: number
  expanded = false
  /** The search in force. Before the first one only the dates and what the fields held from the start count. */
  applied: { values: Parameters; range: DateRange | undefined; timeType: number }

  constructor(
    readonly fields: readonly SearchField[],
    private readonly options: Options = {},
  ) {
    super()
    this.timeType = options.preset ?? TODAY
    this.range = presetRange(this.timeType)
    this.values = { ...options.values }
    this.applied = this.copy()
  }

  get hasDates(): boolean {
    return this.options.preset !== null
  }

  private copy(only?: SearchField) {
    const filled = Object.entries(this.values)
      .map(([key, value]) => [key, typeof value === 'string' ? sought(value.trim()) : value] as const)
      .filter(([key, value]) => value !== '' && (!only || key === only.key))
    const range = this.hasDates && this.timeType !== ANY_DAY ? { ...this.range } : undefined
    return { values: Object.fromEntries(filled), range, timeType: this.timeType }
  }

  /** "今天" goes on with the calendar: a list that is read again after midnight shows the new day's. */
  renew(): void {
    const { range, timeType } = this.applied
    if (range && timeType !== OWN_RANGE) this.applied.range = presetRange(timeType)
  }

  /** What keeps the search from starting. */
  get refusal(): string | undefined {
    return this.options.checks?.find(([key]) => !this.values[key])?.[1]
  }

  /** Begins a search by all fields, or by one alone; says what is missing when it can't. */
  start(only?: SearchField): boolean {
    const { refusal } = this
    if (refusal) toast(refusal)
    else this.apply(only)
    return !refusal
  }

  apply(only?: SearchField): void {
    // "今天" is the day on which the search is started
    if (this.timeType !== OWN_RANGE) this.range = presetRange(this.timeType)
    this.applied = this.copy(only)
  }

  /** Back to how the form opened; the days are then today's where there were none. */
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
    if (!field.id || sameId(this.values[field.id], id)) return
    this.values[field.id] = id
    for (const inner of this.fields) if (inner.within === field.id) this.set(inner, '')
  }

  /** Tidies a typed number up once the user has left its field. */
  leave(field: SearchField): void {
    if (field.number) this.set(field, cleanDecimal(this.values[field.key] ?? ''))
  }

  isEnabled(field: SearchField, values = this.values): boolean {
    return field.enabled?.(values) ?? true
  }

  /** Says what a field waits for that can't be chosen yet, and shows that one. */
  private explain(field: SearchField): void {
    const first = this.fields.find(
      ({ id }) => id && !this.values[id] && this.isEnabled(field, { ...this.values, [id]: 'chosen' }),
    )
    if (!first) return
    toast(first.placeholder)
    if (first.folded) this.expanded = true
  }

  async pick(field: SearchField): Promise<void> {
    if (!this.isEnabled(field)) return this.explain(field)
    const choice = await field.pick?.(this.values)
    if (choice) this.set(field, choice[1] ?? '', choice[0])
  }
}
