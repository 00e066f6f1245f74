import { expect, test } from 'vitest'
import { type GoodsLine, SAVE, type VoucherHeader } from '@/common/voucher'
import type { DocumentEditMixin } from '@/documents/editor/document-edit'
import ControlGood from '@/documents/goods/ControlGood.vue'
import DkCkOdGoods from '@/documents/goods/DkCkOdGoods.vue'
import GoodsNoCount from '@/documents/goods/GoodsNoCount.vue'
import type { LinePopup } from '@/documents/goods/line-popup'
import { overlay } from '@/platform/overlay'
import { SelectBatch, SelectMerchant, SelectWarehouse } from '@/select-model'
import {
  answerDialog,
  answerQuestion,
  enterLine,
  openEditor,
  openLinePopup,
  typeIntoField,
  useStandInServer,
  waitForDialog,
} from '@/testing/desk'

const desk = useStandInServer()

const BISCUIT = '6901100000027'
const centre = { id: '101', name: '城北配送中心' }
const store = { id: '111', name: '人民路店' }
const header: VoucherHeader = {
  ...{ centreId: '101', centreWarehouseId: '1011', centreHasBatch: false, centreLocationManage: 0 },
  ...{ merchantId: '111', warehouseId: '1111', hasBatch: false, locationManage: 0 },
}
const row = (page: DocumentEditMixin, label: string) => page.headerRows.find(row => row.label === label)!
const choose = (page: DocumentEditMixin, label: string) => page.selectDkRow(row(page, label))

async function openNewDocument(folder = 'directTransfer', given: VoucherHeader = header) {
  const page = await openEditor(`delivery/${folder}`)
  await page.init()
  await page.apply({ header: given })
  return page
}
const getLastSave = async () =>
  (await desk.getRequests('vouchers/create')).filter(({ method }) => method === 'POST').at(-1)?.body

test('the user chooses the centre first, and then a store for which the centre has a delivery scheme', async () => {
  const page = await openNewDocument('directTransfer', {})
  await Promise.all([choose(page, '配送中心'), answerDialog(SelectMerchant, { id: '102', name: '城南配送中心' })])
  await Promise.all([choose(page, '配送中心'), answerDialog(SelectMerchant, centre)])
  expect(page.form.centreId).toBe('101')

  const cold = { id: '1013', name: '冷藏仓', locationManage: 0, hasBatch: true, batchOutWay: { key: 'BO' } }
  const first = choose(page, '配送仓库')
  await answerDialog(SelectWarehouse, cold)
  expect(await answerQuestion(false)).toBe('切换仓库会清空单据明细以及所选择的单据，是否确认切换？')
  await first
  expect(page.form.centreWarehouseId).toBeFalsy()
  await Promise.all([choose(page, '配送仓库'), answerDialog(SelectWarehouse, cold), answerQuestion(true)])

  await desk.sendCommand('on', { path: 'getMerchantCanRequire', reply: { status: 200 }, merge: true })
  await Promise.all([choose(page, '直配门店'), answerDialog(SelectMerchant, store)])
  await Promise.all([choose(page, '直配门店'), answerDialog(SelectMerchant, { id: '115', name: '和平街店' })])
  expect([overlay.toast, page.form.merchantId]).toEqual(['该门店未设置配送方案', '111'])
  expect((await desk.getRequests('getMerchantCanRequire')).map(({ query }) => query)).toEqual(
    ['111', '115'].map(merchantId => ({ voucherType: 'SL_DIRECT_DELIVERY', merchantId, centreId: '101' })),
  )
  overlay.toast = ''
  await desk.sendCommand('on', { path: 'getMerchantCanRequire', reply: { status: 2000, content: null } })
  await Promise.all([choose(page, '直配门店'), answerDialog(SelectMerchant, { id: '113', name: '中山路店' })])
  expect([overlay.toast, page.form.merchantId]).toEqual(['该门店未设置配送方案', '111'])
  await desk.sendCommand('on', { path: 'getMerchantCanRequire', reply: { status: 500, message: '方案读取失败' } })
  await Promise.all([choose(page, '直配门店'), answerDialog(SelectMerchant, { id: '113', name: '中山路店' })])
  expect([overlay.toast, page.form.merchantId]).toEqual(['方案读取失败', '111'])

  const plain = { id: '1111', name: '门店仓', locationManage: 0, hasBatch: false, batchOutWay: { key: 'XJXC' } }
  await Promise.all([choose(page, '直配仓库'), answerDialog(SelectWarehouse, plain), answerQuestion(true)])
  expect(page.form).toMatchObject({ centreHasBatch: true, hasBatch: false, warehouseBatchOutWay: 'BO' })

  await Promise.all([
    choose(page, '直配门店'),
    answerDialog(SelectMerchant, { id: '113', name: '中山路店' }),
    answerQuestion(true),
  ])
  expect([page.form.merchantId, page.form.warehouseId]).toEqual(['113', ''])

  const other = choose(page, '配送中心')
  await answerDialog(SelectMerchant, { id: '102', name: '城南配送中心' })
  expect(await answerQuestion(true)).toBe('切换配送中心会清空单据明细，是否确认切换？')
  await other
  const { centreWarehouseId, centreHasBatch, merchantId, warehouseId, warehouseBatchOutWay } = page.form
  expect([centreWarehouseId, centreHasBatch, merchantId, warehouseId, warehouseBatchOutWay].join('')).toBe('')
})

