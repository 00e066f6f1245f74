import { expect, test } from 'vitest'
import { getUserInfo } from '@/common/session'
import { APPROVE, type GoodsLine, NEW_LINE, SAVE, SAVED, type VoucherHeader } from '@/common/voucher'
import AuditLogs from '@/documents/audit/AuditLogs.vue'
import type { DocumentEditMixin } from '@/documents/editor/document-edit'
import ControlGood from '@/documents/goods/ControlGood.vue'
import GoodsNoCount from '@/documents/goods/GoodsNoCount.vue'
import type { LinePopup } from '@/documents/goods/line-popup'
import { dialogs } from '@/platform/dialogs'
import { screens } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import QuestionDialog from '@/platform/QuestionDialog.vue'
import { storage } from '@/platform/storage'
import { SelectBatch, SelectDocuments, SelectGoods, SelectMerchant, SelectWarehouse } from '@/select-model'
import {
  answerDialog,
  answerQuestion,
  openEditor,
  pressKeys,
  typeIntoField,
  useStandInServer,
  waitForDialog,
} from '@/testing/desk'

const desk = useStandInServer()

const header: VoucherHeader = {
  ...{ merchantId: '111', merchantName: '人民路店', warehouseId: '1111', warehouseName: '门店仓' },
  ...{ purchaseId: '3001', purchaseName: '陈文静' },
}
const biscuit: GoodsLine = {
  ...{ goodsId: '1003', goodsItemId: '1043', no: '100003', code: '6901100000027', name: '饼干' },
  ...{ count: '1.333', price: 2.35, stockCost: 2.3, ratio: 12 },
}
const other: GoodsLine = { ...biscuit, goodsId: '1004', goodsItemId: '1044', no: '100004' }
other.code = '6901100000034,6901000010003'

async function createFilledDocument(family: string, lines: GoodsLine[] = [], more: VoucherHeader = {}) {
  const page = await openEditor(`stockManagament/${family}`)
  await page.init()
  await page.apply({ header: { ...header, ...more }, lines })
  page.hasEntry = false
  return page
}

const pick = (page: DocumentEditMixin, label: string) =>
  page.selectDkRow(page.headerRows.find(row => row.label === label)!)

/** Waits for the line popup and returns it. */
async function waitForPopup() {
  const { popup } = (await waitForDialog(ControlGood)).props as unknown as { popup: LinePopup }
  return popup
}

test.each<[string, string, Partial<GoodsLine>, number]>([
  ['the barcode of a product in the document opens its line', '6901100000034', { no: '100004', count: '1.333' }, 1],
  ['the last digits of a barcode open the first line that has them', '34', { no: '100004' }, 1],
  ['the number of a product in the document opens its line', '100003', { no: '100003' }, 0],
  [
    'a product with exactly this number is preferred to a line whose barcode contains it',
    '100001',
    { no: '100001', count: 0 },
    NEW_LINE,
  ],
  ['a product that is not in the document gets a new line', '6901100000003', { no: '100001', count: 0 }, NEW_LINE],
])('quick count: %s', async (_, code, item, index) => {
  const page = await createFilledDocument('fastCheck', [biscuit, other])
  const scanned = page.scanGoods(code)
  const opened = await waitForPopup()
  expect([opened.goodMsg, opened.operation.index]).toMatchObject([item, index])
  // the count of a second shelf doesn't replace the first one unnoticed
  opened.focusInitialField()
  await pressKeys(opened, '7')
  expect(opened.goodMsg.count).toBe(index === NEW_LINE ? '7' : '1.333')
  dialogs[0]?.close()
  await scanned
})

test('count for a plan: if the line of a product has a batch and a count of 0, scanning the product again adds a line', async () => {
  const page = await createFilledDocument('inventoryOrder', [{ ...biscuit, count: 0, batchId: '1', batchNo: 'PC1' }])
  const scanned = page.scanGoods(biscuit.code)
  expect(await answerQuestion(true)).toBe('当前商品已存在,您确定要添加吗?')
  expect((await waitForPopup()).operation.index).toBe(NEW_LINE)
  dialogs[0]?.close()
  await scanned
})

