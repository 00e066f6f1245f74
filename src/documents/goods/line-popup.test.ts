import { beforeEach, expect, test, vi } from 'vitest'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import { overlay } from '@/platform/overlay'
import {
  createAmountField,
  createPriceField,
  createQuantityField,
  type LineField,
  type LineOwner,
  type LineText,
} from './line-popup'
import { PricedPopup } from './priced-popup'

let isPriceFixed: boolean
let isAmountFixed: boolean

class Popup extends PricedPopup {
  readonly title = ''
  override readonly hasProductionDate = true
  initialPrice: unknown = 5
  maxPrice = 100
  protected getNumberFields() {
    return [
      createQuantityField('数量'),
      createQuantityField('赠送', 'giftCount'),
      createPriceField('单价', 'price', { isEditable: !isPriceFixed }),
      createAmountField('金额小计', 'amount', { isEditable: !isAmountFixed }),
    ]
  }
  override setInitialValues() {
    this.setInitialPrice(this.initialPrice as number)
  }
  protected override checkAndCorrectLineValues() {
    if (Number(this.goodMsg.price) <= this.maxPrice) return undefined
    this.goodMsg.price = this.maxPrice
    return '单价过高'
  }
}

const page = {
  settingForm: { voucherQualityPeriod: true } as LineOwner['settingForm'],
  agreedPrices: { findPrices: (_: GoodsLine): GoodsLine | undefined => undefined },
  confirmEdit: vi.fn<LineOwner['confirmEdit']>(),
  priceKind: () => null,
}
const rice: GoodsLine = { id: '1', name: '大米', count: 2, price: 3, amount: 6, ratio: 12, totalCount: 24 }

beforeEach(() => {
  isPriceFixed = false
  isAmountFixed = true
  page.settingForm = { voucherQualityPeriod: true }
  page.agreedPrices.findPrices = () => undefined
  page.confirmEdit.mockResolvedValue(true)
})

const open = (item: GoodsLine = rice, more: Partial<LineOperation> = {}, options: Partial<Popup> = {}) => {
  const popup = Object.assign(new Popup(page, { item, type: 'edit', index: 0, ...more }), options)
  popup.setInitialValues()
  popup.focusInitialField()
  return popup
}
const tap = (popup: Popup, key: LineField) => popup.bindFocus(popup.visibleFields.find(field => field.key === key)!)

test.each<[string, { isNew?: boolean; line?: GoodsLine; agreed?: number; initial?: number }, unknown]>([
  ['a new line gets the price that is agreed in the source document', { isNew: true, agreed: 4 }, 4],
  ['an agreed price of 0 is a gift', { isNew: true, agreed: 0 }, 0],
  ['without an agreed price, a new line gets that of the catalogue', { isNew: true, line: { price: 9 } }, 5],
  ['a line keeps its own price', { agreed: 4, line: { price: 3 } }, 3],
  ['a line keeps its own price of 0', { agreed: 4, line: { price: 0 } }, 0],
  ['a line without a price gets the agreed one', { agreed: 4 }, 4],
  ['a line whose price is unknown stays without one', { initial: 0 }, undefined],
])('initial prices: %s', (_, { isNew, line = {}, agreed, initial = 5 }, price) => {
  page.agreedPrices.findPrices = () => (agreed === undefined ? undefined : { price: agreed })
  const popup = open(line, { index: isNew ? -1 : 0 }, { initialPrice: initial })
  expect(popup.goodMsg.price).toBe(price)
})

test('a production date or remark that is entered between two digits of the quantity stays', async () => {
  const popup = open()
  await popup.changeValue('1')
  Object.assign(popup.goodMsg, { productTime: '2026-12-01', remark: '急' })
  for (const text of ['12', '124']) await popup.changeValue(text)
  expect(popup.goodMsg).toMatchObject({ count: '124', amount: '372.00', productTime: '2026-12-01', remark: '急' })
})

test.each<[string, GoodsLine, boolean, boolean]>([
  ['a product with a shelf life', { qualityPeriod: 30 }, true, true],
  ['a product without one', { qualityPeriod: 0 }, true, false],
  ['the setting is off', { qualityPeriod: 30 }, false, false],
])('the production date is required, depending on the product and a setting: %s', async (_, line, isOn, isRequired) => {
  page.settingForm.voucherQualityPeriod = isOn
  overlay.toast = ''
  const popup = open({ ...rice, ...line })
  expect(popup.isProductionDateRequired).toBe(isRequired)
  expect((await popup.changeValue('enter')) === undefined).toBe(isRequired)
  expect(overlay.toast).toBe(isRequired ? '请选择生产日期' : '')
})

