import { expect, test } from 'vitest'
import { GoodsEntry } from '@/documents/editor/goods-entry'
import { SelectGoods } from '@/select-model'
import { answerDialog, editorFolders, openEditor, useStandInServer } from '@/testing/desk'

useStandInServer()

test.each([
  ['pagesDistribut/LSrequireGood', ''],
  ['pagesDistribut/backDistributionOrders', ''],
  // for price tags, the picker must send this type, because otherwise the products would come without their retail prices
  ['other/tabEntry', 'SL_PRICE_TAG_VOUCHER'],
  ['stockManagament/stockAdjust', ''],
  ['pagesStock/stockInOrder', 'SL_STORE_IN'],
  ['stockManagament/inventoryOrder', 'SL_CHECK_LR'],
])('%s opens the product picker with the type "%s"', async (folder, formType) => {
  const page = await openEditor(folder)
  await page.init()
  const picked = page.selectGoods()
  expect(await answerDialog(SelectGoods)).toMatchObject({ formType })
  await picked
})

test.each(editorFolders)("%s only offers products of the document's organisation", async folder => {
  const page = await openEditor(folder)
  if (!(page instanceof GoodsEntry)) return
  Object.assign(page.form, { merchantId: '111', merchants: [{ merchantId: '111' }] })
  expect({ ...page.getProductPickerFilters(), ...page.searchForm }).toMatchObject({ orgId: '111' })
})
