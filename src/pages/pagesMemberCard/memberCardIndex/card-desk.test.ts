import { afterEach, describe, expect, test, vi } from 'vitest'
import { getToday } from '@/common/date-helper'
import { $http } from '@/common/http'
import { money } from '@/common/number-format'
import { getUserInfo } from '@/common/session'
import AskReason from '@/forms/AskReason.vue'
import { pressBack } from '@/platform/back-key'
import { dialogs } from '@/platform/dialogs'
import { keptTexts } from '@/platform/kept-texts'
import { overlay } from '@/platform/overlay'
import QuestionDialog from '@/platform/QuestionDialog.vue'
import { storage } from '@/platform/storage'
import { SelectMerchant } from '@/select-model'
import { answerDialog, answerQuestion, openScreen, useStandInServer, waitForDialog } from '@/testing/desk'
import { useMemoryTexts } from '@/testing/kept-texts'
import type { MemberCard } from '../member-card'
import CardDialog from './CardDialog.vue'
import { MemberCardScreen } from './card-desk'
import { CardHistory } from './card-history'
import type { CardOperation } from './card-operation'
import MoreCard from './MoreCard.vue'
import { operations } from './operations'

const office = useStandInServer()
const { written } = useMemoryTexts()

const WANG = '8800000001'

/** Opens the screen and finds a card. */
async function openCard(number = WANG): Promise<MemberCardScreen> {
  const page = new MemberCardScreen(openScreen('/pages/pagesMemberCard/memberCardIndex/index'))
  page.keyword = number
  await page.findAndShowCard()
  return page
}

/** What the user enters in a dialog. The keys are labels of rows, or fields if a value doesn't come from typing, such as `payNo`. */
type EnteredValues = Record<string, unknown>

/** Opens the dialog of an operation and fills it in. The returned `press` does the same as a tap on the confirm button. */
async function openDialog(desk: MemberCardScreen, entry: string, values: EnteredValues = {}) {
  const operation = operations.flat().find(one => one.buttonLabel === entry)!
  const ended = desk.startCardOperation(operation)
  const dialog = await waitForDialog(CardDialog)
  const page = dialog.props.page as CardOperation
  for (const [name, value] of Object.entries(values)) {
    const row = operation.getFormRows(page.form).find(({ label }) => label === name)
    page.enterValue(row ?? { label: '', field: name }, value)
  }
  const close = async () => {
    dialog.close()
    await ended
  }
  const press = async () => {
    const done = await page.validateAndSendOperation()
    if (!done) return false
    dialog.close(true)
    await ended
    return true
  }
  return { page, press, close }
}

const getPostRequests = async (path: string) => (await office.getRequests(path)).filter(one => one.method === 'POST')
const cash = { payNo: '101', payName: '现金' }
const deduction = { increaseOrReduceFlag: false }

