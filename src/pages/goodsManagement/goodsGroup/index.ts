import { shallowReactive } from 'vue'
import { DateHelper, type DateValue } from '@/common/date-helper'
import { toNumber } from '@/common/number-format'
import { NO_DATE_RANGE } from '@/common/time-preset'
import { getEnumKey } from '@/common/voucher'
import { deleteButton, editButton, type ListKind, viewButton } from '@/documents/list/list-kind'
import { appendNameInBrackets } from '@/lists/card-rows'
import type { Option } from '@/select-model'
import { createOptionField } from '@/select-model/search-fields'
import { collectionTypeNames } from './levels'

const typeOptions = shallowReactive<Option[]>([])
const stateOptions = shallowReactive<Option[]>([])

/** The list of product collections. The products of a collection cost less if the customer buys more of them. */
export default {
  title: '商品集合档案',
  priceKind: null,
  defUrl: 'goods/goodsLadderGroups',
  initialDatePreset: NO_DATE_RANGE,
  fields: [
    { textKey: 'keyword', placeholder: '请输入集合编号/名称搜索' },
    createOptionField('集合类型', typeOptions, { keyPrefix: 'type', isHiddenWhenCollapsed: false }),
    createOptionField('单据状态', stateOptions),
  ],
  states: [],
  optionUrl: 'goods/goodsLadderGroups/optionData',
  optionLists: { groupTypes: typeOptions, state: stateOptions },
  getCardTitle: ({ name, no }) => appendNameInBrackets(name, no),
  rows: [
    {
      label: '集合状态',
      isBadge: true,
      getStatusLabels: ({ state }) => (getEnumKey(state) === 'DISABLED' ? [{ text: '禁用', tone: 'danger' }] : []),
    },
    { label: '集合类型', text: row => collectionTypeNames[getEnumKey(row.type)] },
    { label: '商品数量', text: row => toNumber(row.count) || '-' },
    {
      label: '制单',
      text({ operatorName, createAt }) {
        const time = createAt ? new DateHelper(createAt as DateValue).format('YYYY-MM-DD HH:mm:ss') : ''
        return `${operatorName ?? ''}${time && `（${time}）`}`
      },
    },
  ],
  footerRow: null,
  countLabel: '集合条数',
  totals: [],
  createButtonText: '新建集合',
  deleteQuestion: '是否确认删除该商品集合档案？',
  buttons: [
    { ...viewButton, text: '详情' },
    { ...editButton, isShown: undefined },
    { ...deleteButton, isShown: undefined },
  ],
} satisfies ListKind