test('quick count: without a connection, the last digits of a barcode still open a line of the document', async () => {
  const page = await createFilledDocument('fastCheck', [biscuit, other])
  await desk.sendCommand('on', { path: 'selectGoods', drop: true })
  await page.scanGoods('999')
  expect([overlay.toast, dialogs]).toEqual(['查询失败：999', []])
  // neither does another product that merely contains the code replace the line
  const content = [{ ...biscuit, goodsItemId: '1049', no: '103400', code: '' }]
  await desk.sendCommand('on', { path: 'selectGoods', reply: { status: 2000, success: true, content: { content } } })
  const similar = page.scanGoods('034')
  expect((await waitForPopup()).operation.index).toBe(1)
  dialogs[0]?.close()
  await similar
  await desk.sendCommand('on', { path: 'selectGoods', drop: true })
  const scanned = page.scanGoods('034')
  expect((await waitForPopup()).operation.index).toBe(1)
  dialogs[0]?.close()
  await scanned
  // after the session has ended, the popup must not cover the sign-in screen
  await desk.sendCommand('on', { path: 'selectGoods', drop: true })
  const late = page.scanGoods('034')
  await expect.poll(() => overlay.spinners).toHaveLength(1)
  for (const leave of screens[0]!.onLeave) leave()
  await late
  expect(dialogs).toEqual([])
})

test('quick count: choosing a product again opens its line without a question', async () => {
  // the first line contains another package of the same product
  const page = await createFilledDocument('fastCheck', [{ ...biscuit, goodsItemId: '1099' }, biscuit])
  const picked = page.selectGoods()
  const { props, close } = await waitForDialog(SelectGoods)
  expect(await (props.submitChoice as (row: GoodsLine) => Promise<boolean>)(biscuit)).toBe(true)
  close({ ...biscuit, count: undefined })
  expect((await waitForPopup()).operation).toMatchObject({ index: 1, item: { count: '1.333' } })
  dialogs[0]?.close()
  await picked
})

test('a count does not change the price; choosing a batch sets the price and the production date', async () => {
  const page = await createFilledDocument('fastCheck', [biscuit], { warehouseId: '1113', hasBatch: true })
  const line = page.control({ item: biscuit, type: 'edit', index: 0 })
  line.setInitialValues()
  await typeIntoField(line, 'count', '1.5')
  expect(line.visibleFields.map(({ key, format }) => format(line.goodMsg[key]))).toEqual(['1.500', '18.000'])
  await line.changeValue('enter')
  expect(page.tableData).toMatchObject([{ count: '1.5', price: 2.35 }])
  expect(page.tableData[0]).not.toHaveProperty('amount')
  // the batch is optional, because it isn't printed on every product
  await page.saveOrder(SAVE)
  expect(overlay.toast).toBe('保存成功')

  const batch = { id: '7', batchNo: 'PC7', count: 12.5, price: 2.4, productTime: '2026-12-01' }
  await Promise.all([line.getLineTexts().at(-1)?.openPicker?.(), answerDialog(SelectBatch, batch)])
  expect([line.goodMsg, line.hasFixedProductionDate]).toMatchObject([{ price: 2.4, productTime: '2026-12-01' }, true])
  await page.saveOrder(SAVE)
  expect(page.state).toBe(SAVED)
  page.settingForm.batchOut = false
  expect(line.getLineTexts()).toEqual([])
})

test('the value of a quick count is hidden from users who may not see costs', async () => {
  const page = await createFilledDocument('fastCheck', [{ ...biscuit, count: '2' }])
  expect(page.totals[1]?.text).toBe('4.60')
  storage.setJson('info', { ...getUserInfo(), excludePrices: ['COST_PRICE'] })
  expect(page.totals[1]?.text).toBe('--')
})

