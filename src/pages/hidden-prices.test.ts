import { expect, test, vi } from 'vitest'
import { userInfo } from '@/common/session'
import type { DocumentRow, GoodsLine } from '@/common/voucher'
import { GoodsEntry } from '@/documents/editor/goods-entry'
import { kindOf, type List, makeList } from '@/documents/list/document-list'
import { overlay } from '@/platform/overlay'
import { storage } from '@/platform/storage'
import { type Option, SelectCustomer } from '@/select-model'
import { answer, folders, openEditor, openScreen, typeInto, useDesk } from '@/testing/desk'

useDesk()

const lists = import.meta.glob<{ default: List }>('./**/index.ts')
/** Discounts, counts and pick-ups know no prices. */
const priceless = ['marketing/goodsCode', 'stockManagament/inventoryOrder', 'stockManagament/deliveryVerification']
const families = folders.filter(folder => !folder.startsWith('goodsManagement/') && !priceless.includes(folder))

/** What stock is worth is a cost, and what stores send each other has its delivery price. */
const kindsIn: Record<string, string[]> = { stockManagament: ['COST_PRICE'], storeAllocation: ['DELIVERY_PRICE'] }

/** Whatever a document may know of prices, as one figure that is found again wherever it shows. */
const SECRET = 7351
const fields = [
  ...['price', 'amount', 'outPrice', 'outAmount', 'inPrice', 'inAmount', 'stockCost', 'cost', 'batchStockCost'],
  ...['purchasePrice', 'purchaseAmount', 'deliveryPrice', 'deliveryAmount', 'storeInPrice', 'storeInAmount'],
  ...['unitPrice', 'confirmUnitPrice', 'confirmPrice', 'confirmAmount', 'orderAmount', 'payAmount'],
]
const secrets = Object.fromEntries(fields.map(field => [field, SECRET]))
const line: GoodsLine = { ...secrets, goodsId: '1001', goodsItemId: '1041', no: 'G1', name: '饼干', ratio: 1, count: 1 }

const hide = (...excludePrices: string[]) => storage.setJson('info', { ...userInfo(), excludePrices })

test.each(families)('%s shows no price to whom it is hidden', async folder => {
  const { default: shownList } = await lists[`./${folder}/index.ts`]!()
  const kind = kindOf(shownList)
  const page = await openEditor(folder)
  const list = makeList(shownList, openScreen(`/pages/${folder}/index`))
  await vi.waitUntil(() => list.list.status !== 'loading')
  list.list.rows = [{ ...secrets, id: '1', no: '1', count: 1 }] as DocumentRow[]

  const shown = () => {
    const texts: unknown[] = [kind.rows.map(row => row.text?.(list.list.rows[0]!, kind.priceKind)), list.totals]
    if (!(page instanceof GoodsEntry)) return JSON.stringify(texts)
    page.tableData = [1, 2].map(goodsDeliveryMode => ({ ...line, goodsDeliveryMode }))
    for (const item of page.tableData) {
      const popup = page.control({ item, type: 'edit', index: 0 })
      popup.start()
      const figures = popup.figures.map(field => field.show(popup.goodMsg[field.key]))
      texts.push(figures, popup.choices(), page.lineFigures(item), page.moreFigures(item), page.lineNotes(item))
    }
    return JSON.stringify([texts, page.totals])
  }
  const open = shown()
  hide(...(kindsIn[folder.split('/')[0]!] ?? ['COST_PRICE', 'PURCHASE_PRICE', 'DELIVERY_PRICE', 'WHOLESALE_PRICE']))
  expect(open).toContain(SECRET)
  // documents about a price show it to everybody
  const prices = (text: string) => text.split(String(SECRET)).length
  if (!kind.priceKind) return expect(prices(shown())).toBe(prices(open))
  expect(shown()).not.toContain(SECRET)
})