describe('requests', () => {
  test.each<[entry: string, values: EnteredValues, path: string, body: object, card?: string]>([
    // A bonus that was typed for a deduction isn't sent with a recharge.
    [
      '充减储值',
      { ...deduction, 冲减赠送: '5', 充减: true, 充值金额: '50', ...cash },
      'recharge',
      { cardTypeId: '701', amount: '50', payNo: '101' },
    ],
    [
      '充减储值',
      { 充值金额: '50', isEditZero: false, 赠送金额: '5', 赠送积分: '7', ...cash, merchantId: '101', remark: '补' },
      'recharge',
      {
        cardTypeId: '701',
        amount: '50',
        giftAmount: '5',
        giftPoint: '7',
        payNo: '101',
        merchantId: '101',
        remark: '补',
      },
    ],
    // Bonus points that were typed for a recharge aren't sent with a deduction.
    [
      '充减储值',
      { isEditZero: false, 赠送积分: '7', ...deduction, 冲减金额: '50', 冲减赠送: '5', ...cash, merchantId: '101' },
      'recharge',
      { cardTypeId: '701', amount: '-50', giftAmount: '-5', payNo: '101', merchantId: '101' },
    ],
    [
      '充减积分',
      { 充减积分: '20', merchantId: '101', 备注: '补' },
      'reducePoint',
      { cardTypeId: '701', point: '20', remark: '补' },
    ],
    ['充减积分', { 充减积分: '20', ...deduction }, 'reducePoint', { cardTypeId: '701', point: '-20', type: '1' }],
    [
      '转账',
      { 会员卡密码: '123456', 转入卡号: '8800000002', 转入金额: '10.5', 备注: '补' },
      'turnCash',
      { password: '123456', targetNo: '8800000002', amount: '10.5', remark: '补' },
    ],
    ['付费', { 续费周期: '2', ...cash }, 'reducePoint', { buyNum: '2', payNo: '101', payName: '现金' }, '8800000004'],
    ['挂失', { 会员卡密码: '123456', 备注: '丢' }, 'reportLoss', { password: '123456', remark: '丢' }],
    [
      '解挂',
      { 会员卡密码: '123456', 备注: '找到' },
      'solveReportLoss',
      { password: '123456', remark: '找到' },
      '8800000006',
    ],
    ['修改密码', { 会员卡密码: '123456', 密码: '0', 确认密码: '0' }, 'updatePass', { oldPwd: '123456', password: '0' }],
    // The typed "0" for the deposit is sent, the empty field for the card's fee isn't.
    ['退卡', { 会员密码: '123456', 退还押金: '0' }, 'checkout', { password: '123456', deposit: '0' }],
    [
      '退卡',
      { 会员密码: '123456', 退还押金: '4', 退还余额: '5', 退还卡费: '6', 备注: '搬家', merchantId: '101' },
      'checkout',
      { password: '123456', deposit: '4', amount: '5', payAmount: '6', remark: '搬家', merchantId: '101' },
    ],
  ])('%s sends what the user has entered: %o', async (entry, values, path, body, card) => {
    const desk = await openCard(card)
    const { press } = await openDialog(desk, entry, values)
    expect(await press(), overlay.toast).toBe(true)
    const requests = await getPostRequests(path)
    expect(requests.map(request => request.body)).toEqual([{ cardId: desk.member?.id, ...body }])
  })

  test("keeps an empty gender and a colleague's change of another field", async () => {
    const desk = await openCard('8800000006')
    await (await openDialog(await openCard('8800000006'), '修改资料', { 生日: '1990-05-01' })).press()
    const { press, page } = await openDialog(desk, '修改资料', { 姓名: '钱大伟' })
    expect(page.form.gender).toBe('')
    expect(await press()).toBe(true)
    expect((await getPostRequests('updateMember'))[1]?.body).toEqual({
      ...{ memberId: '9006', phone: '13800000006', name: '钱大伟', birthday: '1990-05-01' },
    })
  })

  test("asks once about a colleague's new phone number, and keeps it when the user corrects the name", async () => {
    const desk = await openCard()
    const { press } = await openDialog(desk, '修改资料', { 姓名: '王丽花' })
    const member = { memberId: '9001', name: '王丽华', phone: '13900000009', birthday: '1952-03-08', gender: 'WOMAN' }
    await $http.postJSON('member/member/updateMember', member)
    expect(await Promise.all([answerQuestion(false), press()])).toEqual([expect.stringContaining('有变动'), false])
    // The user has now seen the new phone number. There is no question about the name either, because both have changed it to the same.
    await $http.postJSON('member/member/updateMember', { ...member, name: '王丽花' })
    await office.sendCommand('on', { path: 'updateMember', drop: true })
    expect([await press(), await press()]).toEqual([false, true])
    expect(desk.member).toMatchObject({ memberName: '王丽花', phone: '13900000009', gender: 'WOMAN' })
  })

  test('asks again if a colleague changes something while the question is open', async () => {
    const desk = await openCard()
    const { press } = await openDialog(desk, '修改资料', { 姓名: '王丽花' })
    const member = { memberId: '9001', name: '王丽华', phone: '13900000009', birthday: '1952-03-08', gender: 'WOMAN' }
    await $http.postJSON('member/member/updateMember', member)
    const pressed = press()
    const question = await waitForDialog(QuestionDialog)
    await $http.postJSON('member/member/updateMember', { ...member, phone: '13700000007' })
    question.close(true)
    expect(await Promise.all([answerQuestion(true), pressed])).toEqual([expect.stringContaining('有变动'), true])
    expect((await getPostRequests('updateMember')).at(-1)?.body).toMatchObject({ phone: '13700000007', name: '王丽花' })
  })

  test('a card can only be returned if the user has seen its current balance', async () => {
    const desk = await openCard()
    const { id: cardId, cardTypeId } = desk.member!
    const charge = () => $http.post('member/member/recharge', { cardId, cardTypeId, amount: 50, payNo: '101' })
    await charge()
    const { page, press } = await openDialog(desk, '退卡', { 会员密码: '123456', 退还余额: '190' })
    expect(page.card.remainingAmount).toBe(190)
    await charge()
    expect([await press(), overlay.toast, page.card.remainingAmount]).toEqual([
      false,
      '会员卡有变动，储值余额：240.00',
      240,
    ])
    // The amount that was typed for the old balance isn't sent with the next tap either.
    expect([await press(), overlay.toast]).toEqual([false, '储值余额有变动，请重新输入退还余额'])
    page.setFields({ amount: '220' })
    await office.sendCommand('on', { path: 'fetchCardById', refuse: true })
    expect([await press(), await getPostRequests('checkout')]).toEqual([false, []])
    // The same applies after a lost response.
    await office.sendCommand('on', { path: 'checkout', drop: true })
    expect([await press(), await press(), overlay.toast, (await getPostRequests('checkout')).length]).toEqual([
      ...[false, false, '储值余额有变动，请重新输入退还余额', 1],
    ])
  })

  test.each([
    ['退卡', 'checkout', { 会员密码: '123456', 退还余额: '140' }],
    ['充减储值', 'recharge', { 充值金额: '500', ...cash }],
  ])('%s is not sent again if a colleague has recharged the card while the question was open', async (...one) => {
    const [entry, path, fields] = one
    const desk = await openCard()
    const { id: cardId, cardTypeId } = desk.member!
    const { press } = await openDialog(desk, entry, fields)
    await office.sendCommand('on', { path, refuse: true })
    expect(await press()).toBe(false)
    const pressed = press()
    const question = await waitForDialog(QuestionDialog)
    await $http.post('member/member/recharge', { cardId, cardTypeId, amount: 500, payNo: '101' })
    question.close(true)
    expect([await pressed, overlay.toast]).toEqual([false, expect.stringContaining('有变动，储值余额：640.00')])
  })

  test('the bonus can be changed after a reason was entered', async () => {
    const { page } = await openDialog(await openCard(), '充减储值', { giftPoint: '5' })
    const gifts = () => page.operation.getFormRows(page.form).filter(({ field }) => field.startsWith('gift'))
    const showGifts = () => gifts().map(row => [row.isEnabled?.(page), row.getValue?.(page)])
    for (const reason of [undefined, '补偿']) {
      // the server calculates the bonus
      expect(showGifts()).toEqual([
        [false, ''],
        [false, ''],
      ])
      await Promise.all([gifts()[0]!.buttons![0]!.run(page), answerDialog(AskReason, reason)])
    }
    expect([showGifts(), page.form.remark]).toEqual([
      [
        [true, undefined],
        [true, '5'],
      ],
      '补偿',
    ])
  })

  test.each<[string, string, Partial<MemberCard>?]>([
    ['8800000003', ''],
    ['8800000004', '99元/1年'],
    ['8800000008', '365元/长期'],
    ['8800000004', '99元/3月', { periodWay: { key: 'MONTH', text: '月' }, periodNum: 3 }],
  ])('the renewal of the card %s costs "%s"', async (number, price, more = {}) => {
    const desk = await openCard(number)
    Object.assign(desk.member!, { payId: '1' }, more)
    const { page } = await openDialog(desk, '付费')
    expect(page.operation.getFormRows(page.form)[0]!.getValue?.(page)).toBe(price)
  })
})

