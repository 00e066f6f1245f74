import { describe, expect, test, vi } from 'vitest'
import { DateHelper, getToday } from '@/common/date-helper'
import { $http, NoResponseError } from '@/common/http'
import { getUserInfo } from '@/common/session'
import type { FormRow } from '@/forms/form-row'
import { overlay } from '@/platform/overlay'
import QuestionDialog from '@/platform/QuestionDialog.vue'
import { storage } from '@/platform/storage'
import { SelectCustomer, SelectMerchant } from '@/select-model'
import { answerDialog, answerQuestion, openScreen, useStandInServer } from '@/testing/desk'
import { useMemoryTexts } from '@/testing/kept-texts'
import { NewCardForm } from './open-card'
import { findRechargeAmountError, getAmountLimitNotes, getValidityDates, type RechargeRule } from './recharge-rule'
import SelectCard from './SelectCard.vue'

describe('recharge rule', () => {
  test.each<[RechargeRule, string]>([
    [{ hasPayPlan: true, periodWay: 'MONTH', periodNum: 1 }, '2027-02-28'],
    [{ hasPayPlan: true, periodWay: { key: 'YEAR', text: '年' }, periodNum: '2' }, '2029-01-31'],
    [{ hasPayPlan: true, periodWay: 'LONG_TERM' }, '2127-01-31'],
    [{ hasPayPlan: true, periodWay: 'LONGTERM', periodNum: 50 }, '2077-01-31'],
    [{ hasPayPlan: true, periodWay: 'WEEK', periodNum: 1, period: 'ONEYEAR' }, ''],
    [{ period: 'LONGTERM' }, '2127-01-31'],
    [{ period: 'FIVEYEARS', periodWay: 'MONTH' }, '2032-01-31'],
    [{ period: 'DEFINED', periodVal: 6 }, '2027-07-31'],
    [{}, ''],
  ])('with the rule %o, a card is valid until "%s"', (rule, end) => {
    vi.useFakeTimers({ toFake: ['Date'], now: new Date(2027, 0, 31, 9) })
    expect(getValidityDates(rule)).toEqual({ startTime: end && '2027-01-31', endTime: end })
  })

  test.each([
    [100, 500, 100, undefined, '注：本卡充值金额区间为：[ 100.00  -  500.00 ]'],
    [100, 500, 500, undefined, '注：本卡充值金额区间为：[ 100.00  -  500.00 ]'],
    [100, 0, 99.99, '充值金额必须大于最低充值金额', '注：本卡最低充值金额为：[ 100.00 ]'],
    [0, 500, 500.01, '充值金额不能大于最高充值金额', '注：本卡最高充值金额为：[ 500.00 ]'],
    [0, 0, 1e6, undefined, undefined],
    [0, 0, -0.01, '支付金额不足', undefined],
  ])('limits %d and %d: the error for an amount of %d is %s', (minAmount, maxAmount, amount, errorMessage, note) => {
    const bounds = { minAmount, maxAmount }
    expect(findRechargeAmountError(amount, bounds)).toBe(errorMessage)
    expect(getAmountLimitNotes(bounds)[0]?.replace(/\u00a0/g, ' ')).toBe(note)
  })
})

