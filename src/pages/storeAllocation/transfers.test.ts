import { expect, test, vi } from 'vitest'
import { APPROVE, type DocumentRow, EDITING, type GoodsLine, NEW_LINE, READ_ONLY, SAVE, SAVED } from '@/common/voucher'
import ControlGood from '@/documents/goods/ControlGood.vue'
import DkCkOdGoods from '@/documents/goods/DkCkOdGoods.vue'
import GoodsNoCount from '@/documents/goods/GoodsNoCount.vue'
import type { LinePopup } from '@/documents/goods/line-popup'
import WarehouseLocation from '@/documents/goods/WarehouseLocation.vue'
import { createDocumentList } from '@/documents/list/document-list'
import { dialogs } from '@/platform/dialogs'
import { screens, setUpNavigation } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import QuestionDialog from '@/platform/QuestionDialog.vue'
import { storage } from '@/platform/storage'
import {
  SelectBatch,
  SelectCustomer,
  SelectDocuments,
  SelectGoods,
  SelectMerchant,
  SelectWarehouse,
} from '@/select-model'
import {
  answerDialog,
  answerQuestion,
  enterLine,
  openEditor,
  openLinePopup,
  openScreen,
  typeIntoField,
  useStandInServer,
  waitForDialog,
} from '@/testing/desk'
import type TransferRequest from './transfersApplyManage/add'
import applications from './transfersApplyManage/index'
import type TransferAcceptance from './transfersCheckManage/add'
import acceptances from './transfersCheckManage/index'
import type TransferDelivery from './transfersDeliveryManage/add'
import deliveries from './transfersDeliveryManage/index'
import requests from './transfersHandle/index'

const desk = useStandInServer()
const [apply, delivery] = ['SL_BRANCH_TRANSFER_APPLY', 'SL_BRANCH_TRANSFER_DELIVERY']

// only the sender's warehouse has batches and changing locations
const stores = {
  ...{ merchantId: '111', merchantName: '人民路店', warehouseId: '1111', warehouseName: '门店仓' },
  ...{ outMerchantId: '112', outMerchantName: '解放路店', outWarehouseId: '1124', outWarehouseName: '周转仓' },
  ...{ schemeId: '1', schemeName: '同城调拨', purchaseId: '3001' },
}
const wafers: GoodsLine = { goodsItemId: '1053', count: 3, price: 2 }
const biscuits: GoodsLine = { goodsItemId: '1055', count: 2, price: 5 }

const put = (voucherType: string, voucher: object = {}, details = [wafers, biscuits]) =>
  desk.sendCommand('document', { voucherType, voucher: { ...stores, state: 'AUDIT', ...voucher }, details })
const question = '单据审核后不可编辑，确定审核此单据吗?'
// the server can send 0 for an amount that nobody has entered
const createApplication = (voucher = {}) =>
  put(apply!, { hasNoDelivery: true, deliveryState: 'NO', deliverVoucherId: '0', ...voucher }, [
    { ...wafers, amount: 0 },
    biscuits,
  ])

async function opened<Page extends { init(): Promise<boolean> }>(folder: string, query = {}): Promise<Page> {
  const page = await openEditor<Page>(`storeAllocation/${folder}`, query)
  await page.init()
  return page
}
const row = (page: TransferRequest | TransferDelivery | TransferAcceptance, label: string) =>
  page.headerRows.find(row => row.label === label)!
const getLastSaved = async (path: string) =>
  (await desk.getRequests(path)).filter(({ method }) => method === 'POST').at(-1)?.body