test.each<[entry: string, fields: EnteredValues, message: string]>([
  ['充减储值', {}, '请输入充值金额,金额必须大于0'],
  ['充减储值', { amount: '5' }, '请选择付款方式'],
  ['充减积分', { amount: '31', ...deduction }, '扣减积分不能大于所选门店剩余积分'],
  ['充减积分', { amount: '0', ...deduction }, '请输入冲减积分,积分必须大于0'],
  ['转账', {}, '请输入转入卡号'],
  ['付费', { buyNum: '0' }, '请输入续费周期,续费周期必须大于0'],
  ['修改密码', { newPassword: '1' }, '两次密码输入不一致'],
  ['修改密码', {}, '请输入密码'],
])('%s with %o is not sent: %s', async (entry, fields, message) => {
  const { page, press } = await openDialog(await openCard(), entry, fields)
  await expect.poll(() => entry !== '充减积分' || page.form.curPoint).toBeTruthy()
  expect(await press()).toBe(false)
  expect(overlay.toast).toBe(message)
  expect(await getPostRequests('member/member/')).toEqual([])
})

describe('nothing is booked twice', () => {
  afterEach(() => {
    vi.useRealTimers()
    vi.restoreAllMocks()
  })
  const rechargeValues = { amount: '50', ...cash }
  const getBalanceText = ({ remainingAmount }: MemberCard) => `储值余额：${money(remainingAmount)}`
  const countRecharges = async () => (await getPostRequests('recharge')).length

  test('after two quick taps on the confirm button or on the operation', async () => {
    const desk = await openCard()
    const { press } = await openDialog(desk, '充减储值', rechargeValues)
    await desk.startCardOperation(operations[0]![0]!)
    expect(await Promise.all([press(), press()])).toEqual([true, false])
    expect(await countRecharges()).toBe(1)
    expect(desk.member?.remainingAmount).toBe(190)
  })

  test.each([
    ['a lost response', { drop: true }],
    ['an error page from a gateway', { httpStatus: 502, body: '<html>502</html>' }],
  ])('after %s, the card is loaded again, and the next tap asks the user', async (_, rare) => {
    const desk = await openCard()
    const { press, page } = await openDialog(desk, '充减储值', rechargeValues)
    await office.sendCommand('on', { path: 'recharge', ...rare })
    expect(await press()).toBe(false)
    const balance = 'drop' in rare ? 190 : 140
    expect([page.card.remainingAmount, desk.member?.remainingAmount]).toEqual([balance, balance])

    const again = press()
    expect(await answerQuestion(false)).toContain(`\n储值余额：${balance}.00`)
    expect(await again).toBe(false)
    expect(await countRecharges()).toBe(1)

    const pressedAgain = press()
    await answerQuestion(true)
    expect(await pressedAgain).toBe(true)
    expect(await countRecharges()).toBe(2)
  })

  test('after a lost response, the points at the store are loaded again', async () => {
    const { press, page } = await openDialog(await openCard(), '充减积分', { ...deduction, amount: '20' })
    await expect.poll(() => page.form.curPoint).toBe(30)
    await office.sendCommand('on', { path: 'reducePoint', drop: true })
    expect(await press()).toBe(false)
    expect([page.form.curPoint, await press()]).toEqual([10, false])
    expect(overlay.toast).toBe('扣减积分不能大于所选门店剩余积分')
  })

  test('if the app is closed before the response and opened again days later', async () => {
    const first = await openDialog(await openCard(), '充减储值', rechargeValues)
    await office.sendCommand('on', { path: 'recharge', drop: true, delay: 200 })
    const lost = first.press()
    await expect.poll(countRecharges).toBe(1)
    await first.close()

    const other = await openDialog(await openCard('8800000005'), '充减储值', rechargeValues)
    expect(await other.press()).toBe(true)
    const day = getToday()
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 9 * 24 * 3_600_000 })
    const { press } = await openDialog(await openCard(), '充减储值', rechargeValues)
    await lost
    vi.spyOn(keptTexts, 'read').mockRejectedValueOnce(new Error('The database does not open'))
    const refused = { reply: { status: 500, message: '系统繁忙' } }
    // A rejected request doesn't change the question. A further request without a response adds its time.
    for (const [rare, since] of [
      [refused, `${day} \\d\\d:\\d\\d`],
      [{ drop: true }, `${day} \\d\\d:\\d\\d`],
      [refused, `${day} \\d\\d:\\d\\d、${getToday()} \\d\\d:\\d\\d`],
    ] as const) {
      await office.sendCommand('on', { path: 'recharge', ...rare })
      const again = press()
      expect(await answerQuestion(true)).toMatch(new RegExp(`^上次保存：${since}$`, 'm'))
      expect(await again).toBe(false)
    }
    expect(await countRecharges()).toBe(5)
  })

  test('the back key closes nothing between the tap and the response', async () => {
    const { page } = await openDialog(await openCard(), '充减储值', rechargeValues)
    await office.sendCommand('on', { path: 'recharge', delay: 50 })
    written.mockImplementationOnce(() => new Promise(resolve => setTimeout(resolve, 20)))
    const keys = setInterval(pressBack)
    const done = await page.validateAndSendOperation()
    clearInterval(keys)
    expect([done, dialogs.length]).toEqual([true, 1])
  })

  test.each<
    [entry: string, fields: EnteredValues, path: string, getStake: (card: MemberCard) => string, card?: string]
  >([
    ['付费', { buyNum: '1' }, 'reducePoint', ({ endTime }) => `有效期：${endTime}`, '8800000004'],
    ['充减积分', { amount: '20', merchantId: '101' }, 'reducePoint', ({ point }) => `剩余积分：${money(point)}`],
    ['转账', { password: '123456', inSn: '8800000002', inAmount: '10' }, 'turnCash', getBalanceText],
    ['退卡', { password: '123456' }, 'checkout', getBalanceText],
  ])('the question shows the values that a second %s would change', async (entry, fields, path, getStake, card) => {
    const { press, page } = await openDialog(await openCard(card), entry, fields)
    await office.sendCommand('on', { path, httpStatus: 502, body: '<html>502</html>' })
    expect(await press()).toBe(false)
    const again = press()
    const { text, isDestructive } = await answerDialog(QuestionDialog)
    expect([text, isDestructive]).toEqual([
      expect.stringMatching(new RegExp(`\n上次保存：.*\n${getStake(page.card)}\n是否`)),
      true,
    ])
    await again
  })

  test('does not ask before a second change of the password, which does no harm', async () => {
    const passwords = { oldPassword: '123456', newPassword: '0', confirmPassword: '0' }
    const other = await openDialog(await openCard(), '修改密码', passwords)
    await office.sendCommand('on', { path: 'updatePass', httpStatus: 502, body: '<html>502</html>' })
    expect([await other.press(), await other.press()]).toEqual([false, true])
  })

  test('if the storage is full, so that the app could not ask later, the user has to agree first', async () => {
    written.mockRejectedValue(new Error('full'))
    vi.spyOn(localStorage, 'setItem').mockImplementation(() => {
      throw new Error('full')
    })
    const { press } = await openDialog(await openCard(), '充减储值', rechargeValues)
    const [question, refused] = await Promise.all([answerQuestion(false), press()])
    expect([question, refused, await countRecharges()]).toEqual([expect.stringContaining('本机无法存储数据'), false, 0])
    expect(await Promise.all([answerQuestion(true), press()])).toEqual([question, true])
  })

  test('sends nothing again while the card cannot be loaded; after a rejection, there is no question', async () => {
    const desk = await openCard()
    const { press, close } = await openDialog(desk, '充减储值', rechargeValues)
    await office.sendCommand('on', { path: 'recharge', drop: true })
    await office.sendCommand('on', { path: 'fetchCardById', refuse: true, times: 2 })
    await press()
    expect(desk.hasLoadFailed).toBe(true)
    expect(await press()).toBe(false)
    expect(await countRecharges()).toBe(1)
    await close()

    const lost = await openDialog(await openCard('8800000006'), '充减储值', rechargeValues)
    expect(await lost.press()).toBe(false)
    expect(overlay.toast).toBe('会员卡已挂失')
    expect(await lost.press()).toBe(false)
    expect(await countRecharges()).toBe(3)
  })

  test('if the card cannot be loaded after a success, it is loaded before the next operation', async () => {
    const desk = await openCard()
    const { press } = await openDialog(desk, '充减储值', rechargeValues)
    await office.sendCommand('on', { path: 'fetchCardById', refuse: true })
    expect(await press()).toBe(true)
    expect([desk.hasLoadFailed, desk.member?.remainingAmount]).toEqual([true, 140])
    expect(overlay.toast).toBe('充值成功')
    const { page, close } = await openDialog(desk, '充减储值')
    expect(page.card.remainingAmount).toBe(190)
    await close()
    // This operation has no success message of its own, but a failed reload must not look like a failed operation.
    const loss = await openDialog(desk, '挂失', { password: '123456' })
    await office.sendCommand('on', { path: 'fetchCardById', refuse: true })
    expect([await loss.press(), overlay.toast]).toEqual([true, '操作成功'])
  })
})

