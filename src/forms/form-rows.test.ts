// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import SelectColour from '@/components/SelectColour.vue'
import SelectDate from '@/components/SelectDate.vue'
import SelectFile from '@/components/SelectFile.vue'
import { dialogs } from '@/platform/dialogs'
import { overlay } from '@/platform/overlay'
import { storage } from '@/platform/storage'
import { getText, settle, show } from '@/testing/show'
import AskReason from './AskReason.vue'
import DkOrderRow from './DkOrderRow.vue'
import FormRows from './FormRows.vue'
import { type FormRow, yesNoOptions } from './form-row'
import KeptDrafts from './KeptDrafts.vue'

test.each<[object, string]>([
  [{ type: 'num', pValue: '41.0000', mValue: '件' }, '[41] 件'],
  [{ type: 'num', pValue: '41.5000', hasNum: true }, '[41.50]'],
  [{ type: 'num', pValue: 0 }, '[0]'],
  [{ type: 'num' }, '[请输入名称]'],
  [{ type: 'ipt', placeholder: '选填' }, '[选填]'],
  [{ type: 'ipt', pValue: '可乐', disabled: true, mValue: '件' }, '可乐 件'],
  [{ type: 'secret', pValue: 'abc', disabled: true }, '••••••'],
  [{ type: 'secret', disabled: true }, ''],
  [{ type: 'time', pValue: '2026-12-01 08:00:00' }, '2026-12-01'],
  [{ type: 'time' }, '点击选择名称'],
  [{ type: 'file', pValue: [{}, {}] }, '2条附件'],
  [{ type: 'file' }, '选择附件'],
  [{ type: 'file', disabled: true }, ''],
  [{ pValue: '总店', mValue: '等' }, '总店等'],
  [{ disabled: true }, ''],
  [{ disabled: true, isLocked: true }, '点击选择名称'],
  [{ options: yesNoOptions, pValue: false }, '否 ✓ 是'],
])('a form row with %j shows “%s”', (props, text) => {
  const { element, find } = show(DkOrderRow, { label: '名称', ...props })
  for (const input of find<HTMLInputElement>('.value')) {
    if ('placeholder' in input) input.textContent = `[${input.value || input.placeholder}]`
  }
  for (const option of find('[aria-checked=true]')) option.append('✓')
  expect(getText(element)).toBe(`名称 ${text}`.trim())
})

test('a tap on a form row opens what its type needs, and the chosen value is emitted', async () => {
  const emitted = vi.fn()
  const listeners = { onPick: () => emitted('pick'), 'onUpdate:pValue': emitted }
  const tapRow = async (props: object, answer?: string) => {
    emitted.mockClear()
    const { find } = show(DkOrderRow, { label: '名称', ...listeners, ...props })
    find('button.value, [role=radio]')[0]!.click()
    await settle()
    const dialog = dialogs[0]
    dialog?.close(answer)
    await settle()
    return [dialog?.component, dialog?.props, emitted.mock.calls.flat()]
  }
  const date = { type: 'time', pValue: '2026-12-01 08:00' }
  expect(await tapRow(date, '2027-01-05')).toEqual([SelectDate, { title: '名称', value: '2026-12-01' }, ['2027-01-05']])
  expect(await tapRow(date)).toMatchObject([SelectDate, {}, []])
  const colour = { type: 'colour', pValue: '#0000ff' }
  expect(await tapRow(colour, '#00ff00')).toEqual([SelectColour, { title: '选择名称', value: '#0000ff' }, ['#00ff00']])
  // the attachments of a read-only document can still be viewed
  for (const disabled of [true, false]) {
    const files = { type: 'file', pValue: [{ name: 'a.png' }], disabled }
    expect(await tapRow(files)).toMatchObject([SelectFile, { valueList: files.pValue, readonly: disabled }, []])
  }
  const none = [undefined, undefined]
  expect(await tapRow({})).toEqual([...none, ['pick']])
  expect(await tapRow({ disabled: true })).toEqual([...none, []])
  expect(await tapRow({ ...date, disabled: true, isLocked: true })).toEqual([...none, ['pick']])
  expect(await tapRow({ options: yesNoOptions, pValue: true, disabled: true })).toEqual([...none, []])
  // a second tap on an option opens its picker
  expect(await tapRow({ options: yesNoOptions, pValue: true })).toEqual([...none, [false]])
  expect(await tapRow({ options: yesNoOptions, pValue: false })).toEqual([...none, ['pick']])
})

