import { expect, test, vi } from 'vitest'
import { EDITING, type GoodsLine, type LineWarehouse, type VoucherHeader } from '@/common/voucher'
import { removeLocationsInOldWarehouse } from '@/documents/editor/organisation-rows'
import { overlay } from '@/platform/overlay'
import { SelectBatch, SelectCustomer } from '@/select-model'
import {
  answerDialog,
  editorFolders,
  enterLine,
  findEditorFolders,
  openEditor,
  openLinePopup,
  typeIntoField,
  useStandInServer,
} from '@/testing/desk'
import { Batches } from './batches'

const desk = useStandInServer()

const cold: LineWarehouse = { warehouseId: '1113', hasBatch: true, warehouseBatchOutWay: 'BO' }
const holder = (setting?: string, form: VoucherHeader = {}, place: LineWarehouse = cold) => ({
  form,
  settingForm: { settingBatchOut: setting },
  getWarehouse: () => place,
})

test.each([
  { setting: 'BO', document: '', warehouse: '', needed: true, sent: { batchOut: 'BO', batchOutWay: 'BO' } },
  { setting: 'CK', document: '', warehouse: 'BO', needed: true, sent: { batchOut: 'CK', batchOutWay: 'BO' } },
  { setting: 'CK', document: 'BO', warehouse: 'XJXC', needed: false, sent: { batchOut: 'CK', batchOutWay: 'XJXC' } },
  {
    setting: 'XZ',
    document: 'BO',
    warehouse: '',
    needed: true,
    sent: { batchOut: 'BO', batchOutText: '按指定批次自由选择', batchOutWay: 'BO' },
  },
  { setting: 'XZ', document: 'CK', warehouse: 'BO', needed: true, sent: { batchOut: 'CK', batchOutWay: 'BO' } },
  {
    setting: 'XZ',
    document: '',
    warehouse: '',
    needed: false,
    sent: { batchOut: 'CK', batchOutText: '按仓库配置', batchOutWay: '' },
  },
  { setting: undefined, document: 'BO', warehouse: 'BO', needed: false, sent: {} },
])(
  'setting $setting, document $document, warehouse $warehouse: the user chooses batches: $needed',
  ({ setting, document: batchOut, warehouse: warehouseBatchOutWay, needed, sent }) => {
    const batches = new Batches(holder(setting, { batchOut }, { ...cold, warehouseBatchOutWay }))
    expect([batches.canUserChooseBatch(), batches.getBatchSelectionForSave()]).toMatchObject([needed, sent])
  },
)

test('batches come from the sending warehouse and are stored in the line fields for that warehouse', async () => {
  const centre: LineWarehouse = { ...cold, fieldPrefix: 'centre', merchantId: '101' }
  const owner = {
    ...holder('XZ', { merchantId: '111', centreBatchOut: 'BO' }),
    // the warehouse depends on the line, and the document has none
    getWarehouse: (line?: GoodsLine) => (line ? centre : {}),
  }
  const batches = new Batches(owner, {
    chosenMethodField: 'centreBatchOut',
    stockLimit: { popupError: '多了', saveError: '多了' },
  })
  const line: GoodsLine = { name: '饼干', goodsId: '41', goodsItemId: '1041', count: '5', price: 1 }
  expect(batches.findBatchErrorInPopup(line)).toBe('请选择批次号')
  const pick = (batchNo: string, price: number) => {
    const choice = batches.createBatchFields(line, () => {}).at(-1)
    const source = { voucherId: '9', voucherNo: 'RK9', voucherType: 'SL_STORE_IN', productTime: '2026-12-01' }
    const row = { id: '7', batchNo, count: 4, price, ...source }
    return Promise.all([answerDialog(SelectBatch, row), choice?.openPicker?.()])
  }
  await pick('PC6', 2.2)
  const [asked] = await pick('PC7', 2.4)
  expect(asked).toEqual({ goodsId: '1041', merchantId: '101', warehouseId: '1113' })
  expect(line).toEqual({
    ...{ name: '饼干', goodsId: '41', goodsItemId: '1041', count: '5', price: 2.4, ownPrice: 1 },
    ...{ centreBatchId: '7', centreBatchNo: 'PC7', centreBatchStockCount: 4, centreBatchStockCost: 2.4 },
    ...{ centreBatchVoucherId: '9', centreBatchVoucherNo: 'RK9', centreBatchVoucherType: 'SL_STORE_IN' },
    productTime: '2026-12-01',
  })
  expect(batches.getBatchNotes(line).map(({ text }) => text)).toEqual(['PC7', '4.00'])
  // the next batch has no cost: the line gets its own price back instead of keeping the previous batch's cost
  await pick('PC8', 0)
  expect(line).toMatchObject({ centreBatchNo: 'PC8', price: 1 })
  await pick('PC7', 2.4)
  expect([line.batchNo, batches.findBatchErrorInPopup(line), batches.findSaveError(line)]).toEqual([
    undefined,
    '多了',
    '商品[饼干],多了',
  ])
})