test.each([
  [
    'directTransfer',
    { stockCount: 30, merchantStockCount: 1 },
    'deliveryOrderNegativeStock',
    '直配数量不能大于配送中心',
  ],
  ['directBack', { stockCount: 1, merchantStockCount: 30 }, 'branchRefundNegativeStock', '直退数量不能大于门店'],
])(
  '%s: if the stock of the sending side is known, the quantity cannot exceed it, unless the settings allow that',
  async (folder, stock, negative, errorMessage) => {
    const page = await openNewDocument(folder)
    const line = { goodsItemId: '1053', name: '饼干', price: 1, amount: 3, ratio: 12, ...stock }
    const save = async (count: number, more: GoodsLine = {}) => {
      overlay.toast = ''
      await page.apply({ lines: [{ ...line, count, ...more }] })
      await page.saveOrder(SAVE)
      return overlay.toast
    }
    page.settingForm[negative] = false
    expect(await save(3)).toBe(`请检查商品饼干,${errorMessage}库存数量`)
    expect(await save(2.5)).toBe('保存成功')
    expect(await save(3, { stockCount: null, merchantStockCount: null })).toBe('保存成功')
    page.settingForm[negative] = true
    expect(await save(3)).toBe('保存成功')
  },
)

async function scanProduct(page: DocumentEditMixin, code = BISCUIT): Promise<LinePopup> {
  page.hasEntry = false
  void page.scanGoods(code)
  return (await waitForDialog(ControlGood)).props.popup as LinePopup
}

test('a scanned product has the stock of the centre and of the store, also when its line is opened again', async () => {
  const page = await openNewDocument()
  const popup = await scanProduct(page)
  const { stockCount, merchantStockCount, centreStockCount } = popup.goodMsg
  expect([stockCount, merchantStockCount === stockCount]).toEqual([centreStockCount, false])
  popup.setInitialValues()
  await typeIntoField(popup, 'count', '2', 'enter')
  expect(overlay.toast).toBe('请选择生产日期')
  popup.goodMsg.productTime = '2026-12-01'
  await answerDialog(ControlGood, await popup.changeValue('enter'))
  expect(openLinePopup(page, page.tableData[0]!).goodMsg).toMatchObject({ stockCount, merchantStockCount })

  await desk.sendCommand('on', {
    path: 'selectGoods',
    reply: { status: 2000, success: true, content: { content: [{ goodsItemId: '9', name: '新品', code: '77' }] } },
  })
  const unknown = await scanProduct(page, '77')
  expect(unknown.getLineTexts().map(({ text }) => text)).toEqual(['--', '--'])
})

test('the batch of a line sets its price and limits its quantity; a typed amount changes the price, except for type CODE', async () => {
  const page = await openNewDocument('directTransfer', { ...header, centreHasBatch: true, warehouseBatchOutWay: 'BO' })
  const goods = { goodsItemId: '1053', name: '饼干', no: '1', deliveryPrice: 2.5, stockCount: 99, centreStockCount: 99 }
  const popup = openLinePopup(page, goods)
  expect(popup.goodMsg.price).toBe(2.5)
  await typeIntoField(popup, 'count', '3', 'enter')
  expect(overlay.toast).toBe('请选择批次号')
  const picked = popup.openPicker(popup.getLineTexts().find(({ openPicker }) => openPicker)!)
  const asked = await answerDialog(SelectBatch, {
    id: '7',
    batchNo: 'P7',
    count: 3,
    price: 2,
    productTime: '2026-12-01',
  })
  await picked
  expect(asked).toMatchObject({ merchantId: '101', warehouseId: '1011' })
  expect(popup.goodMsg).toMatchObject({ centreBatchNo: 'P7', price: 2, amount: '6.00' })
  await typeIntoField(popup, 'count', '4', 'enter')
  expect(overlay.toast).toBe('直配数量不能大于批次库存')
  await typeIntoField(popup, 'count', '3')
  await typeIntoField(popup, 'amount', '10')
  expect(popup.goodMsg.price).toBe('3.3333')
  await popup.changeValue('enter')
  expect(page.tableData).toMatchObject([{ count: '3', price: '3.3333', amount: '10' }])

  const line = page.tableData[0]!
  await enterLine(page, { ...line, goodsType: 'CODE' }, { amount: '8' })
  expect(page.tableData[1]).toMatchObject({ count: '3', amount: 0 })
  expect(page.getColumnTexts(page.tableData[1]!).right).toBe('0.00')
  await enterLine(page, page.tableData[1]!)
  expect(page.tableData[1]).toMatchObject({ count: '3', amount: 0 })
  await enterLine(page, { ...line, goodsType: 'CODE' }, { amount: '8', count: '2' })
  expect(page.tableData[2]).toMatchObject({ count: '2', amount: '5.00' })
  // a tap on the amount doesn't change it
  await enterLine(page, page.tableData[2]!, { amount: [] })
  expect(page.tableData[2]).toMatchObject({ count: '2', amount: '5.00' })
  // the first Enter fails because the production date is missing; the second one must not restore the old amount
  Object.assign(page.settingForm, { voucherQualityPeriod: true })
  const code = openLinePopup(page, { ...line, goodsType: 'CODE', qualityPeriod: 30, productTime: '' })
  await typeIntoField(code, 'amount', '8', 'enter')
  code.goodMsg.productTime = '2026-12-01'
  expect(await code.changeValue('enter')).toMatchObject({ amount: 0 })
})