test('a plan sets organisation and warehouse; lines stay, but lose location and batch if the warehouse changes', async () => {
  const placed = { ...biscuit, locationId: 'A1', batchNo: 'P1' }
  const preVoucherInfos = '[{"id":"7","no":"YP7"}]'
  const page = await createFilledDocument('inventoryOrder', [placed], { preVoucherInfos })
  const moving = { warehouseId: '1114', warehouseName: '周转仓', locationManage: 2, hasBatch: true }
  const plan = {
    id: '9',
    no: 'PD9',
    merchantId: '111',
    merchantName: '人民路店',
    planType: { key: 'YY', text: '营业盘点' },
  }
  await Promise.all([
    pick(page, '盘点批号'),
    answerDialog(SelectDocuments, [{ ...plan, ...moving, warehouseId: '1111', warehouseName: '门店仓' }]),
  ])
  expect(page.tableData).toEqual([placed])
  const [, , question] = await Promise.all([
    pick(page, '盘点批号'),
    answerDialog(SelectDocuments, [{ ...plan, id: '10', ...moving, batchOutWay: { key: 'BO' } }]),
    answerDialog(QuestionDialog, true),
  ])
  expect(question).toMatchObject({
    text: '已录入的商品将计入人民路店的周转仓，已选择的库位和批次会清除，是否继续?',
    isDestructive: true,
  })
  expect(page.form).toMatchObject({
    ...{ checkVoucherId: '10', checkVoucherNo: 'PD9', planType: 'YY', planTypeText: '营业盘点' },
    ...{ ...moving, warehouseBatchOutWay: 'BO' },
  })
  expect(page.tableData).toMatchObject([{ count: '1.333', locationId: '', batchNo: '' }])
  // the pre-counts stay chosen, because the document still has their lines
  expect(page.form.preVoucherInfos).toBe(preVoucherInfos)

  await Promise.all([
    pick(page, '盘点仓库'),
    answerDialog(SelectWarehouse, { id: '1111', name: '门店仓' }),
    answerQuestion(true),
  ])
  expect([page.form.checkVoucherId, page.tableData.length, page.form.purchaseId]).toEqual([undefined, 0, '3001'])
  await Promise.all([
    pick(page, '盘点机构'),
    answerDialog(SelectMerchant, { id: '112', name: '解放路店' }),
    answerQuestion(true),
  ])
  expect(page.form).toMatchObject({ merchantId: '112', warehouseId: '', purchaseId: '', planTypeText: '' })
})

test('only open plans can be chosen; if the shop closes for the count, the stock must also be locked', async () => {
  const page = await createFilledDocument('inventoryOrder')
  const choice = pick(page, '盘点批号')
  const { props, close } = await waitForDialog(SelectDocuments)
  const rows = [
    ['NOAUDIT', 'YY', false],
    ['NOAUDIT', 'TY', true],
    ['NOAUDIT', 'TY', false],
    ['AUDIT', 'YY', true],
  ].map(([state, planType, hasLock]) => ({ state: { key: state }, planType: { key: planType }, hasLock }))
  expect(rows.map(props.isDisabled as (row: object) => boolean)).toEqual([false, false, true, true])
  // without lines, another warehouse needs no question
  close([{ id: '9', no: 'PD9', merchantId: '111', warehouseId: '1114' }])
  await choice
  expect(page.form).toMatchObject({ checkVoucherNo: 'PD9', warehouseId: '1114' })
})

