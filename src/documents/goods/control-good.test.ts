// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import { type Dialog, dialogs } from '@/platform/dialogs'
import { getText, settle, show } from '@/testing/show'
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
      createQuantityField('数量', 'count', { isEditable: areNumbersEditable, isWholeNumber: true }),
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

let screen: ReturnType<typeof show> | undefined
let popup: Popup
let dialog: Dialog
const success = vi.fn()
const close = vi.fn()
/** The labels of the fields that were highlighted, so that the user sees where to continue. */
let highlighted: string[]

async function open(item: GoodsLine, more: Partial<LineOperation> = {}) {
  popup = new Popup(page, { item, type: 'edit', index: 0, ...more })
  // a scanned product replaces the one in the open popup
  if (screen) screen.props.popup = popup
  else screen = show(ControlGood, { popup, onSuccess: success, onClose: close })
  await settle()
}
const press = async (keys: string) => {
  for (const key of keys) dialog.keypad!.press({ '⏎': 'enter', '←': 'delete' }[key] ?? key)
  await settle()
}

const getTexts = (selector: string) => screen!.getTexts(selector)
const tapRow = async (label: string) => {
  const row = screen!.find('.order-row').find(row => getText(row).startsWith(label))!
  row.querySelector<HTMLElement>('.value')!.click()
  await settle()
}

beforeEach(() => {
  screen = undefined
  dialog = {} as Dialog
  dialogs.push(dialog)
  isAmountEditable = false
  areNumbersEditable = true
  isDateFixed = false
  page.readonly = false
  page.settingForm.voucherQualityPeriod = true
  page.confirmEdit.mockResolvedValue(true)
  highlighted = []
  Element.prototype.animate = function (this: Element) {
    highlighted.push(getText(this))
    return undefined as never
  }
})
afterEach(() => void dialogs.splice(0))

test('the popup shows the product, its numbers and its texts, and leaves out what is missing', async () => {
  await open(rice)
  expect(getTexts('.goods')[0]).toBe('大米 (G7) 6901 5kg/袋 箱规：4 保质期： 180天 产地： 云南')
  expect(screen!.find('img')[0]?.getAttribute('src')).toBe('/rice.jpg')
  expect(getTexts('.order-row')).toEqual(['生产日期 2026-12-01', '供应商 河湾', '备注'])
  expect(getTexts('.field')).toEqual(['数量 2', '单价 20% 3', '金额小计 6.00'])

  // the next key replaces the quantity, or fills it in if there is none yet
  const focusedTexts = () => [getTexts('.marked'), getTexts('.caret')]
  expect(focusedTexts()).toEqual([['2'], []])
  await press('3')
  expect(focusedTexts()).toEqual([[], ['3']])

  // the labels of required values
  expect(getTexts('.must')).toEqual(['生产日期', '供应商'])
  page.settingForm.voucherQualityPeriod = false
  await open({ ...rice, id: '4' })
  expect(getTexts('.must')).toEqual(['供应商'])

  // the date comes from the batch
  isDateFixed = true
  await open({ ...rice, id: '2' })
  expect(getTexts('.goods')[0]).toContain('保质期： 180天 生产日期： 2026-12-01 产地')
  expect(getTexts('.order-row')).toEqual(['供应商 河湾', '备注'])

  await open({ name: '盐', unit: '包' }, { index: -1 })
  expect(focusedTexts()).toEqual([[], ['']])
  expect(getTexts('.goods')[0]).toBe('盐 -/包 产地： 云南')
  expect(getTexts('.order-row')).toEqual(['供应商 点击选择供应商', '备注'])
})

test('a number that is typed after another row was tapped replaces the quantity instead of being added to it', async () => {
  await open(rice)
  for (const [row, keys, count] of [
    ['备注', '5', '5'],
    // the quantity is a whole number, so the decimal point is ignored
    ['供应商', '4←1.2', '12'],
    ['生产日期', '7', '7'],
    ['数量', '34', '34'],
  ] as const) {
    await press(keys)
    expect([row, popup.goodMsg.count]).toEqual([row, count])
    if (row === '数量') await screen!.tap(row)
    else await tapRow(row)
  }
  await screen!.type('.order-row textarea', '急')
  await press('8')
  expect(popup.goodMsg).toMatchObject({ count: '8', supplierName: '云杉', remark: '急' })
})

test('Enter submits the line once, and shows what is missing if the line is not accepted', async () => {
  await open({ ...rice, productTime: undefined, supplierName: '' })
  await press('5⏎')
  expect([success.mock.calls, highlighted]).toEqual([[], ['生产日期 请选择生产日期']])
  popup.goodMsg.productTime = '2026-12-02'
  await settle()
  page.confirmEdit.mockResolvedValueOnce(false)
  await press('⏎')
  expect([success.mock.calls, highlighted.at(-1)]).toEqual([[], '供应商 点击选择供应商'])
  await press('⏎⏎')
  expect(success.mock.calls).toMatchObject([[{ id: '1', count: '5', productTime: '2026-12-02' }]])
  expect(page.confirmEdit).toHaveBeenCalledTimes(2)

  // the next product uses the same elements, and its quantity is replaced by the next key
  await open({ ...rice, id: '2', count: 6 })
  await press('1')
  expect(popup.goodMsg).toMatchObject({ id: '2', count: '1' })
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
  await screen!.tap('单价')
  await open(rice, { isRescan: true })
  await press('1')
  await screen!.tap('单价')
  await screen!.tap('金额小计')
  await press('2')
  expect(highlighted.map(text => text.slice(0, 2))).toEqual(['数量', '单价'])
  // Enter would submit the old numbers
  await press('⏎')
  expect(success).not.toHaveBeenCalled()
  expect(popup.goodMsg).toMatchObject({ count: 2, price: 3 })
})

test('the buttons depend on what the user can change', async () => {
  const buttons = () =>
    screen!.find('footer > button, .settle').map(button => getText(button) || button.getAttribute('aria-label'))
  await open(rice)
  expect([buttons(), screen!.find('.keypad').length]).toEqual([[], 1])

  isAmountEditable = true
  await open({ ...rice, amount: 9 })
  expect(buttons()).toEqual(['按金额计算单价'])
  await screen!.tap('按金额计算单价')
  expect(Number(popup.goodMsg.price)).toBe(4.5)

  // the user can still choose the supplier
  isAmountEditable = areNumbersEditable = false
  await open(rice)
  expect([buttons(), screen!.find('.keypad').length]).toEqual([['确认'], 0])
  await press('7')
  await screen!.tap('确认')
  await press('')
  expect(success).toHaveBeenCalledOnce()

  page.readonly = true
  await open(rice)
  expect(buttons()).toEqual(['关闭'])
  await screen!.tap('关闭')
  expect(close).toHaveBeenCalledOnce()
})
