import { h } from 'vue'
import { type RequestData, type SuccessRule, treatContentAsSuccess } from '@/common/http'
import { idToString } from '@/common/ids'
import { ReactiveObject, shallowField } from '@/common/reactive-object'
import { PagedList, type PageReply, requestPage } from '@/lists/paged-list'
import { type SearchField, SearchForm, type SearchValues } from '@/lists/search-form'
import { toast } from '@/platform/overlay'
import { definePickerComponent, LOADING_TEXT } from './picker'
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
  pageParameters?: { page: string; size: string }
  fields: readonly SearchField[]
  /** The initial values of the search panel. */
  values?: SearchValues
  /** The date range with which the picker opens: an index of `timePresets`, or `NO_DATE_RANGE`. Null for a list without dates. */
  initialDateRange: number | null
  /** Whether the server needs the dates with a time: 00:00:00 for the first day, 23:59:59 for the last. */
  needsTimes?: boolean
  getKey: (row: Row) => unknown
  /**
   * The rows that were chosen earlier. They are ticked when the picker opens. Those that aren't on the first page are shown above the
   * list.
   */
  chosen?: readonly Row[]
  /** Whether the list contains all rows that can still be chosen. If so, earlier choices that aren't in the list are removed. */
  listsAllChoices?: boolean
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
const DEFAULT_PAGE_PARAMETERS = { page: 'page.pn', size: 'page.size' }

/** A picker in which the user ticks rows of a paged list. The ticks stay when the user searches or loads more pages. */
export class TickPicker<Row> extends ReactiveObject {
  readonly form: SearchForm
  readonly list: PagedList<Row>
  ticked: ReadonlyMap<string, Row> = shallowField(new Map())
  private earlierChoices: ReadonlyMap<string, Row> = shallowField(new Map())
  private readonly initialSearch: SearchForm['appliedSearch']

