import { DateHelper, getToday } from '@/common/date-helper'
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

/** The customer group for promotions that only apply to members of certain types. */
export const CHOSEN_MEMBER_TYPES = 'K'
export const customerGroups: Option[] = [
  { value: 'A', text: '所有人' },
  { value: 'V', text: '所有会员' },
  { value: 'N', text: '所有非会员' },
  { value: CHOSEN_MEMBER_TYPES, text: '指定类型会员' },
]

/**
 * What a promotion can apply to. A promotion for the whole store ("ALL") has no lines. Otherwise, each line is, for example, a product or a
 * brand.
 */
export const promotionRanges = [
  { value: 'ALL', text: '全场' },
  { value: 'GOODS', text: '商品' },
  { value: 'CATEGORY', text: '类别' },
  { value: 'BRAND', text: '品牌' },
  { value: 'SUPPLIER', text: '供应商' },
  { value: 'DEPARTMENT', text: '部门' },
] as const satisfies Option[]
export type PromotionRange = (typeof promotionRanges)[number]['value']

/**
 * The rules that can limit the quantity sold at the promotion's price: per order, per day or in total. The user chooses one of them for the
 * promotion. Each line then has one limit for ordinary customers and one for members.
 */
export const quantityLimitRules = [
  {
    value: 'normal',
    text: '设置每单限量',
    limits: [
      { field: 'normalLimit', label: '每单普通限量' },
      { field: 'vipLimit', label: '每单会员限量' },
    ],
  },
  {
    value: 'daily',
    text: '设置每日限量',
    limits: [
      { field: 'dailyLimit', label: '每日普通限量' },
      { field: 'vipDailyLimit', label: '每日会员限量' },
    ],
  },
  {
    value: 'shop',
    text: '设置总限量',
    limits: [
      { field: 'shopLimit', label: '总普通限量' },
      { field: 'vipShopLimit', label: '总会员限量' },
    ],
  },
] as const
type QuantityLimitField = (typeof quantityLimitRules)[number]['limits'][number]['field']
export const quantityLimitFields: readonly QuantityLimitField[] = quantityLimitRules.flatMap(rule =>
  rule.limits.map(({ field }) => field),
)

/** One step of a promotion such as "10 off if you spend 100, 25 off if you spend 200". */
export interface DiscountTier {
  /** The amount or quantity that the customer must reach, such as 100. */
  fullValue: Numeric
  /** The discount: an amount in yuan for promotions of the kind "PMJ", a rate for "PMZ". */
  discountValue: Numeric
  /** The maximum discount in yuan. */
  maxGiftAmount: Numeric
}

/** The rules of a promotion. Each kind of promotion uses some of these fields. Fields that the app doesn't know are saved unchanged. */
export interface PromotionRules {
  range?: PromotionRange
  rangeText?: string
  /** The `value` of the chosen rule in `quantityLimitRules`. */
  orderBy?: string
  orderByText?: string
  discount?: Numeric
  vipDiscount?: Numeric
  /** Whether the promotion can be combined with others. */
  hasActivityOverlay?: boolean
  /** Whether the discount repeats, for example 10 off for every 100 that the customer spends. */
  hasIncrement?: boolean
  /** What counts towards a tier: 0 is the amount of money, 1 the number of pieces. */
  activityCondition?: number
  discountList?: readonly DiscountTier[]
}

export interface MemberType {
  id: string
  no?: string
  name: string
}

declare module '@/common/voucher' {
  interface VoucherHeader {
    name?: string
    /** The priority, from 0 to 10, as returned by `parsePriority`. */
    level?: Numeric
    levelText?: string
    scheduleId?: string
    scheduleName?: string
    startTime?: string
    endTime?: string
    hasLongTime?: boolean
    /** The days of the month on which the promotion applies. */
    days?: readonly number[]
    /** The weekdays on which the promotion applies; 1 is Monday. */
    weeks?: readonly number[]
    /** The times of day between which the promotion applies, such as ["08:00:00", "21:30:00"]. */
    times?: readonly string[]
    vipType?: string
    vipTypeText?: string
    vipTypeList?: readonly MemberType[]
    hasAllMerchant?: boolean
    rules?: PromotionRules
    issueTime?: string
    /** Never has a value. Declared only so that header rows can have paths such as "rules.range" as their `field`. */
    [rule: `rules.${string}`]: unknown
  }
  interface GoodsLine extends Partial<Record<QuantityLimitField, Numeric>> {
    /** The percentage of the price that customers still pay. `vipDiscount` is for members. */
    discount?: Numeric
    vipDiscount?: Numeric
    directPrice?: Numeric
    directPoint?: Numeric
    /** The deduction rate before the promotion. It is the share of the sales price that the store keeps when it pays the supplier. */
    oldPoint?: Numeric
  }
}

