// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { HttpClient } from '@/common/http'
import type { GoodsLine, LocationWarehouse } from '@/common/voucher'
import { type Dialog, dialogs } from '@/platform/dialogs'
import { overlay } from '@/platform/overlay'
import { submitPastedCodes } from '@/platform/own-keys'
import { scanner } from '@/platform/scanner'
import { getReceiverOfTypedKeys, markScreenAsTouched, registerCodeUnlessRepeated } from '@/platform/scans'
import { show } from '@/testing/show'
import { CodeQueue } from './code-queue'
import WarehouseLocation from './WarehouseLocation.vue'

/** The codes that were looked up as products. */
let goods: string[]
let queue: CodeQueue
let placed: GoodsLine | undefined

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
  const locations = [
    { id: '1', no: 'A-1', name: 'A-1' },
    { id: '2', no: 'K-07', name: '冷库七排' },
    { id: '3', no: 'B-3', name: 'B-3' },
  ]
  vi.spyOn(HttpClient, 'get').mockImplementation(async (_, { code } = {}) => ({
    success: true,
    content: { content: locations.filter(({ no }) => no === code) as never[] },
  }))
  markScreenAsTouched()
  goods = []
  placed = undefined
  queue = new CodeQueue(async code => goods.push(code) > 0)
})
afterEach(() => {
  dialogs.splice(0)
  vi.useRealTimers()
})

function ask(line: GoodsLine, sides: readonly LocationWarehouse[], refused?: LocationWarehouse): void {
  dialogs.push({ component: {} } as unknown as Dialog)
  const onSuccess = (done: GoodsLine) => {
    placed = done
    dialogs.splice(0)
    unmount()
  }
  const props = { line, warehouses: sides, rejectedWarehouse: refused, codeQueue: queue, onSuccess }
  const { unmount } = show(WarehouseLocation, props)
}
const pull = async (code: string, pause = 800) => {
  if (registerCodeUnlessRepeated(code, { isScanned: true })) void queue.addCode(code)
  await vi.advanceTimersByTimeAsync(pause)
}
async function scanIntoField(index: number, code: string): Promise<void> {
  const field = document.querySelectorAll('textarea')[index]!
  registerCodeUnlessRepeated(code, { isScanned: true })
  field.value = `${code}\n`
  field.dispatchEvent(new Event('input'))
  await vi.advanceTimersByTimeAsync(800)
}

const from: LocationWarehouse = { label: '调出', warehouseId: 'w', fieldPrefix: '' }
const to: LocationWarehouse = { label: '调入', warehouseId: 'v', fieldPrefix: 'in' }
const filled = { inLocationId: '1', inLocationName: 'A-1', inLocationNo: 'A-1' }

