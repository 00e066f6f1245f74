import fc from 'fast-check'
import { expect, test } from 'vitest'
import { money } from '@/common/number-format'
import { getUserInfo } from '@/common/session'
import type { GoodsLine } from '@/common/voucher'
import { priceGroups } from '@/pages/goodsManagement/priceAdjustment/changePrice/price-groups'
import { dialogs } from '@/platform/dialogs'
import { storage } from '@/platform/storage'
import { calculateAmount, getExactPrice } from '@/rules/amounts'
import { SelectGoods } from '@/select-model'
import { GoodsPicker } from '@/select-model/goods-picker'
import type { GoodsRow } from '@/select-model/rows'
import { editorFolders, enterLine, openEditor, openLinePopup, type TypedValues, useStandInServer } from '@/testing/desk'

useStandInServer()

// a very low price, which must not change when the amount of a small quantity is rounded to cents
const each = 0.0123
const goods = {
  ...{ goodsItemId: '1', name: '饼干', ratio: 24, deliveryMode: 2, supplierId: '9', supplierName: '云岭食品' },
  // the amount comes from the catalogue and must be ignored
  ...{ price: each, stockCost: each, purchasePrice: each, deliveryPrice: each, amount: 50 },
} as GoodsLine

const figures = ['count', 'price', 'amount'] as const

/** Opens the editor of a feature without its rules for lines, such as a limit, which would reject some of the typed values. */
async function openEditorWithoutLineRules(folder: string) {
  const page = await openEditor(folder)
  await page.init()
  Object.assign(page, { validateLine: () => undefined })
  return page
}

/** The fields that the user types into, in this order, each with the typed text. */
type Steps = readonly (readonly [(typeof figures)[number], string])[]

/** Returns the expected amount of a new line: the typed one if it was typed after the last price, otherwise quantity × price. */
function cost(typed: Steps, price: unknown): string {
  const count = typed.filter(([figure]) => figure === 'count').at(-1)?.[1]
  const [figure, value] = typed.filter(([figure]) => figure !== 'count').at(-1) ?? ['price', price]
  return figure === 'amount' ? money(value) : calculateAmount(count, value)
}

test('in all features, the last typed price or amount counts, and a stored line uses its price for a new quantity', async () => {
  const tried: string[] = []
  for (const folder of editorFolders) {
    const page = await openEditorWithoutLineRules(folder)
    // 0 lets the user raise the price of a receipt without a limit
    Object.assign(page.settingForm, { improveNormalOrderPrice: 0 })
    const popup = openLinePopup(page, goods)
    const has = (figure: string, typed = false) =>
      popup.visibleFields.some(field => field.key === figure && (!typed || field.isEditable))
    // skips features that don't calculate an amount from a typed quantity
    if (!figures.every(figure => has(figure)) || !has('count', true)) continue
    tried.push(folder)
    const open = figures.filter(figure => has(figure, true))
    const { price } = popup.goodMsg

    const enter = async (item: GoodsLine, typed: Steps, amount: unknown) => {
      await enterLine(page, item, ...typed.map(([figure, text]) => ({ [figure]: text })))
      const what = typed.map(([figure, text]) => `${text} into ${figure}`).join(', ')
      expect(money(page.tableData[0]?.amount), `${folder}: ${what}, Enter: the amount`).toBe(money(amount))
    }
    const text = fc.constantFrom('1', '2', '12', '0.5', '3.3333', '12.8', '480')
    const steps = fc
      .array(fc.tuple(fc.constantFrom(...open), text), { minLength: 1, maxLength: 8 })
      .filter(typed => typed.some(([figure]) => figure === 'count'))
    await fc.assert(
      fc.asyncProperty(steps, text, async (typed, count) => {
        page.tableData = []
        await enter(goods, typed, cost(typed, price))
        const line = page.tableData[0]!
        // unless an amount was typed, the price is the typed one or the initial one
        const each = typed.filter(([figure]) => figure === 'price').at(-1)?.[1] ?? price
        const isKept = typed.every(([figure]) => figure !== 'amount')
        if (isKept) expect(Number(line.price), `${folder}: ${typed.join('; ')}: the price`).toBe(Number(each))
        const isSame = Number(count) === Number(line.count)
        // if only the quantity can be typed, the price never changes
        const now = open.length > 1 ? getExactPrice(line) : price
        await enter(line, [['count', count]], isSame ? line.amount : calculateAmount(count, now))
      }),
      // the same random cases in every run
      { seed: 1, numRuns: 50 },
    )
  }
  expect(tried).toContain('stockManagament/otherIn')
}, 60_000)

