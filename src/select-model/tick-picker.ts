import { defineComponent, h } from 'vue'
import { type RequestData, type SuccessRule, successByContent } from '@/common/http'
import { idToString } from '@/common/ids'
import { ReactiveObject, shallowField } from '@/common/reactive-object'
import { PagedList, type PageReply, requestPage } from '@/lists/paged-list'
import { type SearchField, SearchForm, type SearchValues } from '@/lists/search-form'
import { toast } from '@/platform/overlay'
import { LOADING_TEXT } from './picker'
import TickSheet from './TickSheet.vue'

/** The options of a picker in which the user ticks rows. */
export interface TickPickerOptions<Row> {
  title: string
  /** Rows to choose from instead of those on the server. */
  rows?: readonly Row[]
  /** The server path from which the rows are loaded. */
  url?: string
  /** Further query parameters. Values of the search panel replace those with the same name. */
  query?: RequestData
  /** How to recognise a successful response. By default, any response with content counts as one. */
  successRule?: SuccessRule
  /** The names of the query parameters for the page number and the page size. */
  pageNames?: readonly [page: string, size: string]
  fields: readonly SearchField[]
  /** The initial values of the search panel. */
  values?: SearchValues
  /** The date range with which the picker opens: an index of `timePresets`, or `NO_DATE_RANGE`. Null for a list without dates. */
  preset: number | null
  /** Whether the server needs the dates with a time: 00:00:00 for the first day, 23:59:59 for the last. */
  wholeDays?: boolean
  getKey: (row: Row) => unknown
  /**
   * The rows that were chosen earlier. They are ticked when the picker opens. Those that aren't on the first page are shown above the
   * list.
   */
  chosen?: readonly Row[]
  /** Whether the list contains all rows that can still be chosen. If so, earlier choices that aren't in the list are removed. */
  complete?: boolean
  /** Whether the user can tick several rows. Otherwise, a new tick replaces the last one. */
  allowsMultiple?: boolean
  /** Whether a tap on a row chooses it and closes the picker. */
  closesOnTap?: boolean
  isDisabled?: (row: Row) => boolean
  getChoiceError: (rows: readonly Row[]) => string | undefined
  /** The label of the total number of rows. Without it, neither this total nor the number of ticked rows is shown. */
  totalLabel?: string
}

const PAGE_SIZE = 20

/** A picker in which the user ticks rows of a paged list. The ticks stay when the user searches or loads more pages. */
export class TickPicker<Row> extends ReactiveObject {
  readonly form: SearchForm
  readonly list: PagedList<Row>
  ticked: ReadonlyMap<string, Row> = shallowField(new Map())
  private earlierChoices: ReadonlyMap<string, Row> = shallowField(new Map())
  private readonly initialSearch: SearchForm['appliedSearch']

  constructor(readonly options: TickPickerOptions<Row>) {
    super()
    const { fields, preset, values: initialValues, chosen = [] } = options
    this.form = new SearchForm(fields, { preset, initialValues })
    this.initialSearch = this.form.appliedSearch
    this.list = new PagedList<Row>(
      (page, size) => this.fetchPage(page, size),
      PAGE_SIZE,
      LOADING_TEXT,
      row => this.getRowKey(row),
    )
    this.earlierChoices = new Map(chosen.map(row => [this.getRowKey(row), row]))
    this.ticked = this.earlierChoices
  }

  private getRowKey(row: Row): string {
    return idToString(this.options.getKey(row))
  }

  private async fetchPage(page: number, size: number) {
    const search = this.form.appliedSearch
    const reply = await this.requestRows(page, size)
    const isLastPage = 'rows' in reply && reply.rows.length < size
    if (this.options.complete && isLastPage && search === this.initialSearch) {
      const rows = page === 1 ? reply.rows : [...this.list.rows, ...reply.rows]
      const listedKeys = new Set(rows.map(row => this.getRowKey(row)))
      this.ticked = new Map([...this.ticked].filter(([key]) => listedKeys.has(key)))
    }
    return reply
  }

  private requestRows(page: number, size: number): Promise<PageReply<Row>> {
    const {
      rows,
      url = '',
      query,
      successRule = successByContent,
      pageNames = ['page.pn', 'page.size'],
      wholeDays,
    } = this.options
    if (rows) return Promise.resolve({ rows, last: true, total: rows.length })
    const { values, range } = this.form.appliedSearch
    const [from, to] = wholeDays ? [' 00:00:00', ' 23:59:59'] : ['', '']
    const days = range && { startTime: range.start + from, endTime: range.end + to }
    const paging = { [pageNames[0]]: page, [pageNames[1]]: size }
    return requestPage<Row>(url, { ...paging, ...days, ...query, ...values }, { successRule })
  }

  /** Returns the rows to show. Earlier choices that aren't on the first page come first, so that the user can untick them. */
  getVisibleRows(): readonly Row[] {
    const { rows: all, complete } = this.options
    const { rows, hasSearchResult } = this.list
    const hasSearched = JSON.stringify(this.form.appliedSearch) !== JSON.stringify(this.initialSearch)
    if (complete || !hasSearchResult || hasSearched) return rows
    const shown = new Map(this.earlierChoices)
    for (const row of rows.slice(0, all?.length ?? PAGE_SIZE)) shown.delete(this.getRowKey(row))
    // an earlier choice that arrives on a later page stays at the top, but shows its current data
    for (const row of rows) shown.set(this.getRowKey(row), row)
    return [...shown.values()]
  }

  isTicked(row: Row): boolean {
    return this.ticked.has(this.getRowKey(row))
  }

  toggleTick(row: Row): void {
    const { allowsMultiple, isDisabled } = this.options
    if (isDisabled?.(row)) return
    const ticked = new Map(allowsMultiple ? this.ticked : [])
    const key = this.getRowKey(row)
    if (!ticked.delete(key)) ticked.set(key, row)
    this.ticked = ticked
  }

  /** The ticked rows: first those that aren't in the current list, then the others in the order of the list, with their current data. */
  get tickedRows(): Row[] {
    const listed = this.list.rows.filter(row => this.isTicked(row))
    const listedKeys = new Set(listed.map(row => this.getRowKey(row)))
    return [...[...this.ticked].filter(([key]) => !listedKeys.has(key)).map(([, row]) => row), ...listed]
  }

  /** Returns the ticked rows. If this choice isn't valid, the user gets an error message instead. */
  getValidChoice(): Row[] | undefined {
    const rows = this.tickedRows
    const errorMessage = this.options.getChoiceError(rows)
    if (errorMessage) toast(errorMessage)
    return errorMessage ? undefined : rows
  }
}

/** Creates the component of a picker that shows the name and number of each row. It emits `success` with the ticked rows. */
export function definePickerWithCheckboxes<Props extends object, Row extends { name?: string; no?: string }>(
  getOptions: (props: Props) => TickPickerOptions<Row>,
) {
  const emits = { success: (_rows: Row[]) => true, close: () => true }
  const renderRow = ({ row: { name, no }, index }: { row: Row; index: number }) =>
    `${index + 1}.${name ?? ''}${no ? ` (${no})` : ''}`
  return defineComponent<Props, typeof emits>(
    (_, { attrs, emit }) => {
      const picker = new TickPicker(getOptions(attrs as Props))
      const on = { onSuccess: (rows: Row[]) => emit('success', rows), onClose: () => emit('close') }
      return () => h(TickSheet<Row>, { picker, ...on }, { default: renderRow })
    },
    { inheritAttrs: false, emits },
  )
}
