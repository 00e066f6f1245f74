import { expect, test, vi } from 'vitest'
import { getUserInfo } from '@/common/session'
import type { DocumentRow, GoodsLine } from '@/common/voucher'
import { GoodsEntry } from '@/documents/editor/goods-entry'
import { createDocumentList, getListKind, type ListDefinition } from '@/documents/list/document-list'
import { overlay } from '@/platform/overlay'
import { storage } from '@/platform/storage'
import { type Option, SelectCustomer } from '@/select-model'
import { answerDialog, editorFolders, openEditor, openScreen, typeIntoField, useStandInServer } from '@/testing/desk'

useStandInServer()

const lists = import.meta.glob<{ default: ListDefinition }>('./**/index.ts')
/** The features without prices: discounts, counts and pick-ups. */
const priceless = ['marketing/goodsCode', 'stockManagament/inventoryOrder', 'stockManagament/deliveryVerification']
const families = editorFolders.filter(folder => !folder.startsWith('goodsManagement/') && !priceless.includes(folder))

/** The folders whose documents have only one kind of price: costs for stock documents, delivery prices for transfers between stores. */
const kindsIn: Record<string, string[]> = { stockManagament: ['COST_PRICE'], storeAllocation: ['DELIVERY_PRICE'] }

/** The value of every price and amount in this test. If it is on the screen, a price is visible. */
const SECRET = 7351
const fields = [
  ...['price', 'amount', 'outPrice', 'outAmount', 'inPrice', 'inAmount', 'stockCost', 'cost', 'batchStockCost'],
  ...['purchasePrice', 'purchaseAmount', 'deliveryPrice', 'deliveryAmount', 'storeInPrice', 'storeInAmount'],
  ...['unitPrice', 'confirmUnitPrice', 'confirmPrice', 'confirmAmount', 'orderAmount', 'payAmount'],
]
const secrets = Object.fromEntries(fields.map(field => [field, SECRET]))
const line: GoodsLine = { ...secrets, goodsId: '1001', goodsItemId: '1041', no: 'G1', name: '饼干', ratio: 1, count: 1 }

const hide = (...excludePrices: string[]) => storage.setJson('info', { ...getUserInfo(), excludePrices })

test.each(families)('%s shows no hidden prices', async folder => {
  const { default: shownList } = await lists[`./${folder}/index.ts`]!()
  const kind = getListKind(shownList)
  const page = await openEditor(folder)
  const list = createDocumentList(shownList, openScreen(`/pages/${folder}/index`))
  await vi.waitUntil(() => list.list.status !== 'loading')
  list.list.rows = [{ ...secrets, id: '1', no: '1', count: 1 }] as DocumentRow[]

  const shown = () => {
    const texts: unknown[] = [kind.rows.map(row => row.text?.(list.list.rows[0]!, kind.priceKind)), list.totals]
    if (!(page instanceof GoodsEntry)) return JSON.stringify(texts)
    page.tableData = [1, 2].map(goodsDeliveryMode => ({ ...line, goodsDeliveryMode }))
    for (const item of page.tableData) {
      const popup = page.control({ item, type: 'edit', index: 0 })
      popup.setInitialValues()
      const figures = popup.visibleFields.map(field => field.format(popup.goodMsg[field.key]))
      texts.push(
        figures,
        popup.getLineTexts(),
        page.getColumnTexts(item),
        page.getExtraColumnTexts(item),
        page.getLineNotes(item),
      )
    }
    return JSON.stringify([texts, page.totals])
  }
  const open = shown()
  hide(...(kindsIn[folder.split('/')[0]!] ?? ['COST_PRICE', 'PURCHASE_PRICE', 'DELIVERY_PRICE', 'WHOLESALE_PRICE']))
  expect(open).toContain(SECRET)
  // documents that set prices show them to everybody
  const prices = (text: string) => text.split(String(SECRET)).length
  if (!kind.priceKind) return expect(prices(shown())).toBe(prices(open))
  expect(shown()).not.toContain(SECRET)
})