test.each<[string, string, GoodsLine, ...LocationWarehouse[]]>([
  ['its name is the same as its number', 'A-1', {}, from],
  ['its name differs from its number', 'K-07', {}, from],
  ['the other warehouse already has its location', 'K-07', filled, from, to],
])('a location that is scanned twice by mistake is not looked up as a product: %s', async (_, code, line, ...sides) => {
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
  'scanning the locations of both warehouses sets both, even if the line already had the first one: %s',
  async (first, second, line) => {
    ask(line, [to, from])
    for (const code of [first, second]) await pull(code)
    expect([placed, goods]).toMatchObject([{ inLocationNo: first, locationNo: second }, []])
  },
)

test.each([
  [
    'the number of the location that the other warehouse already has',
    'K-07',
    { locationNo: 'K-07', inLocationNo: 'A-1' },
  ],
  ['another number', 'B-3', { locationNo: 'K-07', inLocationNo: 'B-3' }],
])('if a field is focused, it only gets codes that are meant for it: %s', async (_, code, expected) => {
  ask({ ...filled, locationId: '2', locationName: '冷库七排', locationNo: 'K-07' }, [to, from])
  await scanIntoField(0, code)
  expect(placed).toMatchObject(expected)
})

test('after an unknown code in a field, confirming the location of the other warehouse leaves both locations unchanged', async () => {
  const line = { ...filled, locationId: '2', locationName: '冷库七排', locationNo: 'K-07' }
  ask(line, [from, to])
  for (const code of ['6901100000003', 'A-1']) await scanIntoField(0, code)
  expect(placed).toMatchObject(line)
})

test('a rejected location can be replaced with one that has the same number as the location in the other warehouse', async () => {
  ask({ ...filled, locationId: '2', locationName: '冷库七排', locationNo: 'K-07' }, [from, to], to)
  for (const code of ['K-07', 'K-07']) await scanIntoField(1, code)
  expect(placed).toMatchObject({ locationNo: 'K-07', inLocationNo: 'K-07' })
})

test('if the server is slow, the same code can be scanned for both warehouses, and the next product during a lookup', async () => {
  const { getMockImplementation } = vi.mocked(HttpClient.get)
  const answer = getMockImplementation()!
  vi.mocked(HttpClient.get).mockImplementation(async (...asked) => {
    await new Promise(resolve => setTimeout(resolve, 700))
    return answer(...asked)
  })
  ask({}, [from, to])
  await pull('A-1')
  await pull('A-1', 300)
  await pull('6901100000003')
  expect([placed, goods]).toMatchObject([{ locationNo: 'A-1', inLocationNo: 'A-1' }, ['6901100000003']])

  // the scanner types the start of the next code over the location that the other warehouse already has
  ask(filled, [to, from])
  await pull('K-07', 300)
  const field = document.querySelector<HTMLTextAreaElement>('[role=dialog] textarea')!
  field.value = '69011'
  field.dispatchEvent(new Event('input'))
  await vi.advanceTimersByTimeAsync(800)
  expect(placed).toMatchObject({ locationNo: 'K-07', inLocationNo: 'A-1' })
})

test('a scanned location replaces the rejected one', async () => {
  ask({ ...filled, locationId: '3', locationName: 'B-2', locationNo: 'B-2' }, [from, to], to)
  await pull('K-07')
  expect(placed).toMatchObject({ locationNo: 'B-2', inLocationNo: 'K-07' })
})

test('codes from a pasted list stay in the queue as products when a location is scanned', async () => {
  ask({}, [from])
  const field = document.body.appendChild(document.createElement('textarea'))
  field.addEventListener('input', () => void queue.addCode(field.value.trim()))
  field.addEventListener('paste', submitPastedCodes)
  const clipboardData = { getData: () => '6901100000003\r\n' }
  field.dispatchEvent(Object.assign(new Event('paste', { cancelable: true }), { clipboardData }))
  await pull('K-07')
  await vi.advanceTimersByTimeAsync(100)
  expect([placed, goods]).toMatchObject([{ locationNo: 'K-07' }, ['6901100000003']])
})

test('a list of locations that is pasted into the dialog fills its fields', async () => {
  ask({}, [from, to])
  await vi.advanceTimersByTimeAsync(0)
  const field = document.querySelector('[role=dialog] textarea')!
  const clipboardData = { getData: () => 'A-1\r\nK-07' }
  field.dispatchEvent(Object.assign(new Event('paste', { cancelable: true, bubbles: true }), { clipboardData }))
  await vi.advanceTimersByTimeAsync(2000)
  expect([placed, goods]).toMatchObject([{ locationNo: 'A-1', inLocationNo: 'K-07' }, []])
})

test('a product that was scanned instead of the location is entered afterwards if the user has typed its quantity', async () => {
  ask({}, [from])
  await pull('6901100000003')
  getReceiverOfTypedKeys()?.press('5')
  // now the user notices the dialog
  markScreenAsTouched()
  await pull('K-07')
  expect([placed, goods]).toMatchObject([{ locationNo: 'K-07' }, ['6901100000003']])
})

test('after a failed request, the code stays in its field, and the user can look it up again with a tap', async () => {
  vi.mocked(HttpClient.get).mockResolvedValueOnce({ success: false, message: '网络异常' })
  ask({}, [from])
  await pull('K-07')
  expect([document.querySelector<HTMLTextAreaElement>('[role=dialog] textarea')!.value, placed]).toEqual([
    'K-07',
    undefined,
  ])
  ;[...document.querySelectorAll('button')].find(({ textContent }) => textContent === '确定')!.click()
  await vi.advanceTimersByTimeAsync(800)
  // the code is not looked up as a product afterwards
  expect([placed, goods]).toMatchObject([{ locationNo: 'K-07' }, []])
})

test('a location can also be read with the camera', async () => {
  const scan = vi.spyOn(scanner, 'scan').mockResolvedValueOnce('').mockResolvedValueOnce('XX').mockResolvedValue('B-3')
  ask(filled, [to, from])
  await vi.advanceTimersByTimeAsync(0)
  for (const message of ['扫描失败', '未查询到库位：XX', '']) {
    overlay.toast = ''
    document.querySelectorAll<HTMLElement>('[aria-label=扫码]')[1]!.click()
    await vi.advanceTimersByTimeAsync(100)
    expect(overlay.toast).toBe(message)
  }
  expect([scan.mock.calls.length, placed]).toMatchObject([3, { inLocationNo: 'A-1', locationNo: 'B-3' }])
})
