/** Member cards: the cards themselves, what employees do with them at the counter, and opening new ones. */

import type { Enumerated } from '../company/catalogue.ts'
import { organisations } from '../company/master.ts'
import type { User } from '../company/users.ts'
import { type Handler, type Routes, type ServerPart, withSuccessStatus } from '../desk/desk.ts'
import { defineDeskState } from '../protocol/desk-state.ts'
import { RequestError, type Row, SuccessReply } from '../protocol/http.ts'
import { Records } from '../protocol/records.ts'
import { isInDateRange, paginate } from '../protocol/search.ts'
import { addDays, formatDay, formatTime } from '../protocol/time.ts'

interface Card extends Row {
  id: string
  memberId: string
  sn: string
  cardTypeId: string
  state: Enumerated
  memberName: string
  phone: string
  areaId: string
  /** The money that was paid in. The bonus is in `giftAmount`. */
  amount: number
  giftAmount: number
  point: number
  deposit: number
  password: string
  source: string
  endTime: string
}

interface CardType {
  id: string
  name: string
  /** The rules for opening a card of this type, such as the minimum first payment (`minAmount`) and the price (`amount`). */
  rule: Row
}

const types: readonly CardType[] = [
  { id: '701', name: '金卡', rule: { minAmount: 100, maxAmount: 5000, period: 'THREEYEARS' } },
  { id: '702', name: '银卡', rule: { period: 'LONGTERM' } },
  { id: '703', name: '年费卡', rule: { hasPayPlan: true, amount: 99, periodWay: 'YEAR', periodNum: 1 } },
  { id: '704', name: '终身卡', rule: { minAmount: 50, hasPayPlan: true, amount: 365, periodWay: 'LONG_TERM' } },
  { id: '705', name: '体验卡', rule: { maxAmount: 200, period: 'DEFINED', periodVal: 6 } },
]

/** The states of a card. The list sends `value` to search for a state. */
const states = {
  UNBIND: { value: '1', text: '未绑定' },
  NORMAL: { value: '2', text: '正常' },
  REPORTLOSS: { value: '3', text: '已挂失' },
  RETURNED: { value: '', text: '已退卡' },
  EXPIRED: { value: '5', text: '已过期' },
}
type State = keyof typeof states
const getStateOption = (key: State): Enumerated => ({ key, text: states[key].text })
const hasState = ({ state }: Card, key: State) => state.key === key

const payTypes = [
  { no: '101', name: '现金' },
  { no: '102', name: '微信支付' },
  { no: '103', name: '支付宝' },
]

const findCardType = (id: unknown): CardType => {
  const type = types.find(one => one.id === String(id))
  if (!type) throw new RequestError('请选择会员卡类型')
  return type
}

// ---- example data ----

/**
 * The first cards. Three of them have the same phone number. Others belong to another area, are lost, returned or expired, or have no
 * member yet.
 */
const exampleMembers: readonly [name: string, phone: string, type: number, more?: Row][] = [
  ['王丽华', '13800000001', 0, { amount: 120, giftAmount: 20, gender: 'WOMAN', birthday: '1952-03-08' }],
  ['赵敏', '13800000002', 0, { amount: 50, gender: 'WOMAN', birthday: '1988-11-02' }],
  ['赵敏', '13800000002', 1, { amount: 8.8, memberId: '9002' }],
  ['赵敏', '13800000002', 2, { amount: 300, memberId: '9002' }],
  ['孙志强', '13800000005', 0, { areaId: '2', amount: 60, gender: 'MAN' }],
  ['钱伟', '13800000006', 1, { state: getStateOption('REPORTLOSS'), amount: 75 }],
  ['李娜', '13800000007', 1, { state: getStateOption('RETURNED'), amount: 0, point: 0 }],
  ['周强', '13800000008', 3, { state: getStateOption('EXPIRED'), endTime: '2024-12-31' }],
  ['', '', 4, { state: getStateOption('UNBIND'), amount: 0, giftAmount: 0, point: 0 }],
]