describe('switching between cards', () => {
  test('typed values are not kept for another card, but the store is', async () => {
    const desk = await openCard()
    const first = await openDialog(desk, '转账', { inSn: '8800000002', inAmount: '5', password: '1' })
    await first.close()
    const again = await openDialog(desk, '转账')
    expect(again.page.form).toMatchObject({ inSn: '8800000002', inAmount: '5' })
    expect(again.page.form.password).toBeUndefined()
    await again.close()
    await (await openDialog(desk, '退卡', { remark: '搬家' })).close()
    await (await openDialog(desk, '充减积分', { merchantId: '101', merchantName: '人民路店', amount: '5' })).close()

    desk.keyword = '8800000005'
    await desk.findAndShowCard()
    for (const [entry, fields] of [
      ['转账', {}],
      ['退卡', {}],
      ['充减积分', { merchantId: '101', merchantName: '人民路店' }],
    ] as const) {
      const { page, close } = await openDialog(desk, entry)
      const { increaseOrReduceFlag: _, curPoint: __, ...form } = page.form
      expect(JSON.parse(JSON.stringify(form))).toEqual(fields)
      await close()
    }
  })

  test('shows the card that was scanned last, even during a search or at the start or end of an operation', async () => {
    const desk = await openCard()
    const scan = (number: string) => {
      desk.keyword = number
      return desk.findAndShowCard()
    }
    await office.sendCommand('on', { path: 'findMemberByCardNo', delay: 100 })
    await Promise.all([scan('8800000002'), scan('8800000005')])
    expect([desk.member?.sn, desk.keyword]).toEqual(['8800000005', ''])
    await office.sendCommand('on', { path: 'queryPayList', delay: 100 })
    await Promise.all([desk.startCardOperation(operations[0]![0]!), scan(WANG)])
    expect([desk.member?.sn, dialogs]).toEqual([WANG, []])

    const { press } = await openDialog(desk, '充减储值', { amount: '50', ...cash })
    await office.sendCommand('on', { path: 'fetchCardById', delay: 200 })
    const pressed = press()
    await expect.poll(() => dialogs.length).toBe(0)
    // The search keeps the next number, which the user begins to type in the meantime.
    const searching = scan('8800000002')
    desk.keyword = '88'
    await searching
    expect([await pressed, desk.member?.sn, desk.keyword]).toEqual([true, '8800000002', '88'])
  })

  test('no operation starts on the previous card after the user has typed or searched for the next number', async () => {
    const desk = await openCard()
    for (const act of [() => desk.startCardOperation(operations[0]![0]!), () => desk.openCardHistory()]) {
      desk.keyword = '8800000002'
      await act()
      expect([desk.member?.sn, dialogs]).toEqual(['8800000002', []])
      await office.sendCommand('on', { path: 'findMemberByCardNo', drop: true })
      desk.keyword = WANG
      await act()
      expect([desk.member, desk.keyword]).toEqual([undefined, WANG])
      await desk.findAndShowCard()
    }
    // A second tap on the search button, with an empty field, keeps the card.
    await desk.findAndShowCard()
    expect([desk.member?.sn, overlay.toast]).toEqual([WANG, '请输入会员手机号或卡号'])
  })

  test('finds the card to which money is transferred, and rejects cards of other areas', async () => {
    const { page } = await openDialog(await openCard(), '转账', { inSn: '13800000002' })
    const { buttons, ...number } = operations[0]![2]!.getFormRows(page.form).find(({ field }) => field === 'inSn')!
    const search = () => buttons![0]!.run(page) as Promise<void>
    // This phone number has three cards.
    const searching = search()
    const { vipArray } = await waitForDialog(MoreCard).then(({ props }) => props as { vipArray: MemberCard[] })
    await answerDialog(MoreCard, vipArray[1])
    await searching
    expect(page.form).toMatchObject({ inSn: '8800000003', inCard: { memberName: '赵敏' } })

    page.enterValue(number, '8800000005')
    expect(page.form.inCard).toBeUndefined()
    await search()
    expect([overlay.toast, page.form.inCard]).toEqual(['转入会员卡非本区域会员卡，禁止转账', undefined])

    // If the merchant has no areas, the id can be 0 in one response and missing in the other.
    page.card = { ...page.card, areaId: undefined }
    const card = { id: '8002', sn: '8800000002', areaId: 0, memberName: '赵敏\u202E', phone: '13800000002' }
    const reply = { status: 200, content: [card] }
    await office.sendCommand('on', { path: 'findMemberByCardNo', reply })
    await search()
    expect(page.form.inCard).toMatchObject({ id: '8002' })
    const memberRow = operations[0]![2]!.getFormRows(page.form).find(({ field }) => field === 'inCard')!
    // without the invisible character in the name, which would reverse the phone number
    expect(memberRow.getValue?.(page)).toBe('赵敏　13800000002')
  })

  test('choosing another store loads the points there and keeps the other fields', async () => {
    const { page, press } = await openDialog(await openCard(), '充减积分', { ...deduction, amount: '12', remark: '错' })
    await expect.poll(() => page.form.curPoint).toBe(30)
    const [, row, points] = operations[0]![1]!.getFormRows(page.form)
    expect(points!.getNotes?.(page)).toEqual(['此会员在此门店剩余积分为：30'])
    const dismissed = page.selectDkRow(row!)
    await answerDialog(SelectMerchant)
    await dismissed
    const choosing = page.selectDkRow(row!)
    await answerDialog(SelectMerchant, { id: '999', name: '别处' })
    await choosing
    expect(page.form).toMatchObject({ ...deduction, amount: '12', remark: '错', merchantName: '别处', curPoint: 0 })
    const query = { merchantId: '999', cardId: '8001', memberId: '9001' }
    expect((await office.getRequests('merchantRechargeInit')).at(-1)?.query).toEqual(query)
    // The points at the store only limit deductions.
    expect([await press(), overlay.toast]).toEqual([false, '扣减积分不能大于所选门店剩余积分'])
    page.form.increaseOrReduceFlag = true
    expect(await press()).toBe(true)
  })

  test('the points at the previous store are ignored if they arrive late', async () => {
    const { page } = await openDialog(await openCard(), '充减积分', deduction)
    await office.sendCommand('on', { path: 'merchantRechargeInit', delay: 50 })
    page.setFields({ merchantId: '999' })
    const late = page.loadMemberPointsForStore()
    page.setFields({ merchantId: '' })
    await Promise.all([late, page.loadMemberPointsForStore()])
    expect(page.form.curPoint).toBe(30)
  })
})

