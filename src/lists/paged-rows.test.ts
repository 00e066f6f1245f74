// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { settle, show } from '@/testing/show'
import PagedRows from './PagedRows.vue'
import { PagedList, type PageReply } from './paged-list'

const SIZE = 10
const page = (number: number, length = SIZE) => ({
  rows: Array.from({ length }, (_, at) => `${number}.${at}`),
  total: 25,
})

test('a list loads the next page before the user reaches its end, and says when it ends or fails', async () => {
  const fetchPage = vi.fn<(page: number) => Promise<PageReply<string>>>()
  const list = new PagedList(fetchPage, SIZE)
  const { find, getTexts } = show(PagedRows, { list, refreshable: true }, ({ row }) => row)
  const [box] = find('.box')
  const scrollTo = vi.spyOn(box!, 'scrollTo')
  // each row is 100 pixels high, and three rows are visible
  Object.defineProperties(box, {
    clientHeight: { value: 300 },
    scrollHeight: { get: () => 100 * list.rows.length },
    scrollTop: { value: 0, writable: true },
  })
  const scroll = async (scrollTop: number) => {
    box!.scrollTop = scrollTop
    box!.dispatchEvent(new Event('scroll'))
    await settle()
  }
  const getRequestedPages = () => fetchPage.mock.calls.map(([page]) => page)

  // before the first rows arrive, nobody knows whether the list is empty
  expect(getTexts('.empty')).toEqual([])
  fetchPage.mockResolvedValueOnce(page(1))
  await list.reload()
  await settle()
  expect([getTexts('li').length, getTexts('.end')]).toEqual([10, ['加载中...']])
  await scroll(400)
  expect([getRequestedPages(), list.scrollFraction]).toEqual([[1], 0.4])

  fetchPage.mockResolvedValueOnce({ errorMessage: '超时' })
  await scroll(401)
  expect([getTexts('.end'), getRequestedPages()]).toEqual([['超时 点击重新加载'], [1, 2]])
  await scroll(500)
  expect(getRequestedPages()).toEqual([1, 2])

  fetchPage.mockResolvedValueOnce(page(2))
  find('.failed')[0]!.click()
  await settle()
  fetchPage.mockResolvedValueOnce(page(3, 5))
  await scroll(1500)
  expect(scrollTo).toHaveBeenCalledTimes(1)
  expect([list.rows.length, getTexts('.end'), getRequestedPages()]).toEqual([25, ['没有更多了'], [1, 2, 2, 3]])

  // pulling the list down updates its rows and keeps the scroll position, a search starts at the top
  fetchPage.mockImplementation(async number => ({ ...page(number + 5, number === 3 ? 5 : SIZE) }))
  scrollTo.mockClear()
  // unlike a browser's, the window of happy-dom has this property, but without a value
  vi.stubGlobal('scrollTop', 0)
  for (const [name, clientY] of Object.entries({ touchstart: 0, touchmove: 300, touchend: 300 })) {
    const touch = Object.assign(new Event(name, { bubbles: true, cancelable: true }), {
      touches: [{ clientX: 0, clientY }],
    })
    find('.van-pull-refresh__track')[0]!.dispatchEvent(touch)
    await settle()
  }
  expect([list.rows.at(-1), scrollTo.mock.calls.length]).toEqual(['8.4', 0])
  fetchPage.mockResolvedValue({ rows: [], total: 0 })
  await list.reload()
  await settle()
  expect(scrollTo).toHaveBeenCalledWith({ top: 0 })
  expect([getTexts('.empty'), getTexts('.end')]).toEqual([['暂无数据'], []])
})
