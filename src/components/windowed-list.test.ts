// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { settle, show } from '@/testing/show'
import WindowedList from './WindowedList.vue'

const ROW = 16
const HEIGHT = 10 * ROW

test('a long list always renders the visible rows at their place, but never all rows', async () => {
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(HEIGHT)
  let list!: { scrollToRow(index: number): Promise<void>; scrollToEnd(): void }
  const { find, props } = show(
    WindowedList,
    {
      // 100 design units are 1 rem, which is 16 pixels here
      ...{ items: Array.from({ length: 1000 }, (_, id) => id), rowHeight: 100 },
      ref: (exposed: typeof list) => (list = exposed),
    },
    ({ item, index }: { item: number; index: number }) => `${item}/${index}`,
  )
  const [box] = find('.box')
  const scrollTo = vi.spyOn(box!, 'scrollTo')

  /** Checks the rows that are visible at a scroll position. */
  const checkRows = async (scrollTop: number) => {
    await settle()
    const rows = new Map(
      find('.row').map(({ style, textContent }) => [Number.parseFloat(style.top) / ROW, textContent]),
    )
    const first = Math.floor(scrollTop / ROW)
    const count = (props.items as number[]).length
    for (let index = first; index < Math.min(first + 11, count); index++) {
      expect(rows.get(index), `row ${index} at ${scrollTop}`).toBe(`${(props.items as number[])[index]}/${index}`)
    }
    expect(rows.size).toBe(Math.min(count, 22))
  }
  const scroll = async (scrollTop: number) => {
    box!.scrollTop = scrollTop
    box!.dispatchEvent(new Event('scroll'))
    await checkRows(scrollTop)
  }

  await settle()
  for (const scrollTop of [0, 3, 8, 15, 40, 700, 690, 960, 989.5, 985, 500, 0].map(row => row * ROW))
    await scroll(scrollTop)
  await list.scrollToRow(500)
  // the row is in the middle of the screen
  expect(scrollTo).toHaveBeenLastCalledWith({ top: 500 * ROW - (HEIGHT - ROW) / 2 })
  await checkRows(500 * ROW - (HEIGHT - ROW) / 2)
  // the last rows are there before the list scrolls to them
  vi.stubGlobal('requestAnimationFrame', () => 0)
  list.scrollToEnd()
  await checkRows(990 * ROW)

  // after a deletion, a short list is complete
  props.items = [7, 8, 9]
  await checkRows(0)
})