test('a store applies for products of another store; changing a store clears the fields that depend on it', async () => {
  const page = await opened<TransferRequest>('transfersApplyManage')
  const pick = (label: string) => page.selectDkRow(row(page, label))
  const choose = (label: string, picker: object, choice: object) =>
    Promise.all([pick(label), answerDialog(picker, choice)])
  await choose('调入机构', SelectMerchant, { id: '111', name: '人民路店' })
  await choose('调入仓库', SelectWarehouse, { id: '1111', name: '门店仓' })
  await choose('调出机构', SelectMerchant, { id: '112', name: '解放路店' })
  await choose('调出仓库', SelectWarehouse, { id: '1124', name: '周转仓', locationManage: 2, hasBatch: true })
  page.goAdd()
  expect([overlay.toast, page.hasEntry]).toEqual(['请先选择门店调拨分组方案', true])

  const schemes = pick('调拨分组')
  const { valueList } = (await waitForDialog(SelectCustomer)).props as { valueList: { text: string }[] }
  expect(valueList.map(({ text }) => text)).toEqual(['同城调拨', '解放路店直供'])
  await answerDialog(SelectCustomer, valueList[1])
  await schemes
  page.goAdd()

  const scanned = page.scanGoods('100013')
  const popup = (await waitForDialog(ControlGood)).props.popup as LinePopup
  popup.setInitialValues()
  expect(popup.goodMsg).toMatchObject({ price: popup.goodMsg.deliveryPrice, outLocationId: '', locationId: '' })
  await typeIntoField(popup, 'count', '3')
  await typeIntoField(popup, 'price', '0.333', 'enter')
  dialogs[0]?.close()
  await scanned
  expect(page.tableData).toMatchObject([{ count: '3', price: '0.3330', amount: '1.00', stockCount: '3.0000' }])
  expect(openLinePopup(page, page.tableData[0]!).goodMsg.price).toBe('0.3330')

  // the lookup by code sends the document type, the product picker sends "BRANCH_TRANSFER"
  const between = { merchantId: '111', warehouseId: '1111', outMerchantId: '112', outWarehouseId: '1124' }
  const [{ query } = {}] = await desk.getRequests('goods/selectGoods')
  expect(query).toMatchObject({ code: '100013', type: apply, transferSchemeId: '111112', bigType: '0', ...between })
  const [, { formType, searchForm }] = await Promise.all([page.selectGoods(), answerDialog(SelectGoods)])
  expect([formType, searchForm]).toMatchObject(['BRANCH_TRANSFER', { transferSchemeId: '111112', ...between }])

  page.editGood(NEW_LINE, { ...page.tableData[0], goodsItemId: '1055', count: 0 })
  const saving = page.saveOrder(SAVE)
  expect(await answerDialog(GoodsNoCount, true)).toMatchObject({ title: '申请', tableData: [{ goodsItemId: '1055' }] })
  await saving
  expect([page.state, page.tableData.length]).toEqual([SAVED, 1])

  await Promise.all([choose('调出机构', SelectMerchant, { id: '114', name: '和平街店' }), answerQuestion(true)])
  expect([page.form.outWarehouseId, page.form.schemeId]).toEqual(['', ''])
  await Promise.all([choose('调入机构', SelectMerchant, { id: '113', name: '中山路店' }), answerQuestion(true)])
  const { merchantId, warehouseId, outMerchantId, outWarehouseId, schemeId } = page.form
  expect([merchantId, warehouseId, outMerchantId, outWarehouseId, schemeId]).toEqual(['113', '', '', '', ''])
  expect(page.tableData).toEqual([])
})

test('opening an application from the list fills in the delivery; the user can only choose another one if loading fails', async () => {
  const { id, no } = await createApplication()
  const query = { applyVoucherId: id, applyVoucherNo: no }
  await desk.sendCommand('on', {
    path: `${id}/update`,
    reply: { status: 5000, success: false, message: '申请单已锁定' },
  })
  const failed = await opened<TransferDelivery>('transfersDeliveryManage', query)
  expect([overlay.toast, failed.tableData.length]).toEqual(['申请单已锁定', 0])
  expect(row(failed, '申请单').isEnabled?.(failed)).toBe(true)

  // the server can send the id 0 for an application that isn't chosen yet
  const reply = { content: { voucher: { applyVoucherId: '0' } } }
  await desk.sendCommand('on', { path: 'vouchers/create', reply, merge: true })
  const page = await opened<TransferDelivery>('transfersDeliveryManage', query)
  const sender = { outLocationManage: 2, hasBatch: true, warehouseBatchOutWay: 'BO' }
  expect(page.form).toMatchObject({ ...stores, applyVoucherNo: no, ...sender })
  expect(page.tableData).toMatchObject([
    { count: 3, amount: 6, stockCount: '3.0000', applyCount: 3, applyAmount: 6, index: 0, outStockCount: 323 },
    { count: 2, applyCount: 2, index: 1 },
  ])
  expect(Number(page.calculateInitialPrice(page.tableData[0]!))).toBe(2)
  expect([row(page, '申请单').isEnabled?.(page), row(page, '经手人').isShown?.(page), page.draftName]).toEqual([
    false,
    false,
    no,
  ])
})

test('when an application is processed, a save keeps lines without a quantity, and an approval removes them', async () => {
  const { id } = await put(apply!, { state: 'NOAUDIT' }, [{ ...wafers, count: 0 }, biscuits])
  const page = await opened<TransferRequest>('transfersHandle', { id })
  await page.saveOrder(SAVE)
  expect([page.tableData.length, page.canDeleteLine(page.tableData[0]!)]).toEqual([2, false])
  expect(await enterLine<LinePopup>(page, page.tableData[1]!, { count: '0' })).toMatchObject({ stored: false })
  const approving = page.saveOrder(APPROVE)
  expect([await answerQuestion(true), await answerQuestion(true)]).toEqual([
    '当前存在调拨数量为0的商品,是否确认过滤后审核',
    question,
  ])
  await approving
  expect([page.form.state, page.tableData.length]).toEqual(['AUDIT', 1])
})

