import { expect, test } from 'vitest'
import { toNumber } from '@/common/number-format'
import { type GoodsLine, type LineOperation, NEW_LINE } from '@/common/voucher'
import { GoodsEntry } from '@/documents/editor/goods-entry'
import { createEditor } from '@/documents/editor/screen'
import { SupplierDocumentEdit } from '@/documents/editor/supplier-edit'
import ControlGood from '@/documents/goods/ControlGood.vue'
import { PricedPopup } from '@/documents/goods/priced-popup'
import { SelectBatch, SelectCustomer, SelectSupplier } from '@/select-model'
import { answerDialog, editorFolders, openEditor, openLinePopup, openScreen, useStandInServer } from '@/testing/desk'
import purchaseTasks from './delivery/procurementTasks'
import { PurchaseTask } from './delivery/procurementTasks/purchase-task'
import { CollectEdit } from './pagesStock/collect-edit'
import { StockInEdit } from './stockManagament/stock-edit'
import { WholesaleEdit } from './wholeaseManagement/wholesale-edit'

const desk = useStandInServer()

/** The prices that a product can have in the catalogue. */
const prices = [
  ...(['price', 'purchasePrice', 'newPurchasePrice', 'stockCost', 'cost', 'activityPrice', 'deliveryPrice'] as const),
  ...(['salePrice', 'latestPrice', 'wholesalePrice1', 'wholesalePrice2', 'newPurchaseCostPrice', 'costPrice'] as const),
  ...(['outPrice', 'inPrice'] as const),
]
type Price = (typeof prices)[number]

/** A way in which a feature determines the price of a line. Any of the prices in `enough` is used if the product has no other price. */
interface PricingCase {
  name: string
  enough: readonly Price[]
  header?: object
  settings?: object
  goods?: GoodsLine
}
const bought = { enough: ['purchasePrice', 'newPurchasePrice', 'price'] } as const
const delivered = { enough: ['deliveryPrice'] } as const
/** A customer for each price plan, and one without a plan. Each list contains the prices that are enough beside `price` and `salePrice`. */
const customers: Record<string, readonly Price[]> = {
  ...{ 5001: ['wholesalePrice1'], 5005: ['wholesalePrice1'], 5007: [], 5010: [], 5013: [], 5017: ['latestPrice'] },
  5008: [],
}
const bases = ['', 'NEW_PURCHASE_PRICE', 'STOCK_COST', 'GOODS_FUTURE_PRICE']

function getPricingCases(page: GoodsEntry): readonly PricingCase[] {
  if (page.hasFixedLines || !(openLinePopup(page, {}) instanceof PricedPopup)) return []
  if (page instanceof WholesaleEdit) {
    return Object.entries(customers).map(([customerId, named]) => ({
      name: `customer ${customerId}`,
      enough: ['price', 'salePrice', ...named],
      header: { customerId },
    }))
  }
  if (page instanceof CollectEdit) {
    return [
      { name: 'from a supplier', ...bought, goods: { deliveryMode: 2 } },
      { name: 'through a centre', ...delivered, goods: { deliveryMode: 1 } },
    ]
  }
  if (page instanceof SupplierDocumentEdit) {
    const byBasis = bases.map(basis => ({
      ...{ name: `price basis "${basis}"`, ...bought, goods: { activityPrice: -1 } },
      settings: { supPriceSetting: basis, priceSetting: basis },
    }))
    return [...byBasis, { name: 'activity', ...bought }]
  }
  if (page instanceof PurchaseTask) return [{ name: 'task', ...bought }]
  if (page instanceof StockInEdit) return [{ name: 'stock', enough: ['stockCost', ...bought.enough] }]
  return page.priceKind({}) === 'DELIVERY_PRICE' ? [{ name: 'delivery', ...delivered }] : []
}

/** The values that the server can send if nobody has entered a price. */
const missingPrices = [null, 0, '0.0000'] as const

/** Creates products that have only one price: one product for each price in `enough` and each value in `missingPrices`. */
const createProducts = ({ enough, goods }: PricingCase): GoodsLine[] =>
  enough.flatMap(known =>
    missingPrices.map(none => ({
      ...{ goodsItemId: '1', no: '1', ratio: 1, name: `only ${known}, the others are ${JSON.stringify(none)}` },
      ...Object.fromEntries(prices.map(price => [price, price === known ? 8 : none])),
      ...goods,
    })),
  )

