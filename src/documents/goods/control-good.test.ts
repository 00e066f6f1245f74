// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type App, createApp, h, nextTick, shallowRef } from 'vue'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import { type Dialog, dialogKey, dialogs } from '@/platform/dialogs'
import ControlGood from './ControlGood.vue'
import { createAmountField, createPriceField, createQuantityField, type LineOwner, type LineText } from './line-popup'
import { PricedPopup } from './priced-popup'

let isAmountEditable: boolean
let areNumbersEditable: boolean
let isDateFixed: boolean

/** A popup with each kind of text: read-only, chosen in a picker, and typed. */
class Popup extends PricedPopup {
  readonly title = '设定入库数量'
  override readonly hasProductionDate = true
  override get hasFixedProductionDate() {
    return isDateFixed
  }
  protected getNumberFields() {
    return [
      createQuantityField('数量', 'count', { isEditable: areNumbersEditable }),
      createPriceField('单价', 'price', { isEditable: areNumbersEditable, note: '20%' }),
      createAmountField('金额小计', 'amount', { isEditable: isAmountEditable }),
    ]
  }
  override getLineTexts(): LineText[] {
    const { goodMsg: line } = this
    return [
      { label: '产地', text: '云南' },
      { label: '品牌', text: '' },
      {
        label: '供应商',
        text: line.supplierName ?? '',
        must: true,
        openPicker: async () => void Object.assign(line, { supplierName: '云杉' }),
      },
      {
        label: '备注',
        text: line.remark ?? '',
        setText: remark => Object.assign(line, { remark }),
        isBelowNumbers: true,
      },
    ]
  }
}

const page = {
  settingForm: { voucherQualityPeriod: true },
  readonly: false,
  confirmEdit: vi.fn<LineOwner['confirmEdit']>(),
  priceKind: () => null,
}
const rice: GoodsLine = {
  ...{ id: '1', no: 'G7', code: '6901', name: '大米', goodsSpec: '5kg', unit: '袋', boxedNum: 4, img: '/rice.jpg' },
  ...{ count: 2, price: 3, amount: 6, qualityPeriod: 180, productTime: '2026-12-01', supplierName: '河湾' },
}

let app: App | undefined
const root = document.body.appendChild(document.createElement('div'))
const dialog = {} as Dialog
const success = vi.fn()
const close = vi.fn()
const popup = shallowRef<Popup>(null!)
/** The labels of the fields that were highlighted, so that the user sees where to continue. */
let highlighted: (string | undefined)[]

async function open(item: GoodsLine, more: Partial<LineOperation> = {}) {
  popup.value = new Popup(page, { item, type: 'edit', index: 0, ...more })
  if (!app) {
    app = createApp(() => h(ControlGood, { popup: popup.value, onSuccess: success, onClose: close }))
    app.provide(dialogKey, dialog).mount(root)
  }
  await nextTick()
}
const press = async (keys: string) => {
  for (const key of keys) dialog.keypad!.press({ '⏎': 'enter', '←': 'delete' }[key] ?? key)
  // submitting a line takes a few steps
  for (let i = 0; i < 9; i++) await nextTick()
}

const textOf = (element?: Element | null) => element?.textContent.replace(/\s+/g, ' ').trim()
const findAll = (selector: string) => [...root.querySelectorAll<HTMLElement>(selector)]
const tap = async (label: string) => {
  findAll('button, textarea')
    .find(element => textOf(element)?.startsWith(label) || element.getAttribute('aria-label') === label)!
    .click()
  await nextTick()
}
const tapRow = async (label: string) => {
  findAll('.order-row')
    .find(row => textOf(row)!.startsWith(label))!
    .querySelector<HTMLElement>('.value')!
    .click()
  for (let i = 0; i < 9; i++) await nextTick()
}

beforeEach(() => {
  isAmountEditable = false
  areNumbersEditable = true
  isDateFixed = false
  page.readonly = false
  page.settingForm.voucherQualityPeriod = true
  page.confirmEdit.mockResolvedValue(true)
  highlighted = []
  Element.prototype.animate = function (this: Element) {
    highlighted.push(textOf(this))
    return undefined as never
  }
})
afterEach(() => {
  app?.unmount()
  app = undefined
  // tapping the production date has opened the calendar
  dialogs.splice(0)
})