function createExampleCards(now: Date): Card[] {
  const surnames = '陈杨黄吴徐胡朱高林何'
  const others = Array.from({ length: 36 }, (_, i): (typeof exampleMembers)[number] => [
    `${surnames[i % 10]}${'静磊婷'[i % 3]}`,
    `1390000${String(1000 + i)}`,
    i % types.length,
    { source: ['CHAIN', 'BRANCH', 'POS', 'WX_MEMBER'][i % 4] },
  ])
  return [...exampleMembers, ...others].map(([memberName, phone, type, more], i) => ({
    ...{ id: String(8001 + i), memberId: String(9001 + i), sn: String(8_800_000_001 + i), cardTypeId: types[type]!.id },
    ...{
      state: getStateOption('NORMAL'),
      memberName,
      phone,
      areaId: '1',
      amount: 100 + i,
      giftAmount: 0,
      point: 30 + i,
    },
    ...{ deposit: 10, password: '123456', source: 'POS', birthday: '', gender: '' },
    ...{ startTime: formatDay(addDays(now, -300)), endTime: formatDay(addDays(now, 800)) },
    ...more,
  }))
}

const cards = defineDeskState(now => new Records<Card>('会员卡', createExampleCards(now)))

/** Cards that are in stock and haven't been issued to a member yet. */
const unissued = defineDeskState(
  () =>
    new Records<Row & { id: string }>(
      '会员卡',
      Array.from({ length: 70 }, (_, i) => {
        const type = types[i < 40 ? 0 : 1]!
        const sn = String(6_600_000_001 + i)
        return { id: String(8501 + i), sn, cardTypeId: type.id, cardTypeName: type.name, deposit: i < 40 ? 20 : 0 }
      }),
    ),
)

interface Event extends Row {
  vipNo: string
  at: string
}

const createEvent = (card: Card, time: Date, type: string, remark: string, content: unknown): Event => ({
  ...{
    type,
    remark,
    vipNo: card.sn,
    at: formatTime(time),
    merchantName: organisations[0]!.name,
    operatorName: '林晓燕',
  },
  ...{ vipType: findCardType(card.cardTypeId).name, cardName: card.memberName, vipPhone: card.phone },
  content: typeof content === 'string' ? content : JSON.stringify(content),
})

/** The history of the first card: 25 purchases and some other events, one of them with invalid JSON. */
const events = defineDeskState(now => {
  const [card, other] = cards().allRecords as [Card, Card]
  const balance = { balanceAmount: 140, balancePoints: 30, periodOfValidity: card.endTime }
  const past: [type: string, remark: string, content: unknown][] = [
    ['transferAccount', '转账', { cardNoA: card.sn, vipNameA: card.memberName, cardNoB: other.sn, balanceAmount: 5 }],
    ['reportLoss', '挂失', balance],
    ['cancelLossReporting', '解挂', balance],
    ['pointsChange', '积分变动', { pointsBeforeChange: 10, pointsAfterChange: 30, changeMemo: '活动补发' }],
    ['upgrade', '等级变动', '{"level":'],
    ...Array.from({ length: 25 }, (_, i): [string, string, unknown] => [
      ...(['consumption', '消费'] as const),
      { consumptionAmount: 10 + i, consumptionBillNo: `XS${1000 + i}` },
    ]),
  ]
  return past.map(([type, remark, content], i) => createEvent(card, addDays(now, -i), type, remark, content))
})

// ---- replies ----

/** Rounds an amount to cents. This also removes floating-point errors. */
const roundToCents = (value: number) => Math.round(value * 100) / 100

function toReplyCard({ password: _, ...card }: Card): Row {
  const { id, name, rule } = findCardType(card.cardTypeId)
  const plan = rule.hasPayPlan
    ? { payId: `p${id}`, payAmount: rule.amount, periodWay: rule.periodWay, periodNum: rule.periodNum ?? null }
    : {}
  const remainingAmount = roundToCents(card.amount + card.giftAmount)
  return { ...card, ...plan, cardTypeName: name, name: card.memberName, remainingAmount }
}

/**
 * Returns the points that a card has at a store: a third of all points at the first store, none at others. Without a store, returns all
 * points.
 */
const getPointsAtStore = (card: Card, merchantId: unknown) =>
  merchantId === organisations[0]!.id ? Math.floor(card.point / 3) : merchantId ? 0 : card.point

// ---- operations ----

const PREFIX = 'mobile:members:memberCard:'
const requirePermission = (user: User, code: string) => {
  if (!user.permissions.includes(PREFIX + code)) throw new RequestError('您没有此操作的权限')
}

