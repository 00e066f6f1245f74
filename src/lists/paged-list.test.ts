import fc from 'fast-check'
import { expect, test } from 'vitest'
import { PagedList, reuseSearchForAllPages } from './paged-list'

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
