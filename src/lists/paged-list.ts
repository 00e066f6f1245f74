import {
  $http,
  catchNoResponseError,
  isSuccess,
  loadWithSpinner,
  type PagedContent,
  type RequestData,
  type SuccessRule,
  standardSuccessRule,
  treatStatus200AsSuccess,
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

/** Requests one page of a list. Returns the error message if that fails. */
export async function requestPage<Row, Content = Page<Row>>(
  path: string,
  query: RequestData,
  options: PageOptions<Row, Content> = {},
): Promise<PageReply<Row>> {
  const { getPage, successRule: applySuccessRule = standardSuccessRule } = options
  // any list can report success with status 200, and some have a further rule
  const request = applySuccessRule(treatStatus200AsSuccess($http.get<Content>(path, query)))
  const reply = await catchNoResponseError(request)

  if (!isSuccess(reply)) return { errorMessage: reply?.message || '请求失败' }
  const content = reply?.content
  if (content == null) return { rows: [] }
  // without `getPage`, the content is the page itself
  return convertPage(getPage ? getPage(content) : (content as Page<Row>))
}

/** Converts a page from the server: an array of rows, or `{ content: rows, total: 40, addition: { sum: { amount: 99 } } }`. */
function convertPage<Row>(page: Page<Row> | null | undefined): LoadedPage<Row> {
  if (Array.isArray(page)) return { rows: page }
  const rows = Array.isArray(page?.content) ? page.content : []
  return { rows, total: page?.total, serverSums: page?.addition?.sum }
}

/** Returns the rows of a reply, or an empty list if the request failed. For data that the screen can do without. */
export const getPageRows = <Row>(reply: PageReply<Row>): readonly Row[] => ('rows' in reply ? reply.rows : [])

/** Wraps `fetchPage` so that all pages of a list use the search of page 1, even if the user changes the search fields in the meantime. */
export function reuseSearchForAllPages<Search, Row>(
  getCurrentSearch: () => Search,
  fetchPage: (page: number, size: number, search: Search) => Promise<PageReply<Row>>,
) {
  let search = getCurrentSearch()
  return (page: number, size: number, usesLastSearch?: boolean) => {
    // page 1 can also be requested again to update the rows of the last search
    const isNewSearch = page === 1 && !usesLastSearch
    if (isNewSearch) search = getCurrentSearch()
    return fetchPage(page, size, search)
  }
}

interface ReloadOptions {
  /** Whether to reload all pages that are already loaded, so that the list keeps its scroll position. By default, only the first page. */
  keepsScrollPosition?: boolean
  /** Whether to use exactly the last search, even if the search fields have changed since, or if "今天" (today) is now another day. */
  usesLastSearch?: boolean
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
  /** Changes with each reload. Replies to requests of an earlier reload are ignored. */
  private reloadId = 0

  constructor(
    /** Requests a page. Page 1 starts a new search with the current search fields, unless `usesLastSearch` is true. */
    private readonly fetchPage: (page: number, size: number, usesLastSearch?: boolean) => Promise<PageReply<Row>>,
    readonly pageSize: number,
    private readonly spinnerText = '加载中',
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

  // ---- reloading ----

  /** Loads the list again, and blocks the screen until the new rows arrive or the user cancels. */
  async reload({ keepsScrollPosition = false, usesLastSearch = false }: ReloadOptions = {}): Promise<void> {
    this.keepsScrollPosition = keepsScrollPosition
    const pageCount = keepsScrollPosition ? Math.max(this.lastLoadedPage, 1) : 1
    const repeatSuccessToast = prepareToRepeatSuccessToast()
    await this.reloadPagesWithSpinner(pageCount, usesLastSearch)

    // After a save, an error toast has replaced the success message. So show that message again; the list itself shows the error, too.
    if (keepsScrollPosition && this.status === 'failed') repeatSuccessToast()
  }

  /** Reloads the first `pageCount` pages. The user can cancel this. */
  private async reloadPagesWithSpinner(pageCount: number, usesLastSearch: boolean): Promise<void> {
    const reloadId = ++this.reloadId
    const hasCompleted = await loadWithSpinner(this.spinnerText, async () => {
      if (pageCount > MAX_PARALLEL_PAGES) await this.reloadVisiblePagesFirst(pageCount, usesLastSearch)
      else await this.reloadPages(pageCount, usesLastSearch)
      return true
    })
    // if the user cancels, `loadWithSpinner` returns undefined
    if (!hasCompleted) this.stopCancelledReload(reloadId)
  }

  /** Whether another reload has started since the one with this id, so that its replies must be ignored. */
  private isReloadOutdated(reloadId: number): boolean {
    return reloadId !== this.reloadId
  }

  /** Puts the list into the error state and ignores the reply that may still arrive, unless another reload has started in the meantime. */
  private stopCancelledReload(reloadId: number): void {
    if (this.isReloadOutdated(reloadId)) return
    this.reloadId++
    this.markReloadAsFailed('请求失败')
  }

  /** Replaces all rows with the first `pageCount` pages. */
  private async reloadPages(pageCount: number, usesLastSearch: boolean): Promise<void> {
    const { reloadId } = this
    this.status = 'loading'
    const reply = await this.fetchPages(1, pageCount, usesLastSearch)
    if (this.isReloadOutdated(reloadId)) return
    if ('errorMessage' in reply) {
      this.markReloadAsFailed(reply.errorMessage)
      return
    }

    this.rows = reply.rows
    this.serverSums = reply.serverSums
    this.total = reply.total || 0
    this.lastLoadedPage = pageCount
    this.status = reply.isLast ? 'nomore' : 'loadmore'
  }

  /** Reloads the five pages around the scroll position, and then all pages in the background, so that the user needn't wait for them. */
  private async reloadVisiblePagesFirst(pageCount: number, usesLastSearch: boolean): Promise<void> {
    const { reloadId, pageSize } = this
    this.status = 'loading'
    const firstPage = this.findFirstPageAroundScrollPosition(pageCount)
    const reply = await this.fetchPages(firstPage, MAX_PARALLEL_PAGES, usesLastSearch)
    if (this.isReloadOutdated(reloadId)) return
    if ('errorMessage' in reply) {
      this.markReloadAsFailed(reply.errorMessage)
      return
    }

    // replace the old rows of these pages; until all pages have arrived, a row that has moved can appear twice
    const start = (firstPage - 1) * pageSize
    const end = start + MAX_PARALLEL_PAGES * pageSize
    this.rows = [...this.rows.slice(0, start), ...reply.rows, ...this.rows.slice(end)]

    // when all pages have arrived, the rows may move under the user's finger, so a tap could hit the wrong one
    void this.reloadPages(pageCount, usesLastSearch).then(ignoreStaleTaps)
  }

  /**
   * Returns the first of the five pages around the scroll position. Two of them come before the page at the top of the screen, unless the
   * list starts or ends there. For example, pages 4 to 8 are loaded halfway down a list of 10 pages.
   */
  private findFirstPageAroundScrollPosition(pageCount: number): number {
    const topPage = Math.floor(this.scrollFraction * pageCount) + 1
    return Math.min(Math.max(topPage - 2, 1), pageCount - MAX_PARALLEL_PAGES + 1)
  }

  // ---- the next page ----

  /** Loads the next page, even if an earlier attempt has failed. Does nothing while a page is loading, or if there are no more pages. */
  async loadNextPage(): Promise<void> {
    if (this.status === 'loading' || this.status === 'nomore') return
    if (this.lastLoadedPage === 0) await this.reloadPages(1, false)
    else await this.appendNextPage()
  }

  /** Requests the page after the last loaded one, and adds its rows to the list. */
  private async appendNextPage(): Promise<void> {
    const { reloadId } = this
    const page = this.lastLoadedPage + 1
    this.status = 'loading'
    const nextPage = await this.fetchPages(page, 1)
    const reply = await this.addMissedRowsIfTotalChanged(nextPage, page)
    if (this.isReloadOutdated(reloadId)) return

    if ('errorMessage' in reply) this.markAsFailed('nextPage', reply.errorMessage)
    else this.addPage(page, reply)
  }

  /** Adds the rows of a page to the list, and updates the totals and the status. */
  private addPage(page: number, { rows, serverSums, total, isLast }: LoadedPage<Row>): void {
    const earlierRows = this.rows
    this.rows = this.joinPages([earlierRows, rows])
    // some servers only send the totals with the first page
    this.serverSums = serverSums ?? this.serverSums
    this.total = total || this.total

    // after a full page, the app can only find out that it was the last one by requesting another page
    const hasNewRows = this.rows.length > earlierRows.length
    const wasListComplete = !hasNewRows && this.isPageAfterLast(page)
    if (wasListComplete) {
      this.status = 'nomore'
      return
    }

    this.lastLoadedPage = page
    this.status = isLast ? 'nomore' : 'loadmore'
  }

  /**
   * Whether a page should be empty according to the total number of rows. Some servers send the last page again when asked for a page after
   * it.
   */
  private isPageAfterLast(page: number): boolean {
    return (page - 1) * this.pageSize >= this.total
  }

  /**
   * Adds rows that the list would miss, because deletions have moved them to earlier pages. For example, after three deletions, the first
   * three rows of page 5 are on page 4.
   */
  private async addMissedRowsIfTotalChanged(nextPage: PageReply<Row>, page: number): Promise<PageReply<Row>> {
    if ('errorMessage' in nextPage) return nextPage
    // if the server sends no total, rows may have been deleted, too
    const isTotalUnchanged = nextPage.total && nextPage.total === this.total
    return isTotalUnchanged ? nextPage : this.extendBackToListedRows(nextPage, page)
  }

  /**
   * Extends a page by the pages before it, until it overlaps with the rows in the list. No row between them is missing then. `addPage`
   * leaves out the rows that are already listed.
   */
  private async extendBackToListedRows(loadedPage: LoadedPage<Row>, page: number): Promise<PageReply<Row>> {
    const listedKeys = new Set(this.rows.map(this.getRowKey))
    const isListed = (row: Row) => listedKeys.has(this.getRowKey(row))

    let { rows } = loadedPage
    let firstPage = page
    while (firstPage > 1 && !rows.some(isListed)) {
      firstPage--
      const usesLastSearch = true
      const reply = await this.fetchPage(firstPage, this.pageSize, usesLastSearch)
      if ('errorMessage' in reply) return reply
      rows = this.joinPages([reply.rows, rows])
    }
    return { ...loadedPage, rows }
  }

  // ---- errors ----

  /** The request that `retryRequest` repeats. */
  private failedRequest: 'reload' | 'nextPage' = 'nextPage'

  /** Puts the list into the error state. After a new search, the old rows are wrong, so they disappear. */
  private markReloadAsFailed(errorMessage: string): void {
    // a reload that keeps the scroll position only updates the rows, so the old ones can stay
    if (!this.keepsScrollPosition) this.clear()
    this.markAsFailed('reload', errorMessage)
  }

  private clear(): void {
    this.rows = []
    this.lastLoadedPage = 0
    this.total = 0
    this.serverSums = undefined
  }

  private markAsFailed(failedRequest: 'reload' | 'nextPage', errorMessage: string): void {
    this.failedRequest = failedRequest
    this.errorMessage = errorMessage
    this.status = 'failed'
  }

  async retryRequest(): Promise<void> {
    const { keepsScrollPosition } = this
    await (this.failedRequest === 'reload' ? this.reload({ keepsScrollPosition }) : this.loadNextPage())
  }

  // ---- requests ----

  /**
   * Fetches several successive pages, and returns them as one. Stops at the last page. Also stops if another reload has started; the caller
   * then ignores the result.
   */
  private async fetchPages(firstPage: number, pageCount: number, usesLastSearch = false): Promise<PageReply<Row>> {
    const { reloadId } = this
    const pages: LoadedPage<Row>[] = []
    let isLast = false
    // each round fetches up to five pages
    while (pages.length < pageCount && !isLast && !this.isReloadOutdated(reloadId)) {
      const replies = await this.fetchPagesInParallel(
        firstPage + pages.length,
        pageCount - pages.length,
        usesLastSearch,
      )
      for (const reply of replies) {
        if ('errorMessage' in reply) return reply
        pages.push(reply)
      }
      isLast = pages.some(page => this.isLastPage(page))
    }

    const rows = this.joinPages(pages.map(page => page.rows))
    // some servers only send the totals with the first page
    return { rows, total: pages[0]?.total, serverSums: pages[0]?.serverSums, isLast }
  }

  /** Whether no page follows. The last page has fewer rows than others. With more rows, the server has sent the whole list at once. */
  private isLastPage({ isLast, rows }: LoadedPage<Row>): boolean {
    return isLast || rows.length !== this.pageSize
  }

  /** Sends the requests for `pageCount` pages at the same time, but not for more than five. */
  private fetchPagesInParallel(
    firstPage: number,
    pageCount: number,
    usesLastSearch: boolean,
  ): Promise<PageReply<Row>[]> {
    const requests: Promise<PageReply<Row>>[] = []
    const end = firstPage + Math.min(pageCount, MAX_PARALLEL_PAGES)
    for (let page = firstPage; page < end; page++) requests.push(this.fetchPage(page, this.pageSize, usesLastSearch))
    return Promise.all(requests)
  }

  /** Joins pages without duplicate rows. If colleagues add rows between two requests, a row can move to the next page and be sent twice. */
  private joinPages(pages: readonly (readonly Row[])[]): readonly Row[] {
    const keysOfEarlierPages = new Set<unknown>()
    return pages.flatMap(page => {
      const keys = page.map(this.getRowKey)
      const newRows = page.filter((_, index) => !keysOfEarlierPages.has(keys[index]))
      // only add the keys now, so that equal rows within one page all stay
      for (const key of keys) keysOfEarlierPages.add(key)
      return newRows
    })
  }
}
