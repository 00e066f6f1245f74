import { shallowReactive } from 'vue'
import { DateHelper, type DateValue } from '@/common/date-helper'
import { toNumber } from '@/common/number-format'
import { ANY_DAY } from '@/common/time-preset'
import { getEnumKey } from '@/common/voucher'
import { deleteButton, editButton, type ListKind, viewButton } from '@/documents/list/list-kind'
import { nameWithPart } from '@/lists/card-rows'
import type { Option } from '@/select-model'
import { optionField } from '@/select-model/search-fields'
import { ladderNames } from './levels'

const types = shallowReactive<Option[]>([])
const states = shallowReactive<Option[]>([])

/** The list of product collections. In a collection, products cost less if the customer buys more of them. */
export default {
  title: '商品集合档案',
  priceKind: null,
  defUrl: 'goods/goodsLadderGroups',
  preset: ANY_DAY,
  fields: [
    { key: 'keyword', placeholder: '请输入集合编号/名称搜索' },
    optionField('集合类型', types, { name: 'type', folded: false }),
    optionField('单据状态', states),
  ],
  states: [],
  optionUrl: 'goods/goodsLadderGroups/optionData',
  options: { groupTypes: types, state: states },
  getCardTitle: ({ name, no }) => nameWithPart(name, no),
  rows: [
    {
      label: '集合状态',
      state: true,
      words: ({ state }) => (getEnumKey(state) === 'DISABLED' ? [{ text: '禁用', tone: 'danger' }] : []),
    },
    { label: '集合类型', text: row => ladderNames[getEnumKey(row.type)] },
    { label: '商品数量', text: row => toNumber(row.count) || '-' },
    {
      label: '制单',
      text: ({ operatorName, createAt }) =>
        `${operatorName ?? ''}${createAt ? `（${new DateHelper(createAt as DateValue).format('YYYY-MM-DD HH:mm:ss')}）` : ''}`,
    },
  ],
  footerRow: null,
  countLabel: '集合条数',
  totals: [],
  create: '新建集合',
  deleteQuestion: '是否确认删除该商品集合档案？',
  buttons: [
    { ...viewButton, text: '详情' },
    { ...editButton, isShown: undefined },
    { ...deleteButton, isShown: undefined },
  ],
} satisfies ListKind
