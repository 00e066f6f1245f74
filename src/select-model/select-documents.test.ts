// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest'
import { getToday } from '@/common/date-helper'
import { $http } from '@/common/http'
import { TODAY } from '@/common/time-preset'
import type { DocumentRow } from '@/common/voucher'
import { overlay } from '@/platform/overlay'
import { settle, show } from '@/testing/show'
import SelectDocuments from './SelectDocuments.vue'

afterEach(() => vi.restoreAllMocks())

/** Opens the picker with A1 as an earlier choice. The server only lists the given documents. */
async function open(listed: readonly object[], props: object = {}) {
  const get = vi.spyOn($http, 'get').mockResolvedValue({ status: 2000, content: { content: listed } } as never)
  const success = vi.fn()
  const { tap } = show(SelectDocuments, {
    ...{ voucherType: 'SL_REQUIRE', priceKind: null, rows: [], chosen: [{ id: '1', no: 'A1' }], allowsMultiple: true },
    ...{ fieldsToMatch: ['merchantId'], mismatchMessage: '门店不一致', onSuccess: success },
    ...props,
  })
  await settle()
  return { tap, get, success, taken: () => success.mock.lastCall?.[0].map(({ no }: DocumentRow) => no) }
}

test('an earlier choice can be unticked even if the list is empty', async () => {
  const { tap, taken } = await open([])
  await tap('A1')
  await tap('确定')
  expect(taken()).toEqual([])
})

test('in a picker for one document, another choice replaces the earlier one after 确定', async () => {
  const { tap, taken, success } = await open([{ id: '2', no: 'B2' }], { allowsMultiple: false })
  await tap('确定')
  expect(taken()).toEqual(['A1'])
  await tap('B2')
  expect(success).toHaveBeenCalledTimes(1)
  await tap('确定')
  expect(taken()).toEqual(['B2'])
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

test('the picker can open with the documents of today, and stays open until the choice is accepted', async () => {
  const submitChoice = vi.fn().mockResolvedValueOnce(false).mockResolvedValue(true)
  const props = { initialDateRange: TODAY, needsTimes: true, query: { state: 'AUDIT' }, maxDocuments: 2, submitChoice }
  const documents = ['B2', 'C3'].map(no => ({ id: no, no }))
  const { tap, get, success } = await open(documents, props)
  const dates = { startTime: `${getToday()} 00:00:00`, endTime: `${getToday()} 23:59:59` }
  const query = { voucherType: 'SL_REQUIRE', state: 'AUDIT', 'page.pn': 1, 'page.size': 20, ...dates }
  expect(get).toHaveBeenCalledWith('voucher/vouchers', query)
  for (const no of ['B2', 'C3', '确定']) await tap(no)
  expect([overlay.toast, submitChoice.mock.calls]).toEqual(['最多选择2条单据', []])
  for (const no of ['B2', '确定']) await tap(no)
  expect([submitChoice.mock.calls.length, success.mock.calls]).toEqual([1, []])
  await tap('确定')
  expect(success.mock.lastCall?.[0]).toMatchObject([{ no: 'A1' }, { no: 'C3' }])
})