test('if a colleague has already created the delivery, no second one can be saved or started', async () => {
  const { id, no } = await createApplication({ outWarehouseId: '1122' })
  const begin = () => opened<TransferDelivery>('transfersDeliveryManage', { applyVoucherId: id, applyVoucherNo: no })
  const [page, colleague] = [await begin(), await begin()]
  await colleague.saveOrder(SAVE)
  const { id: first, no: firstNo } = colleague.form
  await page.saveOrder(SAVE)
  expect([overlay.toast, page.selectId, page.hasUnsavedChanges]).toEqual([
    `申请单【${no}】已有配送单【${firstNo}】`,
    '',
    true,
  ])
  // the delivery isn't saved either if the application can't be loaded
  await desk.sendCommand('on', { path: `${id}/update`, refuse: true })
  await page.saveOrder(SAVE)
  expect(page.selectId).toBe('')
  const late = await begin()
  expect([late.selectId, late.state, late.form.no, late.tableData.length]).toEqual([first, EDITING, firstNo, 2])
  const other = await opened<TransferDelivery>('transfersDeliveryManage')
  await Promise.all([other.selectDkRow(row(other, '申请单')), answerDialog(SelectDocuments, [{ id, no }])])
  expect([other.form.applyVoucherId, other.tableData]).toEqual([undefined, []])
})

test('if the response to the first save was lost, the user can continue with the saved delivery', async () => {
  const { id, no } = await createApplication({ outWarehouseId: '1122' })
  const page = await opened<TransferDelivery>('transfersDeliveryManage', { applyVoucherId: id, applyVoucherNo: no })
  await desk.sendCommand('on', { method: 'POST', path: 'vouchers/create', drop: true })
  await page.saveOrder(SAVE)
  await enterLine(page, page.tableData[0]!, { count: '1' })
  const [, asked] = await Promise.all([page.saveOrder(SAVE), answerQuestion(true)])
  expect(asked).toBe(`申请单【${no}】已有配送单【${page.form.no}】，是否以未保存的内容继续?`)
  expect([overlay.toast, page.state, page.tableData[0]?.count]).toEqual(['保存成功', SAVED, '1'])
  expect((await getLastSaved('vouchers/create')).voucher.id).toBe(page.selectId)
})