/** The fields of a promotion that the server sends and receives as JSON strings. */
const jsonFields = ['rules', 'days', 'weeks', 'times'] as const

/** Whether a JSON field can't be parsed. The editor must not open such a promotion, because a save would overwrite the field. */
export const hasInvalidJsonField = (record: RequestData): boolean =>
  jsonFields.some(part => Boolean(record[part]) && parseJson(record[part]) === undefined)

/**
 * A member type in a loaded promotion. Its id is in `vipTypeId`, but in the list of member types it is in `id`. Without a conversion, the
 * next save would lose the member types.
 */
type SavedMemberType = Partial<MemberType> & { vipTypeId?: string }
const toMemberType = ({ vipTypeId, id, no, name }: SavedMemberType): MemberType => ({
  id: String(vipTypeId ?? id),
  no,
  name: name ?? '',
})

export const WHOLE_DAY = ['00:00:00', '23:59:59'] as const

export const getDefaultPromotionDates = () => ({
  startTime: getToday(),
  endTime: new DateHelper().add(30, 'days').format(),
})

/** Adds the text of the limit rule, because it can be missing in saved promotions. */
function addQuantityLimitRuleText(rules: PromotionRules | undefined): PromotionRules | undefined {
  const rule = quantityLimitRules.find(({ value }) => value === rules?.orderBy)
  return rule ? { ...rules, orderByText: rule.text } : rules
}

/** Converts a priority to a number, except 0. This becomes the string "0", because `$http` removes the number 0 from requests. */
export const parsePriority = (level: unknown): Numeric => Number(level) || '0'

/** Converts a loaded promotion to the header that the editor uses. A promotion without dates gets the default ones. */
export function parseLoadedPromotion(record: VoucherHeader): VoucherHeader {
  const level = parsePriority(record.level)
  const times = toList<string>(parseJson(record.times))
  const missingDates = record.startTime ? undefined : getDefaultPromotionDates()
  return {
    ...record,
    level,
    levelText: String(level),
    rules: addQuantityLimitRuleText(parseJson<PromotionRules>(record.rules)),
    days: toList<number>(parseJson(record.days)),
    weeks: toList<number>(parseJson(record.weeks)),
    times: times.length === 2 ? times : WHOLE_DAY,
    vipTypeText: customerGroups.find(({ value }) => value === record.vipType)?.text,
    vipTypeList: toList<SavedMemberType>(record.vipTypeList).map(toMemberType),
    merchants: toList<OrganisationRow>(record.merchants).map(toOrganisationRow),
    ...missingDates,
  }
}
const toList = <T>(value: unknown): T[] => (Array.isArray(value) ? value : [])

/** The rule fields that are sent as 0 when the user has cleared them. */
const clearableFields = ['discount', 'vipDiscount', 'maxGiftAmount']
const replaceClearedNumberWithZero = (name: string, value: unknown) =>
  value === '' && clearableFields.includes(name) ? 0 : value

/** The values that are the same for all promotions. */
const VALUES_OF_ALL_PROMOTIONS = { platform: 'XCX', sourceType: 'LS', hasOnline: false, hasPos: true }

/** Converts the editor's header to the body of a save request. */
export function createPromotionBody(form: VoucherHeader): RequestData {
  const { rules, days = [], weeks = [], times, vipTypeList = [], merchants = [], hasAllMerchant } = form
  const organisations = hasAllMerchant ? [] : merchants
  return {
    ...form,
    rules: JSON.stringify(rules, replaceClearedNumberWithZero),
    days: JSON.stringify(days),
    // without chosen weekdays, `$http` leaves out this field, because its text is empty
    weeks: weeks.length > 0 ? JSON.stringify(weeks) : '',
    times: JSON.stringify(times),
    vipTypeList: vipTypeList.map(({ id: vipTypeId, no, name }) => ({ vipTypeId, no, name })),
    // the server expects the chosen organisations in two fields
    merchants: organisations,
    orderInfos: organisations.length > 0 ? organisations.map(({ id, no }) => ({ id, no })) : undefined,
    ...VALUES_OF_ALL_PROMOTIONS,
  }
}