  constructor(readonly options: TickPickerOptions<Row>) {
    super()
    const { fields, initialDateRange, values: initialValues, chosen = [] } = options
    this.form = new SearchForm(fields, { initialDatePreset: initialDateRange, initialValues })
    this.initialSearch = this.form.appliedSearch
    this.list = new PagedList<Row>(
      (page, size) => this.fetchPageAndUpdateTicks(page, size),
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

  /** Whether the user has searched. Every search creates a new `appliedSearch`. */
  private get hasSearched(): boolean {
    return this.form.appliedSearch !== this.initialSearch
  }

  /** Fetches a page of rows. Once all rows are loaded, rows that no longer exist are unticked. */
  private async fetchPageAndUpdateTicks(page: number, size: number): Promise<PageReply<Row>> {
    // only a complete list shows which rows no longer exist, and not the result of a search
    const isPartOfCompleteList = this.options.listsAllChoices && !this.hasSearched
    const reply = await this.requestRows(page, size)

    const isLastPage = 'rows' in reply && reply.rows.length < size
    if (isPartOfCompleteList && isLastPage) {
      const earlierRows = page === 1 ? [] : this.list.rows
      this.untickAllExcept([...earlierRows, ...reply.rows])
    }

    return reply
  }

  private untickAllExcept(rows: readonly Row[]): void {
    const keys = new Set(rows.map(row => this.getRowKey(row)))
    this.ticked = new Map([...this.ticked].filter(([key]) => keys.has(key)))
  }

  private requestRows(page: number, size: number): Promise<PageReply<Row>> {
    const { rows: fixedRows, url = '', pageParameters = DEFAULT_PAGE_PARAMETERS } = this.options
    if (fixedRows) return Promise.resolve({ rows: fixedRows, isLast: true, total: fixedRows.length })

    const query: RequestData = { [pageParameters.page]: page, [pageParameters.size]: size }
    const { values, range } = this.form.appliedSearch
    if (range) {
      query.startTime = this.options.needsTimes ? `${range.start} 00:00:00` : range.start
      query.endTime = this.options.needsTimes ? `${range.end} 23:59:59` : range.end
    }
    const { successRule = treatContentAsSuccess } = this.options
    return requestPage<Row>(url, { ...query, ...this.options.query, ...values }, { successRule })
  }

  /** Returns the rows to show. Unless the user searches for others, these include all earlier choices, so that the user can untick them. */
  getVisibleRows(): readonly Row[] {
    const { rows, hasSearchResult: isLoaded } = this.list
    // a list of all choices already contains the earlier ones, except those that can't be chosen any more
    const mustAddEarlierChoices = !this.options.listsAllChoices && isLoaded && this.hasInitialSearchValues
    return mustAddEarlierChoices ? this.addEarlierChoices(rows) : rows
  }
  /** Whether the list shows the result of the search with which the picker opened, or of one with the same values. */
  private get hasInitialSearchValues(): boolean {
    return JSON.stringify(this.form.appliedSearch) === JSON.stringify(this.initialSearch)
  }

  /** Returns the rows, preceded by the earlier choices that aren't on the first page, because the user would have to look for these. */
  private addEarlierChoices(rows: readonly Row[]): readonly Row[] {
    const earlierChoices = this.findEarlierChoicesNotOnFirstPage(rows)
    const loadedRows = new Map(rows.map(row => [this.getRowKey(row), row]))

    // a choice that is on a later page has its current data there
    const choicesAtTop = [...earlierChoices].map(([key, choice]) => loadedRows.get(key) ?? choice)
    const otherRows = [...loadedRows.values()].filter(row => !earlierChoices.has(this.getRowKey(row)))
    return [...choicesAtTop, ...otherRows]
  }
  private findEarlierChoicesNotOnFirstPage(rows: readonly Row[]): ReadonlyMap<string, Row> {
    // rows that don't come from the server are all on the first page
    const firstPageLength = this.options.rows?.length ?? PAGE_SIZE
    const firstPageKeys = new Set(rows.slice(0, firstPageLength).map(row => this.getRowKey(row)))
    return new Map([...this.earlierChoices].filter(([key]) => !firstPageKeys.has(key)))
  }

  isTicked(row: Row): boolean {
    return this.ticked.has(this.getRowKey(row))
  }

  /** Ticks a row, or removes its tick. In a picker for one row, the new tick replaces the old one, and a second tap changes nothing. */
  toggleTick(row: Row): void {
    const { allowsMultiple, isDisabled } = this.options
    if (isDisabled?.(row)) return

    const key = this.getRowKey(row)
    if (!allowsMultiple) {
      this.ticked = new Map([[key, row]])
      return
    }

    const ticked = new Map(this.ticked)
    const wasTicked = ticked.delete(key)
    if (!wasTicked) ticked.set(key, row)
    this.ticked = ticked
  }

  /** The ticked rows: first those that aren't in the current list, then the others in the order of the list, with their current data. */
  get tickedRows(): Row[] {
    const listedRows = this.list.rows.filter(row => this.isTicked(row))
    const otherRows = new Map(this.ticked)
    for (const row of listedRows) otherRows.delete(this.getRowKey(row))
    return [...otherRows.values(), ...listedRows]
  }

  /** Returns the ticked rows. If this choice isn't valid, the user gets an error message instead. */
  getValidChoiceOrShowError(): Row[] | undefined {
    const rows = this.tickedRows
    const errorMessage = this.options.getChoiceError(rows)
    if (!errorMessage) return rows
    toast(errorMessage)
    return undefined
  }
}

interface NumberedRow {
  name?: string
  no?: string
}
/** Returns the text of a row, for example "1.总店 (001)". */
function getNumberedRowText({ row, index }: { row: NumberedRow; index: number }): string {
  const number = row.no ? ` (${row.no})` : ''
  return `${index + 1}.${row.name ?? ''}${number}`
}

/** Creates the component of a picker in which the user ticks rows. Each row shows its name and number. */
export const definePickerWithCheckboxes = <Props extends object, Row extends NumberedRow>(
  getOptions: (props: Props) => TickPickerOptions<Row>,
) =>
  definePickerComponent<Props, Row[]>((props, listeners) => {
    const picker = new TickPicker(getOptions(props))
    // the slot shows the text of each row
    return () => h(TickSheet<Row>, { picker, ...listeners }, { default: getNumberedRowText })
  })
