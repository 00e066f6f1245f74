import { choiceRow } from '@/forms/choice-row'
import { type FormRow, numberRow, textRow, yesNoOptions } from '@/forms/form-row'
import type { FormTab } from '@/records/record-edit'
import type { Option } from '@/select-model'
import type { Level } from '../priceAdjustment/ladder-groups'
import type { GroupEdit } from './group-edit'
import { getLevelCaptions, type LevelField } from './levels'

type Row = FormRow<GroupEdit>

const states: Option[] = [
  { key: 'NORMAL', text: '正常' },
  { key: 'DISABLED', text: '禁用' },
]
const units: Option[] = [
  { key: '0', text: '斤' },
  { key: '1', text: '公斤' },
]

/** Enables fields that can only be edited until the first save, such as the prices. Later, documents change the prices. */
const isNew = (page: GroupEdit) => page.isNew
const isOfType =
  (...types: string[]) =>
  ({ form }: GroupEdit) =>
    types.includes(form.type ?? '')

const basics: readonly Row[] = [
  textRow('编号', 'no', { must: true, max: 15, isEnabled: isNew }),
  textRow('集合名称', 'name', { must: true, max: 20 }),
  choiceRow('集合类型', ['type', 'typeText'], page => page.options.goodsType, {
    must: true,
    isEnabled: isNew,
    change: (page, option) => page.changeType(option),
  }),
  {
    label: '集合颜色',
    field: 'themeColor',
    type: 'colour',
    hint: '请选择集合颜色',
    isShown: isOfType('COUNT_LADDER', 'AMOUNT_LADDER'),
  },
  choiceRow('集合状态', ['state', 'stateText'], () => states, { must: true, isEnabled: isNew }),
  numberRow('最低起购量', 'minCount', { isShown: isOfType('COUNT_LADDER'), isEnabled: isNew }),
  choiceRow('称重商品起购单位', ['valueUnit', 'valueUnitText'], () => units, {
    isShown: isOfType('COUNT_LADDER'),
    isEnabled: isNew,
    change: (_, { key, text }) => ({ valueUnit: Number(key), valueUnitText: text }),
  }),
  textRow('备注', 'remark', { max: 200 }),
]

function createLevelRows(level: Level, type: string | undefined): Row[] {
  const captions = getLevelCaptions(type)
  const isLevelEditable = ({ isNew, form }: GroupEdit) => isNew && Boolean(form[`hasLadder${level}`])
  const createValueRows = (name: string | undefined, field: LevelField): Row[] =>
    name
      ? [
          numberRow(`${name}-${level}`, field, {
            decimals: 2,
            isEnabled: isLevelEditable,
            onLeave: page => page.leaveField(field),
            validationError: page => page.getLevelError(field),
          }),
        ]
      : []
  return [
    {
      label: `${captions.level}-${level}`,
      field: `hasLadder${level}`,
      options: yesNoOptions,
      isEnabled: isNew,
      value: ({ form }) => Boolean(form[`hasLadder${level}`]),
    },
    ...createValueRows(captions.from, `ladderCount${level}`),
    ...createValueRows(captions.value, `ladderPrice${level}`),
    ...createValueRows(captions.point, `ladderPoint${level}`),
  ]
}

export const groupTabs = ({ isNew, levels, form: { type } }: GroupEdit): FormTab<GroupEdit>[] => [
  {
    text: '基础信息',
    sections: [
      { rows: basics },
      ...(levels.length > 0
        ? [{ title: getLevelCaptions(type).heading, rows: levels.flatMap(level => createLevelRows(level, type)) }]
        : []),
    ],
  },
  { text: '集合明细' },
  ...(isNew ? [{ text: '经营范围' }] : []),
]
