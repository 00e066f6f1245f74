import { expect, test } from 'vitest'
import type { GoodsLine, VoucherLoadReply } from '@/common/voucher'
import { GoodsEntry } from '@/documents/editor/goods-entry'
import { ServerCopy } from '@/documents/editor/server-copy'
import { editorFolders, openEditor, useStandInServer } from '@/testing/desk'
import { priceGroups } from './goodsManagement/priceAdjustment/changePrice/price-groups'

useStandInServer()

const line: GoodsLine = { goodsId: '1001', goodsItemId: '1041', no: 'G1', name: '饼干', ratio: 1, count: 1, price: 1 }
/** Settings that are all switched on, so that the user can edit every field. Names that start with "__v_" are Vue's own flags. */
const everything = new Proxy({}, { get: (_, name) => !String(name).startsWith('__v_') })

test.each(editorFolders)("%s: a colleague's change of any editable field of a line is noticed", async folder => {
  const page = await openEditor(folder)
  if (!(page instanceof GoodsEntry)) return
  page.settingForm = everything
  Object.assign(page.form, Object.fromEntries(priceGroups.map(({ value }) => [value, true])))
  const popup = page.control({ item: line, type: 'edit', index: 0 })
  popup.setInitialValues()
  // these fields are only another way to enter the quantity, in the product's base unit
  const typed = popup.visibleFields.filter(
    ({ key, isEditable }) => isEditable && key !== 'totalCount' && key !== 'adjustCount',
  )
  const stored = (changed: GoodsLine, stockCount = 3): VoucherLoadReply => {
    const details = [{ ...line, stockCount, details: [{ stockCount }], ...changed }]
    return { voucher: {}, details }
  }
  page.serverCopy.rememberVersion(stored({}))
  expect(page.serverCopy.isRememberedVersion(stored({ count: '1.0000', price: '1.00', remark: '' }, 7))).toBe(true)
  expect(typed.filter(({ key }) => page.serverCopy.isRememberedVersion(stored({ [key]: '7351' })))).toEqual([])
})

const adjustment = 'goodsManagement/priceAdjustment'
test.each<[folder: string, header: Record<string, unknown>]>([
  [`${adjustment}/changePrice`, { haveVipPrice: true }],
  [`${adjustment}/ladderPriceAdjust`, { ladderGroupType: 'COUNT_LADDER' }],
  [`${adjustment}/vipPriceAdjust`, { merchants: [{ id: '111' }] }],
  ['marketing/goodsCode', { endTime: '20:00' }],
  ['marketing/marketingList/PMJ', { merchants: [{ id: '111' }] }],
  ['other/tabEntry', { priceType: '2' }],
  ['marketing/marketingList/PZJZK', { rules: { discount: '70' } }],
  ['pagesStock/stockInOrder', { costShareWay: 1 }],
  ['delivery/directTransfer', { centreBatchOut: 'BO' }],
  ['storeAllocation/transfersDeliveryManage', { outBatchOut: 'BO' }],
  ['storeAllocation/transfersCheckManage', { confirmState: 'FINISH' }],
])("%s: a colleague's change of the header is noticed: %o", async (folder, header) => {
  const { serverCopy } = await openEditor(folder)
  serverCopy.rememberVersion({ voucher: {}, details: [] })
  expect(serverCopy.isRememberedVersion({ voucher: { checkTime: '2026-12-01' }, details: [] })).toBe(true)
  expect(serverCopy.isRememberedVersion({ voucher: header, details: [] })).toBe(false)
})

test.each<[folder: string, ...fields: (keyof GoodsLine)[]]>([
  ['goodsManagement/deductionRateChange', 'price', 'purchasePrice'],
  [`${adjustment}/ladderPriceAdjust`, 'price', 'purchasePrice'],
  [`${adjustment}/purchasePriceAdjust`, 'price', 'stockCost'],
  [`${adjustment}/vipPriceAdjust`, 'purchasePrice', 'pointVal'],
  ['marketing/marketingList/PMJ', 'price', 'vipPrice'],
  ['marketing/marketingList/PZJZK', 'price', 'purchasePrice'],
])('%s: a changed price is ignored if this document only displays it', async (folder, ...fields) => {
  const { serverCopy } = await openEditor(folder)
  const stored = (prices: GoodsLine) => ({ voucher: {}, details: [{ ...line, ...prices, details: [prices] }] })
  serverCopy.rememberVersion(stored({}))
  expect(fields.filter(field => !serverCopy.isRememberedVersion(stored({ [field]: 7351 })))).toEqual([])
})

test('a changed price of a product in a collection is noticed', async () => {
  const { serverCopy } = await openEditor(`${adjustment}/ladderPriceAdjust`)
  const stored = (ladderPrice1: number) => ({
    voucher: {},
    details: [{ ...line, details: [{ ...line, ladderPrice1 }] }],
  })
  serverCopy.rememberVersion(stored(5))
  expect(serverCopy.isRememberedVersion(stored(6))).toBe(false)
})

test('a quantity that a colleague moves from one line to the next is noticed, wherever these lines are', async () => {
  const { serverCopy } = await openEditor('stockManagament/inventoryOrder')
  const places = Array.from({ length: 99 }, (_, at) => at)
  const stored = (at: number, ...counts: number[]) => ({
    voucher: {},
    details: [...places, 99].map(place => ({ ...line, count: counts[place - at] ?? 3 })),
  })
  const unseen = places.filter(at => {
    serverCopy.rememberVersion(stored(at, 2, 11))
    return serverCopy.isRememberedVersion(stored(at, 12, 1))
  })
  expect(unseen).toEqual([])

  // the same if one of the two lines has no value
  const withRemarks = (...remarks: string[]) => ({ voucher: {}, details: remarks.map(remark => ({ ...line, remark })) })
  serverCopy.rememberVersion(withRemarks('急', ''))
  expect(serverCopy.isRememberedVersion(withRemarks('', '急'))).toBe(false)
})

test("if the server's version is requested twice, only the response to the later request counts", async () => {
  const answers: ((count?: number) => void)[] = []
  const saved = (count: number) => ({ voucher: {}, details: [{ ...line, count }] })
  const copy = new ServerCopy(await openEditor('storeAllocation/transfersCheckManage'), () => {
    return new Promise(resolve =>
      answers.push(count => resolve(count === undefined ? {} : { status: 2000, content: saved(count) })),
    )
  })
  const readings = [copy.fetchAndRememberDocument(), copy.fetchAndRememberDocument()]
  // the earlier response arrives last
  answers[1]!(2)
  await readings[1]
  answers[0]!(1)
  await readings[0]
  expect([1, 2].map(count => copy.isRememberedVersion(saved(count)))).toEqual([false, true])

  // if the later request fails, the server's version is unknown, so every version counts as changed
  const lost = [copy.fetchAndRememberDocument(), copy.fetchAndRememberDocument()]
  answers[2]!(3)
  answers[3]!()
  await Promise.all(lost)
  expect([2, 3, 4].map(count => copy.isRememberedVersion(saved(count)))).toEqual([false, false, false])
})
