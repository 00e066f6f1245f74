// @vitest-environment happy-dom
// @vitest-environment-options {"settings": {"fetch": {"disableSameOriginPolicy": true}}}
import { expect, test, vi } from 'vitest'
import { getUserInfo } from '@/common/session'
import { currentScreen, setUpNavigation } from '@/platform/navigation'
import { scanner } from '@/platform/scanner'
import { storage } from '@/platform/storage'
import { answerQuestion, openScreen, useStandInServer } from '@/testing/desk'
import { useMemoryTexts } from '@/testing/kept-texts'
import { show } from '@/testing/show'
import CouponScreen from './index.vue'
import RedemptionRecords from './show.vue'

const desk = useStandInServer()
useMemoryTexts()
setUpNavigation({ findRoute: () => ({ title: '', load: async () => ({}) }), leaveApp() {} })

const validity = '有效期： \\d{4}-\\d\\d-\\d\\d至\\d{4}-\\d\\d-\\d\\d'

test('a coupon is scanned with the camera, and redeemed for a purchase; the records show it', async () => {
  openScreen('/pages/member/voucherAssistant/index')
  const screen = show(CouponScreen)
  const scan = async (code: string, name: string) => {
    vi.spyOn(scanner, 'scan').mockResolvedValue(code)
    await screen.tap('摄像头扫码')
    await expect.poll(screen.getText).toMatch(name)
  }
  // only a redeemed coupon shows for what it was used, and it has no redeem button
  await scan('660003', '20元代金券')
  const used = `会员卡号： 88001002 会员名称： 张敏 手机号： 13900001002 优惠券编号： YHQ20260003 优惠券名称： 20元代金券`
  expect(screen.getText()).toMatch(
    new RegExp(
      `${used} 优惠券类型： 代金券 优惠券码： 660003 核销状态： 已使用 ${validity} 商品信息： 100012 动态码： 300117 核券记录$`,
    ),
  )
  await scan('660008', '长期有效券')
  expect(screen.getText()).toMatch(/核销状态： 待使用 有效期： \d{4}-\d\d-\d\d 核券记录 核销$/)

  for (const [label, text] of Object.entries({ 订单编号: 'XS1', 订单金额: '80.5元', 商品信息: '可乐' })) {
    await screen.type(`[placeholder=请输入${label}]`, text)
  }
  await screen.tap('核销')
  await answerQuestion(true)
  await expect.poll(screen.getText).toMatch('核销状态： 已使用')
  const purchase = { orderNo: 'XS1', orderAmount: '80.5', goodsNo: '可乐' }
  const [sent] = await desk.getRequests('writeOffCoupon')
  expect(sent?.body).toEqual({ dynamicCode: '300237', id: '9108', orgId: '111', ...purchase })

  await screen.tap('核券记录')
  await expect.poll(() => currentScreen()!.path).toBe('/pages/member/voucherAssistant/show')
  const records = show(RedemptionRecords)
  await expect
    .poll(records.getText)
    .toMatch(
      new RegExp(
        `已使用 YHQ20260003 会员卡号： 88001002 会员名称： 张敏 手机号： 13900001002 优惠券类型： 代金券 ${validity} 商品信息： 100012 动态码： 300117`,
      ),
    )
  expect((await desk.getRequests('queryWriteOffRecords'))[0]?.query).toMatchObject({ orgId: '111' })
})

test('a user who works for several stores has to choose one, and needs a permission to see the records', () => {
  storage.setJson('info', { ...getUserInfo(), orgList: [{ merchantId: '111' }, { merchantId: '112' }] })
  storage.setJson('permissions', [])
  openScreen('/pages/member/voucherAssistant/index')
  expect(show(CouponScreen).getButtonLabels()).toEqual(['返回', '摄像头扫码', '请选择核券机构'])
})