test('the displayed stock of a batch can be typed as the quantity to take all of it', () => {
  const batches = new Batches(holder('BO'), { stockLimit: { popupError: '多了', saveError: '' } })
  const line = { batchNo: 'PC7', batchStockCount: 12.345 }
  const count = batches.createBatchFields(line, () => {})[0]?.text
  expect([count, batches.findBatchErrorInPopup({ ...line, count })]).toEqual(['12.345', undefined])
})

test('only a line with a quantity needs a batch', () => {
  const batches = new Batches(holder('BO'))
  expect(batches.findBatchErrorInPopup({ count: 0 })).toBeUndefined()
  expect(batches.findBatchErrorInPopup({ count: 0, giftCount: 1 })).toBe('请选择批次号')
})

test('when some documents are saved, the stock only limits products with a shelf life', () => {
  const stockLimit = { popupError: '多了', saveError: '超出库存', isOnlyForPerishable: true }
  const batches = new Batches(holder('BO'), { stockLimit })
  const line = { name: '饼干', batchNo: 'PC7', batchStockCount: 1, count: 5 }
  expect([line, { ...line, qualityPeriod: 30 }].map(line => batches.findSaveError(line))).toEqual([
    undefined,
    '商品[饼干],超出库存',
  ])
  expect(batches.findBatchErrorInPopup(line)).toBe('多了')
})

test.each<[string, VoucherHeader, VoucherHeader]>([
  ['the document follows its warehouse', { batchOut: 'CK' }, { warehouseBatchOutWay: 'BO' }],
  ['the document has its own method', { batchOut: 'BO' }, {}],
  [
    'the warehouse has another method',
    { warehouseBatchOutWay: 'XJXC' },
    { batchOut: 'BO', batchOutText: '按指定批次自由选择' },
  ],
  ['the warehouse has the same method', { warehouseBatchOutWay: 'BO' }, {}],
  ['nothing is missing', { batchOut: 'CK', warehouseBatchOutWay: 'XJXC' }, {}],
])('missing batch methods are inferred from the saved one: %s', (_, form, inferred) => {
  const batches = new Batches(holder('XZ', { ...form, batchOutWay: 'BO' }))
  expect(batches.inferMissingBatchSelectionFields()).toEqual(inferred)
})

test('a sale keeps its price when the user chooses a batch', async () => {
  const line: GoodsLine = { count: 2, price: 9 }
  const onPriceChange = vi.fn()
  const [, choice] = new Batches(holder('BO'), { shouldKeepPrice: true }).createBatchFields(line, onPriceChange)
  await Promise.all([answerDialog(SelectBatch, { id: '7', batchNo: 'PC7', price: 3 }), choice?.openPicker?.()])
  expect([line, onPriceChange.mock.calls]).toMatchObject([{ batchNo: 'PC7', price: 9 }, []])
})

test('in documents whose batches are optional, no line needs one, and the selection method is not sent', () => {
  class OptionalBatches extends Batches {
    protected override readonly isBatchRequired = false
  }
  const batches = new OptionalBatches(holder('BO'), { stockLimit: { popupError: '多了', saveError: '多了' } })
  const line = { name: '饼干', count: 5 }
  expect([batches.isMissingBatch(line), batches.findBatchErrorInPopup(line), batches.findSaveError(line)]).toEqual([
    false,
    undefined,
    undefined,
  ])
  expect(batches.createBatchFields(line, () => {}).at(-1)?.must).toBe(false)
  expect(batches.getBatchSelectionForSave()).toEqual({})
})

