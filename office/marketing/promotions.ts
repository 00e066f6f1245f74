/** Promotions: special prices, and discounts that may depend on how much a customer buys. Users start and stop them in the list. */

import { initialGoods } from '../company/goods.ts'
import { findOrganisation, headOfficeId, organisations } from '../company/master.ts'
import { getCurrentPrices } from '../company/records.ts'
import type { User } from '../company/users.ts'
import type { Routes, ServerPart } from '../desk/desk.ts'
import { defineDeskState } from '../protocol/desk-state.ts'
import { RequestError, type Row, SuccessReply } from '../protocol/http.ts'
import { Records } from '../protocol/records.ts'
import { isInDateRange, paginate } from '../protocol/search.ts'
import { addDays, formatDay, formatTime } from '../protocol/time.ts'

type Promotion = Row & { id: string; state: string; type: string; details: Row[] }

const kinds: Record<string, string> = { PZJTJ: '直接特价', PZJZK: '直接折扣', PMJ: '满减', PMZ: '满折' }
const states: Record<string, string> = { NOAUDIT: '未启用', ENABLED: '已启用', TERMINATED: '已终止' }

const memberTypes = ['普通会员', '银卡会员', '金卡会员'].map((name, i) => ({
  id: String(601 + i),
  no: `V0${i + 1}`,
  name,
}))

/**
 * Converts the ids of organisations to the list that a promotion contains. Each entry has an id of its own and the organisation's id as
 * `merchantId`.
 */
const toParticipants = (ids: readonly unknown[]) =>
  ids.map((id, i) => {
    const found = findOrganisation(id)
    if (!found) throw new RequestError('参与机构不存在')
    return { id: `m${i + 1}`, merchantId: found.id, merchantNo: found.no, merchantName: found.name }
  })

const createExampleLine = (n: number): Row => {
  const goods = initialGoods[n]!
  const { price, pointVal, purchasePrice, vipPrice } = getCurrentPrices(goods)
  const { goodsItemId, no, code, name, goodsSpec, unit, ratio, img } = goods
  const known = { goodsId: goodsItemId, goodsItemId, no, code, name, goodsSpec, unit, ratio, img, sellWay: 'NORMAL' }
  return { id: `d${n}`, ...known, ...{ price, vipPrice, pointVal, purchasePrice }, oldPrice: price, oldPoint: pointVal }
}

const limited = { orderBy: 'normal', orderByText: '设置每单限量' }
const spending = { hasActivityOverlay: false, activityCondition: 0, range: 'GOODS', rangeText: '商品' }
const createDiscountTier = (fullValue: number, discountValue: number) => ({
  fullValue,
  discountValue,
  maxGiftAmount: 0,
})

const createExamplePromotions = (now: Date): Promotion[] => {
  const common = {
    ...{ level: '0', days: '[]', weeks: '', times: '["08:00:00","21:30:00"]', vipType: 'A', hasAllMerchant: true },
    ...{ startTime: formatDay(now), endTime: formatDay(addDays(now, 14)), hasLongTime: false, sourceType: 'LS' },
    ...{ operatorName: '林晓燕', createAt: formatTime(now), platform: 'PC' },
  }
  const started = { state: 'ENABLED', issueTime: formatTime(now) }
  const ended = { state: 'TERMINATED', issueTime: formatTime(addDays(now, -3)), terminateTime: formatTime(now) }
  const some = { hasAllMerchant: false, merchants: toParticipants(organisations.slice(2, 4).map(({ id }) => id)) }
  const members = {
    vipType: 'K',
    vipTypeList: memberTypes.slice(1).map(({ id, ...one }, i) => ({ id: `t${i}`, vipTypeId: id, ...one })),
  }
  const examples: [name: string, type: string, rules: Row, details: Row[], more: Row][] = [
    [
      '周末零食特价',
      'PZJTJ',
      limited,
      [{ ...createExampleLine(0), price: 4.9, oldPurchasePrice: 4.2, normalLimit: 2 }],
      started,
    ],
    [
      '饼干八五折',
      'PZJZK',
      { ...spending, ...limited, discount: 0, vipDiscount: 0 },
      [0, 1, 2].map(n => ({ ...createExampleLine(n), discount: '85', vipDiscount: '80' })),
      { ...started, ...some },
    ],
    [
      '会员日全场九折',
      'PZJZK',
      { ...limited, range: 'ALL', rangeText: '全场', discount: '95', vipDiscount: '90' },
      [],
      { state: 'NOAUDIT', ...members, days: '[8,18,28]' },
    ],
    [
      '满百减十',
      'PMJ',
      { ...spending, hasIncrement: true, discountList: [createDiscountTier(100, 10)] },
      [createExampleLine(5)],
      { state: 'NOAUDIT', ...some },
    ],
    [
      '两件八折',
      'PMZ',
      { ...spending, activityCondition: 1, discountList: [createDiscountTier(2, 8)] },
      [createExampleLine(6)],
      ended,
    ],
  ]
  return examples.map(([name, type, rules, details, more], i) => ({
    ...{ ...common, id: String(9001 + i), no: `CX${formatDay(now).replace(/-/g, '')}${i + 1}`, name, type },
    ...{ state: 'NOAUDIT', details, rules: JSON.stringify(rules), ...more },
  }))
}