test('a delivery uses the batches, locations and stock of the sending store', async () => {
  const wish = await createApplication()
  const page = await opened<TransferDelivery>('transfersDeliveryManage')
  const choosing = page.selectDkRow(row(page, '申请单'))
  const picker = (await waitForDialog(SelectDocuments)).props as {
    query: object
    submitChoice: (rows: object[]) => Promise<boolean>
  }
  expect(picker.query).toEqual({ state: 'AUDIT', type: 'DELIVERY', hasNoDelivery: true })
  const [accepted, question] = await Promise.all([picker.submitChoice([wish]), answerQuestion(false)])
  expect([accepted, question]).toEqual([false, '切换调拨申请单会切换当前单据信息，是否确定切换？'])
  await answerDialog(SelectDocuments, [wish])
  await choosing
  // choosing the same application again changes nothing, unless its lines were deleted
  const chooseAgain = async () => {
    void page.selectDkRow(row(page, '申请单'))
    const { props, close } = await waitForDialog(SelectDocuments)
    const submitting = (props as typeof picker).submitChoice([wish])
    const question = dialogs.at(-1)?.component === QuestionDialog && (await answerQuestion(false))
    close()
    return [await submitting, question]
  }
  expect(await chooseAgain()).toEqual([true, false])
  const { tableData } = page
  page.tableData = []
  expect(await chooseAgain()).toEqual([false, question])
  page.tableData = tableData

  await Promise.all([page.selectDkRow(row(page, '出库方式')), answerDialog(SelectCustomer, { value: 'BO' })])
  await page.saveOrder(SAVE)
  expect(overlay.toast).toBe('商品[晨露夹心威化],未选择批次号')
  const popup = openLinePopup(page, page.tableData[0]!)
  const choosingBatch = popup.getLineTexts().find(({ label }) => label === '批次号')!.openPicker!()
  const batch = { id: 'B', batchNo: 'PC1', count: 2, price: 4 }
  expect(await answerDialog(SelectBatch, batch)).toMatchObject({
    goodsId: '1053',
    merchantId: '112',
    warehouseId: '1124',
  })
  await choosingBatch
  await popup.changeValue('enter')
  expect([overlay.toast, popup.goodMsg.price]).toEqual(['调拨数量不能大于批次库存数量', 4])

  await typeIntoField(popup, 'count', '0', 'enter')
  expect(overlay.toast).toBe('申请数量不能为0!')
  await typeIntoField(popup, 'count', '2')
  const places = [
    popup.changeValue('enter'),
    answerDialog(WarehouseLocation, { ...popup.goodMsg, outLocationId: '9' }),
  ] as const
  expect((await places[1]).warehouses).toMatchObject([{ label: '配送库位', fieldPrefix: 'out', warehouseId: '1124' }])
  await places[0]
  const box = { ...page.tableData[0], goodsItemId: '1055', ratio: 24 }
  const tones = [
    { ...box, outStockCount: 47 },
    { ...box, outStockCount: 48 },
    { ...box, outStockCount: undefined },
  ]
  expect(tones.map(line => page.getLineColourClass(line))).toEqual(['differs', '', ''])
  // an approved delivery has already left the stock
  page.form.state = 'AUDIT'
  expect(page.getLineColourClass(tones[0]!)).toBe('')
  page.form.state = 'NOAUDIT'
  expect(page.getProductDetails(tones[0]!)[0]).toBe('库存1.9583')
  page.editGood(1, { ...box, count: 0 })
  await page.saveOrder(SAVE)
  expect(overlay.toast).toBe('商品[晨露夹心威化],调拨数量不能小于0')
  page.editGood(1, box)
  await page.saveOrder(SAVE)
  const { voucher, details } = await getLastSaved('vouchers/create')
  expect(voucher).toMatchObject({ applyVoucherId: wish.id, outBatchOut: 'BO', batchOutWay: 'BO', state: 'NOAUDIT' })
  expect(details[0]).toMatchObject({ count: '2', applyCount: 3, outBatchNo: 'PC1', outLocationId: '9', amount: 8 })
  expect([page.state, page.form.outBatchOut]).toEqual([SAVED, 'BO'])
})

const shipped = { confirmState: 'NO', applyVoucherNo: 'DS1' }

test('expenses are distributed by accepted quantity; completing the acceptance also saves later changes', async () => {
  // the server can send 0 for the accepted quantity in base units
  const sentLines = [wafers, biscuits].map(line => ({ ...line, totalCheckCount: 0 }))
  const { id } = await put(delivery!, shipped, sentLines)
  const page = await opened<TransferAcceptance>('transfersCheckManage', { id })
  expect(page.tableData).toMatchObject([{ confirmCount: 3, confirmAmount: 6 }, { confirmCount: 2 }])
  expect(page.getFooterButtons().map(({ text, isDisabled }) => [text, Boolean(isDisabled)])).toEqual([
    ['返回', false],
    ['验收审核', true],
    ['验收保存', false],
  ])
  const costList = page.settingForm.costList!.map((cost, at) => ({ ...cost, amount: [12, 18, 0][at]! }))
  await page.apply({ header: { costShareWay: 0 }, settings: { costList } })
  await enterLine(page, page.tableData[0]!, { confirmCount: '1' })
  await page.saveOrder(SAVE)
  const { voucher, details } = await getLastSaved('confirmSave')
  expect(voucher).toMatchObject({
    confirmCount: 3,
    confirmAmount: 12,
    costShareWay: 0,
    costDetails: [{ amount: 12 }, { amount: 18 }, {}],
  })
  expect(details).toMatchObject([
    {
      ...{ count: 3, confirmCount: 1, totalCheckCount: 1 },
      ...{ payPrice: 10, payTotalAmount: 10, costPrice: 12, costTotalAmount: 12 },
    },
    {
      ...{ count: 2, confirmCount: 2, totalCheckCount: 2 },
      ...{ payPrice: 10, payTotalAmount: 20, costPrice: 15, costTotalAmount: 30 },
    },
  ])
  expect([page.state, page.tableData[0]?.confirmCount]).toEqual([SAVED, 1])

  const weighed = openLinePopup(page, { ratio: 1, deliveryPrice: 0.67 })
  await typeIntoField(weighed, 'confirmCount', '1.5')
  expect(weighed.goodMsg.confirmAmount).toBe(1.01)
  const screws = openLinePopup(page, { count: 10000, deliveryPrice: 0.012, amount: 123.45 })
  await typeIntoField(screws, 'confirmCount', '5000')
  screws.calculatePriceFromAmount()
  expect(screws.goodMsg).toMatchObject({ price: 0.012, confirmAmount: 61.73 })

  page.settingForm.branchTransferAcceptUpdateConfirmCount = false
  await enterLine(page, page.tableData[0]!, { confirmCount: '9' })
  page.settingForm.branchTransferAcceptUpdateConfirmCount = true
  expect(page.tableData[0]?.confirmCount).toBe(1)
  await enterLine(page, page.tableData[0]!, { confirmCount: '2' })
  expect(page.getFooterButtons().map(({ isDisabled }) => Boolean(isDisabled))).toEqual([false, false, false])
  // if the changes can't be saved, the acceptance isn't completed without them
  await desk.sendCommand('on', { path: 'confirmSave', refuse: true })
  await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
  expect(await desk.getRequests(`${id}/confirm`)).toEqual([])
  await desk.sendCommand('on', { path: `${id}/confirm`, drop: true })
  const [, asked] = await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
  expect([asked, page.stateLabel.text, page.state, page.getFooterButtons()]).toEqual([
    question,
    '待复审',
    READ_ONLY,
    [],
  ])
  expect(page.tableData[0]?.confirmCount).toBe(2)
})