/** What arrives in a field at once, and what happens then. */
interface EnteredText {
  /** The properties of the row. */
  row?: { type?: 'num'; isCode?: boolean; isPhone?: boolean; maxLength?: number; pValue?: string }
  /** The whole text of the field, before the row corrects it. One of the two is set. */
  pasted?: string
  typed?: string
  /** The text that the row leaves in the field. */
  left: string
  submits?: boolean
}
const phoneRow = { isPhone: true, maxLength: 12 }
const filledPhoneRow = { ...phoneRow, pValue: '13700137000' }

test.each<[what: string, EnteredText]>([
  ['trims a code pasted from a table', { row: { isCode: true }, pasted: '\t６９０１ 1\u00a0', left: '6901 1' }],
  ['joins a pasted barcode’s digits', { row: { isCode: true }, pasted: '6 901234 567892', left: '6901234567892' }],
  [
    'removes spaces before it cuts a pasted code to the maximum length',
    { row: { isCode: true, maxLength: 15 }, pasted: ' 6901 1000 0002 7', left: '6901100000027' },
  ],
  [
    'cuts a pasted code that is too long',
    { row: { isCode: true, maxLength: 12 }, pasted: ' 6901 1000 0002 7', left: '690110000002' },
  ],
  ['rejects pasted text with two numbers', { row: { type: 'num', pValue: '5' }, pasted: '55元3个', left: '5' }],
  [
    'removes the percent sign of a pasted number',
    { row: { type: 'num', maxLength: 3 }, pasted: ' 100 %', left: '100' },
  ],
  [
    'treats a line break after a pasted code as Enter',
    { row: { isCode: true }, pasted: ' 6901 \r\n', left: '6901', submits: true },
  ],
  ['keeps a space while the user types a code', { row: { isCode: true }, typed: 'A ', left: 'A ' }],
  ['leaves pasted text unchanged', { pasted: ' （急）', left: ' （急）' }],
  ['joins the lines of a pasted message', { pasted: '可乐 3\r\n5升水', left: '可乐 3 5升水' }],
  [
    'treats a line break within the old text as Enter',
    { row: { pValue: '可乐' }, typed: '可\n乐', left: '可乐', submits: true },
  ],
  [
    'removes +86, spaces and dashes from a telephone number that was copied from the contacts',
    { row: phoneRow, typed: '\u202d+86 138-0013 8000\u202c', left: '13800138000' },
  ],
  [
    'replaces the old telephone number with one that is pasted next to it',
    { row: filledPhoneRow, pasted: '13700137000138 0013 8000', left: '13800138000' },
  ],
  [
    'ignores a code that is scanned into a field with a telephone number',
    { row: filledPhoneRow, typed: '1370013700069012341', left: '13700137000' },
  ],
  ['rejects a telephone number that is pasted with a name', { row: phoneRow, pasted: '王小明13800138000', left: '' }],
])('a form row %s', async (_, { row = {}, pasted, typed, left, submits }) => {
  overlay.toast = ''
  const emitted: unknown[] = []
  const listeners = { 'onUpdate:pValue': (text: unknown) => emitted.push(text), onEnter: () => emitted.push('enter') }
  const { find } = show(DkOrderRow, { type: 'ipt', ...row, ...listeners })
  const field = find<HTMLInputElement>('textarea, input')[0]!
  const inputType = pasted ? 'insertFromPaste' : 'insertText'
  const text = pasted ?? typed!
  field.dispatchEvent(new InputEvent('beforeinput', { inputType, data: text.slice(field.value.length) }))
  // browsers cut a text to the maximum length
  field.value = field.maxLength > 0 ? text.slice(0, field.maxLength) : text
  field.dispatchEvent(new InputEvent('input', { inputType }))
  await settle()

  const isRejectedPhoneNumber = row.isPhone && left === (row.pValue ?? '')
  const expectedEvents = [...(isRejectedPhoneNumber ? [] : [left]), ...(submits ? ['enter'] : [])]
  expect([field.value, emitted]).toEqual([left, expectedEvents])
  if (isRejectedPhoneNumber && pasted) expect(overlay.toast).toBe(`未录入${pasted}`)
})

test('the digits of a telephone number that is too long can be deleted one by one', async () => {
  const { props, find } = show(DkOrderRow, {
    ...{ type: 'tel', isPhone: true, maxLength: 5, pValue: '1234567' },
    'onUpdate:pValue': (pValue: string) => Object.assign(props, { pValue }),
  })
  const [input] = find<HTMLInputElement>('input')
  const type = async (text: string) => {
    input!.value = text
    input!.dispatchEvent(new InputEvent('input'))
    await settle()
    return props.pValue
  }
  expect([await type('123456'), await type('1234567'), await type('12345'), await type('123459')]).toEqual([
    '123456',
    '123456',
    '12345',
    '12345',
  ])
})

