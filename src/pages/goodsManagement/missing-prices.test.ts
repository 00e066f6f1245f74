import fc from 'fast-check'
import { expect, test } from 'vitest'
import { toNumber } from '@/common/number-format'
import { toComparableString } from '@/common/values'
import type { FormRow } from '@/forms/form-row'
import { storage } from '@/platform/storage'
import { type PriceField, priceFields } from '@/rules/goods-prices'
import { openScreen, useStandInServer } from '@/testing/desk'
import type { BarcodeEdit } from './lsGoods/barcode-edit'
import { GoodsEdit } from './lsGoods/goods-edit'
import type { GoodsRecord } from './lsGoods/goods-record'
import { GradeEdit, PackageEdit } from './lsGoods/packs/pack-edit'
import { grades, packages } from './lsGoods/packs/packs'
import { ApplicationGoods } from './newGoodApplication/application-goods'

const desk = useStandInServer()

type Page = BarcodeEdit<GoodsRecord>
type Row = FormRow<Page> & { field: PriceField }

const folder = '/pages/goodsManagement'
const pack = (id = '') => openScreen(`${folder}/lsGoods/bigGoods/bigGoods`, { smallId: '1004', id })
const asked = { id: '6001', name: '桃酥', supplierId: '2001', supplierType: { key: 'NORMAL' } }
/** All forms in which users enter the prices of a product. */
const forms = {
  goods: id => new GoodsEdit(openScreen(`${folder}/lsGoods/add`, { id: id ?? '' })),
  application: () =>
    new ApplicationGoods(openScreen(`${folder}/newGoodApplication/goodsAdd`, { obj: JSON.stringify(asked) })),
  package: id => new PackageEdit(pack(id), packages),
  level: id => new GradeEdit(pack(id), grades),
} satisfies Record<string, (id?: string) => unknown>
const names = Object.keys(forms) as (keyof typeof forms)[]

async function open(form: keyof typeof forms, id?: string): Promise<Page> {
  const page = (forms[form] as (id?: string) => unknown)(id) as Page
  await page.getData()
  expect(page.loading).toBe('done')
  // A new grade, such as second-class apples, starts with the prices of its base product. Remove them.
  if (!id) page.form = { ...page.form, ...Object.fromEntries(priceFields.map(field => [field, undefined])) }
  return page
}

const getPriceRows = (page: Page) =>
  (page.rows as readonly FormRow<Page>[]).filter((row): row is Row => priceFields.some(field => field === row.field))
const getShownValue = (page: Page, row: Row) => (row.getValue ? row.getValue(page) : page.form[row.field])
/** Returns the prices that the form shows, and checks that a save would send the same ones. */
function getShownPrices(page: Page): Record<string, number> {
  const rows = getPriceRows(page)
  const shown = Object.fromEntries(rows.map(row => [row.field, toNumber(getShownValue(page, row))]))
  const body = page['createRequestBody']()
  expect(Object.fromEntries(rows.map(({ field }) => [field, toNumber(body[field])]))).toEqual(shown)
  return shown
}

type Step = readonly [field: string, text: string]
/** Types a price and leaves the field, or changes the supplier type, as the screen does. Returns false if the field can't be edited. */
function enterValue(page: Page, [field, text]: Step): boolean {
  if (page instanceof GoodsEdit && field === 'sellWay') {
    page.setFields(page.goodsTypeChange({ sellWay: text }))
    return true
  }
  const row = getPriceRows(page).find(row => row.field === field)
  if (!row || !(row.isEnabled?.(page) ?? true)) return false
  page.enterValue(row, text)
  const isOther = toComparableString(getShownValue(page, row)) !== page.valueBeforeTyping
  page.fieldBeingTyped = ''
  if (isOther) void row.onLeave?.(page)
  return true
}

