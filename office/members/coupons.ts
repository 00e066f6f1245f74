/** Member coupons. Employees look them up by their code and redeem them at the counter. */

import { findOrganisation, organisations } from '../company/master.ts'
import { type Routes, type ServerPart, withSuccessStatus } from '../desk/desk.ts'
import { defineDeskState } from '../protocol/desk-state.ts'
import { RequestError, type Row, SuccessReply } from '../protocol/http.ts'
import { Records } from '../protocol/records.ts'
import { addDays, formatDay, formatTime } from '../protocol/time.ts'

interface Coupon extends Row {
  id: string
  no: string
  state: string
  /** The only store that accepts the coupon. If it is missing, all stores do. */
  shopId?: string
}

const types = [
  { key: 'CASH', text: '代金券' },
  { key: 'DISCOUNT', text: '折扣券' },
  { key: 'REDUCE', text: '满减券' },
]
const [home, next] = organisations

/** One coupon for each case that the app must handle. */
const createExampleCoupons = (now: Date): Coupon[] =>
  [
    { no: '660001', couponName: '满50减10', couponType: 'REDUCE', state: 'NOUSE' },
    { no: '660002', couponName: '熟食八折', couponType: 'DISCOUNT', state: 'NOUSE' },
    { no: '660003', couponName: '20元代金券', couponType: 'CASH', state: 'USED', orgId: home!.id, goodsNo: '100012' },
    { no: '660004', couponName: '中秋礼券', couponType: 'CASH', state: 'FAILURE', endTime: addDays(now, -3) },
    { no: '660005', couponName: '老会员券', couponType: 'CASH', state: 'ZUOFEI' },
    { no: '660006', couponName: '解放路店开业券', couponType: 'CASH', state: 'NOUSE', shopId: next!.id },
    // no member has claimed this coupon yet
    { no: '660007', couponName: '到店礼', couponType: 'GIFT', state: 'NOUSE', name: null, phone: null, sn: null },
    {
      no: '660008',
      couponName: '长期有效券',
      couponType: 'REDUCE',
      state: 'NOUSE',
      startTime: null,
      couponTypes: null,
    },
  ].map((coupon, at) => ({
    ...{ id: String(9101 + at), couponNo: `YHQ2026${String(at + 1).padStart(4, '0')}`, couponTypes: types },
    ...{ sn: `8800${1000 + at}`, name: ['王芳', '李娜', '张敏'][at % 3], phone: `1390000${1000 + at}` },
    ...{ goodsNo: null, dynamicCode: coupon.state === 'USED' ? '300117' : null },
    ...{ startTime: formatTime(addDays(now, -30)), createAt: formatTime(now) },
    ...coupon,
    endTime: formatTime(coupon.endTime ?? addDays(now, 30)),
  }))

const coupons = defineDeskState(now => new Records<Coupon>('优惠券', createExampleCoupons(now)))
/** The one-time code (动态码) that the app has requested last. Users need it to redeem a coupon. */
const latestCode = defineDeskState(() => ({ count: 0, code: '' }))

const errorMessages: Record<string, string> = {
  USED: '优惠券已被使用',
  FAILURE: '优惠券已失效',
  ZUOFEI: '优惠券已作废',
}

const routes: Routes = {
  ...withSuccessStatus(200, {
    'GET marketing/couponRules/getScanCouponRecord': ({ call: { params }, desk }) => {
      const found = coupons().allRecords.find(({ no }) => no === params.no)
      if (!/^\d*$/.test(String(params.no ?? ''))) throw new RequestError('优惠券码格式不正确')
      return found && { ...found, checkedAt: formatDay(desk.now()) }
    },
    'POST marketing/couponRules/getDynamicCode': () => {
      const latest = latestCode()
      latest.count++
      latest.code = String(300_200 + latest.count * 37)
      return latest.code
    },
    'POST marketing/couponRules/writeOffCoupon': ({ call: { params }, desk }) => {
      const coupon = coupons().getById(params.id)
      const latest = latestCode()
      if (!latest.code || latest.code !== params.dynamicCode) throw new RequestError('动态码不正确或已过期')
      if (!findOrganisation(params.orgId)) throw new RequestError('核券机构不存在')
      if (coupon.state !== 'NOUSE') throw new RequestError(errorMessages[coupon.state]!)
      if (coupon.shopId && coupon.shopId !== params.orgId) throw new RequestError('此优惠券不能在该机构使用')
      latest.code = ''
      const { orgId, orderNo, orderAmount, goodsNo, dynamicCode } = params
      const used = {
        orgId,
        orderNo,
        orderAmount,
        goodsNo,
        dynamicCode,
        state: 'USED',
        createAt: formatTime(desk.now()),
      }
      coupons().replaceRecord({ ...coupon, ...used })
      return new SuccessReply('核销成功')
    },
  }),
  'GET marketing/couponRules/queryWriteOffRecords': ({ call: { params } }) => {
    const used = coupons().allRecords.filter(({ state }) => state === 'USED')
    return new Records('核券记录', used).getPage(params)
  },
}

export const memberCoupons: ServerPart = { routes }
