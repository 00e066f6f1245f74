import { expect, test } from 'vitest'
import { $http } from '@/common/http'
import {
  APPROVE,
  type DocumentRow,
  type GoodsLine,
  READ_ONLY,
  SAVE,
  type VoucherHeader,
  type VoucherLoadReply,
} from '@/common/voucher'
import type { DocumentEditMixin } from '@/documents/editor/document-edit'
import { createEditor } from '@/documents/editor/screen'
import ControlGood from '@/documents/goods/ControlGood.vue'
import type { LineField, LinePopup } from '@/documents/goods/line-popup'
import { SelectDocuments } from '@/select-model'
import {
  answerDialog,
  answerQuestion,
  enterLine,
  openEditor,
  openScreen,
  signIn,
  type TypedValues,
  typeIntoField,
  useStandInServer,
  waitForDialog,
} from '@/testing/desk'
import tasks from './delivery/procurementTasks'
import { PurchaseTask } from './delivery/procurementTasks/purchase-task'

/**
 * Follows products through chains of documents, each of which starts with the values of the previous one. The products are difficult cases:
 * boxes of 24 pieces, bananas that are sold by weight, and pens with a price of 0.0123.
 */
const desk = useStandInServer()
const [box, bananas, pens] = ['1690100000018', '2110131000003', '6901100002557'] as const
const biscuits = '6901100000034'

// ---- what the user does ----

async function createDocument(folder: string, header: VoucherHeader) {
  const page = await openEditor(folder)
  await page.init()
  await page.apply({ header })
  return page
}

async function open(folder: string, { selectId: id }: DocumentEditMixin, more = {}) {
  const page = await openEditor(folder, { id, ...more })
  await page.init()
  return page
}

/** Chooses the source documents of a new document. Fails if the stand-in server doesn't offer them. */
async function chooseSources(page: DocumentEditMixin, label: string, ...sources: DocumentEditMixin[]) {
  const picked = page.selectDkRow(page.headerRows.find(row => row.label === label)!)
  const { voucherType, query } = (await waitForDialog(SelectDocuments)).props as { voucherType: string; query: object }
  const { content } = await $http.get<{ content: DocumentRow[] }>('voucher/vouchers', { voucherType, ...query })
  const rows = sources.map(({ form }) => content?.content.find(({ no }) => no === form.no))
  expect(rows).not.toContain(undefined)
  await answerDialog(SelectDocuments, rows)
  await picked
}

/** Scans products one after the other, and types into the popup of each. */
async function scan(page: DocumentEditMixin, ...goods: (readonly [code: string, typed: TypedValues])[]) {
  if (page.hasEntry) page.goAdd()
  for (const [code, typed] of goods) {
    const scanned = page.scanGoods(code)
    const dialog = await waitForDialog(ControlGood)
    const popup = dialog.props.popup as LinePopup
    popup.setInitialValues()
    for (const [key, texts] of Object.entries(typed)) await typeIntoField(popup, key as LineField, ...[texts].flat())
    const line = await popup.changeValue('enter')
    expect(line, code).toBeDefined()
    dialog.close(line)
    await scanned
  }
}

/** Taps the lines one after the other, and types into them. */
async function put(page: DocumentEditMixin, ...lines: TypedValues[]) {
  for (const [at, typed] of lines.entries()) {
    expect(await enterLine(page, page.tableData[at]!, typed)).toMatchObject({ stored: true })
  }
}

async function approve(page: DocumentEditMixin) {
  await page.saveOrder(SAVE)
  await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
  expect(page.state).toBe(READ_ONLY)
}

/** Returns the texts of the lines as the user sees them. */
const getLineTexts = (page: DocumentEditMixin) =>
  page.tableData.map(line => {
    const { left, middle, right } = page.getColumnTexts(line)
    return [left, middle, right].join(' ')
  })

/** Returns what the stand-in server has stored: the field `count` of each line, followed by the field `amount` of the header. */
async function fetchStoredValues(
  { selectId, voucherType }: DocumentEditMixin,
  count: LineField,
  amount: 'amount' | 'confirmAmount',
) {
  const path = `voucher/vouchers/${selectId}/update`
  const { content } = await $http.get<VoucherLoadReply>(path, { voucherType })
  return [...content!.details!.map((line: GoodsLine) => Number(line[count])), content!.voucher![amount]]
}