test('if a line hasn’t arrived, the store accepts a quantity of 0, and the sender corrects the delivery', async () => {
  const { id } = await put(delivery!, { ...shipped, outWarehouseId: '1122' })
  const page = await opened<TransferAcceptance>('transfersCheckManage', { id })
  for (const line of page.tableData) await enterLine(page, line, { confirmCount: '0' })
  // if nothing has arrived, nothing is saved: the next load would show that everything has arrived
  await page.saveOrder(SAVE)
  expect([overlay.toast, page.hasUnsavedChanges]).toEqual(['当前单据申请数量为0', true])
  await enterLine(page, page.tableData[1]!, { confirmCount: '2' })
  await Promise.all([page.saveOrder(APPROVE), answerQuestion(true).then(() => answerQuestion(true))])

  const review = await opened<TransferDelivery>('transfersDeliveryManage', { id, confirm: 'true' })
  await enterLine(review, review.tableData[0]!, { count: '0' })
  expect(review.canDeleteLine()).toBe(false)
  expect(await enterLine(review, review.tableData[1]!, { count: '0' })).toMatchObject({ stored: false })
  await enterLine(review, review.tableData[1]!, { price: '4' })
  await Promise.all([review.saveOrder(APPROVE), answerQuestion(true)])
  const { voucher, details } = await getLastSaved('reAuditSave')
  expect(voucher.confirmAmount).toBe(8)
  expect(details).toMatchObject([
    { count: '0', confirmAmount: 0 },
    { price: 4, amount: 8, confirmAmount: 8, costTotalAmount: 8 },
  ])
})

test.each(['transfersApplyManage', 'transfersDeliveryManage'])(
  '%s: rounding an amount to cents doesn’t change the price; only the user can change it',
  async folder => {
    const page = await opened<TransferRequest | TransferDelivery>(folder)
    await page.apply({ header: stores, lines: [{ goodsItemId: '1053', count: 10000, price: 0.0123 }] })
    for (const count of ['3', '10000']) await enterLine<LinePopup>(page, page.tableData[0]!, { count })
    expect(page.tableData).toMatchObject([{ price: '0.0123', amount: '123.00' }])
    await enterLine<LinePopup>(page, page.tableData[0]!, { count: '3', price: '1.2346' })
    expect(page.tableData).toMatchObject([{ price: '1.2346', amount: '3.70' }])
  },
)

test('a product keeps the price of the transfer application, even if its line now has the cost of a batch', async () => {
  const line = { ...wafers, price: 4, amount: 12, applyCount: 3, applyAmount: 5 }
  const { id } = await put(delivery!, { state: 'NOAUDIT', applyVoucherId: '7', applyVoucherNo: 'DS7' }, [line])
  const page = await opened<TransferDelivery>('transfersDeliveryManage', { id })
  expect(Number(page.calculateInitialPrice(page.tableData[0]!))).toBe(1.6667)
})

test('the sender can delete a line that is out of stock, and deliver the rest', async () => {
  const { id, no } = await createApplication({ outWarehouseId: '1122' })
  const page = await opened<TransferDelivery>('transfersDeliveryManage', { applyVoucherId: id, applyVoucherNo: no })
  expect(page.canDeleteLine()).toBe(true)
  await Promise.all([page.deleteOne(page.tableData[0]!), answerQuestion(true)])
  await page.saveOrder(SAVE)
  expect([page.state, page.tableData.length]).toEqual([SAVED, 1])
})

