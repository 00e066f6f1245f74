import {
  $http,
  catchNoResponseError,
  isSuccess,
  loadWithSpinner,
  type PagedContent,
  type RequestData,
  type SuccessRule,
  successBy200,
  successByStatus,
} from '@/common/http'
import { ReactiveObject, shallowField } from '@/common/reactive-object'
import { ignoreStaleTaps, prepareToRepeatSuccessToast } from '@/platform/overlay'

interface LoadedPage<Row> {
  rows: readonly Row[]
  total?: number
  isLast?: boolean
  serverSums?: Record<string, unknown>
}
/** One page of a list, or the error message if the request failed. */
export type PageReply<Row> = LoadedPage<Row> | { errorMessage: string }

/** "loadmore": the next page can be requested. "nomore": the last page has arrived. "failed": the request can be repeated. */
type PagingStatus = 'loadmore' | 'loading' | 'nomore' | 'failed'

/** The content of a reply: an array of rows, or an object with such an array and the totals. */
type Page<Row> = Row[] | (PagedContent<Row> & { addition?: { sum?: Record<string, unknown> } | null })

interface PageOptions<Row, Content> {
  /** Extracts the page from replies with other content: `{ getPage: ({ records }: { records: Row[] }) => records }`. */
  getPage?: (content: Content) => Page<Row> | null | undefined
  successRule?: SuccessRule
}

/** Requests one page of a list. */
export async function requestPage<Row, Content = Page<Row>>(
  path: string,
  query: RequestData,
  options: PageOptions<Row, Content> = {},
): Promise<PageReply<Row>> {
  const { getPage = content => content as Page<Row>, successRule = successByStatus } = options
  // any list may report success with status 200, and some lists have another rule besides
  const request = successRule(successBy200($http.get<Content>(path, query)))
  const reply = await catchNoResponseError(request)
  if (!isSuccess(reply)) return { errorMessage: reply?.message || '请求失败' }

  // the page is either an array of rows, or an object such as { content: rows, total: 40, addition: { sum: { amount: 99 } } }
  const page = reply?.content == null ? undefined : getPage(reply.content)
  if (Array.isArray(page)) return { rows: page }
  const rows = Array.isArray(page?.content) ? page.content : []
  return { rows, total: page?.total, serverSums: page?.addition?.sum }
}

/** Returns the rows of a reply, or an empty list if the request failed. For data that the screen can do without. */
export const getPageRows = <Row>(reply: PageReply<Row>): readonly Row[] => ('rows' in reply ? reply.rows : [])

/**
 * Wraps `fetchPage` so that all pages of a list use the same search as the first page. If the user changes the search fields in the
 * meantime, this only takes effect with the next search.
 */
export function reuseSearchForAllPages<Search, Row>(
  getCurrentSearch: () => Search,
  fetchPage: (page: number, size: number, search: Search) => Promise<PageReply<Row>>,
) {
  let search = getCurrentSearch()
  return (page: number, size: number, isRepeat?: boolean) => {
    if (page === 1 && !isRepeat) search = getCurrentSearch()
    return fetchPage(page, size, search)
  }
}

const MAX_PARALLEL_PAGES = 5

/**
 * A list that is loaded from the server page by page. The old rows stay until the new ones arrive, and replies to an earlier search are
 * ignored. The page number only advances when a page has arrived, so a failed page can be requested again.
 */
export class PagedList<Row> extends ReactiveObject {
  rows = shallowField<readonly Row[]>([])
  total = 0
  /** Totals of all rows that match the search, if the server sends them. */
  serverSums: Record<string, unknown> | undefined
  status: PagingStatus = 'loadmore'
  /** The message of the last failed request. */
  errorMessage = ''
  /** Whether the last reload only updated the rows that were already loaded. If so, the scroll position is kept. */
  keepsScrollPosition = false
  /** The scroll position as a share of the list's height, from 0 to 1. */
  scrollFraction = 0
  private lastLoadedPage = 0
  private searchId = 0

  constructor(
    /** Requests a page. With `isRepeat`, the request must repeat the last search, even if the user has changed the search fields since. */
    private readonly fetchPage: (page: number, size: number, isRepeat?: boolean) => Promise<PageReply<Row>>,
    readonly pageSize: number,
    private readonly maskText = '加载中',
    /** Returns a key that identifies a row when it is loaded again. By default its whole content, because not every row has an id. */
    private readonly getRowKey: (row: Row) => unknown = row => JSON.stringify(row),
  ) {
    super()
  }

