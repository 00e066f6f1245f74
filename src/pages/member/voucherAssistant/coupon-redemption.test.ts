import { expect, test, vi } from 'vitest'
import { overlay } from '@/platform/overlay'
import { storage } from '@/platform/storage'
import { answerQuestion, openScreen, useStandInServer } from '@/testing/desk'
import { CouponRedemption } from './coupon-redemption'

const desk = useStandInServer()

function openCouponScreen() {
  openScreen('/pages/member/voucherAssistant/index')
  return new CouponRedemption()
}
const getSentRedemptions = async () => (await desk.getRequests('writeOffCoupon')).map(({ body }) => body)

test('redeems a coupon once, with a new one-time code', async () => {
  const page = openCouponScreen()
  await page.lookUpCoupon(' 660001 ')
  // leaving the field doesn't look up the same code again
  page.code = '660001 '
  await page.lookUpTypedCode()
  expect(await desk.getRequests('getScanCouponRecord')).toHaveLength(1)
  page.code = '660001'
  expect([page.coupon?.couponName, page.canRedeem, page.form.values.orgName]).toEqual(['满50减10', true, '人民路店'])
  Object.assign(page.form.values, { orderNo: 'XS1', orderAmount: '080.505元' })

  const orgId = page.form.values.orgId ?? ''
  page.form.values.orgId = ''
  await page.redeemCoupon()
  expect(overlay.toast).toBe('请选择核券机构!')
  page.form.values.orgId = orgId
  const [question] = await Promise.all([answerQuestion(false), page.redeemCoupon()])
  expect(question).toBe('本次核销动态码：300237,确定核销吗?')
  expect(await getSentRedemptions()).toEqual([])

  // The second of two taps does nothing.
  await Promise.all([page.redeemCoupon(), page.redeemCoupon(), answerQuestion(true)])
  expect(await getSentRedemptions()).toEqual([
    { dynamicCode: '300274', id: page.coupon?.id, orgId: '111', orderNo: 'XS1', orderAmount: '80.50' },
  ])
  expect([overlay.toast, page.coupon?.state, page.coupon?.dynamicCode, page.canRedeem]).toEqual([
    '优惠券660001：核销成功',
    'USED',
    '300274',
    false,
  ])

  // The purchase isn't sent again with the next coupon.
  await page.lookUpCoupon('660002')
  await Promise.all([page.redeemCoupon(), answerQuestion(true)])
  expect((await getSentRedemptions())[1]).toEqual({ dynamicCode: '300311', id: page.coupon?.id, orgId: '111' })
})

test('only the coupon with the code in the field can be redeemed', async () => {
  const page = openCouponScreen()
  await desk.sendCommand('on', { path: 'getScanCouponRecord', delay: 80 })
  const late = page.lookUpCoupon('660001')
  await page.lookUpCoupon('660002')
  await late
  expect(page.coupon?.no).toBe('660002')

  // While the next coupon is loading, the previous one can't be redeemed.
  const next = page.lookUpCoupon('660001')
  expect(page.canRedeem).toBe(false)
  await next

  // A code that was typed but not confirmed is looked up first.
  page.code = '660003'
  await page.redeemCoupon()
  expect([page.coupon?.no, overlay.toast]).toEqual(['660003', '此优惠券已被使用，不能被核销！'])

  await desk.sendCommand('on', { path: 'getScanCouponRecord', reply: { status: 5000, message: '系统繁忙' } })
  await page.lookUpCoupon('660001')
  // Leaving the field doesn't repeat the failed request.
  await page.lookUpTypedCode()
  expect([page.coupon, page.hasLoadFailed, overlay.toast]).toEqual([undefined, true, '系统繁忙'])
  await page.lookUpCoupon()
  expect([page.coupon?.no, page.hasLoadFailed]).toEqual(['660001', false])
  await page.lookUpCoupon('1')
  expect([page.coupon, overlay.toast]).toEqual([undefined, '暂无信息'])
  expect(await desk.getRequests('getDynamicCode')).toEqual([])
})

test('if no one-time code can be created, nothing is redeemed, and the user can try again', async () => {
  const page = openCouponScreen()
  await page.lookUpCoupon('660001')
  await desk.sendCommand('on', { path: 'getDynamicCode', reply: { success: false, message: '系统繁忙' } })
  await page.redeemCoupon()
  expect([overlay.toast, await getSentRedemptions()]).toEqual(['系统繁忙', []])
  await Promise.all([page.redeemCoupon(), answerQuestion(true)])
  expect(await getSentRedemptions()).toHaveLength(1)
})

test('a code that is scanned while a coupon is being redeemed is looked up afterwards', async () => {
  const page = openCouponScreen()
  await page.lookUpCoupon('660001')
  const { id } = page.coupon!
  await desk.sendCommand('on', { path: 'getDynamicCode', delay: 50 })
  const done = page.redeemCoupon()
  await vi.waitFor(() => expect(overlay.spinners).toHaveLength(1))
  await page.lookUpCoupon('660002')
  await Promise.all([done, answerQuestion(true)])
  expect((await getSentRedemptions()).map(body => body.id)).toEqual([id])
  expect([page.coupon?.no, page.canRedeem, overlay.toast]).toEqual(['660002', true, '优惠券660001：核销成功'])
})