test('the popup shows the product, its numbers and its texts, and leaves out what is missing', async () => {
  await open(rice)
  expect(textOf(root.querySelector('.goods'))).toBe('大米(G7) 69015kg/袋 箱规：4保质期：180天产地：云南')
  expect(root.querySelector('img')?.getAttribute('src')).toBe('/rice.jpg')
  expect(findAll('.order-row').map(textOf)).toEqual(['生产日期2026-12-01', '供应商河湾', '备注'])
  expect(findAll('.field').map(textOf)).toEqual(['数量2', '单价20%3', '金额小计6.00'])

  // the next key replaces the quantity, or fills it in if there is none yet
  const focusedTexts = () => [findAll('.marked').map(textOf), findAll('.caret').map(textOf)]
  expect(focusedTexts()).toEqual([['2'], []])
  await press('3')
  expect(focusedTexts()).toEqual([[], ['3']])

  // the labels of required values
  expect(findAll('.must').map(textOf)).toEqual(['生产日期', '供应商'])
  page.settingForm.voucherQualityPeriod = false
  await open({ ...rice, id: '4' })
  expect(findAll('.must').map(textOf)).toEqual(['供应商'])

  // the date comes from the batch
  isDateFixed = true
  await open({ ...rice, id: '2' })
  expect(textOf(root.querySelector('.goods'))).toContain('保质期：180天生产日期：2026-12-01产地')
  expect(findAll('.order-row').map(textOf)).toEqual(['供应商河湾', '备注'])

  await open({ name: '盐', unit: '包' }, { index: -1 })
  expect(focusedTexts()).toEqual([[], ['']])
  expect(textOf(root.querySelector('.goods'))).toBe('盐-/包 产地：云南')
  expect(findAll('.order-row').map(textOf)).toEqual(['供应商点击选择供应商', '备注'])
})

test('a number that is typed after another row was tapped replaces the quantity instead of being added to it', async () => {
  await open(rice)
  for (const [row, keys, count] of [
    ['备注', '5', '5'],
    ['供应商', '4←12', '12'],
    ['生产日期', '7', '7'],
    ['数量', '34', '34'],
  ] as const) {
    await press(keys)
    expect([row, popup.value.goodMsg.count]).toEqual([row, count])
    if (row === '数量') await tap(row)
    else await tapRow(row)
  }
  const remark = root.querySelector<HTMLTextAreaElement>('.order-row textarea')!
  remark.value = '急'
  remark.dispatchEvent(new Event('input'))
  await press('8')
  expect(popup.value.goodMsg).toMatchObject({ count: '8', supplierName: '云杉', remark: '急' })
})

test('Enter submits the line once, and shows what is missing if the line is not accepted', async () => {
  await open({ ...rice, productTime: undefined, supplierName: '' })
  await press('5⏎')
  expect([success.mock.calls, highlighted]).toEqual([[], ['生产日期请选择生产日期']])
  popup.value.goodMsg.productTime = '2026-12-02'
  await nextTick()
  page.confirmEdit.mockResolvedValueOnce(false)
  await press('⏎')
  expect([success.mock.calls, highlighted.at(-1)]).toEqual([[], '供应商点击选择供应商'])
  await press('⏎⏎')
  expect(success.mock.calls).toMatchObject([[{ id: '1', count: '5', productTime: '2026-12-02' }]])
  expect(page.confirmEdit).toHaveBeenCalledTimes(2)

  // the next product uses the same elements, and its quantity is replaced by the next key
  await open({ ...rice, id: '2', count: 6 })
  await press('1')
  expect(popup.value.goodMsg).toMatchObject({ id: '2', count: '1' })
  // a line that is still being submitted doesn't close the popup of the next product
  let accept = (_: boolean) => {}
  page.confirmEdit.mockReturnValueOnce(new Promise(resolve => (accept = resolve)))
  await press('⏎')
  await open({ ...rice, id: '3' })
  accept(true)
  await press('')
  expect(success).toHaveBeenCalledOnce()
})

test('keys that have no field are lost, and the field that the user probably means is highlighted', async () => {
  // the last product, whose field no longer matters
  await open(rice)
  await tap('单价')
  await open(rice, { isRescan: true })
  await press('1')
  await tap('单价')
  await tap('金额小计')
  await press('2')
  expect(highlighted.map(text => text?.slice(0, 2))).toEqual(['数量', '单价'])
  // Enter would submit the old numbers
  await press('⏎')
  expect(success).not.toHaveBeenCalled()
  expect(popup.value.goodMsg).toMatchObject({ count: 2, price: 3 })
})

test('the buttons depend on what the user can change', async () => {
  const buttons = () =>
    findAll('footer > button, .settle').map(button => textOf(button) || button.getAttribute('aria-label'))
  await open(rice)
  expect([buttons(), root.querySelector('.keypad') !== null]).toEqual([[], true])

  isAmountEditable = true
  await open({ ...rice, amount: 9 })
  expect(buttons()).toEqual(['按金额计算单价'])
  await tap('按金额计算单价')
  expect(Number(popup.value.goodMsg.price)).toBe(4.5)

  // the user can still choose the supplier
  isAmountEditable = areNumbersEditable = false
  await open(rice)
  expect([buttons(), root.querySelector('.keypad')]).toEqual([['确认'], null])
  await press('7')
  await tap('确认')
  await press('')
  expect(success).toHaveBeenCalledOnce()

  page.readonly = true
  await open(rice)
  expect(buttons()).toEqual(['关闭'])
  await tap('关闭')
  expect(close).toHaveBeenCalledOnce()
})
