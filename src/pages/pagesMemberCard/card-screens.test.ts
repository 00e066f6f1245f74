// @vitest-environment happy-dom
// @vitest-environment-options {"settings": {"fetch": {"disableSameOriginPolicy": true}}}
import { expect, test } from 'vitest'
import { nextTick } from 'vue'
import { getUserInfo } from '@/common/session'
import SelectDate from '@/components/SelectDate.vue'
import { createDocumentList } from '@/documents/list/document-list'
import { dialogs, openDialog } from '@/platform/dialogs'
import { screens, setUpNavigation } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import { storage } from '@/platform/storage'
import { SelectCustomer } from '@/select-model'
import { answerDialog, openScreen, useStandInServer, waitForDialog } from '@/testing/desk'
import { useMemoryTexts } from '@/testing/kept-texts'
import { showComponent, showTopDialog } from '@/testing/show-component'
import type { MemberCard } from './member-card'
import MemberCardList from './memberCard'
import MemberRow from './memberCard/MemberRow.vue'
import CardDialog from './memberCardIndex/CardDialog.vue'
import DetailsCom from './memberCardIndex/DetailsCom.vue'
import MemberCardIndex from './memberCardIndex/index.vue'
import MoreCard from './memberCardIndex/MoreCard.vue'

const office = useStandInServer()
setUpNavigation({ findRoute: () => ({ title: '', load: async () => ({}) }), leaveApp() {} })
useMemoryTexts()

async function openCard(id: string) {
  openScreen('/pages/pagesMemberCard/memberCardIndex/index', { id })
  const screen = showComponent(MemberCardIndex)
  await expect.poll(() => overlay.spinners.length).toBe(0)
  return screen
}
const WANG = '王丽华 13800000001'
const days = '\\d{4}-\\d\\d-\\d\\d 至 \\d{4}-\\d\\d-\\d\\d'

test('a card is shown with its balance, points and operations; each dialog repeats whose card it is', async () => {
  // the first request fails, and the user taps 重新加载
  await office.sendCommand('on', { path: 'fetchCardById', refuse: true })
  const screen = await openCard('8001')
  expect(screen.getText()).toContain('加载失败')
  screen.tap('重新加载')
  const operationLabels = '充减储值充减积分转账挂失退卡修改密码修改资料查询明细'
  const face = '8800000001金卡140.00剩余金额30.00剩余积分王丽华13800000001卡有效期：'
  await expect.poll(screen.getText).toMatch(new RegExp(`会员卡操作查询${face}${days}${operationLabels}$`))

  screen.tap('充减储值')
  await waitForDialog(CardDialog)
  const dialog = showTopDialog()
  expect(dialog.getText()).toMatch(
    new RegExp(`^会员充值8800000001\\(金卡\\)${WANG}${days}储值余额140.00剩余积分30.00充减充减充值门店`),
  )
  dialog.tap('请选择付款方式')
  await answerDialog(SelectCustomer, { no: '102', name: '微信支付' })
  dialog.tap('减')
  await expect.poll(dialog.getText).toMatch('冲减金额')
  const [amount] = dialog.root.querySelectorAll<HTMLInputElement>('input:not([type=radio])')
  amount!.value = '40'
  amount!.dispatchEvent(new Event('input'))
  // a tap beside the dialog doesn't discard what the user has typed
  dialog.root.querySelector<HTMLElement>('.shade')!.click()
  expect(dialogs).toHaveLength(1)
  dialog.tap('完成')
  await expect.poll(screen.getText).toMatch('100.00剩余金额')
  expect((await office.getRequests('recharge')).at(-1)?.body).toMatchObject({ amount: '-40', payNo: '102' })
})

test('only users with the permission can issue a card', async () => {
  expect((await openCard('8001')).getButtonLabels()).toContain('添加会员')
  storage.setJson('info', { ...getUserInfo(), permissions: ['mobile:members:memberCard:recharge'] })
  expect((await openCard('8001')).getButtonLabels()).toEqual(['返回', '更多', '查询', '充减储值', '查询明细'])
})

test('a card in the list shows its balance, and opens only with the permission', async () => {
  const page = createDocumentList(MemberCardList, openScreen('/pages/pagesMemberCard/memberCard/index'))
  const card = { id: '8001', no: '', sn: '88', cardTypeName: '金卡', amount: 80.1, giftAmount: 20.2, point: 7 }
  const row = { ...card, memberName: '王丽华', memberPhone: '138', startTime: '2026-01-01', endTime: '2027-01-01' }
  const { getText, root } = showComponent(MemberRow, { page, row })
  expect(getText()).toBe('88金卡100.30剩余金额7剩余积分王丽华138卡有效期：2026-01-01 至 2027-01-01')
  root.querySelector('button')!.click()
  await expect
    .poll(() => screens.at(-1))
    .toMatchObject({
      path: '/pages/pagesMemberCard/memberCardIndex/index',
      query: { id: '8001' },
    })
  storage.setJson('info', { ...getUserInfo(), permissions: [] })
  storage.setJson('permissions', [])
  expect(showComponent(MemberRow, { page, row }).root.querySelector('button')!.disabled).toBe(true)
})

