import { DateHelper, today } from '@/common/date-helper'
import type { Parameters } from '@/common/http'
import type { Numeric } from '@/common/number-format'
import type { VoucherHeader } from '@/common/voucher'
import { parseJson } from '@/platform/storage'
import type { Option, OrganisationRow } from '@/select-model'
import { organisationIn } from '@/select-model/rows'

export const kinds = [
  { value: 'PZJTJ', text: '直接特价' },
  { value: 'PZJZK', text: '直接折扣' },
  { value: 'PMJ', text: '满减' },
  { value: 'PMZ', text: '满折' },
] as const satisfies Option[]
export type PromotionKind = (typeof kinds)[number]['value']

export const customers: Option[] = [
  { value: 'A', text: '所有人' },
  { value: 'V', text: '所有会员' },
  { value: 'N', text: '所有非会员' },
  { value: 'K', text: '指定类型会员' },
]

/** What a promotion's lines are. */
export const ranges = [
  { value: 'ALL', text: '全场' },
  { value: 'GOODS', text: '商品' },
  { value: 'CATEGORY', text: '类别' },
  { value: 'BRAND', text: '品牌' },
  { value: 'SUPPLIER', text: '供应商' },
  { value: 'DEPARTMENT', text: '部门' },
] as const satisfies Option[]
export type Range = (typeof ranges)[number]['value']

/** How many of a goods one customer gets at the promotion's terms: for each rule the limit of anybody, and of members. */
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
export const limits: readonly Limit[] = limitRules.flatMap(rule => rule.limits.map(([limit]) => limit))

/** What one step of spending earns. */
export interface Tier {
  fullValue: Numeric
  discountValue: Numeric
  maxGiftAmount: Numeric
}

/** What a kind of promotion says besides when, where and for whom it holds. Fields that the app doesn't know ride along. */
export interface Rules {
  range?: Range
  rangeText?: string
  orderBy?: string
  orderByText?: string
  discount?: Numeric
  vipDiscount?: Numeric
  hasActivityOverlay?: boolean
  hasIncrement?: boolean
  /** What is counted: 0 money, 1 pieces. */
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
    /** 0 is the text "0": the number would not go out. */
    level?: Numeric
    levelText?: string
    scheduleId?: string
    scheduleName?: string
    startTime?: string
    endTime?: string
    hasLongTime?: boolean
    /** Days of the month, weekdays from 1 for Monday on, and the time of day from when to when. */
    days?: readonly number[]
    weeks?: readonly number[]
    times?: readonly string[]
    vipType?: string
    vipTypeText?: string
    vipTypeList?: readonly MemberType[]
    hasAllMerchant?: boolean
    rules?: Rules
    issueTime?: string
    /** Only names a row of the header. */
    [rule: `rules.${string}`]: unknown
  }
  interface GoodsLine extends Partial<Record<Limit, Numeric>> {
    /** Rates in hundredths: for anybody, and for members. */
    discount?: Numeric
    vipDiscount?: Numeric
    directPrice?: Numeric
    directPoint?: Numeric
    /** The rate by which its supplier is paid, as it was. */
    oldPoint?: Numeric
  }
}

/** The parts of a promotion that travel as texts of JSON. */
const packed = ['rules', 'days', 'weeks', 'times'] as const

/** Whether a part can't be read. Saving what stands in its place would write over it. */
export const isBroken = (record: Parameters): boolean =>
  packed.some(part => Boolean(record[part]) && parseJson(record[part]) === undefined)

/** Member types, too, come back under another name than they are chosen by: the next save would lose them. */
type SavedMemberType = Partial<MemberType> & { vipTypeId?: string }
const memberTypeIn = ({ vipTypeId, id, no, name }: SavedMemberType): MemberType => ({
  id: String(vipTypeId ?? id),
  no,
  name: name ?? '',
})

export const WHOLE_DAY = ['00:00:00', '23:59:59'] as const

/** A month from today on. */
export const usualDays = () => ({ startTime: today(), endTime: new DateHelper().add(30, 'days').format() })

/** The text of a limit follows from its key. */
function limited(rules: Rules | undefined): Rules | undefined {
  const rule = limitRules.find(({ value }) => value === rules?.orderBy)
  return rule ? { ...rules, orderByText: rule.text } : rules
}

/** A loaded record as it is edited. */
export function unpacked(record: VoucherHeader): VoucherHeader {
  const [rules, days, weeks, times] = packed.map(part => parseJson(record[part]))
  const list = <T>(value: unknown) => (Array.isArray(value) ? (value as T[]) : [])
  const level = Number(record.level) || '0'
  return {
    ...record,
    level,
    levelText: String(level),
    rules: limited(rules as Rules | undefined),
    days: list<number>(days),
    weeks: list<number>(weeks),
    times: list<string>(times).length === 2 ? list<string>(times) : WHOLE_DAY,
    vipTypeText: customers.find(({ value }) => value === record.vipType)?.text,
    vipTypeList: list<SavedMemberType>(record.vipTypeList).map(memberTypeIn),
    merchants: list<OrganisationRow>(record.merchants).map(organisationIn),
    ...(!record.startTime && usualDays()),
  }
}

/** An emptied figure of the rules is none. */
const figures = ['discount', 'vipDiscount', 'maxGiftAmount']
const withFigures = (name: string, value: unknown) => (value === '' && figures.includes(name) ? 0 : value)

/** An edited record as it is sent. */
export function packedUp(form: VoucherHeader): Parameters {
  const { rules, days = [], weeks = [], times, vipTypeList = [], merchants = [], hasAllMerchant } = form
  const organisations = hasAllMerchant ? [] : merchants
  return {
    ...form,
    rules: JSON.stringify(rules, withFigures),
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