test('approving an acceptance asks about products that haven’t arrived; their lines stay, without a share of the expenses', async () => {
  // the company has deleted all kinds of expenses
  await desk.sendCommand('settings', { voucherType: delivery, settings: { costList: null } })
  const { id } = await put(delivery!, { ...shipped, costDetails: [{ name: '招待费', amount: 9 }] }, [
    { ...wafers, confirmCount: 0 },
    { ...biscuits, confirmCount: 2 },
  ])
  const page = await opened<TransferAcceptance>('transfersCheckManage', { id })
  expect(page.tableData).toMatchObject([
    { confirmCount: 0, confirmAmount: 0 },
    { confirmCount: 2, confirmAmount: 10 },
  ])
  expect(row(page, '相关费用').getValue?.(page)).toBe(0)
  await page.apply({ settings: { costList: [{ name: '运输费', amount: 3 }] } })
  await page.saveOrder(SAVE)
  const { details } = await getLastSaved('confirmSave')
  expect(details).toMatchObject([
    { payPrice: 0, payTotalAmount: 0, costPrice: 2 },
    { payPrice: 1.5, costPrice: 6.5 },
  ])
  const ending = page.saveOrder(APPROVE)
  expect([await answerQuestion(true), await answerQuestion(true)]).toEqual([
    '当前存在验收数量为0的商品,是否确认过滤后审核',
    question,
  ])
  await ending
  expect([overlay.toast, page.stateLabel.text, page.tableData.length]).toEqual(['待复审', '待复审', 2])
})

test('the user is told about changed products in a delivery; their lines stay, and can be accepted', async () => {
  const { id } = await put(delivery!, shipped)
  await desk.sendCommand('exceptions', { stopbuyStates: 1, baseInfo: 1 })
  const page = await opened<TransferAcceptance>('transfersCheckManage', { id })
  expect(await answerDialog(DkCkOdGoods)).toMatchObject({ authorityClean: false })
  await enterLine(page, page.tableData[0]!, { confirmCount: '2' })
  // from now on, every load reports changed products
  const reply = { content: { exceptionDetails: { dels: [{ id: '1001', name: '饼干' }] } } }
  await desk.sendCommand('on', { path: `${id}/update`, reply, merge: true, times: 9 })
  await Promise.all([page.saveOrder(SAVE), waitForDialog(DkCkOdGoods)])
  expect([page.state, overlay.toast, page.tableData.length]).toEqual([SAVED, '保存成功', 2])
  await answerDialog(DkCkOdGoods)
  await enterLine(page, page.tableData[0]!, { confirmCount: '1' })
  await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
  expect([page.stateLabel.text, dialogs.length]).toEqual(['待复审', 0])

  const review = await opened<TransferDelivery>('transfersDeliveryManage', { id, confirm: 'true' })
  expect(await answerDialog(DkCkOdGoods)).toMatchObject({ authorityClean: false })
  expect([review.state, review.tableData.length]).toEqual([EDITING, 2])
})

test('an empty response to a save isn’t reported as a failure; after an empty response to an approval, the state is loaded', async () => {
  const { id } = await put(delivery!, shipped)
  const page = await opened<TransferAcceptance>('transfersCheckManage', { id })
  await desk.sendCommand('on', { path: 'confirmSave', reply: {} })
  await page.saveOrder(SAVE)
  expect([overlay.toast, page.state]).toEqual(['未收到保存结果', EDITING])
  await page.saveOrder(SAVE)
  await desk.sendCommand('on', { path: `${id}/confirm`, reply: {} })
  await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
  expect([overlay.toast, page.state]).toEqual(['等待验收', SAVED])
})