test('of several cards, the one that was tapped last is chosen', async () => {
  openScreen('/pages/pagesMemberCard/memberCardIndex/index')
  const card = { cardTypeName: '金卡', remainingAmount: 1, startTime: '2026-01-01', endTime: '2027-01-01' }
  // the server may send ids as numbers
  const cards = [
    { ...card, id: 1, sn: '81', amount: 5, point: 3 },
    { ...card, id: 2, sn: '82', amount: 6, point: 4 },
  ] as never as MemberCard[]
  const chosen = openDialog(MoreCard, { vipArray: cards })
  const dialog = showTopDialog()
  dialog.tap('确认')
  expect(overlay.toast).toBe('请选择会员卡')
  dialog.tap('82')
  dialog.tap('81')
  await nextTick()
  const pressed = [...dialog.root.querySelectorAll('[aria-pressed=true]')].map(one => one.textContent)
  expect(pressed).toEqual(['81金卡5.00剩余金额3剩余积分卡有效期：2026-01-01 至 2027-01-01'])
  dialog.tap('确认')
  expect(await chosen).toEqual(cards[0])
})

test('the history of a card shows what each event has changed', async () => {
  const screen = await openCard('8001')
  screen.tap('查询明细')
  await waitForDialog(DetailsCom)
  const dialog = showTopDialog()
  const events = {
    recharge: { rechargeAmount: 1, giftAmount: 2, totalAmount: 3, payType: '现金', beforeAmount: 4, afterAmount: 7 },
    returnRecharge: { returnAmount: 1, returnGiftAmount: 2, payType: '现金', beforeAmount: 7, afterAmount: 4 },
    payFee: { payAmount: 99, payType: '现金', povBeforePay: '2026-01-01', povAfterPay: '2027-01-01' },
    returnCard: { cardType: '金卡', name: '王丽华', phone: '138', depositAmount: 20, amount: 5 },
    transferAccount: {
      ...{ cardNoA: '81', cardTypeA: '金卡', vipNameA: '王丽华', vipPhoneA: '138', balanceAmount: 3 },
      ...{ beforeBalanceAmountA: 9, afterBalanceAmountA: 6, cardNoB: '82', cardTypeB: '银卡', vipNameB: '赵敏' },
      ...{ vipPhoneB: '139', beforeBalanceAmountB: 1, afterBalanceAmountB: 4 },
    },
  }
  const content = Object.entries(events).map(([type, values]) => ({
    ...{ type, remark: type, vipNo: '81', vipType: '金卡', merchantName: '人民路店', cardName: '王丽华' },
    ...{ vipPhone: '138', operatorName: '林晓燕', content: JSON.stringify(values) },
  }))
  await office.sendCommand('on', { path: 'queryVipDetails', reply: { content: { totalPage: 1, content } } })
  for (const [label, day] of [
    ['请选择开始日期', '2026-01-01'],
    ['请选择结束日期', '2026-12-31'],
  ]) {
    dialog.tap(label!)
    await answerDialog(SelectDate, day)
  }
  await expect.poll(() => dialog.root.querySelectorAll('article').length).toBe(5)
  const query = { vipNo: '8800000001', startTime: '2026-01-01', endTime: '2026-12-31', pageNumber: '1', pageSize: '10' }
  expect((await office.getRequests('queryVipDetails'))[0]?.query).toEqual(query)
  const shown = [...dialog.root.querySelectorAll('article')].map(({ textContent }) => textContent.replace(/\s+/g, ' '))
  const card = '卡号：81卡类型：金卡'
  const end = '会员名称：王丽华会员手机号：138操作人：林晓燕'
  expect(shown).toEqual([
    `recharge [人民路店]${card}充值金额：1赠送金额：2充值合计：3支付方式：现金充值前金额：4充值后金额：7${end}`,
    `returnRecharge [人民路店]${card}退还充值金额：1退还赠送金额：2支付方式：现金充值前金额：7充值后金额：4${end}`,
    `payFee [人民路店]${card}付费金额：99支付方式：现金付费前有效期至：2026-01-01付费后有效期至：2027-01-01${end}`,
    `returnCard [人民路店]退卡类型：金卡退卡人：王丽华退卡手机号：138退还押金：20退还余额：5${end}`,
    `transferAccount [人民路店]转账卡号：81转账卡类型：金卡转账会员姓名：王丽华转账会员手机号：138` +
      `转账卡号转账前余额：9转账卡号转账后余额：6转账金额：3接受转账卡号：82接受转账卡类型：银卡接受转账会员姓名：赵敏` +
      `接受转账会员手机号：139接受转账卡号转账前余额：1接受转账卡号转账后余额：4${end}`,
  ])
})
