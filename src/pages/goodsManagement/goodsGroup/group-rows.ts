import { type FormRow, yesOrNo } from '@/forms/form-row'
import { open } from '@/platform/dialogs'
import type { FormTab } from '@/records/record-edit'
import { type Option, SelectCustomer } from '@/select-model'
import type { Level } from '../priceAdjustment/ladder-groups'
import type { GroupEdit } from './group-edit'
import { captionsOf, type LevelField } from './levels'

type Row = FormRow<GroupEdit>

const states: Option[] = [
  { key: 'NORMAL', text: '正常' },
  { key: 'DISABLED', text: '禁用' },
]
const units: Option[] = [
  { key: '0', text: '斤' },
  { key: '1', text: '公斤' },
]

/** What a stored group grants is final. */
const isNew = (page: GroupEdit) => page.isNew
const isOfType =
  (...types: string[]) =>
  ({ form }: GroupEdit) =>
    types.includes(form.type ?? '')

const basics: readonly Row[] = [
  { label: '编号', field: 'no', type: 'ipt', must: true, max: 15, enabled: isNew },
  { label: '集合名称', field: 'name', type: 'ipt', must: true, max: 20 },
  { label: '集合类型', field: 'typeText', must: true, enabled: isNew, pick: page => page.pickType() },
  {
    label: '集合颜色',
    field: 'themeColor',
    type: 'colour',
    hint: '请选择集合颜色',
    shown: isOfType('COUNT_LADDER', 'AMOUNT_LADDER'),
  },
  {
    label: '集合状态',
    field: 'stateText',
    must: true,
    enabled: isNew,
    async pick({ form }) {
      const option = await open(SelectCustomer, { title: '集合状态', valueList: states, chosen: form.stateText })
      return option && { state: option.key, stateText: option.text }
    },
  },
  { label: '最低起购量', field: 'minCount', type: 'num', shown: isOfType('COUNT_LADDER'), enabled: isNew },
  {
    label: '称重商品起购单位',
    field: 'valueUnitText',
    shown: isOfType('COUNT_LADDER'),
    enabled: isNew,
    async pick({ form }) {
      const title = '称重商品起购单位'
      const option = await open(SelectCustomer, { title, valueList: units, chosen: form.valueUnitText })
      return option && { valueUnit: Number(option.key), valueUnitText: option.text }
    },
  },
  { label: '备注', field: 'remark', type: 'ipt', max: 200 },
]

function levelRows(level: Level, type: string | undefined): Row[] {
  const captions = captionsOf(type)
  const used = ({ isNew, form }: GroupEdit) => isNew && Boolean(form[`hasLadder${level}`])
  const figure = (name: string | undefined, field: LevelField): Row[] =>
    name
      ? [
          {
            label: `${name}-${level}`,
            field,
            type: 'num',
            decimals: 2,
            enabled: used,
            left: page => page.leaveField(field),
            slip: page => page.slip(field),
          },
        ]
      : []
  return [
    {
      label: `${captions.level}-${level}`,
      field: `hasLadder${level}`,
      options: yesOrNo,
      enabled: isNew,
      value: ({ form }) => Boolean(form[`hasLadder${level}`]),
    },
    ...figure(captions.from, `ladderCount${level}`),
    ...figure(captions.value, `ladderPrice${level}`),
    ...figure(captions.point, `ladderPoint${level}`),
  ]
}

export const groupTabs = ({ isNew, levels, form: { type } }: GroupEdit): FormTab<GroupEdit>[] => [
  {
    text: '基础信息',
    sections: [
      { rows: basics },
      ...(levels.length > 0
        ? [{ title: captionsOf(type).heading, rows: levels.flatMap(level => levelRows(level, type)) }]
        : []),
    ],
  },
  { text: '集合明细' },
  ...(isNew ? [{ text: '经营范围' }] : []),
]