test('the sender reviews and completes a delivery that was accepted with other quantities', async () => {
  const less = { ...wafers, confirmCount: 2 }
  const none = { ...biscuits, confirmCount: 0, outStockCount: -1 }
  const { id } = await put(delivery!, { ...shipped, confirmState: 'RECHECK' }, [less, none])
  expect((await opened<TransferDelivery>('transfersDeliveryManage', { id })).state).toBe(READ_ONLY)
  const page = await opened<TransferDelivery>('transfersDeliveryManage', { id, confirm: 'true' })
  expect([page.state, page.stateLabel.text, page.draftAddress?.split('?')[1]]).toEqual([
    EDITING,
    '待复审',
    'confirm=true',
  ])
  expect(openLinePopup(page, page.tableData[0]!).visibleFields[2]).toMatchObject({
    label: '验收数量',
    isEditable: false,
  })
  const [sent] = page.tableData
  expect([page.getLineColourClass(sent!), page.getProductDetails(sent!)[0]]).toEqual(['differs', '验收2.000'])
  // a line with a quantity of 0 needs no location
  expect([0, 1].map(count => page.getWarehousesRequiringLocation({ count }).length)).toEqual([0, 1])

  page.editGood(0, { ...page.tableData[0], count: 1, ratio: 24, outStockCount: 47 })
  await page.saveOrder(APPROVE)
  expect(overlay.toast).toBe('商品[晨露夹心威化],验收数量不能大于库存数量')
  // the sent quantity has already left the stock, so the stock may be 0 by now
  page.editGood(0, { ...page.tableData[0], count: 2, outStockCount: 0 })
  const [, asked] = await Promise.all([page.saveOrder(APPROVE), answerQuestion(true)])
  expect([asked, page.stateLabel.text, page.state]).toEqual(['是否确认复审？', '已验收', READ_ONLY])
  const { voucher, details } = await getLastSaved('reAuditSave')
  expect([voucher.applyVouchers, voucher.state, details[0].count]).toEqual([[], 'AUDIT', 2])
  expect((await desk.getRequests(`${id}/reAudit`)).map(({ path }) => path.split('/').at(-1))).toEqual([
    'reAuditSave',
    'reAudit',
  ])
  expect((await opened<TransferDelivery>('transfersDeliveryManage', { id, confirm: 'true' })).state).toBe(READ_ONLY)
})

test('a review can correct a line whose batch is empty, and calculates missing accepted amounts', async () => {
  const batch = { outBatchId: '1', outBatchNo: 'PC1', outBatchStockCount: 0 }
  const sent = { ...wafers, confirmCount: 2, payPrice: 0.5, payTotalAmount: 1, ...batch }
  const accepted = { ...biscuits, confirmCount: 1, confirmAmount: 0 }
  const { id } = await put(delivery!, { ...shipped, confirmState: 'RECHECK', outWarehouseId: '1123' }, [sent, accepted])
  const page = await opened<TransferDelivery>('transfersDeliveryManage', { id, confirm: 'true' })
  expect(page.batches.canUserChooseBatch()).toBe(true)
  expect(await enterLine(page, page.tableData[0]!, { count: '2' })).toMatchObject({ stored: true })
  await Promise.all([page.saveOrder(SAVE), answerQuestion(true)])
  const { voucher, details } = await getLastSaved('reAuditSave')
  expect([voucher, ...details]).toMatchObject([
    { confirmAmount: 9 },
    // the other store's costs include its share of the expenses
    { confirmAmount: 4, costPrice: 2.5, costTotalAmount: 5 },
    { confirmAmount: 5 },
  ])
})

test('if completing a review fails, the user is still warned about a colleague’s later changes', async () => {
  const { id } = await put(delivery!, { ...shipped, confirmState: 'RECHECK' }, [{ ...wafers, confirmCount: 2 }])
  const review = () => opened<TransferDelivery>('transfersDeliveryManage', { id, confirm: 'true' })
  const [page, other] = [await review(), await review()]
  page.editGood(0, { ...page.tableData[0], count: 2 })
  const ended = page.saveOrder(APPROVE)
  const question = await waitForDialog(QuestionDialog)
  await desk.sendCommand('on', { path: '/reAudit$/', refuse: true })
  // the saved version is still being loaded when the last step fails
  await desk.sendCommand('on', { path: `${id}/update`, delay: 200 })
  await desk.sendCommand('on', { path: `${id}/update`, delay: 400 })
  question.close(true)
  await ended
  await other.init()
  other.editGood(0, { ...other.tableData[0], count: 1 })
  await Promise.all([other.saveOrder(SAVE), answerQuestion(true)])
  page.editGood(0, { ...page.tableData[0], count: 3 })
  const [asked] = await Promise.all([answerQuestion(false), page.saveOrder(SAVE)])
  expect(asked).toBe('单据在上次保存后有变动，是否以未保存的内容继续?')
})

// ---- lists ----

const onlyUnaudited = [{ state: 'NOAUDIT' }, ['查看', '编辑', '删除']] as const

