import { expect, test } from 'vitest'
import { GoodsEntry } from '@/documents/editor/goods-entry'
import { SelectGoods } from '@/select-model'
import { answer, folders, openEditor, useDesk } from '@/testing/desk'

useDesk()

test.each([
  ['pagesDistribut/LSrequireGood', ''],
  ['pagesDistribut/backDistributionOrders', ''],
  // a tag's look-up names no type, but only the goods of its own come with the prices that they are sold at
  ['other/tabEntry', 'SL_PRICE_TAG_VOUCHER'],
  ['stockManagament/stockAdjust', ''],
  ['pagesStock/stockInOrder', 'SL_STORE_IN'],
  ['stockManagament/inventoryOrder', 'SL_CHECK_LR'],
])('%s picks among the goods of type "%s"', async (folder, formType) => {
  const page = await openEditor(folder)
  await page.init()
  const picked = page.selectGoods()
  expect(await answer(SelectGoods)).toMatchObject({ formType })
  await picked
})

test.each(folders)('%s picks among the goods of its own organisation', async folder => {
  const page = await openEditor(folder)
  if (!(page instanceof GoodsEntry)) return
  Object.assign(page.form, { merchantId: '111', merchants: [{ merchantId: '111' }] })
  expect({ ...page.pickerScope(), ...page.searchForm }).toMatchObject({ orgId: '111' })
})
