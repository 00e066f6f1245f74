import { DateHelper, type DateValue } from '@/common/date-helper'
import { getUserInfo } from '@/common/session'
import { type DocumentRow, type EnumValue, getEnumKey } from '@/common/voucher'
import type { ListState } from '@/documents/list/list-kind'
import { createTextCardRow, type DocumentCardRow } from '@/lists/card-rows'
import type { SearchValues } from '@/lists/search-form'

/** The states of a coupon. Only a coupon in the first state can be redeemed. */
export const couponStates: readonly ListState[] = [
  { value: 'NOUSE', text: '待使用', tone: 'good' },
  { value: 'USED', text: '已使用', tone: 'warning' },
  { value: 'FAILURE', text: '已失效', tone: 'danger' },
  { value: 'ZUOFEI', text: '已作废或禁用', tone: 'danger' },
]

export const couponTypes: readonly EnumValue[] = [
  { key: 'CASH', text: '代金券' },
  { key: 'DISCOUNT', text: '折扣券' },
  { key: 'REDUCE', text: '满减券' },
]

export const memberRows = [
  createTextCardRow('会员卡号', 'sn'),
  createTextCardRow('会员名称', 'name'),
  createTextCardRow('手机号', 'phone'),
]

export const createCouponTypeRow = (
  getTypes: (row: DocumentRow) => readonly EnumValue[] | undefined,
): DocumentCardRow => ({
  label: '优惠券类型',
  text: row => getTypes(row)?.find(({ key }) => key === getEnumKey(row.couponType))?.text,
})

const formatDay = (value: unknown) => (value ? new DateHelper(value as DateValue).format() : '')
export const validityRow: DocumentCardRow = {
  label: '有效期',
  text({ startTime, endTime }) {
    const start = startTime ? `${formatDay(startTime)}至` : ''
    return start + formatDay(endTime)
  },
}

/** The card rows with the details of the redemption. */
export const usageRows = [createTextCardRow('商品信息', 'goodsNo'), createTextCardRow('动态码', 'dynamicCode')]

/** Returns the initial search values: the user's store, or no values if the user works for several stores. */
export function getPreselectedStore(): SearchValues {
  const { orgList } = getUserInfo()
  const [store, otherStore] = Array.isArray(orgList) ? orgList : []
  const hasOneStore = store && !otherStore
  return hasOneStore ? { orgId: String(store.merchantId), orgName: store.merchantName } : {}
}