// ---- the chains ----

test('purchasing: two orders, their receipt, and a return', async () => {
  await desk.sendCommand('settings', { voucherType: 'SL_STORE_IN', settings: { voucherQualityPeriod: 'false' } })
  const store = { merchantId: '111', warehouseId: '1111', supplierId: '2001', purchaseId: '3001' }
  const order = await createDocument('pagesStock/stockBookingOrder', store)
  await scan(
    order,
    [box, { count: '240', amount: '20000' }],
    [bananas, { count: '12.5', price: '6.8' }],
    [pens, { count: '1000', price: '0.0123' }],
  )
  const more = await createDocument('pagesStock/stockBookingOrder', store)
  await scan(more, [box, { count: '10', price: '85' }])
  for (const one of [order, more]) await approve(one)

  const receipt = await createDocument('pagesStock/stockInOrder', { purchaseId: '3001' })
  await chooseSources(receipt, '订货单', order, more)
  // the boxes of both orders arrive on one pallet
  await scan(receipt, [box, { count: ['24', '240'] }], [box, { count: '10' }])
  // the invoice has a slightly different amount for the pens, which stays when the quantity of the pens is typed again
  await scan(
    receipt,
    [bananas, { count: '12.36' }],
    [pens, { count: '1000', amount: '12.34' }],
    [pens, { count: '1000' }],
  )
  const came = ['240.000 83.3333 20000.00', '12.360 6.8000 84.05', '1000.000 0.0123 12.34', '10.000 85.0000 850.00']
  expect(getLineTexts(receipt)).toEqual(came)
  await approve(receipt)
  expect(await fetchStoredValues(receipt, 'totalCount', 'amount')).toEqual([5760, 12.36, 1000, 240, 20946.39])

  const back = await createDocument('pagesStock/stockOutOrder', { purchaseId: '3001' })
  await chooseSources(back, '入库单', receipt)
  expect(getLineTexts(back)).toEqual(came)
  await put(back, { count: '180' }, { count: '2.36' }, { count: '400' }, { count: '1' })
  expect(getLineTexts(back)).toEqual([
    '180.000 83.3333 15000.00',
    '2.360 6.8000 16.05',
    '400.000 0.0123 4.94',
    '1.000 85.0000 85.00',
  ])
  await approve(back)
  expect(back.form.amount).toBe(15105.99)
})

test('distribution: a store requests products; its centre buys and delivers them; the store counts them', async () => {
  await desk.sendCommand('settings', { voucherType: 'SL_DELIVERY', settings: { voucherQualityPeriod: 'false' } })
  const asked = await createDocument('pagesDistribut/LSrequireGood', {
    ...{ centreId: '101', merchantId: '111', warehouseId: '1111', purchaseId: '3001' },
  })
  await scan(asked, [box, { count: '3' }], [bananas, { count: '12.5' }], [pens, { count: '300' }])
  await approve(asked)

  // the task for the centre's buyer contains the bananas and pens, and the buyer adds the boxes
  const { id } = await desk.sendCommand('document', {
    voucherType: 'SL_PURCHASE_TASK',
    voucher: { state: 'AUDIT', handleState: 'PICKING', merchantId: '101', warehouseId: '1011' },
    details: [
      { goodsItemId: '1171', hasWeigh: 1, adviceCount: 12.5 },
      { goodsItemId: '1296', hasWeigh: 0, adviceCount: 300 },
    ],
  })
  const task = createEditor(PurchaseTask, openScreen('/pages/delivery/procurementTasks/add', { id }), tasks)
  await task.init()
  await scan(
    task,
    [bananas, { unitCount: '12.5', unitPrice: '6.8' }],
    [pens, { unitCount: '1000', amount: '12.34' }],
    [box, { unitCount: '3', amount: '290' }],
  )
  expect(task.tableData.map(({ count }) => Number(count))).toEqual([12.5, 1000, 3])
  await Promise.all([task.saveOrder(SAVE), answerQuestion(true)])

  const bought = await createDocument('delivery/procurementTasksAccept', { purchaseId: '3001' })
  await chooseSources(bought, '采购任务单', task)
  await scan(
    bought,
    [bananas, { confirmUnitCount: '12.36' }],
    [pens, { confirmUnitCount: ['1', '1000'] }],
    [box, { confirmUnitCount: ['2', '3'] }],
  )
  expect(getLineTexts(bought)).toEqual([
    '验收:12.360 6.8000 84.05',
    '验收:1000.000 0.0123 12.34',
    '验收:3.000 96.6667 290.00',
  ])
  await approve(bought)
  expect(await fetchStoredValues(bought, 'confirmTotalCount', 'confirmAmount')).toEqual([12.36, 1000, 72, 386.39])

  const sent = await createDocument('pagesDistribut/distributionOrders', {
    ...{ centreId: '101', centreWarehouseId: '1011', purchaseId: '3101' },
  })
  await chooseSources(sent, '要货单', asked)
  expect(sent.tableData).toMatchObject([{ count: 3 }, { count: 12.5 }, { count: 300 }])
  await put(sent, { amount: '290' }, { count: '12.36', price: '7' }, { price: '0.0123' })
  expect(getLineTexts(sent)).toEqual(['3.000 96.6667 290.00', '12.360 7.0000 86.52', '300.000 0.0123 3.69'])
  await approve(sent)

  const came = await open('pagesDistribut/requireAccept', sent)
  expect(getLineTexts(came)).toEqual(['3.000  3.000', '12.360  12.360', '300.000  300.000'])
  await put(came, { confirmCount: '2' }, {}, { confirmCount: '0' })
  for (const action of [SAVE, APPROVE] as const) await Promise.all([came.saveOrder(action), answerQuestion(true)])
  expect(await fetchStoredValues(came, 'confirmCount', 'confirmAmount')).toEqual([2, 12.36, 0, 279.85])
})