test.each(names)(
  'missing prices are calculated from the typed ones, and the order of typing and corrections makes no difference: %s',
  async form => {
    const page = await open(form)
    const begun = { ...page.valuesOutsideForm, form: page.form }
    const after = (steps: readonly Step[]) => {
      Object.assign(page, { ...begun, form: { ...begun.form } })
      return { taken: steps.filter(step => enterValue(page, step)), prices: getShownPrices(page) }
    }
    // Leave out levels 2 and 3 of each price, because typing the first level clears them.
    const fields = getPriceRows(page).flatMap(({ field }) => (/[23]$/.test(field) ? [] : field))
    const price = fc.tuple(fc.constantFrom(...fields), fc.constantFrom('', '0', '4', '40', '5.9', '0.59'))
    const supplier = fc.tuple(fc.constant('sellWay'), fc.constantFrom('NORMAL', 'LEASE', 'CONSIGNMENT'))
    const step = page instanceof GoodsEdit ? fc.oneof({ weight: 4, arbitrary: price }, supplier) : price
    fc.assert(
      fc.property(fc.array(step, { maxLength: 8 }), steps => {
        const { taken, prices } = after(steps)
        const last = ['sellWay', ...fields].flatMap(field => taken.filter(([other]) => other === field).slice(-1))
        // Typing only the last value of each field, and choosing the supplier type at the end, must result in the same prices.
        expect(prices).toEqual(after(last.filter(([, text]) => text).reverse()).prices)
      }),
      { seed: 1, numRuns: 100 },
    )
    const { wxPrice, vipPrice3 } = after([['price', '9']]).prices
    expect([wxPrice, vipPrice3]).toEqual([9, 9])
  },
)

test('users who may not see the purchase price do not see it in another price either, and get all prices that other users get', async () => {
  const { excludePrices: _, ...user } = storage.getJson<{ excludePrices?: string[] }>('info') ?? {}
  const rates = ['goodsPriceAddRate', 'deliveryPriceAddRate', 'wholesalePriceAddRate', 'vipPriceAddRate']
  for (const form of names) {
    const page = await open(form)
    page.setFields({ purchasePrice: 3.21, price: '9' })
    for (const rate of [0, 25]) {
      page.settings = Object.fromEntries(rates.map(field => [field, rate]))
      const told = (...excludePrices: string[]) => {
        storage.setJson('info', { ...user, excludePrices })
        const { purchasePrice, ...others } = getShownPrices(page)
        return others
      }
      const none = (prices: object) => Object.entries(prices).flatMap(([field, price]) => (price ? [] : field))
      const [all, blind] = [told(), told('PURCHASE_PRICE')]
      expect([form, rate, none(blind)]).toEqual([form, rate, none(all)])
      expect(Object.values(blind), form).not.toContain(3.21)
      // If the delivery prices are hidden, too, they can be calculated from the purchase price as usual.
      const { deliveryPrice1 } = told('PURCHASE_PRICE', 'DELIVERY_PRICE')
      expect([form, rate, deliveryPrice1]).toEqual([form, rate, all.deliveryPrice1])
    }
  }
})

test('without a purchase price, a package has its retail price as delivery price, if the product is delivered to stores', async () => {
  const page = (await open('package')) as unknown as PackageEdit
  page.setFields({ price: '9' })
  const delivered = ['NORMAL', 'LEASE'].map(sellWay => {
    page.baseProduct = { ...page.baseProduct, sellWay }
    return toNumber(page.recordToSave.deliveryPrice3)
  })
  expect(delivered).toEqual([9, 0])
})

test('missing prices of a stored product stay missing, except in a grade whose retail price has changed', async () => {
  const prices = { price: 4.5, purchasePrice: 3, vipPrice: 0, vipPrice2: 4, wxPrice: '0.00', deliveryPrice1: 0 }
  await desk.sendCommand('on', { path: '1001/update', merge: true, reply: { content: { formData: prices } } })
  const row = { id: '1001', name: '二级果', ...prices }
  await desk.sendCommand('on', { path: 'getGoodsPacks', times: 2, reply: { status: 2000, content: [row] } })
  const stored = { vipPrice: 0, vipPrice2: 4, wxPrice: 0 }
  for (const form of ['goods', 'package', 'level'] as const) {
    const page = await open(form, '1001')
    expect(getShownPrices(page), form).toMatchObject(stored)
    if (enterValue(page, ['price', '5']))
      expect([form, getShownPrices(page)]).toMatchObject(['level', { ...stored, vipPrice: 5, wxPrice: 5 }])
    expect(toNumber(page.recordToSave.deliveryPrice1)).toBe(0)
  }
})