describe('finding a card', () => {
  test('the user chooses one of three cards, and a reload loads the same one', async () => {
    const desk = await openCard()
    // A phone number as it is copied from the contacts.
    desk.keyword = '+86 138-0000 0002'
    const searching = desk.findAndShowCard()
    const { props } = await waitForDialog(MoreCard)
    await answerDialog(MoreCard, (props.vipArray as MemberCard[])[1])
    await searching
    await desk.getData()
    expect([desk.member?.sn, desk.keyword]).toEqual(['8800000003', ''])

    const { member } = desk
    desk.keyword = '404'
    await desk.findAndShowCard()
    expect([overlay.toast, desk.keyword, desk.member]).toEqual(['未查询到会员信息', '', undefined])
    // An error doesn't count as an empty result, even if it comes with an empty list.
    for (const error of [{ status: 500 }, { success: false }]) {
      overlay.toast = ''
      const reply = { ...error, message: '系统繁忙', content: [] }
      await office.sendCommand('on', { path: 'findMemberByCardNo', reply })
      desk.keyword = WANG
      await desk.findAndShowCard()
      expect([overlay.toast, desk.keyword]).toEqual(['系统繁忙', WANG])
    }
    // A response without a status isn't an error.
    await office.sendCommand('on', { path: 'findMemberByCardNo', reply: { content: [member] } })
    await desk.findAndShowCard()
    expect([desk.member?.sn, desk.keyword]).toEqual(['8800000003', ''])
  })

  test('shows the card that is scanned while the first one is still loading', async () => {
    await office.sendCommand('on', { path: 'fetchCardById', delay: 100 })
    const desk = new MemberCardScreen(openScreen('/pages/pagesMemberCard/memberCardIndex/index', { id: '8001' }))
    desk.keyword = '8800000005'
    await desk.findAndShowCard()
    await expect.poll(() => overlay.spinners.length).toBe(0)
    expect(desk.member?.sn).toBe('8800000005')
  })

  test("offers the operations that the card's state and the user's permissions allow", async () => {
    const entries = (desk: MemberCardScreen) =>
      operations.flatMap(row => desk.getAvailableOperations(row)).map(({ buttonLabel }) => buttonLabel)
    const all = ['充减储值', '充减积分', '转账', '挂失', '退卡', '修改密码', '修改资料']
    expect(entries(await openCard())).toEqual(all)
    expect(entries(await openCard('8800000006'))).toEqual(all.map(entry => entry.replace('挂失', '解挂')))
    const desk = await openCard('8800000004')
    expect(entries(desk)).toEqual([...all, '付费'])
    storage.setJson('info', { ...getUserInfo(), permissions: ['mobile:members:memberCard:transfer'] })
    expect(entries(desk)).toEqual(['转账'])
  })

  test('a card whose load was rejected can be loaded again', async () => {
    await office.sendCommand('on', {
      path: 'fetchCardById',
      reply: { status: 500, success: false, message: '系统繁忙' },
    })
    const desk = new MemberCardScreen(openScreen('/pages/pagesMemberCard/memberCardIndex/index', { id: '8001' }))
    await expect.poll(() => desk.hasLoadFailed).toBe(true)
    expect([overlay.toast, desk.member]).toEqual(['系统繁忙', undefined])
    // A response with content counts as successful, whatever its status is.
    // The card keeps its id, even if the response contains none.
    await office.sendCommand('on', { path: 'fetchCardById', merge: true, reply: { status: 1, content: { id: null } } })
    await desk.getData()
    expect([desk.hasLoadFailed, desk.member?.sn, desk.member?.id]).toEqual([false, WANG, '8001'])
  })
})