test('reloads the coupon after a redemption without a response', async () => {
  const page = openCouponScreen()
  await page.lookUpCoupon('660002')
  page.form.values.orderNo = 'XS1'
  await desk.sendCommand('on', { path: 'writeOffCoupon', drop: true })
  await Promise.all([page.redeemCoupon(), answerQuestion(true)])
  expect([page.coupon?.state, page.canRedeem, page.form.values.orderNo]).toEqual(['USED', false, ''])

  // An empty response doesn't tell the outcome either.
  await page.lookUpCoupon('660008')
  page.form.values.orderNo = 'XS2'
  await desk.sendCommand('on', { path: 'writeOffCoupon', reply: {} })
  await Promise.all([page.redeemCoupon(), answerQuestion(true)])
  expect([page.coupon?.state, overlay.toast]).toEqual(['NOUSE', '未收到优惠券660008的核销结果，请查看核销状态'])
  // The fields of the purchase keep their values, so that the user can try again.
  expect(page.form.values.orderNo).toBe('XS2')
  // They are cleared when the coupon turns out to be redeemed after all.
  await desk.sendCommand('on', { path: 'getScanCouponRecord', merge: true, reply: { content: { state: 'USED' } } })
  await page.lookUpCoupon()
  expect(page.form.values.orderNo).toBe('')
  page.form.values.orderNo = 'XS3'

  await page.lookUpCoupon('660001')
  await desk.sendCommand('on', { path: 'writeOffCoupon', refuse: true })
  await desk.sendCommand('on', { path: 'getScanCouponRecord', refuse: true })
  await Promise.all([page.redeemCoupon(), answerQuestion(true)])
  expect([page.coupon, page.canRedeem]).toEqual([undefined, false])
  // When the next coupon is loaded, the purchase that was sent is cleared. Values that were typed since then stay.
  page.form.values.goodsNo = '可乐'
  await page.lookUpCoupon('660008')
  expect(page.form.values).toMatchObject({ orderNo: '', goodsNo: '可乐' })
})

test('after a redemption, shows its outcome and the current state of the coupon', async () => {
  const page = openCouponScreen()
  await page.lookUpCoupon('660001')
  page.form.values.orderNo = 'XS1'
  const message = '此优惠券已被使用'
  await desk.sendCommand('on', { path: 'writeOffCoupon', reply: { success: false, message } })
  await desk.sendCommand('on', { path: 'getScanCouponRecord', merge: true, reply: { content: { state: 'USED' } } })
  await Promise.all([page.redeemCoupon(), answerQuestion(true)])
  expect([page.coupon?.state, page.canRedeem, overlay.toast]).toEqual(['USED', false, `优惠券660001：${message}`])
  expect(page.form.values.orderNo).toBe('XS1')

  await page.lookUpCoupon('660002')
  await desk.sendCommand('on', { path: 'writeOffCoupon', reply: { success: true, message: '核销成功' } })
  await desk.sendCommand('on', { path: 'getScanCouponRecord', refuse: true })
  await Promise.all([page.redeemCoupon(), answerQuestion(true)])
  expect([page.hasLoadFailed, overlay.toast, page.form.values.orderNo]).toEqual([true, '优惠券660002：核销成功', ''])
})

test.each([
  ['660004', '此优惠券已失效，不能被核销！'],
  ['660005', '此优惠券已作废或禁用，不能被核销！'],
])('rejects the coupon %s without requesting a one-time code', async (no, errorMessage) => {
  const page = openCouponScreen()
  await page.lookUpCoupon(no)
  await page.redeemCoupon()
  expect([page.canRedeem, overlay.toast]).toEqual([false, errorMessage])
  expect(await desk.getRequests('getDynamicCode')).toEqual([])
})

test("a coupon of another store stays unused, and one without a member can't be redeemed", async () => {
  const page = openCouponScreen()
  await page.lookUpCoupon('660006')
  await Promise.all([page.redeemCoupon(), answerQuestion(true)])
  expect([overlay.toast, page.coupon?.state, page.canRedeem]).toEqual([
    '优惠券660006：此优惠券不能在该机构使用',
    'NOUSE',
    true,
  ])
  page.code = '660007'
  await page.redeemCoupon()
  expect([page.coupon?.state, page.canRedeem]).toEqual(['NOUSE', false])
  expect(await desk.getRequests('getDynamicCode')).toHaveLength(1)
})

test('without the permission to redeem coupons, no request is sent', async () => {
  storage.setJson('permissions', [])
  const page = openCouponScreen()
  await page.lookUpCoupon('660001')
  await page.redeemCoupon()
  expect(await desk.getRequests('getDynamicCode')).toEqual([])
})