  /** Whether there is a result to show, even an empty one. */
  get hasSearchResult(): boolean {
    return this.rows.length > 0 || this.status === 'nomore'
  }

  /** Whether the whole list has arrived and has no rows. */
  get isEmpty(): boolean {
    return this.rows.length === 0 && this.status === 'nomore'
  }

  /** Whether the current reload repeats the last search. This is the `isRepeat` that `fetchPage` receives. */
  private repeatsSearch = false

  /**
   * Loads the first page again. `keepPosition` reloads all pages that are already loaded, so that the list can keep its scroll position.
   * `repeatSearch` repeats exactly the last search, even if the search fields have changed since, or if "今天" (today) is now another day.
   */
  async reload(keepPosition = false, repeatSearch = false): Promise<void> {
    const pageCount = keepPosition ? Math.max(this.lastLoadedPage, 1) : 1
    this.keepsScrollPosition = keepPosition
    this.repeatsSearch = repeatSearch
    const restoreToast = prepareToRepeatSuccessToast()
    const searchId = ++this.searchId

    // `hasEnded` is undefined if the user has cancelled. `status` doesn't show this, because the next page may already be loading.
    const hasEnded = await loadWithSpinner(this.maskText, async () => {
      if (pageCount > MAX_PARALLEL_PAGES) await this.loadVisiblePagesFirst(pageCount)
      else await this.loadPages(1, pageCount)
      return true
    })
    if (!hasEnded) this.stopCancelledReload(searchId)

    // the list itself shows the error, so bring back the success message that the error toast has replaced
    if (keepPosition && this.status === 'failed') restoreToast()
  }

  /** Puts the list into the error state and ignores the reply that may still arrive, unless another reload has started in the meantime. */
  private stopCancelledReload(searchId: number): void {
    if (searchId !== this.searchId) return
    this.searchId++
    this.markAsFailed('请求失败', 1)
  }

  /** Puts the list into the error state. The old rows are only removed if a new search has failed. */
  private markAsFailed(reason: string, page: number): void {
    this.hasReloadFailed = page === 1
    if (this.hasReloadFailed && !this.keepsScrollPosition) {
      this.rows = []
      this.lastLoadedPage = 0
      this.total = 0
      this.serverSums = undefined
    }
    this.errorMessage = reason
    this.status = 'failed'
  }
  /** Whether the request that failed was a reload of the list, and not a request for its next page. */
  private hasReloadFailed = false

  async retryRequest(): Promise<void> {
    await (this.hasReloadFailed ? this.reload(this.keepsScrollPosition) : this.loadNextPage())
  }

  /** Loads the next page, even if an earlier attempt has failed. Does nothing while a page is loading, or if there are no more pages. */
  async loadNextPage(): Promise<void> {
    if (this.status === 'loadmore' || this.status === 'failed') await this.loadPages(this.lastLoadedPage + 1)
  }

  /** Reloads a long list. The user only waits for the pages around the scroll position. Then all pages are loaded in the background. */
  private async loadVisiblePagesFirst(pageCount: number): Promise<void> {
    const { searchId, pageSize } = this
    this.status = 'loading'

    const firstPage = this.findFirstPageAroundScrollPosition(pageCount)
    const reply = await this.fetchPageRange(firstPage, MAX_PARALLEL_PAGES)
    if (searchId !== this.searchId) return
    if ('errorMessage' in reply) {
      this.markAsFailed(reply.errorMessage, 1)
      return
    }

    const start = (firstPage - 1) * pageSize
    const end = start + MAX_PARALLEL_PAGES * pageSize
    this.rows = [...this.rows.slice(0, start), ...reply.rows, ...this.rows.slice(end)]

    // when all pages have arrived, the rows may move under the user's finger: ignore a tap that was meant for another row
    void this.loadPages(1, pageCount).then(ignoreStaleTaps)
  }

  /**
   * Returns the first of the five pages around the scroll position. Two of them come before the page at the top of the screen, unless the
   * list starts or ends there. For example, pages 4 to 8 are loaded halfway down a list of 10 pages.
   */
  private findFirstPageAroundScrollPosition(pageCount: number): number {
    const topPage = Math.floor(this.scrollFraction * pageCount) + 1
    return Math.min(Math.max(topPage - 2, 1), pageCount - MAX_PARALLEL_PAGES + 1)
  }

