import { expect, test } from 'vitest'
import { GoodsEntry } from '@/documents/editor/goods-entry'
import { SelectGoods } from '@/select-model'
import { answerDialog, editorFolders, openEditor, useStandInServer } from '@/testing/desk'

const desk = useStandInServer()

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

const fieldNames = [
  ...['merchantId', 'centreId', 'outMerchantId', 'supplierId', 'customerId', 'schemeId', 'checkVoucherId'],
  ...['warehouseId', 'centreWarehouseId', 'inWarehouseId', 'outWarehouseId'],
]
/** The header fields that can limit a search. Each value is the field's name, so that the requests show where it is used. */
const header = {
  ...Object.fromEntries(fieldNames.map(name => [name, `{${name}}`])),
  merchants: [{ merchantId: '{merchants}' }],
}

const HOW_TO_UPDATE = `The requests that look up a scanned code have changed. If the new ones are right, update the table:
npx vitest run src/pages/goods-search.test.ts -u`

test('the requests that look up a scanned code are those in scan-requests.txt', async () => {
  const foldersByRequest = new Map<string, string[]>()
  for (const folder of editorFolders) {
    const page = await openEditor(folder)
    if (!(page instanceof GoodsEntry)) continue
    await page.init()
    Object.assign(page.form, header)
    const earlier = (await desk.getRequests('')).length
    await page.getScanGoods('{code}')
    const requests = (await desk.getRequests('')).slice(earlier)
    const text = requests.map(({ path, query }) => `${path}?${decodeURIComponent(String(new URLSearchParams(query)))}`)
    const request = text.join('\n') || 'none: the code is only looked up in the lines'
    foldersByRequest.set(request, [...(foldersByRequest.get(request) ?? []), folder])
  }
  const table = [...foldersByRequest].map(([request, folders]) => `${request}\n    ${folders.sort().join('\n    ')}\n`)
  await expect(table.sort().join('\n'), HOW_TO_UPDATE).toMatchFileSnapshot('scan-requests.txt')
})
