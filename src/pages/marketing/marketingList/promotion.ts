import { DateHelper, today } from '@/common/date-helper'
import type { RequestData } from '@/common/http'
import type { Numeric } from '@/common/number-format'
import type { VoucherHeader } from '@/common/voucher'
import { parseJson } from '@/platform/storage'
import type { Option, OrganisationRow } from '@/select-model'
import { toOrganisationRow } from '@/select-model/rows'

export const promotionKinds = [
  { value: 'PZJTJ', text: '直接特价' },
  { value: 'PZJZK', text: '直接折扣' },
  { value: 'PMJ', text: '满减' },
  { value: 'PMZ', text: '满折' },
] as const satisfies Option[]
export type PromotionKind = (typeof promotionKinds)[number]['value']

export const customerGroups: Option[] = [
  { value: 'A', text: '所有人' },
  { value: 'V', text: '所有会员' },
  { value: 'N', text: '所有非会员' },
  { value: 'K', text: '指定类型会员' },
]

/** What a promotion applies to. Each line is one product, category, brand and so on. With "ALL", there are no lines. */
export const ranges = [
  { value: 'ALL', text: '全场' },
  { value: 'GOODS', text: '商品' },
  { value: 'CATEGORY', text: '类别' },
  { value: 'BRAND', text: '品牌' },
  { value: 'SUPPLIER', text: '供应商' },
  { value: 'DEPARTMENT', text: '部门' },
] as const satisfies Option[]
export type Range = (typeof ranges)[number]['value']

/**
 * The rules that limit how much of a product a customer can buy on the terms of the promotion: per order, per day or in total. Each rule
 * has one limit for ordinary customers and one for members.
 */
export const limitRules = [
  {
    value: 'normal',
    text: '设置每单限量',
    limits: [
      ['normalLimit', '每单普通限量'],
      ['vipLimit', '每单会员限量'],
    ],
  },
  {
    value: 'daily',
    text: '设置每日限量',
    limits: [
      ['dailyLimit', '每日普通限量'],
      ['vipDailyLimit', '每日会员限量'],
    ],
  },
  {
    value: 'shop',
    text: '设置总限量',
    limits: [
      ['shopLimit', '总普通限量'],
      ['vipShopLimit', '总会员限量'],
    ],
  },
] as const
type Limit = (typeof limitRules)[number]['limits'][number][0]
export const limitFields: readonly Limit[] = limitRules.flatMap(rule => rule.limits.map(([limit]) => limit))

/** One tier of a promotion that rewards spending: the value to reach, the discount, and the maximum discount. */
export interface Tier {
  fullValue: Numeric
  discountValue: Numeric
  maxGiftAmount: Numeric
}

/** The rules of a promotion; which ones it has depends on its kind. Fields that the app doesn't know are saved unchanged. */
export interface Rules {
  range?: Range
  rangeText?: string
  orderBy?: string
  orderByText?: string
  discount?: Numeric
  vipDiscount?: Numeric
  hasActivityOverlay?: boolean
  hasIncrement?: boolean
  /** What counts towards a tier: 0 is the amount of money, 1 the number of pieces. */
  activityCondition?: number
  discountList?: readonly Tier[]
}

export interface MemberType {
  id: string
  no?: string
  name: string
}

declare module '@/common/voucher' {
  interface VoucherHeader {
    name?: string
    /** Level 0 is the text "0", because requests leave out the number 0. */
    level?: Numeric
    levelText?: string
    scheduleId?: string
    scheduleName?: string
    startTime?: string
    endTime?: string
    hasLongTime?: boolean
    /** The days of the month on which the promotion applies. */
    days?: readonly number[]
    /** The weekdays on which it applies; 1 is Monday. */
    weeks?: readonly number[]
    /** The time of day at which it starts and ends. */
    times?: readonly string[]
    vipType?: string
    vipTypeText?: string
    vipTypeList?: readonly MemberType[]
    hasAllMerchant?: boolean
    rules?: Rules
    issueTime?: string
    /** Never has a value. It only lets a header row use the name of a rule as its field. */
    [rule: `rules.${string}`]: unknown
  }
  interface GoodsLine extends Partial<Record<Limit, Numeric>> {
    /** The percentage of the price that customers still pay. `vipDiscount` is for members. */
    discount?: Numeric
    vipDiscount?: Numeric
    directPrice?: Numeric
    directPoint?: Numeric
    /** The product's deduction rate before the promotion. Some suppliers are paid by such a rate, and not by a purchase price. */
    oldPoint?: Numeric
  }
}