test('returned products need a batch, but its stock does not limit their quantity', () => {
  const batches = new Batches(holder('BO'))
  const line = { batchNo: 'PC7', batchStockCount: 1, count: 5 }
  expect([
    batches.findBatchErrorInPopup({ count: 5 }),
    batches.findBatchErrorInPopup(line),
    batches.findSaveError(line),
  ]).toEqual(['请选择批次号', undefined, undefined])
  expect(batches.findSaveError({ name: '饼干', count: 5 })).toBe('商品[饼干],未选择批次号')
})

const store: VoucherHeader = { merchantId: '111', warehouseId: '1113' }
const both: VoucherHeader = { ...store, centreId: '101', centreWarehouseId: '1013' }
type Taker = [folder: string, voucherType: string, header?: VoucherHeader, side?: 'centre' | 'out']
const takers: Taker[] = [
  ['wholeaseManagement/salesOrder', 'SL_WHOLESALE_SALE'],
  ['wholeaseManagement/salesReturnOrder', 'SL_WHOLESALE_REFUND'],
  ['stockManagament/otherOut', 'SL_OTHER_OUT'],
  ['stockManagament/breakageOut', 'SL_BAO_SUN_OUT'],
  ['stockManagament/receiveOut', 'SL_LING_YONG_OUT'],
  ['stockManagament/transfersOrders', 'SL_TRANSFER', { ...store, transferOutId: '1113', transferInId: '1111' }],
  ['stockManagament/processOrders', 'SL_STOCK_GOODS_PROCESS'],
  ['pagesStock/stockOutOrder', 'SL_STORE_OUT'],
  ['pagesStock/highReturnLowAdvanceOrder', 'SL_HIGH_RETURN_LOW_ADVANCE'],
  ['pagesDistribut/refundSupplier', 'SL_SUPPLIER_DELIVERY_OUT', both],
  ['pagesDistribut/distributionOrders', 'SL_DELIVERY', both, 'centre'],
  ['pagesDistribut/backDistributionOrders', 'SL_REFUND', both],
  ['delivery/directTransfer', 'SL_DIRECT_DELIVERY', both, 'centre'],
  ['delivery/directBack', 'SL_DIRECT_REFUND', both],
  [
    'storeAllocation/transfersDeliveryManage',
    'SL_BRANCH_TRANSFER_DELIVERY',
    { merchantId: '112', warehouseId: '1121', outMerchantId: '111', outWarehouseId: '1113' },
    'out',
  ],
]

test('the table has every feature in which the user can change the batch method', async () => {
  const choosing = await findEditorFolders(page => page.headerRows?.some(({ label }) => label === '出库方式'))
  expect(takers.map(([folder]) => folder).sort()).toEqual(choosing.sort())
})

test.each(takers)('%s: lines keep their batches until the user changes to a method without them', async (...family) => {
  const [folder, voucherType, header = store, side] = family
  const field = side ? `${side}BatchNo` : 'batchNo'
  await desk.sendCommand('settings', { voucherType, settings: { settingBatchOut: 'XZ' } })
  const open = async (choice: string, way: string | null, ofWarehouse: string | null) => {
    const choices = { batchOut: choice, outBatchOut: choice, centreBatchOut: choice }
    const { id } = await desk.sendCommand('document', {
      voucherType,
      voucher: { ...header, ...choices, batchOutWay: way, centreBatchOutWay: way },
      details: [{ goodsItemId: '1043', count: 2, [field]: 'PC7', warehouseId: '1113' }],
    })
    const voucher = { warehouseBatchOutWay: ofWarehouse, centreWarehouseBatchOutWay: ofWarehouse }
    await desk.sendCommand('on', { path: `${id}/update`, reply: { content: { voucher } }, merge: true })
    const page = await openEditor(folder, { id })
    await page.init()
    const choose = (value: string) =>
      Promise.all([
        page.selectDkRow(page.headerRows.find(({ label }) => label === '出库方式')!),
        answerDialog(SelectCustomer, { value }),
      ])
    const batch = () => page.tableData[0]?.[field as 'batchNo']
    return { page, choose, batch }
  }

  // the reply lacks the warehouse's method: it is the one that the document was saved with
  const saved = await open('CK', 'BO', null)
  expect([saved.page.batches?.canUserChooseBatch(), saved.page.batches?.getBatchSelectionForSave()]).toMatchObject([
    true,
    { [way(voucherType)]: 'BO' },
  ])
  // the reply has no method at all: the warehouse is loaded, and its data is used even if the response has an unusual status
  await desk.sendCommand('on', { path: 'base/warehouses', reply: { status: 1 }, merge: true })
  expect((await open('CK', null, null)).page.batches?.canUserChooseBatch()).toBe(true)
  // the document has its own method: the warehouse is only loaded when the user changes to its method. If that fails, nothing changes
  const own = await open('BO', 'BO', null)
  await desk.sendCommand('on', { path: 'base/warehouses', refuse: true })
  await own.choose('CK')
  expect([own.page.batches?.canUserChooseBatch(), own.batch(), own.page.state]).toEqual([true, 'PC7', EDITING])
  await own.choose('CK')
  expect([own.page.batches?.canUserChooseBatch(), own.batch()]).toEqual([true, 'PC7'])

  // the document was saved with "BO", which isn't the warehouse's method: so the user had chosen it
  const chosen = await open('', 'BO', 'XJXC')
  expect([chosen.page.batches?.canUserChooseBatch(), chosen.page.batches?.batchSelectionMethodName]).toEqual([
    true,
    '按指定批次自由选择',
  ])

  const { page, choose, batch } = await open('BO', 'BO', 'XJXC')
  await choose('CK')
  expect([page.batches?.canUserChooseBatch(), batch(), page.tableData.length, page.state]).toEqual([
    false,
    '',
    1,
    EDITING,
  ])
  await choose('BO')
  expect([page.batches?.canUserChooseBatch(), batch()]).toEqual([true, 'PC7'])
})