/** Makes the stand-in server return these products for the supplier, adds all of them to the document, and returns the new lines. */
async function loadSupplierLines(page: SupplierDocumentEdit, goods: readonly GoodsLine[]): Promise<LineOperation[]> {
  await desk.sendCommand('on', { path: 'selectGoods', reply: { success: true, content: { content: goods } } })
  Object.assign(page.form, { supplierId: '2001', warehouseId: '1111' })
  page.tableData = []
  await page.addTestData()
  return page.tableData.map((line, index) => ({
    ...{ item: { ...line, name: `fetched, ${line.name}` }, type: 'edit', index },
  }))
}

/** For each row of the line popup that opens a picker: the picker, and a choice in it that comes with the given price. */
const pickerAnswers: Record<string, (line: GoodsLine, price: unknown) => readonly [picker: object, answer: object]> = {
  批次号: (_, price) => [SelectBatch, { id: '7', batchNo: 'P1', count: 9, price }],
  供货机构: ({ goodsDeliveryMode }, purchasePrice) =>
    goodsDeliveryMode === 1
      ? [SelectCustomer, { value: '0' }]
      : [SelectSupplier, { supplierId: '7', supplierName: '金穗', purchasePrice }],
}

/** Enters a quantity of 2. Returns the price and amount of the line, or two such pairs if the document has two prices. */
async function enterQuantity(page: GoodsEntry, operation: LineOperation): Promise<number[][]> {
  void page.toControl(operation)
  const popup = (await answerDialog(ControlGood)).popup as PricedPopup
  popup.setInitialValues()
  popup.focusInitialField()
  await popup.changeValue('2')
  for (const none of missingPrices) {
    for (const { label, openPicker } of popup.getLineTexts()) {
      const [picker, chosen] = pickerAnswers[label]?.(popup.goodMsg, none) ?? []
      if (picker) await Promise.all([openPicker?.(), answerDialog(picker, chosen)])
    }
  }
  const { price, amount, outPrice, outAmount, inPrice, inAmount } = (await popup.changeValue('enter')) ?? {}
  const costs =
    outAmount === undefined
      ? [[price, amount]]
      : [
          [outPrice, outAmount],
          [inPrice, inAmount],
        ]
  return costs.map(cost => cost.map(toNumber))
}

test('if only one price of a product is known, its line gets that price', async () => {
  const centre = { centreId: '101', centreName: '配送中心', deliveryPrice: 0 }
  await desk.sendCommand('on', { path: 'selectGoodsCentres', reply: { status: 2000, content: [centre] }, times: 1000 })
  const pages = [
    ...editorFolders.map(folder => [folder, () => openEditor<GoodsEntry>(folder)] as const),
    ['delivery/procurementTasks', async () => createEditor(PurchaseTask, openScreen('/'), purchaseTasks)] as const,
  ]
  let tried = 0
  for (const [folder, open] of pages) {
    const page = await open()
    const ways = page instanceof GoodsEntry ? getPricingCases(page) : []
    if (ways.length > 0) tried++
    if (ways.length > 0 && !(page instanceof PurchaseTask)) await page.init()
    // the feature may have a limit that is lower than the entered quantity
    Object.assign(page, { validateLine: () => undefined })
    for (const way of ways) {
      Object.assign(page.settingForm, { settingBatchOut: 'BO', ...way.settings })
      Object.assign(page.form, { hasBatch: true, centreHasBatch: true, ...way.header })
      const goods = createProducts(way)
      const operations: LineOperation[] = goods.map(item => ({ item, type: 'add', index: NEW_LINE }))
      if (page instanceof SupplierDocumentEdit) operations.push(...(await loadSupplierLines(page, goods)))
      const wrong: string[] = []
      for (const operation of operations) {
        const costs = await enterQuantity(page, operation)
        const isRight = costs.every(([price, amount]) => price === 8 && amount === 16)
        if (!isRight) wrong.push(`${operation.item.name}: ${costs.map(cost => cost.join(' each, ')).join('; ')}`)
      }
      expect.soft(wrong, `${folder}, ${way.name}`).toEqual([])
    }
  }
  expect(tried).toBeGreaterThanOrEqual(20)
}, 60_000)
