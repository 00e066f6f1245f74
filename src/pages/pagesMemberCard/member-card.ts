import type { DateValue } from '@/common/date-helper'
import {
  $http,
  catchNoResponseError,
  isFailure,
  isSuccess,
  type RequestData,
  type ResponseEnvelope,
  type SuccessRule,
  showFailure,
  treatContentAsSuccess,
  treatStatus200AsSuccess,
} from '@/common/http'
import type { Numeric } from '@/common/number-format'
import { type EnumValue, getEnumKey } from '@/common/voucher'
import SelectDate from '@/components/SelectDate.vue'
import { openDialog } from '@/platform/dialogs'
import { normaliseSearchText } from '@/rules/phone-numbers'
import { chooseOption, type NamedRow, SelectMerchant, STORE } from '@/select-model'

/** The prefix of the permission codes for member cards. */
export const CARD_PERMISSIONS = 'mobile:members:memberCard:'

/** A member card, as the server sends it. */
export interface MemberCard {
  id: string
  memberId?: string
  /** The card's number. */
  sn?: string
  cardTypeId?: string
  cardTypeName?: string
  /** "REPORTLOSS" if the card has been reported lost. */
  state?: EnumValue | string
  memberName?: string
  name?: string
  phone?: string
  birthday?: string
  gender?: EnumValue | string
  headImg?: string
  areaId?: string | number
  /**
   * Id of the card's paid plan, if it has one. Each payment of `payAmount` extends the card's validity by `periodNum` years or months, or
   * makes it unlimited.
   */
  payId?: string
  periodWay?: EnumValue | string
  periodNum?: Numeric
  payAmount?: Numeric
  /** The card's balance. The dialog `MoreCard` shows `amount` instead. */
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

/** Treats a response as successful if it has content and doesn't say whether the request has failed. */
export const treatContentWithoutStatusAsSuccess: SuccessRule = async request => {
  const reply = await treatStatus200AsSuccess(request)
  const saysOutcome = isSuccess(reply) || isFailure(reply)
  const hasContent = reply.content != null
  return hasContent && !saysOutcome ? { ...reply, success: true } : reply
}

/** Loads data about member cards. Returns the response if it is successful by the `successRule`. Otherwise, the user sees the reason. */
export async function fetchMemberCardDataOrShowError<T>(
  path: string,
  query: RequestData = {},
  successRule = treatContentAsSuccess,
): Promise<ResponseEnvelope<T> | undefined> {
  const request = successRule($http.get<T>(path, query))
  const reply = await catchNoResponseError(request)
  if (isSuccess(reply)) return reply
  showFailure(reply, '查询失败')
  return undefined
}

/** Loads a list. Returns undefined if that fails. */
async function fetchListOrShowError<T>(
  path: string,
  query?: RequestData,
  successRule?: SuccessRule,
): Promise<readonly T[] | undefined> {
  const reply = await fetchMemberCardDataOrShowError<T[]>(path, query, successRule)
  if (!reply) return undefined
  return Array.isArray(reply.content) ? reply.content : []
}

/** Finds cards by their number or by the member's phone number. */
export const searchMemberCards = (text: string) =>
  fetchListOrShowError<MemberCard>(
    'member/member/findMemberByCardNo',
    { cardNo: normaliseSearchText(text) },
    // An empty list with an error status must count as a failure. The user might otherwise issue a second card to the member.
    treatContentWithoutStatusAsSuccess,
  )
export const fetchPayTypes = () => fetchListOrShowError<PayType>('member/member/queryPayList')
export const fetchCardTypes = () => fetchListOrShowError<NamedRow>('member/member/queryCardType')

/** Lets the user choose a store. Returns undefined if they close the picker without a choice. */
export async function chooseStore() {
  const row = await openDialog(SelectMerchant, { title: '门店', orgType: STORE })
  return row ? { merchantId: row.id, merchantName: row.name } : undefined
}

export async function choosePayType(types: readonly PayType[], chosen: unknown) {
  const type = await chooseOption({ title: '付款方式', valueList: types, labelProp: 'name', chosen })
  return type ? { payNo: (type as PayType).no, payName: type.name } : undefined
}

export async function chooseBirthday(value: DateValue) {
  const birthday = await openDialog(SelectDate, { title: '选择生日', value, earliestDate: '1950-01-01' })
  return birthday ? { birthday } : undefined
}

/** The genders: `text` is shown in the form, `key` is sent to the server. */
const genders = [
  { key: 'MAN', text: '男' },
  { key: 'WOMAN', text: '女' },
]
export const getGenderText = (gender: unknown) => genders.find(({ key }) => key === getEnumKey(gender))?.text ?? ''
export const getGenderKey = (text: unknown) => genders.find(gender => gender.text === text)?.key

export async function chooseGender(chosen: unknown) {
  const option = await chooseOption({ title: '性别', valueList: genders, chosen })
  return option ? { gender: option.text } : undefined
}
