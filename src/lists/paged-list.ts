import { Behaviour, shallow } from '@/common/behaviour'
import {
  $http,
  by200,
  byStatus,
  isDone,
  type Judged,
  type PagedContent,
  type Parameters,
  reading,
  settled,
} from '@/common/http'
import { moved, saidNow } from '@/platform/overlay'

/** One page of a list, or the reason why it didn't come. */
export type PageReply<Row> =
  { rows: readonly Row[]; total?: number; last?: boolean; sums?: Record<string, unknown> } | { failure: string }

/** "loadmore" when another page may be asked for, "nomore" after the last one, "failed" when a page can be tried again. */
type PagingStatus = 'loadmore' | 'loading' | 'nomore' | 'failed'

type Page<Row> = Row[] | (PagedContent<Row> & { addition?: { sum?: Record<string, unknown> } | null })

/**
 * Asks for a page. The reply's content is a paged record or a plain list of rows; `pageIn` finds one that lies elsewhere in
 * there: `{ pageIn: ({ records }: { records: Row[] }) => records }`.
 */
export async function requestPage<Row, Content = Page<Row>>(
  path: string,
  query: Parameters,
  {
    pageIn = content => content as Page<Row>,
    judged = byStatus,
  }: { pageIn?: (content: Content) => Page<Row> | null | undefined; judged?: Judged } = {},
): Promise<PageReply<Row>> {
  const reply = await settled(judged(by200($http.get<Content>(path, query))))
  if (!isDone(reply)) return { failure: reply?.message || '请求失败' }
  const found = reply?.content == null ? undefined : pageIn(reply.content)
  const page = Array.isArray(found) ? { content: found } : found
  const rows = Array.isArray(page?.content) ? page.content : []
  return { rows, total: page?.total, sums: page && 'addition' in page ? page.addition?.sum : undefined }
}

/** The rows of a reply that may as well be missing. */
export const rowsOf = <Row>(reply: PageReply<Row>): readonly Row[] => ('rows' in reply ? reply.rows : [])

/**
 * Fetches all pages of a list by what the user looked for when he asked for the first one: what he types or chooses
 * meanwhile waits for his next search.
 */
export function asSearched<Search, Row>(
  current: () => Search,
  fetchPage: (page: number, size: number, search: Search) => Promise<PageReply<Row>>,
) {
  let search = current()
  return (page: number, size: number, again?: boolean) => {
    if (page === 1 && !again) search = current()
    return fetchPage(page, size, search)
  }
}

/** So many pages are asked for at once. */
const AT_ONCE = 5

/**
 * A list that the server gives page by page. One page is on its way at a time; a page number counts once its page has
 * arrived, and pages of an earlier search are dropped. The rows of the last search stay until those of the next come.
 */
export class PagedList<Row> extends Behaviour {
  rows = shallow<readonly Row[]>([])
  total = 0
  /** What the whole selection comes to, where the server says so. */
  sums: Record<string, unknown> | undefined
  status: PagingStatus = 'loadmore'
  /** Why the last page didn't come. */
  failure = ''
  /** The last reload was for what had changed in these rows: the user stays where he was among them. */
  stays = false
  /** How far down the user has scrolled, from 0 at the top to 1. */
  place = 0
  private page = 0
  private search = 0

  constructor(
    /** `again` says that the page is read once more for the search in force. */
    private readonly fetchPage: (page: number, size: number, again?: boolean) => Promise<PageReply<Row>>,
    readonly size: number,
    private readonly maskText = '加载中',
    /** What a row is known by when it comes again: all that it says, where nothing in it names it for good. */
    private readonly known: (row: Row) => unknown = row => JSON.stringify(row),
  ) {
    super()
  }

  /** Whether a page has come, if only an empty one. */
  get isKnown(): boolean {
    return this.rows.length > 0 || this.status === 'nomore'
  }

  /** Whether there is nothing to show, and nothing on its way. */
  get empty(): boolean {
    return this.rows.length === 0 && this.status === 'nomore'
  }

  /** All pages are read once more for the search in force. */
  private readsAgain = false

  /** Asks for the first page anew; with `stays` for all the pages that are there, and with `again` for what was searched before. */
  async reload(stays = false, again = false): Promise<void> {
    const pages = stays ? Math.max(this.page, 1) : 1
    this.stays = stays
    this.readsAgain = again
    const repeat = saidNow()
    const search = ++this.search
    // by its end the next page may be on its way already
    const load = () => (pages > AT_ONCE ? this.loadAround(pages) : this.load(1, pages))
    const answered = await reading(this.maskText, () => load().then(() => true))
    if (!answered && search === this.search) {
      // the user has given it up
      this.search++
      this.fail('请求失败', 1)
    }
    // rows that stay have a line of their own that says so
    if (stays && this.status === 'failed') repeat()
  }