const promotions = defineDeskState(now => new Records<Promotion>('活动', createExamplePromotions(now)))

const createOption = (key: string, texts: Record<string, string>) => ({ key, text: texts[key] })

const toReplyPromotion = ({ details: _, ...one }: Promotion): Row => ({
  ...one,
  type: createOption(one.type, kinds),
  state: createOption(one.state, states),
})

const createSchedules = (now: Date): Row[] =>
  [
    { id: '701', name: '春节档期', hasAll: true, merchants: [], startTime: 10, endTime: 30 },
    { id: '702', name: '新店开业档期', hasAll: false, merchants: organisations.slice(1, 3), startTime: 1, endTime: 7 },
  ].map(one => ({
    ...one,
    merchants: one.merchants.map(({ id, ...known }) => ({ ...known, id: `s${id}`, merchantId: id })),
    startTime: `${formatDay(addDays(now, one.startTime))} 00:00:00`,
    endTime: `${formatDay(addDays(now, one.endTime))} 23:59:59`,
  }))

const parseJsonField = (json: unknown, fieldName: string): unknown => {
  try {
    return JSON.parse(String(json))
  } catch {
    throw new RequestError(`${fieldName}格式错误`)
  }
}

/** Validates a promotion that the app has sent, and converts it to a record. */
function validatePromotion(sentPromotion: Row): Row {
  const { details, orderInfos, vipTypeList, vipType, level, hasAllMerchant } = sentPromotion
  const { range } = parseJsonField(sentPromotion.rules, '活动规则') as Row
  for (const part of ['days', 'times']) parseJsonField(sentPromotion[part], '有效时间')
  if (!sentPromotion.name) throw new RequestError('请输入活动名称')
  if (!kinds[String(sentPromotion.type)] || sentPromotion.sourceType !== 'LS' || !sentPromotion.hasPos)
    throw new RequestError('活动类型错误')
  if (level === undefined) throw new RequestError('请选择优先级别')
  if (String(sentPromotion.endTime) < String(sentPromotion.startTime))
    throw new RequestError('结束日期不能早于开始日期')
  if (!hasAllMerchant && !orderInfos) throw new RequestError('请选择参与机构')
  if (range !== 'ALL' && (details as Row[]).length === 0) throw new RequestError('请录入商品')
  const types = (vipTypeList ?? []) as Row[]
  if (types.some(({ vipTypeId }) => !memberTypes.some(({ id }) => id === vipTypeId)))
    throw new RequestError('会员类型不存在')
  if (vipType === 'K' && types.length === 0) throw new RequestError('请选择会员类型')
  const merchants = hasAllMerchant ? [] : toParticipants((orderInfos as Row[]).map(({ id }) => id))
  const { orderInfos: _, stateText: _state, typeText: _type, ...known } = sentPromotion
  return { ...known, merchants, vipTypeList: types.map((one, i) => ({ ...one, id: `t${i}` })) }
}

function savePromotion(sentPromotion: Row, employeeName: string, now: Date): void {
  const record = validatePromotion(sentPromotion)
  if (!sentPromotion.id) {
    promotions().addRecord({
      ...record,
      state: 'NOAUDIT',
      operatorName: employeeName,
      createAt: formatTime(now),
      no: sentPromotion.no || createPromotionNumber(now),
    })
    return
  }
  const { id, no, state, issueTime, operatorName, createAt } = promotions().getById(sentPromotion.id)
  if (state === 'TERMINATED') throw new RequestError('活动已终止，不能修改')
  // a colleague has started the promotion since this user opened it, so the user's form is outdated
  if (issueTime && !sentPromotion.issueTime) throw new RequestError('活动已启动，请重新打开后修订')
  promotions().replaceRecord({ ...(record as Promotion), id, no, state, issueTime, operatorName, createAt })
}

