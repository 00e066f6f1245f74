import fc from 'fast-check'
import { expect, test, vi } from 'vitest'
import { $http, NoResponseError } from '@/common/http'
import { overlay, toastFailure, toastSuccess } from '@/platform/overlay'
import { PagedList, type PageReply, requestPage, reuseSearchForAllPages } from './paged-list'

const SIZE = 3

/** What a colleague does before the user loads the next page: add rows at the top, change one, and delete others. */
const step = fc.record({ adds: fc.nat(4), changes: fc.nat(20), takes: fc.array(fc.nat(20), { maxLength: 5 }) })
/** How a server behaves: which of its replies contain the total, and whether it repeats the last page when asked for a later one. */
const server = fc.record({ counts: fc.constantFrom('always', 'first', 'never'), repeats: fc.boolean() })

test('scrolling shows each remaining row once and in order, whatever colleagues change and whether or not the server sends totals', async () => {
  await fc.assert(
    fc.asyncProperty(
      fc.nat(20),
      fc.array(step, { maxLength: 8 }),
      server,
      async (begin, steps, { counts, repeats }) => {
        let there = Array.from({ length: begin }, (_, id) => ({ id, said: 0 }))
        const before = there.map(({ id }) => id)
        let asked = 0
        const fetchPage = async (page: number) => {
          asked++
          const end = SIZE * (repeats ? Math.min(page, Math.ceil(there.length / SIZE)) : page)
          const total = { always: there.length, first: page === 1 ? there.length : 0, never: undefined }[counts]
          return { rows: there.slice(Math.max(end - SIZE, 0), end), total }
        }
        const list = new PagedList(fetchPage, SIZE, undefined, ({ id }) => id)
        await list.reload()
        let next = 100
        // without a total, a whole page of new rows would look like the end of the list, so add fewer rows
        let free = counts === 'always' ? 99 : SIZE - 1
        for (const { adds, changes, takes } of [...steps, ...Array(20).fill({ adds: 0, changes: 0, takes: [] })]) {
          const added = Array.from({ length: Math.min(adds, free) }, () => ({ id: next++, said: 0 }))
          free -= added.length
          there = [...added, ...there.filter((_, at) => !takes.includes(at))]
          there = there.map(row => (row.id === changes ? { ...row, said: row.said + 1 } : row))
          if (list.status === 'loadmore') await list.loadNextPage()
        }
        const stayed = new Set(there.map(({ id }) => id))
        const shown = list.rows.map(({ id }) => id)
        expect(list.status).toBe('nomore')
        expect(new Set(shown).size).toBe(shown.length)
        expect(shown.filter(id => id < 100 && stayed.has(id))).toEqual(before.filter(id => stayed.has(id)))
        expect(asked).toBeLessThan(60)
      },
    ),
    { numRuns: 500 },
  )
})

test('text that is typed after a search does not affect the later pages of its result', async () => {
  let there = [1, 2, 3, 4]
  let typed = 'milk'
  const asked: unknown[] = []
  const fetchPage = async (page: number, size: number, search: string) => {
    asked.push([page, search])
    return { rows: there.slice((page - 1) * size, page * size), total: there.length }
  }
  const list = new PagedList(
    reuseSearchForAllPages(() => typed, fetchPage),
    2,
  )
  await list.reload()
  there = [2, 3, 4]
  typed = 'bread'
  await list.loadNextPage()
  expect([list.rows, asked]).toEqual([[1, 2, 3, 4], [1, 2, 1].map(page => [page, 'milk'])])
})

/** Creates a list whose pages have two rows, such as "4a" and "4b". Requests wait until `reply` answers them. */
function createWaitingList() {
  const waiting: { page: number; usesLastSearch?: boolean; answer: (reply: PageReply<string>) => void }[] = []
  const list = new PagedList<string>(
    (page, _, usesLastSearch) => new Promise(answer => waiting.push({ page, usesLastSearch, answer })),
    2,
  )
  /** Answers all waiting requests, and returns their pages. */
  const reply = async (mark: string, more: object = {}) => {
    const requests = waiting.splice(0)
    for (const { page, answer } of requests)
      answer({ rows: [`${page}a${mark}`, `${page}b${mark}`], total: 40, ...more })
    await new Promise(resolve => setImmediate(resolve))
    return requests.map(({ page, usesLastSearch }) => (usesLastSearch ? `${page}, last search` : page))
  }
  return { list, reply }
}

