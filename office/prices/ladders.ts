/**
 * Product collections (商品集合). Their products cost less if a customer buys more of them. A collection has up to three price levels, each
 * with a minimum quantity and a price.
 */

import type { Goods } from '../company/catalogue.ts'
import { initialGoods } from '../company/goods.ts'
import { storeGroups } from '../company/master.ts'
import { getCurrentPrices } from '../company/records.ts'
import type { Routes, ServerPart } from '../desk/desk.ts'
import type { DocumentType } from '../documents/document-type.ts'
import { defineDeskState } from '../protocol/desk-state.ts'
import { RequestError, type Row } from '../protocol/http.ts'
import { paginate } from '../protocol/search.ts'
import { formatDay, formatTime } from '../protocol/time.ts'
import { getOldFieldName } from './adjustments.ts'

const types: Record<string, string> = {
  LADDER: '统一阶梯价格',
  SINGLE_LADDER: '独立阶梯价格',
  COUNT_LADDER: '件数阶梯价格',
  AMOUNT_LADDER: '金额阶梯价格',
}
const states: Record<string, string> = { NORMAL: '正常', DISABLED: '禁用' }
const createOptions = (texts: Record<string, string>) => Object.entries(texts).map(([key, text]) => ({ key, text }))

const levels = [1, 2, 3] as const
const createLevelFields = (values: (level: 1 | 2 | 3) => [count: number, price: number, point: number]): Row =>
  Object.fromEntries(
    levels.flatMap(level => {
      const [count, price, point] = values(level)
      return [
        [`ladderCount${level}`, count],
        [`ladderPrice${level}`, price],
        [`ladderPoint${level}`, point],
      ]
    }),
  )

const createCollectionProduct = (goods: Goods): Row => {
  const { salePrice } = goods
  const price = Number(salePrice)
  return {
    ...goods,
    ...getCurrentPrices(goods),
    ...createLevelFields(level => [0, Number((price * (1 - level * 0.05)).toFixed(2)), 10 + level]),
  }
}

const collections = defineDeskState(now => {
  const groups = new Map<string, Row>()
  for (let i = 0; i < 24; i++) {
    const type = Object.keys(types)[i % 4]!
    const discount = type.startsWith('COUNT') || type.startsWith('AMOUNT')
    const id = String(1021 + i)
    groups.set(id, {
      ...{ id, no: `JH${String(i + 1).padStart(3, '0')}`, name: `${types[type]}${Math.floor(i / 4) + 1}组`, type },
      ...{
        state: i === 7 ? 'DISABLED' : 'NORMAL',
        remark: '',
        operatorName: '林晓燕',
        createAt: formatTime(now),
      },
      ...{ hasLadder1: true, hasLadder2: true, hasLadder3: i % 3 === 0, themeColor: discount ? '#2c7d54' : '' },
      ...createLevelFields(level => [
        level * 5,
        discount ? 100 - level * 5 : Number((10 - level / 2).toFixed(2)),
        10 + level,
      ]),
      details: initialGoods.slice(i * 3, i * 3 + 3).map(createCollectionProduct),
      groupList: storeGroups,
    })
  }
  return groups
})

const toReplyCollection = (group: Row): Row => ({
  ...group,
  type: { key: group.type, text: types[String(group.type)] },
  state: { key: group.state, text: states[String(group.state)] },
  count: (group.details as Row[]).length,
})

const getCollection = (id: unknown): Row => {
  const group = collections().get(String(id))
  if (!group) throw new RequestError('商品集合不存在或已被删除')
  return group
}

/** Checks that each price level requires a higher quantity than the previous one. */
function checkLevels(group: Row): void {
  const activeLevels = levels.filter(level => group[`hasLadder${level}`])
  for (const [i, level] of activeLevels.entries()) {
    const previousLevel = activeLevels[i - 1]
    if (previousLevel && Number(group[`ladderCount${level}`]) <= Number(group[`ladderCount${previousLevel}`])) {
      throw new RequestError('阶梯数量必须依次递增')
    }
  }
}