test.each([
  [{ type: 'num', hasNum: true, pValue: '3.5' }, '3.50', '3.5'],
  [{ type: 'ipt', isCode: true, pValue: '690' }, '690', '690'],
  [{ type: 'ipt', pValue: '可乐' }, '可乐', ''],
])(
  'in a focused field with %j, the user edits the exact value, and the next scan or number replaces it',
  async (props, shown, selected) => {
    const { find } = show(DkOrderRow, { label: '名称', ...props })
    const [input] = find<HTMLInputElement>('.value')
    expect(input?.value).toBe(shown)
    input!.setSelectionRange(0, 0)
    input!.focus()
    await settle()
    expect([input!.value, input!.value.slice(input!.selectionStart!, input!.selectionEnd!)]).toEqual([
      props.pValue,
      selected,
    ])
  },
)

test('the cursor stays where the user corrects a telephone number', () => {
  const { find } = show(DkOrderRow, { type: 'tel', isPhone: true, pValue: '138001' })
  const [input] = find<HTMLInputElement>('input')
  input!.value = '13 8-9001'
  input!.setSelectionRange(6, 6)
  input!.dispatchEvent(new InputEvent('input'))
  expect([input!.value, input!.selectionStart]).toEqual(['1389001', 4])
})

// ---- all rows of a form ----

interface Page {
  form: Record<string, unknown>
  readonly: boolean
  prefilledFields?: Set<string>
  fieldBeingTyped?: string
  valueBeforeTyping?: string
  fieldToHighlight?: string
}
const run = vi.fn()
const onLeave = vi.fn()
const button = { run, icon: 'iconsaoma' }
const rows: FormRow<Page>[] = [
  { label: '门店', field: 'merchantName' },
  { label: '仓库', field: 'warehouseName', dependsOn: 'merchantId' },
  {
    ...{
      label: '进价',
      field: 'price',
      type: 'num',
      decimals: 1,
      priceKind: 'PURCHASE_PRICE',
      getSuffix: () => '元',
      hasNum: true,
    },
    ...{ onLeave, onEnter: () => onLeave('enter') },
    buttons: [
      { ...button, label: '扫码' },
      { ...button, label: '查看', isShownIfDisabled: true },
      { ...button, label: '隐藏', isShown: () => false },
    ],
  },
  {
    ...{
      label: '备注',
      field: 'remark',
      type: 'ipt',
      onLeave,
      onEnter: onLeave,
      isEnabled: ({ form }) => !form.isLocked,
    },
    ...{ getNotes: () => ['1.总店', '2.分店'], removeNote: (_, at) => run(at), getValidationError: () => '太长' },
  },
  { label: '隐藏', field: 'hidden', isShown: () => false },
]

function openForm(page: Partial<Page> = {}) {
  const form = { merchantId: '1', merchantName: '总店', price: 3.5, remark: '急' }
  const screen = show(FormRows, {
    page: { form, readonly: false, ...page },
    rows,
    onPick: (row: FormRow<Page>) => run(row.field),
    onEnter: (row: FormRow<Page>, value: unknown) => run(row.field, value),
  })
  const getButtons = () => screen.find('button:not(.value)').map(element => element.getAttribute('aria-label'))
  const leave = (label: string) => {
    const input = screen.find(`[aria-label=${label}]`)[0]!
    for (const name of ['focus', 'blur']) input.dispatchEvent(new Event(name))
  }
  return { ...screen, getButtons, leave, page: screen.props.page as Page }
}

test('a form shows its buttons, notes and errors, and only lets the user change what they may', async () => {
  const editable = ['扫码', '查看', '删除1.总店', '删除2.分店']
  const { getTexts, getButtons, tap, find } = openForm()
  expect([getTexts('.label'), getTexts('.note span'), getTexts('[role=alert]'), getTexts('.mark')]).toEqual([
    ['门店', '仓库', '进价', '备注'],
    ['1.总店', '2.分店'],
    ['太长'],
    ['元'],
  ])
  expect([getButtons(), find<HTMLInputElement>('input')[0]!.value]).toEqual([editable, '3.50'])
  await tap('删除2.分店')
  expect(run).toHaveBeenLastCalledWith(1)
  const [price] = find<HTMLInputElement>('input')
  price!.value = '4.27'
  price!.dispatchEvent(new InputEvent('input'))
  expect(run).toHaveBeenLastCalledWith('price', '4.2')

  expect(openForm({ readonly: true }).getButtons()).toEqual([])
  expect(openForm({ form: { isLocked: true } }).getButtons()).toEqual(['扫码', '查看'])
  storage.setJson('info', { excludePrices: ['PURCHASE_PRICE'] })
  const hidden = openForm()
  expect([hidden.getButtons(), hidden.find('input'), hidden.getTexts('[data-field=price]')]).toEqual([
    editable.slice(1),
    [],
    ['进价 --'],
  ])
  storage.remove('info')
})