const createPromotionNumber = (now: Date) => `CX${formatTime(now).replace(/\D/g, '')}`

function changePromotionState(user: User, id: unknown, expectedState: string, newState: string, timeField: Row): null {
  requirePermission(user)
  const promotion = promotions().getById(id)
  if (promotion.state !== expectedState) throw new RequestError(`活动${states[promotion.state]}`)
  promotions().replaceRecord({ ...promotion, ...timeField, state: newState })
  return null
}

/** Throws if the user can't manage promotions. The app doesn't check this permission itself. */
function requirePermission({ permissions }: User): void {
  if (!permissions.includes('marketingList:update')) throw new RequestError('您没有管理活动的权限')
}

const settings = { orderDelGoodsTip: 'true' }
const optionData = { vipTypeList: memberTypes }

const routes: Routes = {
  'GET marketing/promotionActivity': ({ call: { params } }) => {
    const { keyword = '', orgId, type, state, scheduleId, sourceType, hasPos } = params
    const matchesQuery = (one: Promotion) =>
      [one.no, one.name].some(text => String(text).includes(String(keyword))) &&
      (!orgId || one.hasAllMerchant || (one.merchants as Row[]).some(({ merchantId }) => merchantId === orgId)) &&
      (!type || one.type === type) &&
      (!state || one.state === state) &&
      (!scheduleId || one.scheduleId === scheduleId) &&
      isInDateRange(one.createAt, params)
    return paginate(
      sourceType === 'LS' && hasPos ? promotions().allRecords.filter(matchesQuery).map(toReplyPromotion) : [],
      params,
    )
  },
  'GET marketing/promotionActivity/create': ({ desk, user }) => ({
    formData: {
      ...{
        orgRange: user.orgId === headOfficeId ? 2 : 1,
        state: createOption('NOAUDIT', states),
        timeNo: createPromotionNumber(desk.now()),
      },
      ...{ operatorName: user.employeeName, createAt: formatTime(desk.now()) },
    },
    ...{ orderPrefix: 'CX', settings, optionData },
  }),
  /** Sends the lines either inside `formData` or beside it, depending on the id, because the app must handle both. */
  'GET marketing/promotionActivity/:id/update': (_, id) => {
    const promotion = promotions().getById(id)
    const inside = Number(id) % 2 === 0
    return {
      formData: { ...toReplyPromotion(promotion), ...(inside && { details: promotion.details }) },
      details: inside ? [] : promotion.details,
      ...{ orderPrefix: 'CX', settings, optionData },
    }
  },
  'POST marketing/promotionActivity/create': ({ call, desk, user }) => {
    requirePermission(user)
    savePromotion(call.body as Row, user.employeeName, desk.now())
    return new SuccessReply('活动保存成功')
  },
  'GET marketing/promotionActivity/validGoodsRepeat': ({ call: { params } }) => ({
    repeat: promotions().allRecords.some(
      ({ id, state, details }) =>
        id !== params.orderId &&
        state !== 'TERMINATED' &&
        details.some(one => String(params.goodsIds).split(',').includes(String(one.goodsItemId))),
    ),
  }),
  'GET marketing/promotionActivity/startUsing': ({ call, desk, user }) =>
    changePromotionState(user, call.params.id, 'NOAUDIT', 'ENABLED', { issueTime: formatTime(desk.now()) }),
  'GET marketing/promotionActivity/stopUsing': ({ call, desk, user }) =>
    changePromotionState(user, call.params.id, 'ENABLED', 'TERMINATED', { terminateTime: formatTime(desk.now()) }),
  'DELETE marketing/promotionActivity/:id': ({ user }, id) => {
    requirePermission(user)
    if (promotions().getById(id).state !== 'NOAUDIT') throw new RequestError('只能删除未启用的活动')
    promotions().deleteById(id)
    return null
  },

  'GET marketing/promotionSchedules': ({ call, desk }) => paginate(createSchedules(desk.now()), call.params),
  'GET marketing/promotionSchedules/:id/update': ({ desk }, id) => ({
    formData: createSchedules(desk.now()).find(one => one.id === id),
  }),
}

export const promotionRecords: ServerPart = { routes }