test('distribution: a centre orders from a supplier, who delivers to the store and takes some products back', async () => {
  await desk.sendCommand('settings', {
    voucherType: 'SL_SUPPLIER_DELIVERY_IN',
    settings: { voucherQualityPeriod: 'false' },
  })
  const order = await createDocument('delivery/purchaseSupplier', {
    ...{ centreId: '101', merchantId: '111', warehouseId: '1111', supplierId: '2001', purchaseId: '3001' },
  })
  await scan(
    order,
    [box, { count: '240', amount: '20000' }],
    [bananas, { count: '12.5', price: '6.8' }],
    [pens, { count: '1000', amount: '12.34' }],
  )
  expect(getLineTexts(order)).toEqual(['240.000 83.3333 20000.00', '12.500 6.8000 85.00', '1000.000 0.0123 12.34'])
  await approve(order)

  // the store sees the prices of its centre; the amounts for the supplier are calculated in the background
  const came = await createDocument('pagesDistribut/requireSupplier', { purchaseId: '3001' })
  await chooseSources(came, '订货单', order)
  await scan(came, [box, { count: '180' }], [bananas, { count: '12.36' }], [pens, { count: ['1', '1000'] }])
  await approve(came)
  expect(await fetchStoredValues(came, 'totalCount', 'amount')).toEqual([4320, 12.36, 1000, 15096.39])

  const back = await createDocument('pagesDistribut/refundSupplier', { purchaseId: '3001' })
  await chooseSources(back, '入库单', came)
  await put(back, { count: '90' }, { count: '2.36' }, { count: '400' })
  await approve(back)
  expect(await fetchStoredValues(back, 'totalCount', 'amount')).toEqual([2160, 2.36, 400, 7520.99])
})