/** Changes a card. Throws if the card was returned, or if its balance or points would become negative. */
function changeCard(params: Row, getChanges: (card: Card) => Partial<Card>): Card {
  const card = cards().getById(params.cardId)
  if (hasState(card, 'RETURNED')) throw new RequestError('会员卡已退卡')
  const changed = { ...card, ...getChanges(card) }
  if (changed.amount < 0 || changed.giftAmount < 0) throw new RequestError('会员卡余额不足')
  if (changed.point < 0) throw new RequestError('会员卡积分不足')
  return cards().replaceRecord(changed)
}

function checkPassword(card: Card, password: unknown): void {
  if (card.password !== String(password ?? '')) throw new RequestError('会员卡密码错误')
}
function requireNotLost(card: Card): void {
  if (hasState(card, 'REPORTLOSS')) throw new RequestError('会员卡已挂失')
}

const addEvent = (card: Card, now: Date, type: string, remark: string, content: Row) =>
  events().unshift(createEvent(card, now, type, remark, content))

/** The operations at the counter, by the last part of their path. Each contains the permission that it needs. */
const operations: Record<string, readonly [code: string, run: Handler]> = {
  recharge: [
    'recharge',
    ({ call: { params }, desk }) => {
      const [amount, gift, point] = [params.amount, params.giftAmount, params.giftPoint].map(one => Number(one ?? 0))
      if (!amount || !payTypes.some(({ no }) => no === params.payNo)) throw new RequestError('参数错误')
      if ((gift && gift > 0 !== amount > 0) || (point && amount < 0)) throw new RequestError('赠送与充值不符')
      const card = changeCard(params, before => {
        requireNotLost(before)
        return {
          amount: roundToCents(before.amount + amount),
          giftAmount: roundToCents(before.giftAmount + gift!),
          point: before.point + point!,
        }
      })
      const payType = payTypes.find(({ no }) => no === params.payNo)!.name
      const after = { payType, afterAmount: roundToCents(card.amount + card.giftAmount) }
      if (amount > 0)
        addEvent(card, desk.now(), 'recharge', '充值', { ...after, rechargeAmount: amount, giftAmount: gift })
      else
        addEvent(card, desk.now(), 'returnRecharge', '冲减', {
          ...after,
          returnAmount: -amount,
          returnGiftAmount: -gift!,
        })
      return new SuccessReply('充值成功')
    },
  ],
  turnCash: [
    'transfer',
    ({ call: { params }, desk }) => {
      const amount = Number(params.amount ?? 0)
      const target = cards().allRecords.find(({ sn }) => sn === params.targetNo)
      if (!target) throw new RequestError('转入会员卡不存在')
      if (hasState(target, 'RETURNED')) throw new RequestError('转入会员卡已退卡')
      if (target.id === params.cardId) throw new RequestError('不能转入同一张会员卡')
      if (!(amount > 0)) throw new RequestError('转账金额必须大于0')
      const card = changeCard(params, before => {
        requireNotLost(before)
        checkPassword(before, params.password)
        if (target.areaId !== before.areaId) throw new RequestError('转入会员卡非本区域会员卡，禁止转账')
        return { amount: roundToCents(before.amount - amount) }
      })
      changeCard({ cardId: target.id }, before => ({ amount: roundToCents(before.amount + amount) }))
      addEvent(card, desk.now(), 'transferAccount', '转账', {
        ...{ cardNoA: card.sn, vipNameA: card.memberName, cardNoB: target.sn, vipNameB: target.memberName },
        balanceAmount: amount,
      })
      return new SuccessReply('转账成功')
    },
  ],
  /** Changes the points of a card. If the request contains `buyNum`, renews the card's paid plan instead. */
  reducePoint: [
    '',
    ({ call: { params }, desk, user }) => {
      const { buyNum, type, point } = params
      requirePermission(user, buyNum ? 'payAmount' : 'integral')
      if (buyNum) {
        changeCard(params, before => {
          const { rule } = findCardType(before.cardTypeId)
          if (!rule.hasPayPlan) throw new RequestError('会员卡无需付费')
          return { endTime: formatDay(addDays(new Date(before.endTime), 365 * Number(buyNum))) }
        })
        return new SuccessReply('付费成功')
      }
      const points = Number(point ?? 0)
      if (!points || (String(type ?? '0') === '1') !== points < 0) throw new RequestError('积分参数错误')
      const card = changeCard(params, before => ({ point: before.point + points }))
      addEvent(card, desk.now(), 'pointsChange', '积分变动', {
        ...{ pointsBeforeChange: card.point - points, pointsAfterChange: card.point, changeMemo: params.remark },
      })
      return new SuccessReply('操作成功')
    },
  ],
  reportLoss: ['loss', ({ call: { params } }) => changeLossState(params, true)],
  solveReportLoss: ['loss', ({ call: { params } }) => changeLossState(params, false)],
  updatePass: [
    'updatePws',
    ({ call: { params } }) => {
      if (!params.password) throw new RequestError('请输入新密码')
      changeCard(params, before => {
        checkPassword(before, params.oldPwd)
        return { password: String(params.password) }
      })
      return new SuccessReply('密码修改成功')
    },
  ],
  updateMember: [
    'updateInfo',
    ({ call: { params } }) => {
      const { memberId, name, phone, birthday, gender } = params
      const own = cards().allRecords.filter(card => card.memberId === memberId)
      if (own.length === 0) throw new RequestError('会员不存在')
      const given = { memberName: String(name ?? ''), phone: String(phone ?? ''), birthday, gender }
      for (const card of own) cards().replaceRecord({ ...card, ...given })
      return new SuccessReply('资料修改成功')
    },
  ],
  checkout: [
    'backCard',
    ({ call: { params } }) => {
      changeCard(params, before => {
        checkPassword(before, params.password)
        const exceedsBalance =
          Number(params.amount ?? 0) > before.amount || Number(params.deposit ?? 0) > before.deposit
        if (exceedsBalance) throw new RequestError('退还金额不能大于卡内余额')
        return { amount: 0, giftAmount: 0, point: 0, deposit: 0, state: getStateOption('RETURNED') }
      })
      return new SuccessReply('退卡成功')
    },
  ],
}

