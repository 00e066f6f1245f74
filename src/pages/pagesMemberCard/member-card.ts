import type { DateValue } from '@/common/date-helper'
import {
  $http,
  by200,
  byContent,
  byStatus,
  isDone,
  isRefused,
  type Judged,
  type Parameters,
  type ResponseEnvelope,
  settled,
  tellFailure,
} from '@/common/http'
import type { Numeric } from '@/common/number-format'
import { type Enumerated, keyOf } from '@/common/voucher'
import SelectDate from '@/components/SelectDate.vue'
import { open } from '@/platform/dialogs'
import { sought } from '@/rules/phone-numbers'
import { type NamedRow, SelectCustomer, SelectMerchant } from '@/select-model'

/** How the permissions for member cards begin. */
export const CARD_PERMISSIONS = 'mobile:members:memberCard:'

/** A member card as the server describes it. */
export interface MemberCard {
  id: string
  memberId?: string
  /** Its number. */
  sn?: string
  cardTypeId?: string
  cardTypeName?: string
  /** "REPORTLOSS": reported lost. */
  state?: Enumerated | string
  memberName?: string
  name?: string
  phone?: string
  birthday?: string
  gender?: Enumerated | string
  headImg?: string
  areaId?: string | number
  /** It has a paid plan: so many years or months, or for good, at that price. */
  payId?: string
  periodWay?: Enumerated | string
  periodNum?: Numeric
  payAmount?: Numeric
  /** The stored balance; where cards are chosen from, it is the amount. */
  remainingAmount?: Numeric
  amount?: Numeric
  point?: Numeric
  startTime?: string
  endTime?: string
}

export interface PayType {
  no: string
  name: string
}

/**
 * The reply of a look-up that has answered. Most count by what they bring: some call a success 200, some 2000, some nothing at
 * all. A refusal is told; of one that was lost the user knows.
 */
export async function lookUp<T>(
  path: string,
  query: Parameters = {},
  judged = byContent,
): Promise<ResponseEnvelope<T> | undefined> {
  const reply = await settled(judged(by200($http.get<T>(path, query))))
  const isPlain = reply && reply.content != null && !isRefused(reply)
  if (!reply || isDone(reply) || isPlain) return reply
  tellFailure(reply, '查询失败')
  return undefined
}

/** A look-up's list; nothing when there is no answer. */
async function listed<T>(path: string, query?: Parameters, judged?: Judged): Promise<readonly T[] | undefined> {
  const reply = await lookUp<T[]>(path, query, judged)
  return reply && (Array.isArray(reply.content) ? reply.content : [])
}

/** The cards with this number, or of the member with this phone. Who is told of none opens another: a failure isn't none. */
export const findCards = (text: string) =>
  listed<MemberCard>('member/member/findMemberByCardNo', { cardNo: sought(text) }, byStatus)
export const fetchPayTypes = () => listed<PayType>('member/member/queryPayList')
export const fetchCardTypes = () => listed<NamedRow>('member/member/queryCardType')

/** A store; dismissing its picker changes nothing. */
export async function pickStore() {
  const row = await open(SelectMerchant, { title: '门店', orgType: '1' })
  return row && { merchantId: row.id, merchantName: row.name }
}

export async function pickPayType(types: readonly PayType[], chosen: unknown) {
  const type = await open(SelectCustomer, { title: '付款方式', valueList: types, labelProp: 'name', chosen })
  return type && { payNo: (type as PayType).no, payName: type.name }
}

export async function pickBirthday(value: DateValue) {
  const birthday = await open(SelectDate, { title: '选择生日', value, from: '1950-01-01' })
  return birthday ? { birthday } : undefined
}

/** What the form shows for a gender, and what the server calls it. */
const genders = [
  { key: 'MAN', text: '男' },
  { key: 'WOMAN', text: '女' },
]
export const genderText = (gender: unknown) => genders.find(({ key }) => key === keyOf(gender))?.text ?? ''
export const genderKey = (text: unknown) => genders.find(one => one.text === text)?.key

export async function pickGender(chosen: unknown) {
  const option = await open(SelectCustomer, { title: '性别', valueList: genders, chosen })
  return option && { gender: option.text }
}