  /** What was found before isn't what another search looks for. Who asks for the same again keeps it, and his place in it. */
  private fail(reason: string, page: number): void {
    this.lacksFirst = page === 1
    if (this.lacksFirst && !this.stays) {
      this.rows = []
      this.page = 0
      this.total = 0
      this.sums = undefined
    }
    this.failure = reason
    this.status = 'failed'
  }
  /** Whether it is the list itself that didn't come, and not a further page. */
  private lacksFirst = false

  /** Asks again for what didn't come. */
  async again(): Promise<void> {
    await (this.lacksFirst ? this.reload(this.stays) : this.more())
  }

  /** Asks for the next page, or again for one that failed. */
  async more(): Promise<void> {
    if (this.status === 'loadmore' || this.status === 'failed') await this.load(this.page + 1)
  }

  /** Of a long list, the user waits only for the rows that he sees. All others come while he goes on. */
  private async loadAround(pages: number): Promise<void> {
    const { search, size, place } = this
    this.status = 'loading'
    const first = Math.min(Math.max(Math.floor(place * pages) - 1, 1), pages - AT_ONCE + 1)
    const reply = await this.fetchPages(first, AT_ONCE)
    if (search !== this.search) return
    if ('failure' in reply) {
      this.fail(reply.failure, 1)
      return
    }
    const before = (first - 1) * size
    this.rows = [...this.rows.slice(0, before), ...reply.rows, ...this.rows.slice(before + AT_ONCE * size)]
    void this.load(1, pages).then(moved)
  }

  private async load(page: number, pages = 1): Promise<void> {
    const search = this.search
    this.status = 'loading'
    const reply = page === 1 ? await this.fetchPages(1, pages) : await this.fetchNext(page)
    if (search !== this.search) return
    if ('failure' in reply) {
      this.fail(reply.failure, page)
      return
    }
    const earlier = page === 1 ? [] : this.rows
    this.rows = this.joined([earlier, reply.rows])
    this.sums = reply.sums ?? (page === 1 ? undefined : this.sums)
    // some servers count for the first page alone
    this.total = reply.total || (page === 1 ? 0 : this.total)
    // some servers answer a page beyond the last one with the last one again: it brings nothing new, and all were asked for
    const isBeyond = page > 1 && this.rows.length === earlier.length && (page - 1) * this.size >= this.total
    if (!isBeyond) this.page = page + pages - 1
    this.status = isBeyond || reply.last ? 'nomore' : 'loadmore'
  }

  /**
   * What stands behind the rows that are there. Where some of them have gone from the list, the others have moved up, out of
   * the next page: unless it counts as many as before, the pages before it are read again, back to one that holds a row
   * that is there.
   */
  private async fetchNext(page: number): Promise<PageReply<Row>> {
    const next = await this.fetchPages(page, 1)
    if ('failure' in next || (next.total && next.total === this.total)) return next
    const there = new Set(this.rows.map(this.known))
    let { rows } = next
    for (let before = page - 1; before > 0 && !rows.some(row => there.has(this.known(row))); before--) {
      const reply = await this.fetchPage(before, this.size, true)
      if ('failure' in reply) return reply
      rows = this.joined([reply.rows, rows])
    }
    return { ...next, rows }
  }

  /** Several pages count as one that holds all their rows. */
  private async fetchPages(page: number, pages: number): Promise<PageReply<Row>> {
    const { search } = this
    const replies: PageReply<Row>[] = []
    let last = false
    // nobody waits for the rest of an earlier search
    while (replies.length < pages && !last && search === this.search) {
      const next = page + replies.length
      const numbers = Array.from({ length: Math.min(AT_ONCE, page + pages - next) }, (_, at) => next + at)
      replies.push(...(await Promise.all(numbers.map(number => this.fetchPage(number, this.size, this.readsAgain)))))
      // a list that isn't paged comes whole, however long it is
      last = replies.some(reply => ('last' in reply && reply.last) || rowsOf(reply).length !== this.size)
    }
    const failed = replies.find(reply => 'failure' in reply)
    return failed ?? { ...replies[0]!, rows: this.joined(replies.map(rowsOf)), last }
  }

  /** The rows of pages, each once: what was added to the list meanwhile has moved others on to the next page. */
  private joined(pages: readonly (readonly Row[])[]): readonly Row[] {
    const there = new Set<unknown>()
    return pages.flatMap(page => {
      const keys = page.map(this.known)
      const rows = page.filter((_, at) => !there.has(keys[at]))
      for (const key of keys) there.add(key)
      return rows
    })
  }
}
