import { shallowReactive } from 'vue'
import { add } from '@/common/calculate'
import type { DateValue } from '@/common/date-helper'
import { treatContentAsSuccess } from '@/common/http'
import { toNumber } from '@/common/number-format'
import { getPresetDateRange, TODAY } from '@/common/time-preset'
import type { DocumentRow } from '@/common/voucher'
import SelectDate from '@/components/SelectDate.vue'
import { DocumentListMixin } from '@/documents/list/document-list'
import type { ListKind } from '@/documents/list/list-kind'
import { requestPage } from '@/lists/paged-list'
import type { SearchField } from '@/lists/search-form'
import { openDialog } from '@/platform/dialogs'
import { chooseOption, type NamedRow, type Option } from '@/select-model'
import { CARD_PERMISSIONS } from '../member-card'
import MemberRow from './MemberRow.vue'

const issuingSources: readonly Option[] = [
  { key: 'CHAIN', text: '总部后台' },
  { key: 'CHAIN_DR', text: '总部导入' },
  { key: 'BRANCH', text: '门店后台' },
  { key: 'BRANCH_DR', text: '门店导入' },
  { key: 'POS', text: '收银前台' },
  { key: 'WX_MEMBER', text: '微信会员' },
  { key: 'WX_SHOP', text: '微信商城' },
  { key: 'XCX', text: 'Tolvane助手' },
  { key: 'XJL', text: '其他助手' },
]
const cardStates: readonly Option[] = [
  { key: '0', text: '全部卡状态' },
  { key: '1', text: '未绑定' },
  { key: '2', text: '正常' },
  { key: '3', text: '已挂失' },
  { key: '5', text: '已过期' },
]
const cardTypes: Option[] = shallowReactive([])

interface ChoiceFieldOptions {
  title: string
  placeholder: string
  /** The search value for the key of the chosen option. */
  idKey: string
  /** The search value for the text of the chosen option. */
  textKey: string
  options: readonly Option[]
}
/** Creates a search field in which the user chooses one of the `options`. */
const createChoiceField = ({ title, placeholder, idKey, textKey, options }: ChoiceFieldOptions) =>
  ({
    idKey,
    textKey,
    placeholder,
    icon: 'iconleibie',
    hasClear: true,
    async openPicker(values) {
      const option = await chooseOption({ title, valueList: options, chosen: values[textKey] })
      return option ? { id: option.key, text: option.text } : undefined
    },
  }) satisfies SearchField

const kind: ListKind = {
  title: '会员卡',
  screenTitle: '会员卡信息列表',
  priceKind: null,
  permissionPrefix: CARD_PERMISSIONS,
  createPermission: 'add',
  createButtonText: '添加会员',
  initialDatePreset: null,
  fields: [
    { textKey: 'keyword', placeholder: '请输入会员卡信息', icon: 'iconshouquan' },
    {
      textKey: 'validateTime',
      placeholder: '请选择卡有效期',
      icon: 'iconriqi',
      hasClear: true,
      async openPicker({ validateTime: value }) {
        const day = await openDialog(SelectDate, {
          title: '选择卡有效期',
          value: value as DateValue,
          earliestDate: '1930-01-01',
        })
        return day ? { text: day } : undefined
      },
    },
    createChoiceField({
      title: '会员卡类型',
      placeholder: '选择会员卡类型',
      idKey: 'typeId',
      textKey: 'typeName',
      options: cardTypes,
    }),
    createChoiceField({
      title: '开卡来源',
      placeholder: '选择开卡来源',
      idKey: 'source',
      textKey: 'sourceName',
      options: issuingSources,
    }),
    createChoiceField({
      title: '会员状态',
      placeholder: '选择会员状态',
      idKey: 'state',
      textKey: 'stateText',
      options: cardStates,
    }),
  ],
  states: [],
  optionLists: { types: cardTypes },
  optionUrl: 'member/member/queryCardType',
  optionSuccessRule: treatContentAsSuccess,
  rows: [],
  cardComponent: MemberRow,
  countLabel: null,
  totals: [
    { label: '总卡数', key: 'cardCount', format: value => String(toNumber(value)) },
    { label: '绑定卡数', key: 'bindCount', format: value => String(toNumber(value)) },
  ],
  fetchPage: (pageNum, pageSize, { timeType: _, ...query }) =>
    requestPage<DocumentRow, { sumData?: Record<string, unknown>; page?: { content?: DocumentRow[] } }>(
      'members/memberCard/queryMemberCards',
      { pageNum, pageSize, ...query },
      { getPage: ({ sumData, page }) => ({ ...page, addition: { sum: sumData } }) },
    ),
}

/** The list of the merchant's member cards. Each request must contain the day on which the user opened the list. */
export default class MemberCardList extends DocumentListMixin {
  static readonly kind = kind
  private readonly day = getPresetDateRange(TODAY)

  protected override get filters() {
    return { startTime: `${this.day.start} 00:00:00`, endTime: `${this.day.end} 23:59:59` }
  }

  protected override getOptionLists(content: object) {
    // Any response with content counts as successful here, even one with an error status. So `content` isn't always a list.
    const rows: readonly NamedRow[] = Array.isArray(content) ? content : []
    return { types: rows.map(({ id, name }) => ({ key: id, text: name })) }
  }

  /** Returns the card's balance: the money that was paid in, plus the bonus. */
  getCardBalance({ amount, giftAmount }: DocumentRow): number {
    return add(amount, giftAmount)
  }

  openMemberCardScreen({ id }: DocumentRow): void {
    if (this.hasPermission('detail')) this.openScreen('/pages/pagesMemberCard/memberCardIndex/index', id)
  }
}