test('if the user clears a field and taps another one, a quantity becomes 0 and a price gets its old value back', async () => {
  for (const canClearToZero of [true, false]) {
    const popup = open(rice, {}, { canClearToZero })
    await popup.changeValue('')
    tap(popup, 'price')
    await popup.changeValue('')
    tap(popup, 'giftCount')
    expect(popup.goodMsg).toMatchObject(canClearToZero ? { count: 0, price: 3 } : { count: 2, price: 3, amount: 6 })
  }
})

test('a price that nobody has entered stays empty after it was typed and cleared', async () => {
  const popup = open({ ...rice, price: undefined, amount: undefined }, {}, { initialPrice: 0 })
  tap(popup, 'price')
  for (const text of ['5', '']) await popup.changeValue(text)
  tap(popup, 'giftCount')
  expect(popup.goodMsg.price).toBeUndefined()
})

test('a quantity that is cleared returns when the user goes on to the remark', async () => {
  const popup = open()
  await popup.changeValue('')
  popup.commitFieldInput()
  expect(popup.goodMsg).toMatchObject({ count: 2, amount: 6 })
})

test('if a line was stored without a quantity and an amount, a new quantity is multiplied by its price', async () => {
  for (const amount of [undefined, 0, '0.0000']) {
    const popup = open({ ...rice, count: 0, amount })
    await popup.changeValue('4')
    expect(popup.goodMsg).toMatchObject({ price: 3, amount: '12.00' })
  }
})

test('a product that is scanned again has no focused field, and Enter is ignored until the user has tapped one', async () => {
  const popup = open(rice, { isRescan: true })
  expect(popup.focusKey).toBe('')
  await popup.changeValue('5')
  expect(await popup.changeValue('enter')).toBeUndefined()
  tap(popup, 'count')
  await popup.changeValue('5')
  expect(await popup.changeValue('enter')).toMatchObject({ count: '5' })
})

test('if a choice makes the focused field read-only, the keys go to the first field', async () => {
  const popup = open()
  tap(popup, 'price')
  const choose = (change: () => void) =>
    // the user takes a moment to choose
    popup.openPicker({ openPicker: () => new Promise(resolve => setTimeout(resolve)).then(change) } as LineText)
  await choose(() => {
    isPriceFixed = true
  })
  await popup.changeValue('7')
  expect(popup.goodMsg).toMatchObject({ count: '7', price: 3 })
  // a choice can also change other fields, which the next key must not undo
  await choose(() => Object.assign(popup.goodMsg, { price: 8 }))
  await popup.changeValue('9')
  expect(popup.goodMsg).toMatchObject({ count: '9', price: 8, amount: '72.00' })
})

test('a changed quantity, also of gifts, makes the quantity in base units outdated', async () => {
  for (const field of ['count', 'giftCount'] as const) {
    const popup = open()
    tap(popup, field)
    await popup.changeValue('3')
    expect(await popup.changeValue('enter')).toMatchObject({ [field]: '3', totalCount: undefined })
  }
  expect(await open().changeValue('enter')).toMatchObject({ totalCount: 24 })
  // some popups calculate it
  const popup = open(rice, {}, { baseUnitField: 'totalCount' })
  await popup.changeValue('3')
  const line = await popup.changeValue('enter')
  expect([Number(line?.totalCount), line?.adjustCount]).toEqual([36, undefined])
})

test('a price that is too high is replaced, and the user has to confirm the new one', async () => {
  const popup = open()
  tap(popup, 'price')
  await popup.changeValue('900')
  const { moveCount } = overlay
  expect(await popup.changeValue('enter')).toBeUndefined()
  expect([overlay.toast, popup.goodMsg.price, popup.typedText]).toEqual(['单价过高', 100, ''])
  // the second half of a double tap on Enter is ignored
  expect(overlay.moveCount).toBe(moveCount + 1)
  tap(popup, 'count')
  await popup.changeValue('4')
  expect(popup.goodMsg).toMatchObject({ count: '4', price: 100, amount: '400.00' })
})

test('a line is submitted once, unless the document has not accepted it: then the user sees what they typed', async () => {
  const popup = open()
  tap(popup, 'price')
  await popup.changeValue('1.5')
  page.confirmEdit.mockResolvedValueOnce(false)
  expect(await popup.changeValue('enter')).toBeUndefined()
  expect(popup.goodMsg.price).toBe('1.5')
  expect(await popup.changeValue('enter')).toMatchObject({ price: '1.5000', amount: '3.00' })
  expect(await popup.changeValue('enter')).toBeUndefined()
  expect(page.confirmEdit).toHaveBeenCalledTimes(2)
})