test('a line that loses its batch also loses the production date and the price of the batch, but not a typed price', async () => {
  const page = await openEditor('pagesStock/stockOutOrder')
  await page.init()
  const goods: GoodsLine = { goodsItemId: '1043', batchStockCost: 2.3456, productTime: '2026-01-01', purchasePrice: 4 }
  const lines: GoodsLine[] = [
    { ...goods, batchNo: 'P1', count: '2', price: 2.3456 },
    // this price was calculated from a rounded amount: 7.04 / 3
    { ...goods, batchNo: 'P1', count: '3', price: '2.3467' },
    { ...goods, batchNo: 'P1', count: '2', price: '9', amount: '18.00' },
    { ...goods, batchNo: 'P1', count: '2', price: 2.3456, purchasePrice: 0 },
    { ...goods, count: '2', price: 2.3456 },
    // a line from another document: it cost 5 before its batch was chosen, and then got a price calculated from a rounded amount
    { ...goods, batchNo: 'P1', count: '7', price: '2.3471', ownPrice: 5 },
    { ...goods, batchNo: 'P1', batchStockCost: 4.998, count: '10', price: '5', amount: '50.00' },
    // this price was calculated from a rounded amount: 2.35 / 1
    { ...goods, batchNo: 'P1', count: '1', price: '2.35', amount: '2.35' },
  ]
  const header = { ...store, hasBatch: true, warehouseBatchOutWay: 'XJXC', batchOut: 'BO' }
  await page.apply({ header, lines, settings: { settingBatchOut: 'XZ', supPriceSetting: 'GOODS_FUTURE_PRICE' } })
  const left = [
    { productTime: '', price: 4, amount: '8.00' },
    { productTime: '', price: 4, amount: '12.00' },
    { productTime: '', price: '9', amount: '18.00' },
    { productTime: '', price: 2.3456 },
    { productTime: '2026-01-01', price: 2.3456 },
    { productTime: '', price: 5, amount: '35.00' },
    { productTime: '', price: '5', amount: '50.00' },
    { productTime: '', price: 4 },
  ]
  expect((await page.batches!.createBatchSelectionMethodChange('CK', page.tableData))?.lines).toMatchObject(left)
  expect(removeLocationsInOldWarehouse(page, '1113', '1111')).toMatchObject(left)

  // a new quantity is multiplied by the exact cost of the batch
  await enterLine(page, page.tableData[7]!, { count: '7' })
  expect(page.tableData[7]).toMatchObject({ price: '2.3456', amount: '16.42' })
  expect(removeLocationsInOldWarehouse(page, '1113', '1111')[7]).toMatchObject({ price: 4, amount: '28.00' })
  // a price that is typed now stays, even if it is the same as the batch's rounded cost
  await enterLine(page, lines[7]!, { price: ['2', '2.35'] }, { count: '7' })
  expect(page.tableData.at(-1)).toMatchObject({ price: '2.3500', amount: '16.45' })
  await enterLine(page, page.tableData[5]!, { price: '9' })
  expect(removeLocationsInOldWarehouse(page, '1113', '1111')[5]).toMatchObject({ price: '9.0000', amount: '63.00' })
  // if a quantity was typed before the batch was chosen, the next quantity doesn't bring back the old price
  const popup = openLinePopup(page, page.tableData[4]!)
  await typeIntoField(popup, 'count', '5')
  const choice = popup.getLineTexts().find(({ openPicker }) => openPicker)!
  await Promise.all([
    popup.openPicker(choice),
    answerDialog(SelectBatch, { id: '7', batchNo: 'PC7', count: 9, price: 3 }),
  ])
  await typeIntoField(popup, 'count', '2')
  expect(popup.goodMsg).toMatchObject({ price: 3, amount: '6.00' })
  // an amount of 0 makes a product with a batch free, even if it is typed before the quantity
  const free = openLinePopup(page, { ...goods, ratio: 1 })
  const pick = free.getLineTexts().find(choice => choice.openPicker)!
  await Promise.all([
    free.openPicker(pick),
    answerDialog(SelectBatch, { id: '7', batchNo: 'PC7', count: 99, price: 5 }),
  ])
  await typeIntoField(free, 'amount', '0')
  await typeIntoField(free, 'count', '1', '12')
  expect(free.goodMsg).toMatchObject({ price: 0, amount: '0' })
  page.tableData = [free.goodMsg]
  expect(removeLocationsInOldWarehouse(page, '1113', '1111')).toMatchObject([{ price: 0 }])
  // choosing a batch after typing an amount sets the price to the batch's cost
  const later = openLinePopup(page, { ...goods, ratio: 1 })
  await typeIntoField(later, 'amount', '60')
  const other = later.getLineTexts().find(choice => choice.openPicker)!
  await Promise.all([
    later.openPicker(other),
    answerDialog(SelectBatch, { id: '7', batchNo: 'PC7', count: 99, price: 3 }),
  ])
  await typeIntoField(later, 'count', '10')
  expect(later.goodMsg).toMatchObject({ price: 3, amount: '30.00' })
  // but an amount that is typed after choosing the batch stays when the batch is removed
  await typeIntoField(later, 'amount', '50')
  page.tableData = [later.goodMsg]
  expect(removeLocationsInOldWarehouse(page, '1113', '1111')).toMatchObject([{ price: '5.0000', amount: '50' }])
  // a sale keeps its price, even if that is the same as the batch's cost
  const sale = { ...lines[0]!, ownPrice: 5 }
  const { batchNo, ...bare } = sale
  expect(new Batches(holder('XZ'), { shouldKeepPrice: true }).restorePriceAfterBatchRemoval(bare, sale)).toBe(bare)
})