function changeLossState(params: Row, isLost: boolean): SuccessReply {
  changeCard(params, before => {
    checkPassword(before, params.password)
    if (hasState(before, 'REPORTLOSS') === isLost) throw new RequestError(isLost ? '会员卡已挂失' : '会员卡未挂失')
    return { state: getStateOption(isLost ? 'REPORTLOSS' : 'NORMAL') }
  })
  return new SuccessReply(isLost ? '挂失成功' : '解挂成功')
}

const operationRoutes: Routes = Object.fromEntries(
  Object.entries(operations).map(([path, [code, run]]): [string, Handler] => [
    `POST member/member/${path}`,
    context => {
      if (code) requirePermission(context.user, code)
      return run(context)
    },
  ]),
)

// ---- opening a card ----

const isCardNumberUsed = (sn: unknown) => cards().allRecords.some(card => card.sn === sn)

function openCard({ call: { params }, desk, user }: Parameters<Handler>[0]): SuccessReply {
  requirePermission(user, 'add')
  const { phone, name, birthday, gender, cardId, cardTypeId, sn, merchantId, password, repass } = params
  const { rule } = findCardType(cardTypeId)
  const amount = Number(params.amount ?? 0)
  if (!/^\d{11}$/.test(String(phone)) || !sn || !merchantId || !params.payNo) throw new RequestError('参数错误')
  if (isCardNumberUsed(sn)) throw new RequestError('此卡号已被使用')
  if ((password ?? '') !== (repass ?? '')) throw new RequestError('两次密码不一致')
  if (amount < Number(rule.minAmount ?? 0) || amount > Number(rule.maxAmount || Infinity))
    throw new RequestError('充值金额不符合规则')
  if (cardId) unissued().deleteById(cardId)
  const now = desk.now()
  const card = cards().addRecord({
    ...{
      memberId: `m${phone}`,
      sn,
      cardTypeId,
      state: getStateOption('NORMAL'),
      memberName: name ?? '',
      phone,
      areaId: '1',
    },
    ...{ amount, giftAmount: Number(params.giftAmount ?? 0), point: Number(params.giftPoint ?? 0) },
    ...{ deposit: Number(params.deposit ?? 0), password: password ?? '', source: 'XCX', birthday, gender },
    ...{ startTime: formatDay(now), endTime: formatDay(addDays(now, 365)) },
  })
  addEvent(card, now, 'openCard', '开卡', { name, phone, depositAmount: card.deposit })
  return new SuccessReply('开卡成功')
}