test('transfers: a store requests products from another one, counts what arrives, and both agree on the result', async () => {
  const asked = await createDocument('storeAllocation/transfersApplyManage', {
    ...{ merchantId: '111', warehouseId: '1111', outMerchantId: '112', outWarehouseId: '1121' },
    ...{ schemeId: '1', purchaseId: '3001' },
  })
  await scan(
    asked,
    [box, { count: '3', price: '100' }],
    [bananas, { count: '12.5', price: '6.8' }],
    [pens, { count: '30', price: '0.0123' }],
    [biscuits, { count: '5' }],
  )
  await approve(asked)

  await signIn('800002')
  const sent = await createDocument('storeAllocation/transfersDeliveryManage', {})
  await chooseSources(sent, '申请单', asked)
  // the other store displays two decimals
  expect(getLineTexts(sent).slice(0, 3)).toEqual(['3.00 100.00 300.00', '12.50 6.80 85.00', '30.00 0.01 0.37'])
  await put(sent, { amount: '290' }, { count: '12.25' })
  // the other store has no biscuits left
  const gone = sent.tableData[3]!
  expect(sent.canDeleteLine(gone)).toBe(true)
  await Promise.all([sent.deleteOne(gone), answerQuestion(true)])
  await approve(sent)

  await signIn()
  const came = await open('storeAllocation/transfersCheckManage', sent)
  expect(getLineTexts(came)).toEqual(['3.000 96.6667 290.00', '12.250 6.8000 83.30', '30.000 0.0123 0.37'])
  await put(came, { confirmCount: '2' }, { confirmCount: '0' }, { confirmCount: '29' })
  expect(getLineTexts(came)).toEqual(['2.000 96.6667 193.33', '0.000 6.8000 0.00', '29.000 0.0123 0.36'])
  await came.saveOrder(SAVE)
  await Promise.all([came.saveOrder(APPROVE), answerQuestion(true).then(() => answerQuestion(true))])
  expect(await fetchStoredValues(came, 'totalCheckCount', 'confirmAmount')).toEqual([48, 0, 29, 193.69])

  await signIn('800002')
  const review = await open('storeAllocation/transfersDeliveryManage', sent, { confirm: 'true' })
  await put(review, { count: '2', amount: '180' }, { count: '0' }, { count: '29' })
  for (const action of [SAVE, APPROVE] as const) await Promise.all([review.saveOrder(action), answerQuestion(true)])
  expect(await fetchStoredValues(review, 'stockCount', 'amount')).toEqual([48, 0, 29, 180.36])
  expect(await fetchStoredValues(review, 'totalCheckCount', 'confirmAmount')).toEqual([48, 0, 29, 180.36])
})

test('wholesale: a customer orders, buys, returns some products, and pays', async () => {
  const order = await createDocument('wholeaseManagement/orderForm', {
    ...{ merchantId: '111', warehouseId: '1111', customerId: '5004', purchaseId: '3001' },
  })
  await scan(
    order,
    [box, { count: '12', amount: '1000' }],
    [bananas, { count: '9.5', price: '7.3' }],
    [pens, { count: '1000', price: '0.0123' }],
  )
  await approve(order)

  const sale = await createDocument('wholeaseManagement/salesOrder', { purchaseId: '3001' })
  await chooseSources(sale, '订货单', order)
  expect(getLineTexts(sale)).toEqual(['12.000 83.3333 1000.00', '9.500 7.3000 69.35', '1000.000 0.0123 12.30'])
  await put(sale, { count: ['1', '12'] }, { count: '9.36' }, { count: '900' })
  const sold = ['12.000 83.3333 1000.00', '9.360 7.3000 68.33', '900.000 0.0123 11.07']
  expect(getLineTexts(sale)).toEqual(sold)
  await approve(sale)

  const back = await createDocument('wholeaseManagement/salesReturnOrder', { purchaseId: '3001' })
  await chooseSources(back, '销售单', sale)
  expect(getLineTexts(back)).toEqual(sold)
  await put(back, { count: '2' }, { count: '1.5' }, { count: '400' })
  await back.saveOrder(SAVE)
  // the customer returns one more box
  await put(back, { count: '3' })
  expect(getLineTexts(back)).toEqual(['3.000 83.3333 250.00', '1.500 7.3000 10.95', '400.000 0.0123 4.92'])
  await approve(back)

  const paid = await createDocument('wholeaseManagement/clienteleSettle', {
    ...{ merchantId: '111', customerId: '5004', purchaseId: '3001', payNo: '01', payName: '现金' },
  })
  await paid.goAdd()
  expect(paid.tableData.map(({ name, currentAmount }) => [name, currentAmount])).toEqual([
    [sale.form.no, 1079.4],
    [back.form.no, -265.87],
  ])
  await paid.saveOrder(SAVE)
  await paid.saveOrder(APPROVE)
  expect(paid.form).toMatchObject({ state: 'AUDIT', payAmount: 813.53, unpaidMoney: 0 })
})