test('a row that depends on an empty field leads to that field instead of opening its picker', async () => {
  const { find, page } = openForm({ form: {} })
  const tapWarehouse = (field = find('button.value')[1]!) => field.click()
  tapWarehouse()
  expect([overlay.toast, page.fieldToHighlight, run.mock.calls]).toEqual(['请选择门店', 'merchantName', []])
  tapWarehouse(openForm().find('button.value')[1])
  expect(run).toHaveBeenCalledWith('warehouseName')
})

test('a code that is scanned into a row with an action for Enter replaces the old text', async () => {
  const [remark] = openForm().find<HTMLTextAreaElement>('[aria-label=备注]')
  remark!.focus()
  await settle()
  expect([remark!.selectionStart, remark!.selectionEnd]).toEqual([0, 1])
})

test('a field is checked when the user leaves it after a change, and once if it was prefilled', () => {
  const { leave, page, find } = openForm({ prefilledFields: new Set(['price']) })
  for (const calls of [1, 1]) {
    leave('进价')
    expect(onLeave).toHaveBeenCalledTimes(calls)
  }
  const [price] = find('[aria-label=进价]')
  price!.focus()
  price!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }))
  // the phone's keyboard closes
  expect([onLeave.mock.lastCall, document.activeElement === price]).toEqual([['enter'], false])
  onLeave.mockClear()
  // a restored draft knows the value before the user typed
  Object.assign(page, { fieldBeingTyped: 'price', valueBeforeTyping: '3' })
  leave('进价')
  expect([onLeave.mock.calls.length, page.fieldBeingTyped]).toEqual([1, ''])
  Object.assign(page, { fieldBeingTyped: 'price', valueBeforeTyping: '3.5' })
  leave('进价')
  // rows with a validation don't need that value
  Object.assign(page, { fieldBeingTyped: 'remark', valueBeforeTyping: '慢' })
  leave('备注')
  expect(onLeave).toHaveBeenCalledOnce()
})

// ---- other components ----

test('a draft shows what it contains, and warns that it may already be saved', async () => {
  const drafts = [
    { id: '1', at: '12-01 09:30', lines: 0 },
    { id: '2', at: '12-02 10:00', no: 'PF2', unconfirmed: true },
  ]
  const emitted = vi.fn()
  const on = {
    onResume: (draft: object) => emitted('resume', draft),
    onDrop: (draft: object) => emitted('drop', draft),
  }
  const { getTexts, find, props } = show(KeptDrafts, { drafts, hasDateFilter: true, ...on })
  const warning = '可能已保存成功，请先查看当天的列表'
  expect(getTexts('li p')).toEqual(['新单据 未保存 12-01 09:30 0 条明细', `PF2 未保存 12-02 10:00 ${warning}`])
  for (const button of find('li:last-child button')) button.click()
  expect(emitted.mock.calls).toEqual([
    ['drop', drafts[1]],
    ['resume', drafts[1]],
  ])
  props.hasDateFilter = false
  await settle()
  expect(getTexts('li span').at(-1)).toBe('可能已保存成功，请先查看列表')
})

test('the dialog for a reason keeps the text until it has been sent, and sends it only once', async () => {
  const submitReason = vi.fn().mockResolvedValueOnce(false).mockResolvedValue(true)
  const onSuccess = vi.fn()
  const { find, tap, type } = show(AskReason, { title: '取消原因', must: true, submitReason, onSuccess })
  await type('textarea', ' ')
  await tap('确定')
  expect([overlay.toast, submitReason.mock.calls]).toEqual(['请输入取消原因', []])
  await type('textarea', ' 缺货 ')
  await tap('确定')
  expect([submitReason.mock.calls, onSuccess.mock.calls]).toEqual([[['缺货']], []])
  expect(find<HTMLInputElement>('textarea')[0]!.value).toBe(' 缺货 ')
  await Promise.all([tap('确定'), tap('确定')])
  expect([submitReason.mock.calls.length, onSuccess.mock.calls]).toEqual([2, [['缺货']]])
})