test('in all features, the popup first asks for the batch, and then for a production date if the batch has none', async () => {
  const tried: string[] = []
  for (const folder of editorFolders) {
    const page = await openEditor(folder)
    await page.init()
    Object.assign(page.settingForm, { settingBatchOut: 'BO', voucherQualityPeriod: true })
    const popup = openLinePopup(page, { goodsItemId: '1043', name: '饼干', qualityPeriod: 30 })
    if (!page.batches || !popup.isProductionDateRequired) continue
    tried.push(folder)
    Object.assign(page.form, { hasBatch: true, centreHasBatch: true })
    expect(popup.isProductionDateRequired, folder).toBe(false)
    await typeIntoField(popup, 'count', '2', 'enter')
    expect(overlay.toast, folder).toBe('请选择批次号')
    const batch = popup.getLineTexts().find(({ label }) => label === '批次号')!
    await Promise.all([
      popup.openPicker(batch),
      answerDialog(SelectBatch, { id: '7', batchNo: 'PC7', count: 9, price: 3 }),
    ])
    await popup.changeValue('enter')
    expect(overlay.toast, folder).toBe('请选择生产日期')
  }
  expect(tried).toContain('stockManagament/transfersOrders')
})

const way = (voucherType: string) => (voucherType === 'SL_DELIVERY' ? 'centreBatchOutWay' : 'batchOutWay')