/** The fields of a promotion that the server sends and receives as JSON texts. */
const jsonFields = ['rules', 'days', 'weeks', 'times'] as const

/** Whether one of these fields can't be parsed. The editor must not open such a promotion, because a save would overwrite the field. */
export const hasInvalidJson = (record: RequestData): boolean =>
  jsonFields.some(part => Boolean(record[part]) && parseJson(record[part]) === undefined)

/**
 * A member type in a loaded promotion. Its id has another name there than in the list of member types. Without the conversion, the next
 * save would lose the member types.
 */
type SavedMemberType = Partial<MemberType> & { vipTypeId?: string }
const toMemberType = ({ vipTypeId, id, no, name }: SavedMemberType): MemberType => ({
  id: String(vipTypeId ?? id),
  no,
  name: name ?? '',
})

export const WHOLE_DAY = ['00:00:00', '23:59:59'] as const

/** Returns the default dates of a promotion: from today, for 30 days. */
export const getDefaultDates = () => ({ startTime: today(), endTime: new DateHelper().add(30, 'days').format() })

/** Adds the text of the limit rule, which saved promotions can lack. */
function addLimitRuleText(rules: Rules | undefined): Rules | undefined {
  const rule = limitRules.find(({ value }) => value === rules?.orderBy)
  return rule ? { ...rules, orderByText: rule.text } : rules
}

/** Converts a loaded promotion to the form that is edited. */
export function toPromotionForm(record: VoucherHeader): VoucherHeader {
  const [rules, days, weeks, times] = jsonFields.map(part => parseJson(record[part]))
  const list = <T>(value: unknown) => (Array.isArray(value) ? (value as T[]) : [])
  const level = Number(record.level) || '0'
  return {
    ...record,
    level,
    levelText: String(level),
    rules: addLimitRuleText(rules as Rules | undefined),
    days: list<number>(days),
    weeks: list<number>(weeks),
    times: list<string>(times).length === 2 ? list<string>(times) : WHOLE_DAY,
    vipTypeText: customerGroups.find(({ value }) => value === record.vipType)?.text,
    vipTypeList: list<SavedMemberType>(record.vipTypeList).map(toMemberType),
    merchants: list<OrganisationRow>(record.merchants).map(toOrganisationRow),
    ...(!record.startTime && getDefaultDates()),
  }
}

/** The number fields of the rules that are sent as 0 if the user has cleared them. */
const clearableFields = ['discount', 'vipDiscount', 'maxGiftAmount']
const replaceClearedNumber = (name: string, value: unknown) =>
  value === '' && clearableFields.includes(name) ? 0 : value

/** Converts the edited form to the body of a save request. */
export function toSaveBody(form: VoucherHeader): RequestData {
  const { rules, days = [], weeks = [], times, vipTypeList = [], merchants = [], hasAllMerchant } = form
  const organisations = hasAllMerchant ? [] : merchants
  return {
    ...form,
    rules: JSON.stringify(rules, replaceClearedNumber),
    days: JSON.stringify(days),
    weeks: weeks.length > 0 ? JSON.stringify(weeks) : '',
    times: JSON.stringify(times),
    vipTypeList: vipTypeList.map(({ id: vipTypeId, no, name }) => ({ vipTypeId, no, name })),
    merchants: organisations,
    orderInfos: organisations.length > 0 ? organisations.map(({ id, no }) => ({ id, no })) : undefined,
    platform: 'XCX',
    sourceType: 'LS',
    hasOnline: false,
    hasPos: true,
  }
}
