import { expect, test, vi } from 'vitest'
import { DateHelper, getToday } from '@/common/date-helper'
import { APPROVE, SAVE, type VoucherHeader } from '@/common/voucher'
import { answerQuestion, enterLine, openEditor, openLinePopup, useStandInServer } from '@/testing/desk'
import { printReceipt } from './receipt'
import type { WholesaleEdit } from './wholesale-edit'

vi.mock('./receipt', () => ({ printReceipt: vi.fn() }))
const desk = useStandInServer()

const header = {
  ...{ merchantId: '111', warehouseId: '1111', customerId: '5004', purchaseId: '3001' },
  ...{ salesmanId: '3301', salesmanName: '周建国', remark: '急' },
}
const goods = {
  ...{ goodsId: '1003', goodsItemId: '1043', no: '100003', name: '饼干', code: '69', unit: '包' },
  ...{ hasJoint: true, referPrice: 10, pointVal: 6, pointType: 'NORMAL_POINT' },
}
const line = { ...goods, count: 4, giftCount: 1, discount: 90, price: 9, amount: 36 }
const nextWeek = new DateHelper().add(7, 'day').format()
const batches = { batchOut: 'CK', batchOutText: '按仓库配置', batchOutWay: '' }

interface Case {
  folder: string
  /** What the user enters only in this kind of document. */
  ownHeader: VoucherHeader
  /** The header fields that only this kind of document sends. */
  sent: object
  /** The numbers of the source documents, and the texts that the receipt shows. */
  sources: VoucherHeader
  receipt: object
}
test.each<Case>([
  {
    folder: 'orderForm',
    ownHeader: { customerLinker: '老王', validTime: nextWeek },
    sent: { type: 'REFUND', hasUsed: 2 },
    sources: { originNo: 'PFX1' },
    receipt: {
      title: '批发订货单',
      warehouse: '出货仓库',
      source: '批发销售单:PFX1',
      additionalLine: `有效日期:${nextWeek}`,
    },
  },
  {
    folder: 'salesOrder',
    ownHeader: { sender: '小李' },
    sent: { type: 'SALE', purchaseVoucherIds: [], ...batches },
    sources: { purchaseVoucherIds: ['1', '2'], purchaseVoucherNos: ['PFD1', 'PFD2'] },
    receipt: { title: '批发销售单', warehouse: '出货仓库', source: '订货单:PFD1,PFD2' },
  },
  {
    folder: 'salesOrder',
    ownHeader: { sender: '小李' },
    sent: { type: 'SALE', purchaseVoucherIds: [], ...batches },
    // a saved sale that was opened again
    sources: { purchaseOrderId: '3', purchaseOrderNo: 'PFD3', purchaseVoucherNos: [] },
    receipt: { title: '批发销售单', warehouse: '出货仓库', source: '订货单:PFD3' },
  },
  {
    folder: 'salesReturnOrder',
    ownHeader: { sender: '小李' },
    sent: { type: 'REFUND', ...batches },
    sources: { saleVoucherId: '1', saleVoucherNo: 'PFX1' },
    receipt: { title: '批发退货单', warehouse: '收货仓库', source: '批发销售单:PFX1' },
  },
])('$folder: what the user has entered is sent and printed ($receipt.source)', async ({ folder, receipt, ...more }) => {
  const { ownHeader, sent, sources } = more
  const page = await openEditor<WholesaleEdit>(`wholeaseManagement/${folder}`)
  await page.init()
  await page.apply({ header: { ...header, ...ownHeader }, lines: [goods] })
  page.hasEntry = false
  await enterLine(page, goods, { count: '4', giftCount: '1', discount: '90' })

  // the deduction rate is part of the contract of a joint venture, so the user can't change it for other products
  const { visibleFields } = openLinePopup(page, { ...goods, hasJoint: false })
  expect(visibleFields.map(({ label }) => label)).not.toContain('扣点率(%)')

  await page.saveOrder(SAVE)
  const { body } = (await desk.getRequests('vouchers/create')).find(({ method }) => method === 'POST')!
  expect(body.voucher).toEqual({
    ...{ ...header, ...ownHeader, ...sent, state: 'NORMAL', stateText: '未审核', orderTime: getToday() },
  })
  expect(body.details).toEqual([{ ...line, ...(folder === 'orderForm' && { goodsName: '饼干' }) }])

  await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
  Object.assign(page.form, sources)
  const [, printButton] = page.getFooterButtons()
  expect(printButton).toMatchObject({ text: '打印', isMain: true })
  await printButton!.run()
  expect(printReceipt).toHaveBeenCalledExactlyOnceWith(receipt, page.form, page.tableData)
})

test.each([
  ['salesOrder', '订货单', { purchaseVoucherIds: ['1'] }],
  ['salesOrder', '订货单', { purchaseOrderId: '1' }],
  ['salesReturnOrder', '销售单', { saleVoucherId: '1' }],
])('%s: a document that was saved without a %s can’t get one any more', async (folder, label, sources) => {
  const page = await openEditor<WholesaleEdit>(`wholeaseManagement/${folder}`)
  await page.init()
  const sourceRow = page.headerRows.find(row => row.label === label)!
  page.form.id = '7'
  expect(sourceRow.isEnabled!(page)).toBe(false)
  Object.assign(page.form, sources)
  expect(sourceRow.isEnabled!(page)).toBe(true)
})