test.each([
  [
    'transfersApplyManage',
    applications,
    { voucherType: apply, type: 'APPLY' },
    ['merchantId', 'warehouseId', 'outMerchantId', 'outWarehouseId'],
    [onlyUnaudited, [{ deliveryState: 'NO' }, ['查看']]],
  ],
  [
    'transfersHandle',
    requests,
    { voucherType: apply, type: 'DELIVERY', state: 'AUDIT' },
    ['outMerchantId', 'outWarehouseId', 'merchantId', 'warehouseId'],
    [
      [{ deliveryState: 'NO' }, ['查看', '处理']],
      [{ deliveryState: 'DELIVERY' }, ['查看']],
    ],
  ],
  [
    'transfersDeliveryManage',
    deliveries,
    { voucherType: delivery, type: 'DELIVERY' },
    ['outMerchantId', 'outWarehouseId', 'merchantId', 'inWarehouseId'],
    [onlyUnaudited, [{ confirmState: 'NO' }, ['查看']], [{ confirmState: 'RECHECK' }, ['查看', '复审']]],
  ],
  [
    'transfersCheckManage',
    acceptances,
    { voucherType: delivery, type: 'CONFIRM' },
    ['merchantId', 'warehouseId', 'outMerchantId', 'outWarehouseId'],
    [
      [{ confirmState: 'NO' }, ['查看', '验收']],
      [{ state: 'NOAUDIT', confirmState: 'NO' }, ['查看', '删除']],
      [{ state: 'NOAUDIT', confirmState: 'NO', confirmCount: 2 }, ['查看', '验收', '删除']],
      [{ confirmState: 'RECHECK' }, ['查看']],
    ],
  ],
] as const)('%s has the right filters, buttons and search fields', async (folder, kind, asked, places, cases) => {
  const page = createDocumentList(kind, openScreen(`/pages/storeAllocation/${folder}/index`))
  await vi.waitUntil(() => page.list.status !== 'loading')
  const query = async () => (await desk.getRequests('voucher/vouchers')).at(-1)?.query
  expect(await query()).toMatchObject({ timeType: 'create', ...asked })
  const buttons = ({ confirmCount, ...states }: Record<string, unknown>) => {
    const keyed = Object.entries({ state: 'AUDIT', ...states }).map(([field, key]) => [field, { key, text: '' }])
    return page.getRowButtons({ id: '1', no: '1', ...Object.fromEntries(keyed), confirmCount }).map(({ text }) => text)
  }
  expect(cases.map(([states]) => buttons(states))).toEqual(cases.map(([, offered]) => offered))

  // the second store can only be chosen after the first, from the stores that trade with it
  const fields = page.form.fields.filter(({ idKey }) => /MerchantId|merchantId|arehouseId/.test(idKey ?? ''))
  expect(fields.map(({ idKey }) => idKey)).toEqual(places)
  const other = fields[2]!
  const chosen = { [places[0]]: '112' }
  expect([other.isEnabled?.({}), other.isEnabled?.(chosen)]).toEqual([false, true])
  const [, picker] = await Promise.all([other.openPicker?.(chosen), answerDialog(SelectMerchant)])
  expect(picker).toMatchObject({ superiorOrg: 2, searchable: { orgId: '112', hasTransfer: true } })
  storage.setJson('permissions', [])
  expect([buttons({}), page.canCreate]).toEqual([[], false])
})

test('the lists open the delivery of an application and the review of a delivery, and add up accepted quantities', async () => {
  setUpNavigation({ findRoute: () => ({ title: '', load: async () => ({}) }), leaveApp() {} })
  const press = async (kind: typeof requests | typeof deliveries, folder: string, text: string, more: object) => {
    const page = createDocumentList(kind, openScreen(`/pages/storeAllocation/${folder}/index`))
    const row: DocumentRow = { id: '7', no: 'DS7', state: { key: 'AUDIT', text: '' }, ...more }
    await page
      .getRowButtons(row)
      .find(button => button.text === text)
      ?.run(page, row)
    const { path, query } = screens.at(-1)!
    expect(path).toBe('/pages/storeAllocation/transfersDeliveryManage/add')
    return query
  }
  expect(await press(requests, 'transfersHandle', '处理', { deliverVoucherId: '0' })).toEqual({
    id: '',
    applyVoucherId: '7',
    applyVoucherNo: 'DS7',
  })
  expect(await press(requests, 'transfersHandle', '处理', { deliverVoucherId: 8 })).toEqual({ id: '8' })
  const due = { confirmState: { key: 'RECHECK', text: '' } }
  expect(await press(deliveries, 'transfersDeliveryManage', '复审', due)).toEqual({ id: '7', confirm: 'true' })

  const accepted = createDocumentList(acceptances, openScreen('/pages/storeAllocation/transfersCheckManage/index'))
  await vi.waitUntil(() => accepted.list.status !== 'loading')
  accepted.list.rows = [9, 0].map((confirmCount, at) => ({ id: `${at}`, no: `${at}`, count: 10, confirmCount }))
  expect(accepted.totals[1]?.text).toMatch(/^9\.000/)
})