const routes: Routes = {
  /** Returns the cards that match the search. Ignores `startTime` and `endTime`, which the app always sends. */
  'GET members/memberCard/queryMemberCards': ({ call: { params } }) => {
    const { keyword = '', typeId, source, state = '0', validateTime } = params
    const found = cards().allRecords.filter(
      card =>
        [card.sn, card.memberName, card.phone].some(text => text.includes(String(keyword))) &&
        (!typeId || card.cardTypeId === typeId) &&
        (!source || card.source === source) &&
        (state === '0' || states[card.state.key as State].value === state) &&
        (!validateTime || card.endTime >= String(validateTime)),
    )
    const rows = found.map(card => {
      const { id, sn, cardTypeName, amount, giftAmount, point, memberName, phone, startTime, endTime } =
        toReplyCard(card)
      return { id, sn, cardTypeName, amount, giftAmount, point, memberName, memberPhone: phone, startTime, endTime }
    })
    const bindCount = found.filter(card => !hasState(card, 'UNBIND')).length
    return { sumData: { cardCount: found.length, bindCount }, page: paginate(rows, params) }
  },
  'GET member/member/fetchCardById': ({ call: { params } }) => toReplyCard(cards().getById(params.cardId)),
  'GET member/member/queryCardType': () => types.map(({ id, name }) => ({ id, name })),
  'GET member/member/queryPayList': () => payTypes,
  'GET member/member/merchantRechargeInit': ({ call: { params } }) => ({
    curPoint: getPointsAtStore(cards().getById(params.cardId), params.merchantId),
  }),
  'GET member/member/queryVipDetails': ({ call: { params } }) => {
    const found = events().filter(one => one.vipNo === params.vipNo && isInDateRange(one.at, params))
    const { content } = paginate(found, params)
    return { totalPage: Math.ceil(found.length / Number(params.pageSize)), content }
  },
  'GET member/member/queryNoUseCard': ({ call: { params } }) =>
    paginate(
      unissued().allRecords.filter(
        card =>
          (!params.typeId || card.cardTypeId === params.typeId) &&
          String(card.sn).includes(String(params.keyword ?? '')),
      ),
      params,
    ),
  'GET member/member/fetchByPhone': ({ call: { params } }) => {
    const own = cards().allRecords.filter(({ phone }) => phone === params.phone)
    const [first] = own
    if (!first) return { member: null, memberCard: [] }
    const gender = first.gender ? { key: first.gender, text: first.gender === 'MAN' ? '男' : '女' } : null
    const { memberName: name, birthday } = first
    return { member: { name, gender, birthday, cardNo: `33010${first.id}` }, memberCard: own.map(toReplyCard) }
  },
  /** Returns the bonus for a payment: a tenth of the amount, and one point for each yuan. */
  'GET member/member/getRechargeRule': ({ call: { params } }) => {
    const amount = Number(params.amount ?? 0)
    const { rule } = findCardType(params.cardTypeId)
    return { giftMoney: roundToCents(amount / 10), giftPoint: Math.floor(amount), minAmount: 0, maxAmount: 0, ...rule }
  },
  ...withSuccessStatus(200, {
    ...operationRoutes,
    'GET member/member/findMemberByCardNo': ({ call: { params } }) =>
      cards()
        .allRecords.filter(({ sn, phone }) => params.cardNo && [sn, phone].includes(String(params.cardNo)))
        .map(toReplyCard),
    /**
     * Returns the settings for opening a card. Tests can change how cards are numbered, or require that new cards come from stock:
     * {voucherType: "memberCards", settings: {isFrontCreateCard: "false", memberGenNo: "PHONE"}}.
     */
    'GET member/member/initOpenCard': ({ desk }) => ({
      ...{ isFrontCreateCard: 'true', memberGenNo: 'RANDOM' },
      ...desk.documents.settings.get('memberCards'),
    }),
    'GET member/member/fetchCardBySn': ({ call: { params } }) =>
      cards()
        .allRecords.filter(({ sn }) => sn === params.no)
        .map(toReplyCard)[0] ?? null,
    'POST member/member/openCard': openCard,
  }),
}

export const memberCards: ServerPart = { routes }