const matchesQuery = (group: Row, params: Row) =>
  (!params.type || group.type === params.type) &&
  (!params.state || group.state === params.state) &&
  (!params.keyword || `${group.no} ${group.name}`.includes(String(params.keyword))) &&
  (!params.startTime || String(group.createAt) >= String(params.startTime)) &&
  (!params.endTime || String(group.createAt) <= String(params.endTime))

const createEditorContent = (formData: Row): Row => ({
  formData,
  optionData: { goodsType: createOptions(types), groupList: storeGroups },
  settings: { goodsLadderLevel: '3' },
})

const routes: Routes = {
  'GET goods/goodsLadderGroups': ({ call: { params } }) =>
    paginate([...collections().values()].filter(group => matchesQuery(group, params)).map(toReplyCollection), params),
  'GET goods/goodsLadderGroups/optionData': () => ({ groupTypes: createOptions(types), state: createOptions(states) }),
  'GET goods/goodsLadderGroups/selectLadderGroups': ({ call: { params } }) =>
    paginate(
      [...collections().values()]
        .filter(group => group.state === 'NORMAL' && matchesQuery(group, params))
        .map(group => ({ ...group, goodsCount: (group.details as Row[]).length })),
      params,
    ),
  'GET goods/goodsLadderGroups/create': () =>
    createEditorContent({ no: '', name: '', state: { key: 'NORMAL', text: '正常' }, valueUnit: 0, details: [] }),
  'GET goods/goodsLadderGroups/:id/update': (_, id) => createEditorContent(toReplyCollection(getCollection(id))),
  'POST goods/goodsLadderGroups/create': ({ call, desk, user }) => {
    const groups = collections()
    const group = call.body as Row
    if ([...groups.values()].some(({ no }) => no === group.no)) throw new RequestError('集合编号已存在')
    checkLevels(group)
    const id = String(2001 + groups.size)
    groups.set(id, {
      ...group,
      id,
      details: group.details ?? [],
      operatorName: user.employeeName,
      createAt: formatTime(desk.now()),
    })
    return { id }
  },
  'PUT goods/goodsLadderGroups/:id/update': ({ call }, id) => {
    const { name, remark, themeColor } = call.body as Row
    Object.assign(getCollection(id), { name, remark, themeColor })
    return null
  },
  'DELETE goods/goodsLadderGroups/:id': (_, id) => {
    getCollection(id)
    collections().delete(String(id))
    return null
  },
}

const addOldValues = (row: Row): Row => ({
  ...row,
  ...Object.fromEntries(
    Object.entries(row).flatMap(([key, value]) => (/^ladder/.test(key) ? [[getOldFieldName(key), value]] : [])),
  ),
})

/** The document type for changing the price levels of product collections. Each of its lines is a collection. */
const ladderDocument: DocumentType = {
  prefix: 'JHTJ',
  settings: { hasUpdateGoods: 'true', hasUpdateGoodsDef: 'true', goodsLadderLevel: '3' },
  getInitialHeader: now => ({
    effectiveTime: formatDay(now),
    effectiveMode: 'IMMEDIATELY',
    orgRange: 2,
    ladderGroupType: 'LADDER',
    effectStatus: 0,
  }),
  getApprovalFields: () => ({ effectStatus: 1 }),
  createExampleLines: () =>
    [...collections().values()]
      .filter(({ type }) => type === 'LADDER')
      .slice(0, 2)
      .map(group => ({ ...addOldValues(group), details: (group.details as Row[]).map(addOldValues) })),
  beforeApproval({ details }) {
    for (const line of details) {
      const group = getCollection(line.id)
      const changed = Object.entries(line).filter(([key]) => /^ladder|^details$/.test(key))
      Object.assign(group, Object.fromEntries(changed))
    }
  },
}

export const ladders: ServerPart = { types: { SL_LADDER_GROUP_ADJUST_PRICE: ladderDocument }, routes }
