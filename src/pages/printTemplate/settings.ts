import { toNumber } from '@/common/number-format'
import { ReactiveObject } from '@/common/reactive-object'
import type { FormRow } from '@/forms/form-row'
import { chooseOption } from '@/select-model'

type SettingForm = Record<string, unknown>
type Row = FormRow<SettingEdit, SettingForm>

interface SettingGroup {
  title: string
  rows: readonly Row[]
  findValidationError?: (form: SettingForm) => string | undefined
}

/** The state of a settings dialog, in which the user edits a copy of a label element or of the paper settings. */
export class SettingEdit extends ReactiveObject {
  readonly readonly = false
  settingForm: SettingForm

  constructor(
    readonly setting: SettingGroup,
    private readonly originalValues: object,
  ) {
    super()
    this.settingForm = { ...originalValues }
  }

  get form(): SettingForm {
    return this.settingForm
  }

  enterValue({ field }: Row, value: unknown): void {
    this.settingForm[field] = value
  }
  async chooseFieldValue(row: Row): Promise<void> {
    Object.assign(this.settingForm, await row.openPicker?.(this))
  }

  /** Runs when the user leaves a field. Removes a decimal point at the end of a number. An empty field gets its original value back. */
  correctTypedValue({ field, type }: Row): void {
    const value = this.settingForm[field]
    if (typeof value !== 'string') return
    const text = type === 'num' ? value.replace(/\.$/, '') : value
    const isEmpty = text.trim() === ''
    this.settingForm[field] = isEmpty ? (this.originalValues as SettingForm)[field] : text
  }

  get validationError(): string | undefined {
    const { setting, settingForm } = this
    const hasForbiddenZero = ({ type, field }: Row) =>
      type === 'num' && field !== 'paperGap' && toNumber(settingForm[field]) <= 0
    const zeroRow = setting.rows.find(hasForbiddenZero)
    if (!zeroRow) return setting.findValidationError?.(settingForm)

    // "宽度(mm)：" becomes "宽度".
    const name = zeroRow.label.replace(/[(：].*/, '')
    return `${name}不能为0`
  }
}

function createInputRow(label: string, field: string, type: 'ipt' | 'num' = 'ipt'): Row {
  const row: Row = { label, field, type, onLeave: page => page.correctTypedValue(row) }
  return row
}

/** Creates a row in which the user chooses one of the `values`. The picker shows them as texts. */
const createPickerRow = (label: string, field: string, title: string, values: readonly (string | number)[]): Row => ({
  label,
  field,
  async openPicker({ form }) {
    const valueList = values.map(value => ({ text: String(value) }))
    const option = await chooseOption({ title, valueList, chosen: String(form[field]) })
    return option ? { [field]: values.find(value => String(value) === option.text) } : undefined
  },
})

/** Creates a row in which the user chooses between two texts, one for false and one for true. */
const createSwitchRow = (label: string, field: string, falseText: string, trueText: string): Row => ({
  label,
  field,
  getValue: ({ form }) => Boolean(form[field]),
  options: [
    { text: falseText, value: false },
    { text: trueText, value: true },
  ],
})

/** The widths of a barcode's narrow and wide bars, in printed dots. */
const batchList = ['1:2', '1:3', '2:3', '2:4', '3:5', '3:6']
const codeList = ['CODE_128', 'CODE_39', 'EAN13', 'EAN8']
/** The angles by which an element can be rotated. */
const ratioList = [0, 90, 180, 270]
/** The factors by which a text can be enlarged. */
const saleList = [1, 2, 3, 4, 5, 6, 7, 8]

export const pageSetting: SettingGroup = {
  title: '页面设置',
  rows: [
    createInputRow('宽度(mm)：', 'paperWidth', 'num'),
    createInputRow('高度(mm)：', 'paperHeight', 'num'),
    createInputRow('间隙(mm)：', 'paperGap', 'num'),
    createInputRow('列数：', 'paperColumnCount', 'num'),
    createInputRow('DPI：', 'dpi', 'num'),
  ],
  findValidationError({ paperWidth, paperHeight, paperGap }) {
    const room = Math.min(toNumber(paperWidth), toNumber(paperHeight)) - 2 * toNumber(paperGap)
    return room > 0 ? undefined : '间隙过大，标签上没有可打印的位置'
  },
}

export const codeSetting: SettingGroup = {
  title: '条码设置',
  rows: [
    createInputRow('标题：', 'title'),
    createInputRow('高度(mm)：', 'bcHeight', 'num'),
    createPickerRow('比例：', 'dwh', '条码粗细', batchList),
    createPickerRow('角度：', 'angle', '旋转角度', ratioList),
    createPickerRow('条码类型：', 'codeType', '条码类型', codeList),
    createSwitchRow('打印内容：', 'isCode', '标题', '条码'),
  ],
}

export const textSetting: SettingGroup = {
  title: '文字属性设置',
  rows: [
    createInputRow('打印字段：', 'title'),
    createPickerRow('旋转角度：', 'rotation', '旋转角度', ratioList),
    createPickerRow('x方向倍数：', 'scaleX', '放大倍数', saleList),
    createPickerRow('y方向倍数：', 'scaleY', '放大倍数', saleList),
    {
      ...createSwitchRow('显示百分比：', 'hasPercent', '显示N折', '显示百分比'),
      isShown: ({ form }) => form.type === 'discountRate',
    },
  ],
}
