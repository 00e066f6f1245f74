// @vitest-environment happy-dom
// @vitest-environment-options {"settings": {"fetch": {"disableSameOriginPolicy": true}}}
import { expect, test } from 'vitest'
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
import { show, showTopDialog } from '@/testing/show'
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
  const screen = show(MemberCardIndex)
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
  await screen.tap('重新加载')
  const operationLabels = '充减储值 充减积分 转账 挂失 退卡 修改密码 修改资料 查询明细'
  const face = '8800000001 金卡 140.00 剩余金额 30.00 剩余积分 王丽华 13800000001 卡有效期：'
  await expect.poll(screen.getText).toMatch(new RegExp(`会员卡操作 查询 ${face}${days} ${operationLabels}$`))

  await screen.tap('充减储值')
  await waitForDialog(CardDialog)
  const dialog = showTopDialog()
  expect(dialog.getText()).toMatch(
    new RegExp(`^会员充值 8800000001 \\(金卡\\) ${WANG} ${days} 储值余额 140.00 剩余积分 30.00 充减 充 减 充值门店`),
  )
  await dialog.tap('请选择付款方式')
  await answerDialog(SelectCustomer, { no: '102', name: '微信支付' })
  await dialog.tap('减')
  await expect.poll(dialog.getText).toMatch('冲减金额')
  await dialog.type('input:not([type=radio])', '40')
  // a tap beside the dialog doesn't discard what the user has typed
  dialog.find('.shade')[0]!.click()
  expect(dialogs).toHaveLength(1)
  await dialog.tap('完成')
  await expect.poll(screen.getText).toMatch('100.00 剩余金额')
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
  const memberRow = show(MemberRow, { page, row })
  expect(memberRow.getText()).toBe('88 金卡 100.30 剩余金额 7 剩余积分 王丽华 138 卡有效期：2026-01-01 至 2027-01-01')
  await memberRow.tap('88')
  await expect
    .poll(() => screens.at(-1))
    .toMatchObject({
      path: '/pages/pagesMemberCard/memberCardIndex/index',
      query: { id: '8001' },
    })
  storage.setJson('info', { ...getUserInfo(), permissions: [] })
  storage.setJson('permissions', [])
  expect(show(MemberRow, { page, row }).find('button:disabled')).toHaveLength(1)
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
  await dialog.tap('确认')
  expect(overlay.toast).toBe('请选择会员卡')
  await dialog.tap('82')
  await dialog.tap('81')
  expect(dialog.getTexts('[aria-pressed=true]')).toEqual([
    '81 金卡 5.00 剩余金额 3 剩余积分 卡有效期：2026-01-01 至 2027-01-01',
  ])
  await dialog.tap('确认')
  expect(await chosen).toEqual(cards[0])
})

test('the history of a card shows what each event has changed', async () => {
  const screen = await openCard('8001')
  await screen.tap('查询明细')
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
    await dialog.tap(label!)
    await answerDialog(SelectDate, day)
  }
  await expect.poll(() => dialog.find('article').length).toBe(5)
  const query = { vipNo: '8800000001', startTime: '2026-01-01', endTime: '2026-12-31', pageNumber: '1', pageSize: '10' }
  expect((await office.getRequests('queryVipDetails'))[0]?.query).toEqual(query)
  const card = '卡号： 81 卡类型： 金卡'
  const end = '会员名称： 王丽华 会员手机号： 138 操作人： 林晓燕'
  expect(dialog.getTexts('article')).toEqual([
    `recharge [人民路店] ${card} 充值金额： 1 赠送金额： 2 充值合计： 3 支付方式： 现金 充值前金额： 4 充值后金额： 7 ${end}`,
    `returnRecharge [人民路店] ${card} 退还充值金额： 1 退还赠送金额： 2 支付方式： 现金 充值前金额： 7 充值后金额： 4 ${end}`,
    `payFee [人民路店] ${card} 付费金额： 99 支付方式： 现金 付费前有效期至： 2026-01-01 付费后有效期至： 2027-01-01 ${end}`,
    `returnCard [人民路店] 退卡类型： 金卡 退卡人： 王丽华 退卡手机号： 138 退还押金： 20 退还余额： 5 ${end}`,
    `transferAccount [人民路店] 转账卡号： 81 转账卡类型： 金卡 转账会员姓名： 王丽华 转账会员手机号： 138 ` +
      `转账卡号转账前余额： 9 转账卡号转账后余额： 6 转账金额： 3 接受转账卡号： 82 接受转账卡类型： 银卡 接受转账会员姓名： 赵敏 ` +
      `接受转账会员手机号： 139 接受转账卡号转账前余额： 1 接受转账卡号转账后余额： 4 ${end}`,
  ])
})