test("loads a card's history page by page, even with an event whose values can't be read", async () => {
  const { member } = await openCard()
  const page = new CardHistory(member!)
  await page.changeDateAndReload('startTime', '2000-01-01')
  expect(await office.getRequests('queryVipDetails')).toEqual([])
  await office.sendCommand('on', {
    path: 'queryVipDetails',
    merge: true,
    reply: { status: 1, content: { totalPage: null } },
  })
  await page.changeDateAndReload('endTime', '2099-12-31')
  const { rows } = page.list
  expect(rows.map(({ columns }) => columns.length)).toEqual([2, 1, 1, 1, 0, 1, 1, 1, 1, 1])
  expect(rows[1]).toMatchObject({ heading: '挂失\u00a0\u00a0[人民路店]' })
  expect(rows[5]?.columns[0]).toContainEqual(['消费金额', 10])
  await page.list.loadNextPage()
  await page.list.loadNextPage()
  await page.list.loadNextPage()
  expect([page.list.rows.length, page.list.status, overlay.toast]).toEqual([30, 'nomore', '数据已全部加载完毕'])

  await page.changeDateAndReload('endTime', '2000-01-02')
  expect(page.list.rows).toEqual([])

  // If a member spends the whole balance and pays in the same amount again, the two events have the same content.
  const paidIn = { type: 'recharge', content: '{"beforeAmount":0,"afterAmount":100}' }
  for (const remark of ['消费1', '消费2']) {
    const reply = { content: { totalPage: 2, content: [paidIn, ...Array(9).fill({ type: 'consumption', remark })] } }
    await office.sendCommand('on', { path: 'queryVipDetails', reply })
  }
  await page.changeDateAndReload('endTime', '2099-12-31')
  await page.list.loadNextPage()
  expect(page.list.rows.length).toBe(20)
})