test('pre-counts replace the lines after a question, but not if their lines cannot be loaded', async () => {
  const { id, no } = await desk.sendCommand('document', {
    voucherType: 'SL_CHECK_PRE',
    voucher: header,
    details: [{ goodsItemId: '1044', count: 3 }],
  })
  const page = await createFilledDocument('inventoryOrder', [biscuit], { checkVoucherId: '9' })
  const take = () => Promise.all([pick(page, '预盘单'), answerDialog(SelectDocuments, [{ id, no }])])
  await desk.sendCommand('on', { path: 'selectCheckPreGoods', reply: { status: 500, message: '服务器繁忙' } })
  await take()
  expect([overlay.toast, page.tableData, page.form.preVoucherInfos]).toEqual(['服务器繁忙', [biscuit], undefined])

  await Promise.all([take(), answerQuestion(true)])
  expect(page.tableData).toMatchObject([{ goodsItemId: '1044', count: 3 }])
  expect((await desk.getRequests('selectCheckPreGoods')).at(-1)?.query).toEqual({ voucherId: '9', perIds: id })
  await page.saveOrder(SAVE)
  const again = pick(page, '预盘单')
  expect(await answerDialog(SelectDocuments)).toMatchObject({
    ...{ chosen: [{ id, no }], allowsMultiple: true, noDates: true },
    // pre-counts that another count has already used are not offered
    query: { noCheckVoucher: true, state: 'AUDIT' },
  })
  await again
})

test('products with a count of 0 are saved, but removed before an approval, which fails if the plan has ended', async () => {
  const plan = await desk.sendCommand('document', { voucherType: 'SL_CHECK_PLAN', voucher: header })
  const uncounted = { ...other, count: '0' }
  const page = await createFilledDocument('inventoryOrder', [uncounted], {
    checkVoucherId: plan.id,
    checkVoucherNo: plan.no,
  })
  await page.saveOrder(SAVE)
  const refused = page.saveOrder(APPROVE)
  expect(await answerQuestion(true)).toBe('当前存在盘点数量为0的商品,是否确认过滤后审核')
  await refused
  expect([overlay.toast, page.tableData.length, page.state]).toEqual(['请录入商品', 1, SAVED])

  page.editGood(NEW_LINE, biscuit)
  await page.saveOrder(SAVE)
  await desk.sendCommand('on', { path: 'audit', reply: { status: 500, message: '盘点批号已结束' } })
  const closed = page.saveOrder(APPROVE)
  await answerQuestion(true)
  expect(await answerQuestion(true)).toBe('单据审核后不可编辑，确定审核此单据吗?')
  await closed
  expect([overlay.toast, page.tableData.length, page.state]).toEqual(['盘点批号已结束', 1, SAVED])

  await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
  expect([page.state, page.tableData]).toMatchObject(['3', [{ no: '100003', count: '1.333' }]])
})

test('approving a read-only count asks about products with a count of 0, but keeps all lines', async () => {
  const centre = { merchantId: '100', warehouseId: '1001' }
  const plan = await desk.sendCommand('document', { voucherType: 'SL_CHECK_PLAN', voucher: centre })
  const { id } = await desk.sendCommand('document', {
    voucherType: 'SL_CHECK_LR',
    voucher: { ...header, ...centre, checkVoucherId: plan.id, checkVoucherNo: plan.no },
    details: [
      { goodsItemId: '1043', count: 3 },
      { goodsItemId: '1044', count: 0 },
    ],
  })
  const page = await openEditor('stockManagament/inventoryOrder', { id, show: '1' })
  await page.init()
  const decide = (state: 1 | 2) =>
    Promise.all([
      page.getFooterButtons()[1]!.run(),
      answerDialog(AuditLogs, { state, refuseReason: state === 2 ? '漏盘' : '' }),
    ])
  const approving = decide(1)
  expect(await answerDialog(GoodsNoCount)).toMatchObject({
    title: '盘点',
    keeps: true,
    tableData: [{ goodsItemId: '1044' }],
  })
  await approving
  expect(await desk.getRequests('/audit')).toEqual([])
  await Promise.all([decide(1), answerDialog(GoodsNoCount, true)])
  expect([page.form.state, page.tableData.length, (await desk.getRequests('vouchers/create')).length]).toEqual([
    'REVIEW',
    2,
    0,
  ])
})
