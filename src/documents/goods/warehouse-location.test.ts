// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type App, createApp, h } from 'vue'
import { HttpClient } from '@/common/http'
import type { GoodsLine, LocationSide } from '@/common/voucher'
import { type Dialog, dialogs } from '@/platform/dialogs'
import { listCame } from '@/platform/own-keys'
import { read, touched } from '@/platform/scans'
import { CodeQueue } from './code-queue'
import WarehouseLocation from './WarehouseLocation.vue'

let app: App
/** What was looked up as goods. */
let goods: string[]
let queue: CodeQueue
let placed: GoodsLine | undefined

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
  const locations = [
    { id: '1', no: 'A-1', name: 'A-1' },
    { id: '2', no: 'K-07', name: '冷库七排' },
  ]
  vi.spyOn(HttpClient, 'get').mockImplementation(async (_, { code } = {}) => ({
    success: true,
    content: { content: locations.filter(({ no }) => no === code) as never[] },
  }))
  touched()
  goods = []
  placed = undefined
  queue = new CodeQueue(async code => goods.push(code) > 0)
})
afterEach(() => {
  app.unmount()
  dialogs.splice(0)
  vi.useRealTimers()
})

function ask(line: GoodsLine, sides: readonly LocationSide[], refused?: LocationSide): void {
  dialogs.push({ component: {} } as unknown as Dialog)
  const onSuccess = (done: GoodsLine) => {
    placed = done
    dialogs.splice(0)
    app.unmount()
  }
  app = createApp(() => h(WarehouseLocation, { line, sides, refused, scanned: queue, onSuccess }))
  app.mount(document.body.appendChild(document.createElement('div')))
}
const pull = async (code: string) => {
  if (read(code, true)) void queue.add(code)
  await vi.advanceTimersByTimeAsync(800)
}

const from: LocationSide = { label: '调出', warehouseId: 'w', title: '' }
const to: LocationSide = { label: '调入', warehouseId: 'v', title: 'in' }
const filled = { inLocationId: '1', inLocationName: 'A-1', inLocationNo: 'A-1' }

test.each<[string, string, GoodsLine, ...LocationSide[]]>([
  ['its name is its number', 'A-1', {}, from],
  ['it has a name of its own', 'K-07', {}, from],
  ['the other side has its location already', 'K-07', filled, from, to],
])('the code of a location whose trigger is pulled twice is no goods: %s', async (_, code, line, ...sides) => {
  ask(line, sides)
  await pull(code)
  expect(placed).toMatchObject({ locationNo: code })
  await pull(code)
  expect(goods).toEqual([])
})

test.each([
  ['A-1', 'K-07', filled],
  ['K-07', 'A-1', { inLocationId: '2', inLocationName: '冷库七排', inLocationNo: 'K-07' }],
])(
  'who scans both locations gets them, although the first one stood there already: %s',
  async (first, second, line) => {
    ask(line, [to, from])
    for (const code of [first, second]) await pull(code)
    expect([placed, goods]).toMatchObject([{ inLocationNo: first, locationNo: second }, []])
  },
)

test('a location of the same name is for the other side, however slow the answers are', async () => {
  const { getMockImplementation } = vi.mocked(HttpClient.get)
  const answer = getMockImplementation()!
  vi.mocked(HttpClient.get).mockImplementation(async (...asked) => {
    await new Promise(resolve => setTimeout(resolve, 700))
    return answer(...asked)
  })
  ask({}, [from, to])
  for (const code of ['A-1', 'A-1']) await pull(code)
  expect(placed).toMatchObject({ locationNo: 'A-1', inLocationNo: 'A-1' })
})

test('what is scanned in place of a refused location is for its side', async () => {
  ask({ ...filled, locationId: '3', locationName: 'B-2', locationNo: 'B-2' }, [from, to], to)
  await pull('K-07')
  expect(placed).toMatchObject({ locationNo: 'B-2', inLocationNo: 'K-07' })
})

test('the rest of a pasted list waits for its turn, whatever location is scanned', async () => {
  ask({}, [from])
  const field = document.body.appendChild(document.createElement('textarea'))
  field.addEventListener('input', () => void queue.add(field.value.trim()))
  field.addEventListener('paste', listCame)
  const clipboardData = { getData: () => '6901100000003\r\n' }
  field.dispatchEvent(Object.assign(new Event('paste', { cancelable: true }), { clipboardData }))
  await pull('K-07')
  await vi.advanceTimersByTimeAsync(100)
  expect([placed, goods]).toMatchObject([{ locationNo: 'K-07' }, ['6901100000003']])
})