test.each([
  ['stockOutOrder', { storeOutOrderUpdatePrice: true, storeOutOrderUpdateAmount: true }],
  ['stockInOrder', { improveNormalEnable: true, storeInOrderUpdatePrice: true, improveNormalOrderPrice: 10 }],
])('a hidden price takes no keys and goes out as it was: %s', async (family, settings) => {
  hide('PURCHASE_PRICE')
  const page = await openEditor(`pagesStock/${family}`)
  await page.apply({ settings })
  // somebody else was allowed to raise it beyond the limit
  const popup = page.control({ item: { ...line, price: '1.2346', oldPrice: 1 }, type: 'edit', index: 0 })
  await typeInto(popup, 'price', '9')
  await typeInto(popup, 'amount', '9')
  await typeInto(popup, 'count', '3', 'enter')
  expect(page.tableData).toMatchObject([{ count: '3', price: '1.2346', amount: '3.70' }])
})

test('each price of a line is hidden by its own kind', async () => {
  const page = await openEditor('pagesStock/stockBookingSumOrder')
  const figures = () => [1, 2].map(goodsDeliveryMode => page.lineFigures({ ...line, goodsDeliveryMode }).slice(1))
  hide('DELIVERY_PRICE')
  expect(figures()).toEqual([
    ['--', '--'],
    ['7351.0000', '7351.00'],
  ])
  hide('PURCHASE_PRICE')
  expect(figures()[1]).toEqual(['--', '--'])
  // goods that may go either way can still have the supplier's price, whatever centre they have come with
  const byCentre = { ...line, goodsDeliveryMode: 1, centreId: '102' }
  expect([1, 3, undefined].map(deliveryMode => page.lineFigures({ ...byCentre, deliveryMode })[1])).toEqual([
    '7351.0000',
    '--',
    '--',
  ])
})

test.each([
  ['DELIVERY_PRICE', ['0.0000', '0.00']],
  ['PURCHASE_PRICE', ['--', '--']],
  // who sees both has the centre's price before him until then
  ['COST_PRICE', ['7351.0000', '7351.00']],
] as const)(
  'without %s a centre’s price is no supplier’s once the store buys by itself, nor lost by that',
  async (kind, shown) => {
    hide(kind)
    const page = await openEditor('pagesStock/stockBookingSumOrder')
    const item = { ...line, deliveryMode: 3, goodsDeliveryMode: 1, supplierId: '2001', supplierName: '云岭食品' }
    const popup = page.control({ item, type: 'edit', index: 0 })
    popup.start()
    const mode = popup.choices().find(({ label }) => label === '本次模式')!
    await Promise.all([popup.choose(mode), answer(SelectCustomer, { value: '1' })])
    expect(popup.figures.map(({ key, show }) => show(popup.goodMsg[key])).slice(1, 3)).toEqual(shown)
    await popup.changeValue('enter')
    expect(overlay.toast).toBe('请选择供应商')
    // who thinks better of it has the centre's again
    await Promise.all([popup.choose(mode), answer(SelectCustomer, { value: '0' })])
    await popup.changeValue('enter')
    expect(page.tableData).toMatchObject([
      { goodsDeliveryMode: 1, price: Number(item.price).toFixed(4), supplierName: '云岭食品' },
    ])
  },
)

test('what a centre adds to its costs tells them beside a delivery price', async () => {
  const page = await openEditor('pagesDistribut/distributionOrders')
  const added = () => page.control({ item: { ...line, markupRate: 5 }, type: 'edit', index: 0 }).choices()[0]?.text
  expect(added()).toBe('5%')
  for (const kind of ['PURCHASE_PRICE', 'COST_PRICE', 'DELIVERY_PRICE']) {
    hide(kind)
    expect(added()).toBe('--')
  }
})

test('nobody has prices start from costs that are hidden from him', async () => {
  const page = await openEditor('pagesStock/stockInOrder')
  await page.init()
  const basis = page.headerRows.find(({ label }) => label === '采购单价')!
  const offered = async () => {
    const [, { valueList }] = await Promise.all([page.selectDkRow(basis), answer(SelectCustomer)])
    return (valueList as Option[]).map(({ text }) => text)
  }
  expect(await offered()).toEqual(['最后采购单价', '库存成本均价', '供应商约定价'])
  hide('COST_PRICE')
  expect(await offered()).toEqual(['最后采购单价', '供应商约定价'])
})
