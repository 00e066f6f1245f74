import { expect, test, vi } from 'vitest'
import { getToday } from '@/common/date-helper'
import { APPROVE, SAVE, type VoucherHeader } from '@/common/voucher'
import { answerQuestion, enterLine, openEditor, useStandInServer } from '@/testing/desk'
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
const batches = { batchOut: 'CK', batchOutText: '按仓库配置', batchOutWay: '' }

interface Case {
  folder: string
  /** The word for the document in the labels of the line popup. */
  word: string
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
    ...{ folder: 'orderForm', word: '订货', ownHeader: { customerLinker: '老王', validTime: '2027-02-01' } },
    sent: { type: 'REFUND', hasUsed: 2 },
    sources: { originNo: 'PFX1' },
    receipt: {
      ...{
        title: '批发订货单',
        warehouse: '出货仓库',
        source: '批发销售单:PFX1',
        additionalLine: '有效日期:2027-02-01',
      },
    },
  },
  {
    ...{ folder: 'salesOrder', word: '批发', ownHeader: { sender: '小李' } },
    sent: { type: 'SALE', purchaseVoucherIds: [], ...batches },
    sources: { purchaseVoucherIds: ['1', '2'], purchaseVoucherNos: ['PFD1', 'PFD2'] },
    receipt: { title: '批发销售单', warehouse: '出货仓库', source: '订货单:PFD1,PFD2' },
  },
  {
    ...{ folder: 'salesOrder', word: '批发', ownHeader: { sender: '小李' } },
    sent: { type: 'SALE', purchaseVoucherIds: [], ...batches },
    // a saved sale that was opened again
    sources: { purchaseOrderId: '3', purchaseOrderNo: 'PFD3', purchaseVoucherNos: [] },
    receipt: { title: '批发销售单', warehouse: '出货仓库', source: '订货单:PFD3' },
  },
  {
    ...{ folder: 'salesReturnOrder', word: '退货', ownHeader: { sender: '小李' } },
    sent: { type: 'REFUND', ...batches },
    sources: { saleVoucherId: '1', saleVoucherNo: 'PFX1' },
    receipt: { title: '批发退货单', warehouse: '收货仓库', source: '批发销售单:PFX1' },
  },
])('$folder: what the user has entered is shown, sent and printed ($receipt.source)', async one => {
  const { folder, word, ownHeader, sent, sources, receipt } = one
  const page = await openEditor<WholesaleEdit>(`wholeaseManagement/${folder}`)
  await page.init()
  await page.apply({ header: { ...header, ...ownHeader }, lines: [goods] })
  page.hasEntry = false
  await enterLine(page, goods, { count: '4', giftCount: '1', discount: '90' })

  const [entered] = page.tableData
  const popup = page.control({ item: entered!, type: 'edit', index: 0 })
  const fields = popup.visibleFields.map(({ key, label, format }) => [label, format(entered![key])])
  const texts = popup.getLineTexts().map(({ label, text }) => [label, text])
  expect([popup.title, Object.fromEntries([...fields, ...texts])]).toEqual([
    `设定${word}数量`,
    {
      ...{ 参考价: '10.0000', [`${word}数量`]: '4.000', 赠送数量: '1.000', '折扣率(%)': '90.00' },
      ...{ [`${word}单价`]: '9.0000', 金额小计: '36.00' },
      // an order has no deduction rate
      ...(folder !== 'orderForm' && { '扣点率(%)': '6.00' }),
    },
  ])
  // the deduction rate is part of the contract of a joint venture, so the user can't change it for other products
  const otherPopup = page.control({ item: { ...entered, hasJoint: false }, type: 'edit', index: 0 })
  expect(otherPopup.visibleFields.map(({ label }) => label)).not.toContain('扣点率(%)')
  expect(page.getColumnTexts(entered!)).toEqual({ left: '4.000', middle: '9.0000', right: '36.00' })

  expect(page.getFooterButtons().map(({ text }) => text)).toEqual(['返回', '审核', '保存'])
  await page.saveOrder(SAVE)
  const { body } = (await desk.getRequests('vouchers/create')).find(({ method }) => method === 'POST')!
  expect(body.voucher).toEqual({
    ...{ ...header, ...ownHeader, ...sent, state: 'NORMAL', stateText: '未审核', orderTime: getToday() },
  })
  expect(body.details).toEqual([{ ...line, ...(folder === 'orderForm' && { goodsName: '饼干' }) }])

  await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
  // a document that was saved without source documents can't get any later
  const sourceRow = page.headerRows.find(({ label }) => label === '订货单' || label === '销售单')
  expect(sourceRow?.isEnabled?.(page)).toBe(sourceRow && false)
  Object.assign(page.form, sources)
  expect(sourceRow?.isEnabled?.(page)).toBe(sourceRow && true)
  const [, printButton] = page.getFooterButtons()
  expect(printButton).toMatchObject({ text: '打印', isMain: true })
  await printButton!.run()
  expect(printReceipt).toHaveBeenCalledExactlyOnceWith(receipt, page.form, page.tableData)
})