test('a long list is updated around the scroll position first, and completely in the background', async () => {
  const { list, reply } = createWaitingList()
  void list.reload()
  await reply('')
  for (let page = 2; page <= 12; page++) {
    void list.loadNextPage()
    await reply('')
  }
  expect(list.rows).toHaveLength(24)

  const pages = (first: number, last: number) => Array.from({ length: last - first + 1 }, (_, at) => first + at)
  const getUpdatedPages = () => [...new Set(list.rows.filter(row => row.endsWith('!')).map(Number.parseFloat))]
  for (const [scrollFraction, first] of [
    [0, 1],
    [0.5, 5],
    [0.99, 8],
  ] as const) {
    list.scrollFraction = scrollFraction
    const reloading = list.reload({ keepsScrollPosition: true })
    // the end of the list can be visible during the update
    void list.loadNextPage()
    expect(await reply('!')).toEqual(pages(first, first + 4))
    await reloading
    const { moveCount } = overlay
    expect([getUpdatedPages(), list.rows.length]).toEqual([pages(first, first + 4), 24])
    for (const [from, to] of [
      [1, 5],
      [6, 10],
      [11, 12],
    ] as const)
      expect(await reply('')).toEqual(pages(from, to))
    expect([getUpdatedPages(), list.status, overlay.moveCount]).toEqual([[], 'loadmore', moveCount + 1])
  }
  void list.reload({ keepsScrollPosition: true })
  await reply('', { errorMessage: '超时' })
  expect(list).toMatchObject({ status: 'failed', errorMessage: '超时', rows: { length: 24 } })
  void list.loadNextPage()
  expect(await reply('')).toEqual([13])
  const updating = list.reload({ usesLastSearch: true })
  expect(await reply('')).toEqual(['1, last search'])
  await updating
  expect(list.rows).toEqual(['1a', '1b'])
})

/** Answers all waiting requests with an error, which `requestPage` also shows. */
const fail = (reply: ReturnType<typeof createWaitingList>['reply']) => {
  toastFailure('')
  return reply('', { errorMessage: '超时' })
}

test('totals that the server only sends with the first page stay when more pages are loaded', async () => {
  const { list, reply } = createWaitingList()
  const serverSums = { amount: 99 }
  void list.reload()
  await reply('', { serverSums })
  void list.loadNextPage()
  expect(await reply('', { total: 0 })).toEqual([2])
  expect(await reply('', { total: 0 })).toEqual(['1, last search'])
  expect(list).toMatchObject({ rows: ['1a', '1b', '2a', '2b'], total: 40, serverSums, status: 'loadmore' })
})

test('after a failed update, the old rows stay, and so does the message about the save before it', async () => {
  const { list, reply } = createWaitingList()
  const serverSums = { amount: 99 }
  void list.reload()
  await reply('', { serverSums })
  toastSuccess('保存成功')
  void list.reload({ keepsScrollPosition: true })
  await fail(reply)
  expect(list).toMatchObject({ status: 'failed', errorMessage: '超时', rows: ['1a', '1b'], total: 40, serverSums })
  expect(overlay.toast).toBe('保存成功')

  void list.retryRequest()
  await reply('!', { total: undefined })
  expect(list).toMatchObject({ rows: ['1a!', '1b!'], serverSums: undefined, total: 0 })
})

test('after a failed or cancelled search, the old rows disappear', async () => {
  const { list, reply } = createWaitingList()
  void list.reload()
  await reply('')
  toastSuccess('保存成功')
  void list.reload()
  await fail(reply)
  expect([overlay.toast, list.rows]).toEqual(['', []])

  void list.reload()
  overlay.spinners[0]?.cancel?.()
  await reply('late')
  expect(list).toMatchObject({ status: 'failed', errorMessage: '请求失败', rows: [], total: 0, isEmpty: false })
  void list.retryRequest()
  void list.reload()
  await reply('')
  expect(list).toMatchObject({ status: 'loadmore', rows: ['1a', '1b'], hasSearchResult: true })
})

test('the next page is requested once, again after a failure, and not after the last one', async () => {
  const { list, reply } = createWaitingList()
  void list.reload()
  await reply('')
  void list.loadNextPage()
  void list.loadNextPage()
  expect(await fail(reply)).toEqual([2])
  void list.retryRequest()
  expect(await reply('', { isLast: true })).toEqual([2])
  void list.loadNextPage()
  expect([await reply(''), list.status, list.rows.length]).toEqual([[], 'nomore', 4])
})

test('equal rows of one page are all shown, but a row that is sent again with the next page only once', async () => {
  const pages = [['a', 'a'], ['a', 'b'], ['c']]
  const list = new PagedList(async page => ({ rows: pages[page - 1] ?? [], total: page === 1 ? 5 : 0 }), 2)
  await list.reload()
  await list.loadNextPage()
  await list.loadNextPage()
  expect([list.rows, list.status]).toEqual([['a', 'a', 'b', 'c'], 'nomore'])
  await list.reload({ keepsScrollPosition: true })
  expect([list.rows, list.total, list.status]).toEqual([['a', 'a', 'b', 'c'], 5, 'nomore'])
})

test.each<[string, object | undefined, object]>([
  ['an array', { status: 2000, content: [1] }, { rows: [1] }],
  [
    'a page with totals, and status 200',
    { status: 200, content: { content: [1], total: 7, addition: { sum: { amount: 3 } } } },
    { rows: [1], total: 7, serverSums: { amount: 3 } },
  ],
  ['no content', { status: 2000, content: null }, { rows: [] }],
  ['a failure', { status: 5000, message: '无权限', content: [1] }, { errorMessage: '无权限' }],
  ['no reason', { status: 5000 }, { errorMessage: '请求失败' }],
  ['no connection', undefined, { errorMessage: '请求失败' }],
])('the page of a list is read from a response with %s', async (_, response, page) => {
  vi.spyOn($http, 'get').mockImplementation(async () => {
    if (!response) throw new NoResponseError()
    return response as never
  })
  expect(await requestPage('x', {})).toEqual(page)
})
