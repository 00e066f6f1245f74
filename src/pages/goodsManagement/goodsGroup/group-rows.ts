import { createChoiceRow } from '@/forms/choice-row'
import { createNumberRow, createTextRow, type FormRow, yesNoOptions } from '@/forms/form-row'
import type { FormTab } from '@/records/record-edit'
import type { Option } from '@/select-model'
import type { LadderLevel } from '../priceAdjustment/ladder-groups'
import type { GroupEdit } from './group-edit'
import { getLevelCaptions, type LevelField } from './levels'

type Row = FormRow<GroupEdit>

const stateOptions: Option[] = [
  { key: 'NORMAL', text: '正常' },
  { key: 'DISABLED', text: '禁用' },
]
const weightUnitOptions: Option[] = [
  { key: '0', text: '斤' },
  { key: '1', text: '公斤' },
]

/** Enables fields that can only be edited until the first save, such as the prices. After that, only documents can change prices. */
const isNewCollection = (page: GroupEdit) => page.isNew
const isOfType =
  (...types: string[]) =>
  ({ form }: GroupEdit) =>
    types.includes(form.type ?? '')

const basicRows: readonly Row[] = [
  createTextRow('编号', 'no', { must: true, max: 15, isEnabled: isNewCollection }),
  createTextRow('集合名称', 'name', { must: true, max: 20 }),
  createChoiceRow('集合类型', ['type', 'typeText'], page => page.options.goodsType, {
    must: true,
    isEnabled: isNewCollection,
    getChanges: (page, option) => page.changeType(option),
  }),
  {
    label: '集合颜色',
    field: 'themeColor',
    type: 'colour',
    hint: '请选择集合颜色',
    isShown: isOfType('COUNT_LADDER', 'AMOUNT_LADDER'),
  },
  createChoiceRow('集合状态', ['state', 'stateText'], () => stateOptions, { must: true, isEnabled: isNewCollection }),
  createNumberRow('最低起购量', 'minCount', { isShown: isOfType('COUNT_LADDER'), isEnabled: isNewCollection }),
  createChoiceRow('称重商品起购单位', ['valueUnit', 'valueUnitText'], () => weightUnitOptions, {
    isShown: isOfType('COUNT_LADDER'),
    isEnabled: isNewCollection,
    getChanges: (_, { key, text }) => ({ valueUnit: Number(key), valueUnitText: text }),
  }),
  createTextRow('备注', 'remark', { max: 200 }),
]

function createLevelRows(level: LadderLevel, type: string | undefined): Row[] {
  const captions = getLevelCaptions(type)
  const isLevelEditable = ({ isNew, form }: GroupEdit) => isNew && Boolean(form[`hasLadder${level}`])
  const createValueRows = (name: string | undefined, field: LevelField): Row[] =>
    name
      ? [
          createNumberRow(`${name}-${level}`, field, {
            decimals: 2,
            isEnabled: isLevelEditable,
            onLeave: page => page.markFieldAsVisited(field),
            getValidationError: page => page.findLevelError(field),
          }),
        ]
      : []
  return [
    {
      label: `${captions.level}-${level}`,
      field: `hasLadder${level}`,
      options: yesNoOptions,
      isEnabled: isNewCollection,
      getValue: ({ form }) => Boolean(form[`hasLadder${level}`]),
    },
    ...createValueRows(captions.from, `ladderCount${level}`),
    ...createValueRows(captions.value, `ladderPrice${level}`),
    ...createValueRows(captions.point, `ladderPoint${level}`),
  ]
}

export const createGroupTabs = ({ isNew, levels, form: { type } }: GroupEdit): FormTab<GroupEdit>[] => [
  {
    text: '基础信息',
    sections: [
      { rows: basicRows },
      ...(levels.length > 0
        ? [{ title: getLevelCaptions(type).heading, rows: levels.flatMap(level => createLevelRows(level, type)) }]
        : []),
    ],
  },
  { text: '集合明细' },
  ...(isNew ? [{ text: '经营范围' }] : []),
]