describe('issuing a card', () => {
  const office = useStandInServer()
  useMemoryTexts()
  const NEW_PHONE = '13700000001'

  async function openForm(settings: object = {}): Promise<NewCardForm> {
    await office.sendCommand('settings', { voucherType: 'memberCards', settings })
    const page = new NewCardForm(openScreen('/pages/pagesMemberCard/memberCard/add'))
    await page.getData()
    return page
  }
  const findRow = (page: NewCardForm, label: string) =>
    page.tabs.flatMap(({ sections = [] }) => sections.flatMap(({ rows }) => rows)).find(one => one.label === label)!
  /** Types into a field and leaves it. */
  async function type(page: NewCardForm, label: string, text: string) {
    const field = findRow(page, label) as FormRow<NewCardForm>
    page.enterValue(field, text)
    await field.onLeave?.(page)
  }
  const pick = (page: NewCardForm, label: string) => page.selectDkRow(findRow(page, label) as FormRow<NewCardForm>)
  async function pickType(page: NewCardForm, type: object) {
    const picking = pick(page, '卡类型')
    await answerDialog(SelectCustomer, type)
    await picking
  }
  /** Returns the titles and values of all visible rows, as the user sees them. */
  const getShownValues = (page: NewCardForm) =>
    page.tabs.flatMap(({ sections = [] }) =>
      sections.map(({ title, rows }) => {
        const visibleRows = (rows as readonly FormRow<NewCardForm>[]).filter(row => row.isShown?.(page) ?? true)
        const values = visibleRows.map(({ label, field, getValue }) => [
          label,
          getValue ? getValue(page) : page.form[field as keyof typeof page.form],
        ])
        return [title, Object.fromEntries(values)]
      }),
    )
  const getSentCards = async () => (await office.getRequests('openCard')).map(({ body }) => body)

  test('generates numbers until one is free, and shows bonus and total before the card is booked', async () => {
    const page = await openForm()
    await type(page, '手机号', NEW_PHONE)
    await pickType(page, { id: '701', name: '金卡' })
    expect([overlay.toast, await office.getRequests('getRechargeRule')]).toEqual(['请选择会员卡', []])
    await office.sendCommand('on', { path: 'fetchCardBySn', reply: { content: { id: '1' } }, merge: true, times: 2 })
    await pick(page, '卡号')
    const numbers = (await office.getRequests('fetchCardBySn')).map(({ query }) => query.no)
    expect(numbers).toHaveLength(3)
    expect(page.form.sn).toBe(numbers[2])
    expect(page.form.sn).toMatch(/^20\d{10}$/)

    expect(page.form).toMatchObject({ amount: 100, giftAmount: 10 })
    // The response for the last amount counts, even if the response for the previous amount arrives later.
    await office.sendCommand('on', { path: 'getRechargeRule', delay: 50 })
    await Promise.all(['200', '100.5'].map(amount => type(page, '充值金额', amount)))
    expect(page.form.giftAmount).toBe(10.05)
    // Choosing the same type again keeps the amount.
    await pickType(page, { id: '701', name: '金卡' })
    expect(page.form).toMatchObject({ amount: '100.5', giftAmount: 10.05 })

    for (const [content, told] of [
      [{ hasPayPlan: true, amount: 99 }, '金额小计：199.5'],
      [{ minAmount: 200 }, '充值金额必须大于最低充值金额'],
    ] as const) {
      await office.sendCommand('on', { path: 'getRechargeRule', reply: { content }, merge: true })
      await page.saveGoods()
      expect([overlay.toast, await getSentCards()]).toEqual([told, []])
    }
    await page.loadRechargeRule()
    // Without the current rule, nothing is booked, and the form shows no bonus.
    await office.sendCommand('on', { path: 'getRechargeRule', reply: { status: 500, message: '系统繁忙' } })
    await page.saveGoods()
    expect([overlay.toast, await getSentCards()]).toEqual(['系统繁忙', []])
    expect(page.form).toMatchObject({ giftAmount: 0, giftPoint: 0 })
    await page.saveGoods()
    const { sn } = page.form
    expect(await getSentCards()).toEqual([
      {
        ...{ phone: NEW_PHONE, gender: 'MAN', cardTypeId: '701', typeId: '701', amount: 100.5, no: sn, sn },
        ...{ giftAmount: 10.05, giftPoint: 100, payNo: '101', payName: '现金', merchantId: getUserInfo().merchantId },
      },
    ])
  })

  test('the type of a card sets the minimum amount, unless the user types one while the type is loading', async () => {
    const page = await openForm()
    page.setFields({ sn: '77', amount: '0.00' })
    await pickType(page, { id: '701', name: '金卡' })
    expect(page.form.amount).toBe(100)
    page.setFields({ amount: 0 })
    const loading = page.loadRechargeRule({ shouldSetMinimumAmount: true })
    page.setFields({ amount: '100.5' })
    await loading
    expect(page.form.amount).toBe('100.5')
  })

  test('stops generating numbers if the server reports each one as taken', async () => {
    const page = await openForm()
    await office.sendCommand('on', { path: 'fetchCardBySn', reply: { content: { id: '1' } }, merge: true, times: 99 })
    await pick(page, '卡号')
    expect([page.form.sn, overlay.toast]).toEqual(['', '卡号生成失败，请重试'])
  })

  test.each([
    ['PHONE', NEW_PHONE],
    ['RANDOM', ''],
  ])('if the server can’t tell whether a number is free (%s), the card number is "%s"', async (memberGenNo, sn) => {
    const page = await openForm({ memberGenNo })
    await type(page, '手机号', NEW_PHONE)
    await office.sendCommand('on', { path: 'fetchCardBySn', refuse: true })
    await pick(page, '卡号')
    expect(page.form.sn).toBe(sn)
  })

  test.each([
    [{ merchantId: '' }, '请选择开卡门店', 'merchantName'],
    [{ phone: '1370000000' }, '手机号长度有误', 'phone'],
    [{ phone: '1370000000a' }, '手机号必须是纯数字', 'phone'],
    [{ sn: '' }, '请选择会员卡', 'sn'],
    [{ amount: '-1' }, '支付金额不足', 'amount'],
    [{ password: '2468' }, '两次密码不一致', 'repass'],
    [{ payNo: '' }, '请选择付款方式', 'payName'],
  ])('a card with %o is not issued: %s', async (fields, message, field) => {
    const page = await openForm()
    page.setFields({ phone: NEW_PHONE, sn: '77', ...fields })
    await page.saveGoods()
    expect([overlay.toast, page.fieldToHighlight]).toEqual([message, field])
  })

  test('uses the phone number as card number, and removes the card number when the phone number changes', async () => {
    const page = await openForm({ memberGenNo: 'PHONE' })
    await pick(page, '卡号')
    expect([overlay.toast, await office.getRequests('fetchCardBySn')]).toEqual(['请输入正确手机号', []])
    await type(page, '手机号', NEW_PHONE)
    await pick(page, '卡号')
    expect(page.form.sn).toBe(NEW_PHONE)
    await type(page, '手机号', '13700000002')
    expect(page.form.sn).toBe('')
  })

  test('another card type resets the amount, even if the card has no number yet or its rule cannot be loaded; a new number keeps it', async () => {
    const page = await openForm({ memberGenNo: 'PHONE' })
    await type(page, '手机号', NEW_PHONE)
    await pick(page, '卡号')
    await pickType(page, { id: '701', name: '金卡' })
    await type(page, '充值金额', '3000')
    // This also removes the card's number, which was the old phone number.
    await type(page, '手机号', '13700000002')
    await pickType(page, { id: '702', name: '银卡' })
    await pick(page, '卡号')
    expect(page.form).toMatchObject({ sn: '13700000002', amount: 0 })
    await type(page, '充值金额', '3000')
    await pick(page, '卡号')
    expect(page.form.amount).toBe('3000')
    await office.sendCommand('on', { path: 'getRechargeRule', refuse: true })
    await pickType(page, { id: '704', name: '终身卡' })
    expect(page.form.amount).toBe(0)
  })

  test('removes a typed card number that another card has; a save at the same moment shows why', async () => {
    const page = await openForm({ memberGenNo: 'MANUAL' })
    await type(page, '手机号', NEW_PHONE)
    // The tap on the save button also leaves the field, so don't wait for its check.
    void type(page, '卡号', '8800000001')
    await page.saveGoods()
    expect([page.form.sn, overlay.toast, await getSentCards()]).toEqual(['', '此卡号已被使用，请输入其他卡号', []])
    // If the check fails, the number stays. A number that is typed during the check of another one stays, too.
    await office.sendCommand('on', { path: 'fetchCardBySn', refuse: true })
    await type(page, '卡号', '8800000001')
    expect(page.form.sn).toBe('8800000001')
    await office.sendCommand('on', { path: 'fetchCardBySn', delay: 50 })
    await Promise.all(['76', '77'].map(number => type(page, '卡号', number)))
    expect(page.form.sn).toBe('77')
    // The same happens with the phone number of a member who can't have another card.
    storage.setJson('info', { ...getUserInfo(), xjlEnable: true })
    await office.sendCommand('on', { path: 'fetchByPhone', delay: 50 })
    void type(page, '手机号', '13800000001')
    void type(page, '充值金额', '50')
    await page.saveGoods()
    expect([page.form.phone, overlay.toast, page.fieldToHighlight]).toEqual(['', '此会员已存在会员卡', 'phone'])
  })

  test('if the tap on save leaves a field whose check changes the total, shows the new total or an error instead of saving', async () => {
    const page = await openForm({ memberGenNo: 'MANUAL' })
    await type(page, '手机号', NEW_PHONE)
    const gold = { id: '701', name: '金卡' }
    for (const [card, label, text, told] of [
      [gold, '卡号', '77', '金额小计：100'],
      [gold, '充值金额', '300.', '充值金额必须大于最低充值金额'],
      [{ id: '702', name: '银卡' }, '充值金额', '300.', '金额小计：0'],
    ] as const) {
      await pickType(page, card)
      void type(page, label, text)
      await page.saveGoods()
      expect([overlay.toast, await getSentCards()]).toEqual([told, []])
    }
  })

  test('fills in the member of a known phone number, and restores the old values for another number', async () => {
    const page = await openForm()
    await type(page, '手机号', '13800000001')
    expect(page.form).toMatchObject({ name: '王丽华', gender: '女', birthday: '1952-03-08', idCard: '330108001' })
    const coming = type(page, '手机号', '13800000002')
    page.enterValue(findRow(page, '姓名') as FormRow<NewCardForm>, '王丽')
    await coming
    expect(page.form).toMatchObject({ name: '王丽', birthday: '1988-11-02' })
    await office.sendCommand('on', { path: 'fetchByPhone', delay: 50 })
    await Promise.all(['13800000001', NEW_PHONE].map(phone => type(page, '手机号', phone)))
    expect(page.form).toMatchObject({ name: '王丽', gender: '男', birthday: '', idCard: '' })
    // After a wrong phone number, the name that the user had typed returns.
    await type(page, '手机号', '13800000001')
    expect(page.form).toMatchObject({ name: '王丽华', gender: '女' })
    // A value that the user has corrected since then stays, also if the form was closed in the meantime.
    page.setFields({ birthday: '1960-01-01' })
    const reopened = await openForm()
    Object.assign(reopened, { form: page.form }, page.valuesOutsideForm)
    await type(reopened, '手机号', NEW_PHONE)
    expect(reopened.form).toMatchObject({ name: '王丽', gender: '男', birthday: '1960-01-01' })
    // A known member without a name doesn't clear the typed name.
    await office.sendCommand('on', { path: 'fetchByPhone', reply: { content: { member: { name: '' } } }, merge: true })
    await type(page, '手机号', '13800000001')
    expect(page.form).toMatchObject({ name: '王丽', birthday: '1952-03-08' })

    storage.setJson('info', { ...getUserInfo(), xjlEnable: true })
    await type(page, '手机号', '13800000006')
    expect(page.form).toMatchObject({ phone: '', name: '王丽', idCard: '' })
    expect(overlay.toast).toBe('此会员已存在会员卡')
  })

  test('a card from stock has a type and a deposit; after a lost response, the next save asks first', async () => {
    const page = await openForm({ isFrontCreateCard: 'false', memberGenNo: 'PHONE' })
    expect(findRow(page, '卡类型')).toBeUndefined()
    await type(page, '手机号', NEW_PHONE)
    const card = { id: '8501', sn: '6600000001', cardTypeId: '701', cardTypeName: '金卡', deposit: 20 }
    const take = (chosen: object) => Promise.all([pick(page, '卡号'), answerDialog(SelectCard, chosen)])
    await take({ ...card, id: '8502', sn: '6600000002' })
    // An amount that was typed for one card isn't used for the next one.
    await type(page, '充值金额', '300')
    await take({ ...card, id: '8503', deposit: undefined })
    expect([page.form.amount, page.totalToPay]).toEqual([100, 100])
    await take(card)
    // Another phone number doesn't remove the card from stock.
    page.setPhone('')
    page.setPhone(NEW_PHONE)

    // The bonus depends on the store.
    await Promise.all([pick(page, '开卡门店'), answerDialog(SelectMerchant, { id: '112', name: '解放路店' })])
    const rule = { merchantId: '112', cardId: '8501', cardTypeId: '701', amount: '100' }
    expect((await office.getRequests('getRechargeRule')).at(-1)?.query).toEqual(rule)
    await Promise.all([pick(page, '付款方式'), answerDialog(SelectCustomer, { no: '102', name: '微信支付' })])
    const member = { name: '沈小燕', birthday: '1990-05-01' }
    const passwords = { password: '2468', repass: '2468' }
    page.setFields({ ...member, ...passwords, gender: '女' })
    const endTime = new DateHelper().add(3, 'years').format()
    expect(getShownValues(page)).toEqual([
      [
        undefined,
        { 开卡门店: '解放路店', 手机号: NEW_PHONE, 姓名: '沈小燕', 性别: '女', 生日: '1990-05-01', 卡号: '6600000001' },
      ],
      ['充值信息', { 充值金额: 100, 赠送金额: 10, 赠送积分: 100, 会员密码: '2468', 密码确认: '2468' }],
      [
        '6600000001 (金卡)',
        {
          ...{ 付费金额: 0, 充值金额: 100, 办卡押金: 20, 卡有效期: `${getToday()} - ${endTime}`, 金额小计: 120 },
          付款方式: '微信支付',
        },
      ],
    ])

    // An empty object as response doesn't tell whether the card was issued.
    await office.sendCommand('on', { path: 'openCard', reply: {} })
    await page.saveGoods()
    expect(overlay.toast).toBe('未收到保存结果，可能已保存成功')
    const again = page.saveGoods()
    const question = await answerDialog(QuestionDialog)
    expect(question).toMatchObject({ text: expect.stringContaining('上次未收到保存结果'), isDestructive: true })
    await again
    expect(await getSentCards()).toEqual([
      {
        ...{ phone: NEW_PHONE, ...member, gender: 'WOMAN', ...passwords, merchantId: '112' },
        ...{ cardId: '8501', cardTypeId: '701', typeId: '701', no: card.sn, sn: card.sn, deposit: 20 },
        ...{ amount: 100, giftAmount: 10, giftPoint: 100, payNo: '102', payName: '微信支付' },
      },
    ])

    // A new form for the same phone number would issue a second card, so it asks, too.
    const other = await openForm({ isFrontCreateCard: 'true' })
    await type(other, '手机号', NEW_PHONE)
    await pick(other, '卡号')
    await pickType(other, { id: '702', name: '银卡' })
    const second = other.saveGoods()
    expect(await answerQuestion(true)).toContain(`\n上次保存：${getToday()}`)
    await second
    expect(await getSentCards()).toHaveLength(2)

    // The success of the second form doesn't tell whether the first one has issued its card, so the first one still asks.
    await Promise.all([page.saveGoods(), answerQuestion(false)])
    // It also asks after the phone number was corrected, and after a rejection: the wrong number may have got a card.
    await type(page, '手机号', '13700000002')
    await office.sendCommand('on', { path: 'openCard', reply: { status: 500, message: '系统繁忙' }, times: 2 })
    for (const count of [3, 4]) {
      const [question] = await Promise.all([answerQuestion(true), page.saveGoods()])
      expect(question).toContain('上次未收到保存结果')
      expect([overlay.toast, (await getSentCards()).length]).toEqual(['系统繁忙', count])
    }
  })

  test('while a card is being issued, another form issues none; after a lost connection, it does', async () => {
    const [page, other] = [await openForm(), await openForm()]
    page.setFields({ phone: NEW_PHONE, sn: '71', cardTypeId: '702' })
    other.setFields({ phone: '13700000002', sn: '72', cardTypeId: '702' })
    let loseConnection = () => {}
    const send = vi.spyOn($http, 'postJSON').mockImplementationOnce(
      () =>
        new Promise((_, reject) => {
          loseConnection = () => reject(new NoResponseError())
        }),
    )
    const issuing = page.saveGoods()
    await vi.waitFor(() => expect(send).toHaveBeenCalledTimes(1))
    await other.saveGoods()
    expect(send).toHaveBeenCalledTimes(1)
    loseConnection()
    await issuing
    await other.saveGoods()
    expect(await getSentCards()).toMatchObject([{ sn: '72' }])
  })

  test.each([
    ['012', 0],
    ['0', 0],
    ['', 0],
    ['12.', 0],
    ['0.50', '0.50'],
    ['250', '250'],
  ])('an amount of "%s" becomes %s', async (text, amount) => {
    const page = await openForm()
    await type(page, '充值金额', text)
    expect(page.form.amount).toBe(amount)
  })
})
