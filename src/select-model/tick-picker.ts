import { defineComponent, h } from 'vue'
import { Behaviour, shallow } from '@/common/behaviour'
import { byContent, type Judged, type Parameters } from '@/common/http'
import { idKey } from '@/common/ids'
import { PagedList, type PageReply, requestPage } from '@/lists/paged-list'
import { type SearchField, SearchForm, type SearchValues } from '@/lists/search-form'
import { toast } from '@/platform/overlay'
import { LOADING } from './picker'
import TickSheet from './TickSheet.vue'

export interface TickKind<Row> {
  title: string
  /** All rows there are, or where the server has them. */
  rows?: readonly Row[]
  url?: string
  /** What the server is asked for besides the search; fields of the search panel replace those of the same name. */
  query?: Parameters
  /** How its replies are judged: by what they bring, where nothing else is said. */
  judged?: Judged
  /** By which names it is asked for a page. */
  pageNames?: readonly [page: string, size: string]
  fields: readonly SearchField[]
  /** What the search panel starts with. */
  values?: SearchValues
  /** The range of days that it opens with; null when the list knows no dates. */
  preset: number | null
  /** Sends the days with their first and last second. */
  wholeDays?: boolean
  /** What tells one row from another. */
  same: (row: Row) => unknown
  /** What was chosen earlier: ticked, above the list where that begins without it, and handed back unless unticked. */
  chosen?: readonly Row[]
  /** The list holds all that can still be chosen: what was chosen earlier and isn't there any more is let go. */
  complete?: boolean
  /** Several rows may be ticked; otherwise a tick takes the place of the last one. */
  many?: boolean
  /** A tap ends the picker with that row. */
  atOnce?: boolean
  refuses?: (row: Row) => boolean
  /** What is wrong with a choice. */
  check: (rows: readonly Row[]) => string | undefined
  /** The caption of the number of all rows, shown beside the number of the ticked ones. */
  totalLabel?: string
}

const PAGE = 20

/** A paged list whose rows are ticked. Ticks live through paging and searching. */
export class TickPicker<Row> extends Behaviour {
  readonly form: SearchForm
  readonly list: PagedList<Row>
  ticked: ReadonlyMap<string, Row> = shallow(new Map())
  private chosen: ReadonlyMap<string, Row> = shallow(new Map())
  /** The search that the list opens with. */
  private readonly opened: SearchForm['applied']

  constructor(readonly kind: TickKind<Row>) {
    super()
    const { fields, preset, values, chosen = [] } = kind
    this.form = new SearchForm(fields, { preset, values })
    this.opened = this.form.applied
    this.list = new PagedList<Row>(
      (page, size) => this.fetchPage(page, size),
      PAGE,
      LOADING,
      row => this.rowKey(row),
    )
    this.chosen = new Map(chosen.map(row => [this.rowKey(row), row]))
    this.ticked = this.chosen
  }

  private rowKey(row: Row): string {
    return idKey(this.kind.same(row))
  }

  private async fetchPage(page: number, size: number) {
    const search = this.form.applied
    const reply = await this.ask(page, size)
    const ended = 'rows' in reply && reply.rows.length < size
    if (this.kind.complete && ended && search === this.opened) {
      const rows = page === 1 ? reply.rows : [...this.list.rows, ...reply.rows]
      const there = new Set(rows.map(row => this.rowKey(row)))
      this.ticked = new Map([...this.ticked].filter(([key]) => there.has(key)))
    }
    return reply
  }

  private ask(page: number, size: number): Promise<PageReply<Row>> {
    const { rows, url = '', query, judged = byContent, pageNames = ['page.pn', 'page.size'], wholeDays } = this.kind
    if (rows) return Promise.resolve({ rows, last: true, total: rows.length })
    const { values, range } = this.form.applied
    const [from, to] = wholeDays ? [' 00:00:00', ' 23:59:59'] : ['', '']
    const days = range && { startTime: range.start + from, endTime: range.end + to }
    const paging = { [pageNames[0]]: page, [pageNames[1]]: size }
    return requestPage<Row>(url, { ...paging, ...days, ...query, ...values }, { judged })
  }

  /** The rows to show. Earlier choices that its first page lacks stand above the list: there they can be unticked. */
  shown(): readonly Row[] {
    const { rows: all, complete } = this.kind
    const { rows, isKnown } = this.list
    const hasSearched = JSON.stringify(this.form.applied) !== JSON.stringify(this.opened)
    if (complete || !isKnown || hasSearched) return rows
    const shown = new Map(this.chosen)
    for (const row of rows.slice(0, all?.length ?? PAGE)) shown.delete(this.rowKey(row))
    // a row that has come on a later page stays where it stands, with all that is known of it by now
    for (const row of rows) shown.set(this.rowKey(row), row)
    return [...shown.values()]
  }

  isTicked(row: Row): boolean {
    return this.ticked.has(this.rowKey(row))
  }

  tick(row: Row): void {
    const { many, refuses } = this.kind
    if (refuses?.(row)) return
    const ticked = new Map(many ? this.ticked : [])
    const key = this.rowKey(row)
    if (!ticked.delete(key)) ticked.set(key, row)
    this.ticked = ticked
  }

  /** The ticked rows: those of the list as they are now, in its order, after those that it doesn't hold. */
  get choice(): Row[] {
    const listed = this.list.rows.filter(row => this.isTicked(row))
    const seen = new Set(listed.map(row => this.rowKey(row)))
    return [...[...this.ticked].filter(([key]) => !seen.has(key)).map(([, row]) => row), ...listed]
  }

  /** The choice, unless something is wrong with it. */
  confirm(): Row[] | undefined {
    const rows = this.choice
    const refusal = this.kind.check(rows)
    if (refusal) toast(refusal)
    return refusal ? undefined : rows
  }
}

/** Makes the component of a picker whose rows are told by name and number. It ends with the rows that were ticked. */
export function defineTickPicker<Props extends object, Row extends { name?: string; no?: string }>(
  kind: (given: Props) => TickKind<Row>,
) {
  const emits = { success: (_rows: Row[]) => true, close: () => true }
  const text = ({ row: { name, no }, index }: { row: Row; index: number }) =>
    `${index + 1}.${name ?? ''}${no ? ` (${no})` : ''}`
  return defineComponent<Props, typeof emits>(
    (_, { attrs, emit }) => {
      const picker = new TickPicker(kind(attrs as Props))
      const on = { onSuccess: (rows: Row[]) => emit('success', rows), onClose: () => emit('close') }
      return () => h(TickSheet<Row>, { picker, ...on }, { default: text })
    },
    { inheritAttrs: false, emits },
  )
}