  /** Loads the first `pageCount` pages in place of all rows, or a later page in addition to the rows before it. */
  private async loadPages(page: number, pageCount = 1): Promise<void> {
    const { searchId } = this
    const isReload = page === 1
    this.status = 'loading'
    const reply = isReload ? await this.fetchPageRange(1, pageCount) : await this.fetchNextPage(page)
    if (searchId !== this.searchId) return
    if ('errorMessage' in reply) {
      this.markAsFailed(reply.errorMessage, page)
      return
    }

    if (isReload) this.replaceAllRows(reply, pageCount)
    else this.appendPage(reply, page)
  }

  private replaceAllRows(reply: LoadedPage<Row>, pageCount: number): void {
    this.rows = reply.rows
    this.serverSums = reply.serverSums
    this.total = reply.total || 0
    this.lastLoadedPage = pageCount
    this.status = reply.isLast ? 'nomore' : 'loadmore'
  }

  private appendPage(reply: LoadedPage<Row>, page: number): void {
    const earlierRows = this.rows
    this.rows = this.joinPages([earlierRows, reply.rows])
    // some servers only send the totals with the first page
    this.serverSums = reply.serverSums ?? this.serverSums
    this.total = reply.total || this.total

    // Some servers send the last page again when asked for a page after it. So the list has ended if this page should be empty according to
    // the total number of rows, and contains no new row.
    const hasNoNewRows = this.rows.length === earlierRows.length
    const shouldBeEmpty = (page - 1) * this.pageSize >= this.total
    const isPastEnd = hasNoNewRows && shouldBeEmpty
    if (!isPastEnd) this.lastLoadedPage = page
    this.status = isPastEnd || reply.isLast ? 'nomore' : 'loadmore'
  }

  /** Loads the rows after those in the list, even if some of them have moved to an earlier page. */
  private async fetchNextPage(page: number): Promise<PageReply<Row>> {
    const nextPage = await this.fetchPageRange(page, 1)
    if ('errorMessage' in nextPage) return nextPage
    const isTotalUnchanged = nextPage.total && nextPage.total === this.total
    if (isTotalUnchanged) return nextPage

    // If rows were deleted on the server, later rows have moved to earlier pages. Go back until a page contains a row that is already in
    // the list.
    const loadedKeys = new Set(this.rows.map(this.getRowKey))
    const overlapsList = (rows: readonly Row[]) => rows.some(row => loadedKeys.has(this.getRowKey(row)))
    let { rows } = nextPage
    let earlierPage = page - 1
    while (earlierPage > 0 && !overlapsList(rows)) {
      // even page 1 must come from the same search as the list
      const isRepeat = true
      const reply = await this.fetchPage(earlierPage, this.pageSize, isRepeat)
      if ('errorMessage' in reply) return reply
      rows = this.joinPages([reply.rows, rows])
      earlierPage--
    }
    return { ...nextPage, rows }
  }

  /** Loads several pages and returns them as one. If a request fails, the result is its error message. */
  private async fetchPageRange(firstPage: number, pageCount: number): Promise<PageReply<Row>> {
    const { searchId } = this
    const replies: PageReply<Row>[] = []
    let isLast = false
    // stop if another search or reload has started meanwhile
    while (replies.length < pageCount && !isLast && searchId === this.searchId) {
      const nextPage = firstPage + replies.length
      const requestCount = Math.min(MAX_PARALLEL_PAGES, pageCount - replies.length)
      const requests: Promise<PageReply<Row>>[] = []
      for (let page = nextPage; page < nextPage + requestCount; page++) {
        requests.push(this.fetchPage(page, this.pageSize, this.repeatsSearch))
      }
      replies.push(...(await Promise.all(requests)))

      const failedReply = replies.find(reply => 'errorMessage' in reply)
      if (failedReply) return failedReply
      // A page with fewer rows than requested is the last one. If it has more rows, the server has sent the whole list at once.
      isLast = replies.some(reply => ('isLast' in reply && reply.isLast) || getPageRows(reply).length !== this.pageSize)
    }

    return { ...replies[0]!, rows: this.joinPages(replies.map(getPageRows)), isLast }
  }

  /** Joins pages without duplicate rows. If colleagues add rows between two requests, a row can move to the next page and be sent twice. */
  private joinPages(pages: readonly (readonly Row[])[]): readonly Row[] {
    const keysOfEarlierPages = new Set<unknown>()
    return pages.flatMap(page => {
      const keys = page.map(this.getRowKey)
      const newRows = page.filter((_, at) => !keysOfEarlierPages.has(keys[at]))
      // only add the keys now, so that equal rows within one page all stay
      for (const key of keys) keysOfEarlierPages.add(key)
      return newRows
    })
  }
}