test('in all features, a saved quantity in the base unit matches the quantity of the line or is left out', async () => {
  const tried: string[] = []
  // the server may include gifts in the base units: (3 + 2) × 12
  const came: GoodsLine = { ...goods, count: 3, giftCount: 2, ratio: 12, totalCount: 60, adjustCount: 60 }
  for (const folder of editorFolders) {
    const page = await openEditorWithoutLineRules(folder)
    const told = async (typed: TypedValues) => {
      page.tableData = [came]
      await enterLine(page, came, typed)
      const { totalCount, adjustCount } = page.tableData[0]!
      return [totalCount, adjustCount].map(small => small && Number(small))
    }
    const isOpen = (figure: string) =>
      openLinePopup(page, came).visibleFields.some(({ key, isEditable }) => isEditable && key === figure)
    for (const [figure, typed, units] of [
      // scales weigh to the gram
      ['count', '1.001', 12.012],
      ['giftCount', '1', 36],
    ] as const) {
      if (!isOpen(figure)) continue
      tried.push(`${folder} ${figure}`)
      for (const small of await told({ [figure]: typed }))
        expect([undefined, units], `${folder} ${figure}`).toContain(small)
      expect(await told({}), `${folder}, as it came`).not.toContain(undefined)
    }
  }
  expect(tried).toContain('wholeaseManagement/salesOrder giftCount')
})

test('in all features and the product picker, a stock has the same unit as the quantity and is exact to the gram', async () => {
  // this user's setting hides the decimals of quantities, which must not affect stocks
  storage.setJson('info', { ...getUserInfo(), settings: { ORDER_COUNT_ACCURACY: '0' } })
  const stocks = ['stockCount', 'sysStockCount', 'merchantStockCount', 'outStockCount']
  const line = { ...goods, ...Object.fromEntries(stocks.map(stock => [stock, 296.28])), centreStockCount: 480 }
  const told: string[] = []
  const fromCentre: string[] = []
  for (const folder of editorFolders) {
    const page = await openEditor(folder)
    await page.init()
    const popup = openLinePopup(page, { ...line, id: '1', count: 1 })
    const figures = popup.visibleFields.filter(({ isEditable }) => !isEditable)
    const texts = figures.map(({ label, key, format }) => ({ label, text: format(popup.goodMsg[key]) }))
    for (const { label, text } of [...texts, ...popup.getLineTexts()]) {
      if (/库存(数量)?$/.test(label)) told.push(`${folder} ${label} ${Number(text)}`)
    }
    void page.selectGoods()
    const dialog = dialogs.pop()
    if (dialog?.component !== SelectGoods) continue
    const picker = new GoodsPicker(dialog.props)
    if (picker.formatStock(line as GoodsRow) === '20') fromCentre.push(folder)
    else told.push(`${folder} 选择商品 ${picker.formatStock(line as GoodsRow)}`)
  }
  expect(told.length).toBeGreaterThan(10)
  expect(told.filter(text => !text.endsWith(' 12.345'))).toEqual([])
  // in these documents, the products come from a distribution centre, so the picker shows the centre's stock
  expect(fromCentre).toEqual(['delivery/directTransfer', 'pagesDistribut/distributionOrders'])
})

test('in all features, the popup first focuses the same field for every product, or no field', async () => {
  const kinds: GoodsLine[] = [
    ...['NORMAL', 'JOINT_VENTURE', 'LEASE', 'CONSIGNMENT', 'CONSIGNMENT_POINT'].map(sellWay => ({ sellWay })),
    ...['COMBINATION', 'WEIGH', 'NUMBER', 'MIXED', 'SPLIT'].map(goodsType => ({ goodsType })),
    ...[{ hasFresh: true }, { smallGoodsId: '1' }, { hasWeigh: 1 }, { qualityPeriod: 30 }],
  ]
  const first: Record<string, string[]> = {}
  for (const folder of editorFolders) {
    const page = await openEditor(folder)
    await page.init()
    // the document changes all kinds of prices, but the purchase price can only be edited for fresh products
    Object.assign(page.form, Object.fromEntries(priceGroups.map(({ value }) => [value, true])))
    Object.assign(page.settingForm, { improveAdjustEnable: true, improveNormalAdjustEnable: false })
    const focused = kinds.map(kind => {
      const popup = openLinePopup(page, { ...goods, sellWay: 'NORMAL', goodsType: 'NORMAL', ...kind })
      popup.focusInitialField()
      return popup.focusKey
    })
    first[folder] = [...new Set(focused)].filter(figure => figure !== '')
  }
  expect(Object.entries(first).filter(([, figures]) => figures.length > 1)).toEqual([])
  expect(first).toMatchObject({
    'goodsManagement/priceAdjustment/changePrice': ['purchasePrice'],
    'goodsManagement/priceAdjustment/points': ['vipPoint'],
    'goodsManagement/priceAdjustment/stairsPriceAdjust': ['ladderPrice1'],
    'marketing/marketingList/PZJTJ': ['price'],
  })
})