test.each([
  ['stockOutOrder', { storeOutOrderUpdatePrice: true, storeOutOrderUpdateAmount: true }],
  ['stockInOrder', { improveNormalEnable: true, storeInOrderUpdatePrice: true, improveNormalOrderPrice: 10 }],
])('a hidden price cannot be edited, and is saved unchanged: %s', async (family, settings) => {
  hide('PURCHASE_PRICE')
  const page = await openEditor(`pagesStock/${family}`)
  await page.apply({ settings })
  // a colleague was allowed to set a price above the limit
  const popup = page.control({ item: { ...line, price: '1.2346', oldPrice: 1 }, type: 'edit', index: 0 })
  await typeIntoField(popup, 'price', '9')
  await typeIntoField(popup, 'amount', '9')
  await typeIntoField(popup, 'count', '3', 'enter')
  expect(page.tableData).toMatchObject([{ count: '3', price: '1.2346', amount: '3.70' }])

  // the price also stays if it doesn't match the amount that was saved by a colleague
  const unequal = { ...line, count: 3, price: '1.2346', amount: '5.00' }
  await page.control({ item: unequal, type: 'edit', index: 0 }).changeValue('enter')
  expect(page.tableData).toMatchObject([{ price: '1.2346', amount: '5.00' }])
})

test('in a document with several kinds of prices, only the prices of a hidden kind are hidden', async () => {
  const page = await openEditor('pagesStock/stockBookingSumOrder')
  const figures = () => [1, 2].map(goodsDeliveryMode => page.getColumnTexts({ ...line, goodsDeliveryMode }))
  hide('DELIVERY_PRICE')
  expect(figures()).toMatchObject([
    { middle: '--', right: '--' },
    { middle: '7351.0000', right: '7351.00' },
  ])
  hide('PURCHASE_PRICE')
  expect(figures()[1]).toMatchObject({ middle: '--', right: '--' })
  // a product that can come from a centre or a supplier may still have the supplier's price, even if its line names a centre
  const byCentre = { ...line, goodsDeliveryMode: 1, centreId: '102' }
  expect([1, 3, undefined].map(deliveryMode => page.getColumnTexts({ ...byCentre, deliveryMode }).middle)).toEqual([
    '7351.0000',
    '--',
    '--',
  ])
})

test.each([
  ['DELIVERY_PRICE', ['0.0000', '0.00']],
  ['PURCHASE_PRICE', ['--', '--']],
  // a user who may see both kinds sees the centre's price until a supplier is chosen
  ['COST_PRICE', ['7351.0000', '7351.00']],
] as const)(
  'if %s is hidden, another delivery mode does not reveal hidden prices, and changing back restores the old price',
  async (kind, shown) => {
    hide(kind)
    const page = await openEditor('pagesStock/stockBookingSumOrder')
    const item = { ...line, deliveryMode: 3, goodsDeliveryMode: 1, supplierId: '2001', supplierName: '云岭食品' }
    const popup = page.control({ item, type: 'edit', index: 0 })
    popup.setInitialValues()
    const mode = popup.getLineTexts().find(({ label }) => label === '本次模式')!
    await Promise.all([popup.openPicker(mode), answerDialog(SelectCustomer, { value: '1' })])
    expect(popup.visibleFields.map(({ key, format }) => format(popup.goodMsg[key])).slice(1, 3)).toEqual(shown)
    await popup.changeValue('enter')
    expect(overlay.toast).toBe('请选择供应商')
    // changing back restores the centre's price
    await Promise.all([popup.openPicker(mode), answerDialog(SelectCustomer, { value: '0' })])
    await popup.changeValue('enter')
    expect(page.tableData).toMatchObject([
      { goodsDeliveryMode: 1, price: Number(item.price).toFixed(4), supplierName: '云岭食品' },
    ])
  },
)

test('the markup of a centre is hidden together with purchase prices, costs or delivery prices', async () => {
  const page = await openEditor('pagesDistribut/distributionOrders')
  const added = () => page.control({ item: { ...line, markupRate: 5 }, type: 'edit', index: 0 }).getLineTexts()[0]?.text
  expect(added()).toBe('5%')
  for (const kind of ['PURCHASE_PRICE', 'COST_PRICE', 'DELIVERY_PRICE']) {
    hide(kind)
    expect(added()).toBe('--')
  }
})

test('the stock cost is only offered as a price basis to users who may see costs', async () => {
  const page = await openEditor('pagesStock/stockInOrder')
  await page.init()
  const basis = page.headerRows.find(({ label }) => label === '采购单价')!
  const offered = async () => {
    const [, { valueList }] = await Promise.all([page.selectDkRow(basis), answerDialog(SelectCustomer)])
    return (valueList as Option[]).map(({ text }) => text)
  }
  expect(await offered()).toEqual(['最后采购单价', '库存成本均价', '供应商约定价'])
  hide('COST_PRICE')
  expect(await offered()).toEqual(['最后采购单价', '供应商约定价'])
})
