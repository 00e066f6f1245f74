import { expect, test } from 'vitest'
import { NEW_LINE } from '@/common/voucher'
import WarehouseLocation from '@/documents/goods/WarehouseLocation.vue'
import { overlay } from '@/platform/overlay'
import { answerDialog, enterLine, openEditor, useStandInServer } from '@/testing/desk'

const desk = useStandInServer()

test.each([
  ['pagesDistribut/requireAccept', 'SL_DELIVERY'],
  ['storeAllocation/transfersCheckManage', 'SL_BRANCH_TRANSFER_DELIVERY'],
])('%s: products that have not arrived need no date, location or number of pieces', async (folder, voucherType) => {
  await desk.sendCommand('settings', { voucherType, settings: { voucherQualityPeriod: 'true' } })
  const { id } = await desk.sendCommand('document', {
    voucherType,
    voucher: { state: 'AUDIT', confirmState: 'NO', merchantId: '111', warehouseId: '1114' },
    details: [{ goodsItemId: '1053', count: 3, price: 2, amount: 0, qualityPeriod: 180, totalCheckCount: 36 }],
  })
  const page = await openEditor(folder, { id })
  await page.init()
  // If the sender has entered no amount, it is calculated as quantity × price.
  expect(Number(page.tableData[0]!.confirmAmount)).toBe(6)
  expect(await enterLine(page, page.tableData[0]!, { confirmCount: '2' })).toMatchObject({ stored: false })
  expect([overlay.toast, page.getWarehousesRequiringLocation(page.tableData[0]).length]).toEqual(['请选择生产日期', 1])
  expect(await enterLine(page, page.tableData[0]!, { confirmCount: '0' })).toMatchObject({ stored: true })
  expect(Number(page.tableData[0]?.totalCheckCount ?? 0)).toBe(0)
  // the missing product doesn't occupy its location
  const place = { locationId: 'A1', locationName: '甲一' }
  page.editGood(0, { ...page.tableData[0], ...place })
  const other = { goodsItemId: '1054', goodsId: '1014', confirmCount: '1' }
  const [isStored] = await Promise.all([
    page.confirmEdit(other, NEW_LINE),
    answerDialog(WarehouseLocation, { ...other, ...place }),
  ])
  expect(isStored).toBe(true)
})
