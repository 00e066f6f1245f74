// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest'
import { type App, createApp } from 'vue'
import { $http } from '@/common/http'
import type { DocumentRow } from '@/common/voucher'
import { overlay } from '@/platform/overlay'
import SelectDocuments from './SelectDocuments.vue'

let app: App
afterEach(() => {
  app.unmount()
  vi.restoreAllMocks()
})

/** Opens the picker with A1 as an earlier choice. The server only lists the given documents. */
async function open(listed: readonly object[]) {
  vi.spyOn($http, 'get').mockResolvedValue({ status: 2000, content: { content: listed } } as never)
  const root = document.createElement('div')
  const success = vi.fn()
  app = createApp(SelectDocuments, {
    ...{ voucherType: 'SL_REQUIRE', priceKind: null, rows: [], chosen: [{ id: '1', no: 'A1' }], allowsMultiple: true },
    ...{ fieldsToMatch: ['merchantId'], mismatchMessage: '门店不一致', onSuccess: success },
  })
  app.mount(root)
  const buttons = () => [...root.querySelectorAll('button')]
  const tap = async (text: string) => {
    buttons()
      .find(button => button.textContent === text)
      ?.click()
    // wait, because Vue may ignore a click in the same millisecond in which it has added the listener
    await new Promise(resolve => setTimeout(resolve, 5))
  }
  await vi.waitUntil(() => buttons().some(button => button.textContent === 'A1'))
  return { tap, taken: () => success.mock.lastCall?.[0].map(({ no }: DocumentRow) => no) }
}

test('an earlier choice can be unticked even if the list is empty', async () => {
  const { tap, taken } = await open([])
  await tap('A1')
  await tap('确定')
  expect(taken()).toEqual([])
})

test('rejects documents of different stores, but accepts an earlier choice whose store is unknown', async () => {
  const { tap, taken } = await open([
    { id: '2', no: 'B2', merchantId: '111' },
    { id: '3', no: 'C3', merchantId: 113 },
  ])
  await tap('B2')
  await tap('确定')
  expect(taken()).toEqual(['A1', 'B2'])
  await tap('C3')
  await tap('确定')
  expect([overlay.toast, taken()]).toEqual(['门店不一致', ['A1', 'B2']])
})