test.each([
  ['directBack', { hasBatch: true }],
  ['directTransfer', { centreHasBatch: true }],
])(
  '%s: the production date comes from the batch; if the batch has none, the user enters it',
  async (folder, sender) => {
    const page = await openNewDocument(folder, { ...header, ...sender, warehouseBatchOutWay: 'BO' })
    const popup = openLinePopup(page, { goodsItemId: '1053', name: '饼干', qualityPeriod: 30 })
    page.settingForm.voucherQualityPeriod = true
    // a line without a quantity needs no batch yet, and therefore no production date
    expect(await enterLine(page, popup.goodMsg)).toMatchObject({ stored: true })
    const fixed = [popup.hasFixedProductionDate]
    for (const productTime of ['2026-12-01', '']) {
      const picked = popup.getLineTexts().find(({ openPicker }) => openPicker)!.openPicker!()
      await answerDialog(SelectBatch, { id: '7', batchNo: 'P7', count: 3, price: 2, productTime })
      await picked
      fixed.push(popup.hasFixedProductionDate)
    }
    await typeIntoField(popup, 'count', '3', 'enter')
    expect([fixed, overlay.toast]).toEqual([[true, true, false], '请选择生产日期'])
  },
)

test('a save leaves out lines without a quantity, but sends the expenses and the batch method', async () => {
  const page = await openNewDocument('directTransfer', {
    ...header,
    centreHasBatch: true,
    warehouseBatchOutWay: 'XJXC',
  })
  const costList = [{ name: '运输费', amount: 10 }]
  await page.apply({
    settings: { costList },
    lines: [
      { goodsItemId: '1053', name: '饼干', count: '2', price: '2.0000', amount: '4.00' },
      { goodsItemId: '1055', name: '面包', count: 0, stockCount: -1 },
    ],
  })
  await Promise.all([page.saveOrder(SAVE), answerDialog(GoodsNoCount, true)])
  expect(await getLastSave()).toMatchObject({
    voucher: { state: 'NOAUDIT', batchOutWay: 'XJXC', centreBatchOut: 'CK', costDetails: costList },
    details: [{ name: '饼干', count: '2', price: 2, amount: 4 }],
  })
})

test('a return can have up to 500 lines; once it has a number, its organisations and warehouses are read-only', async () => {
  const page = await openNewDocument('directBack', { ...header, centreLocationManage: 2 })
  expect(page.getWarehousesRequiringLocation()).toMatchObject([
    { label: '配送库位', fieldPrefix: 'centre', warehouseId: '1011', suggestedFieldPrefix: 'out' },
  ])
  const lines = (length: number) => Array.from({ length }, () => ({ goodsItemId: '1053', name: '饼干', count: 1 }))
  await page.apply({ lines: lines(501) })
  await page.saveOrder(SAVE)
  expect(overlay.toast).toBe('商品不能超过500条')
  const isOpen = (label: string) => row(page, label).isEnabled?.(page) ?? true
  const labels = ['配送中心', '配送仓库', '直退门店', '直退仓库', '经手人', '配送日期', '取货信息']
  expect(labels.map(isOpen)).toEqual(labels.map(() => true))
  await page.apply({ lines: lines(500) })
  await page.saveOrder(SAVE)
  // if the employee in charge (经手人) is missing, the user can still choose one, until the next save
  expect([overlay.toast, labels.filter(isOpen)]).toEqual(['保存成功', ['经手人', '配送日期', '取货信息']])
  await page.apply({ header: { purchaseId: '3001' } })
  expect(isOpen('经手人')).toBe(true)
  await page.saveOrder(SAVE)
  expect(labels.filter(isOpen)).toEqual(['配送日期', '取货信息'])

  // the same applies if the response to the first save reports a deleted product
  const other = await openNewDocument('directBack', { ...header, purchaseId: '3001' })
  await other.apply({ lines: lines(2) })
  await desk.sendCommand('exceptions', { dels: 1 })
  await Promise.all([other.saveOrder(SAVE), answerDialog(DkCkOdGoods)])
  expect([Boolean(other.selectId), row(other, '经手人').isEnabled?.(other)]).toEqual([true, false])
})
