import { ReactiveObject } from '@/common/behaviour'
import { toNumber } from '@/common/number-format'
import type { FormRow } from '@/forms/form-row'
import { open } from '@/platform/dialogs'
import { SelectCustomer } from '@/select-model'

type SettingForm = Record<string, unknown>
type Row = FormRow<SettingEdit, SettingForm>

interface Setting {
  title: string
  rows: readonly Row[]
  validate?: (form: SettingForm) => string | undefined
}

/** The state of a settings dialog: a copy of the element or of the paper settings that the user edits. */
export class SettingEdit extends ReactiveObject {
  readonly readonly = false
  settingForm: SettingForm

  constructor(
    readonly setting: Setting,
    private readonly originalValues: object,
  ) {
    super()
    this.settingForm = { ...originalValues }
  }

  get form(): SettingForm {
    return this.settingForm
  }

  enter({ field }: Row, value: unknown): void {
    this.settingForm[field] = value
  }
  async pick(row: Row): Promise<void> {
    Object.assign(this.settingForm, await row.openPicker?.(this))
  }

  /** Cleans up a text or number when the user leaves its field. An empty field gets its original value back. */
  cleanUpField({ field, type }: Row): void {
    const value = this.settingForm[field]
    if (typeof value !== 'string') return
    const text = type === 'num' ? value.replace(/\.$/, '') : value
    this.settingForm[field] = text.trim() === '' ? (this.originalValues as SettingForm)[field] : text
  }

  /** The first validation error, if there is one. */
  get validationError(): string | undefined {
    const { setting, settingForm } = this
    const isNone = ({ type, field }: Row) => type === 'num' && field !== 'paperGap' && toNumber(settingForm[field]) <= 0
    const none = setting.rows.find(isNone)
    return none ? `${none.label.replace(/[(：].*/, '')}不能为0` : setting.validate?.(settingForm)
  }
}

function inputRow(label: string, field: string, type: 'ipt' | 'num' = 'ipt'): Row {
  const row: Row = { label, field, type, onLeave: page => page.cleanUpField(row) }
  return row
}

const pickerRow = (label: string, field: string, title: string, list: readonly (string | number)[]): Row => ({
  label,
  field,
  async openPicker({ form }) {
    const valueList = list.map(one => ({ text: String(one) }))
    const option = await open(SelectCustomer, { title, valueList, chosen: String(form[field]) })
    return option && { [field]: list.find(one => String(one) === option.text) }
  },
})

/** Creates a row with two options, for false and true. */
const switchRow = (label: string, field: string, off: string, on: string): Row => ({
  label,
  field,
  value: ({ form }) => Boolean(form[field]),
  options: [
    { text: off, value: false },
    { text: on, value: true },
  ],
})

const batchList = ['1:2', '1:3', '2:3', '2:4', '3:5', '3:6']
const codeList = ['CODE_128', 'CODE_39', 'EAN13', 'EAN8']
const ratioList = [0, 90, 180, 270]
const saleList = [1, 2, 3, 4, 5, 6, 7, 8]

export const pageSetting: Setting = {
  title: '页面设置',
  rows: [
    inputRow('宽度(mm)：', 'paperWidth', 'num'),
    inputRow('高度(mm)：', 'paperHeight', 'num'),
    inputRow('间隙(mm)：', 'paperGap', 'num'),
    inputRow('列数：', 'paperColumnCount', 'num'),
    inputRow('DPI：', 'dpi', 'num'),
  ],
  validate({ paperWidth, paperHeight, paperGap }) {
    const room = Math.min(toNumber(paperWidth), toNumber(paperHeight)) - 2 * toNumber(paperGap)
    return room > 0 ? undefined : '间隙过大，标签上没有可打印的位置'
  },
}

export const codeSetting: Setting = {
  title: '条码设置',
  rows: [
    inputRow('标题：', 'title'),
    inputRow('高度(mm)：', 'bcHeight', 'num'),
    pickerRow('比例：', 'dwh', '条码粗细', batchList),
    pickerRow('角度：', 'angle', '旋转角度', ratioList),
    pickerRow('条码类型：', 'codeType', '条码类型', codeList),
    switchRow('打印内容：', 'isCode', '标题', '条码'),
  ],
}

export const textSetting: Setting = {
  title: '文字属性设置',
  rows: [
    inputRow('打印字段：', 'title'),
    pickerRow('旋转角度：', 'rotation', '旋转角度', ratioList),
    pickerRow('x方向倍数：', 'scaleX', '放大倍数', saleList),
    pickerRow('y方向倍数：', 'scaleY', '放大倍数', saleList),
    {
      ...switchRow('显示百分比：', 'hasPercent', '显示N折', '显示百分比'),
      isShown: ({ form }) => form.type === 'discountRate',
    },
  ],
}
