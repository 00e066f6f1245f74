/**
 * Documents that change the prices of products. If a document takes effect immediately, its approval changes them. A later date has no
 * effect here.
 */

import { findGoods } from '../company/goods.ts'
import { organisations, suppliers } from '../company/master.ts'
import { changePrices, getCurrentPrices } from '../company/records.ts'
import type { ServerPart } from '../desk/desk.ts'
import type { DocumentType } from '../documents/document-type.ts'
import { RequestError, type Row } from '../protocol/http.ts'
import { roundTo } from '../protocol/numbers.ts'
import { formatDay } from '../protocol/time.ts'

const createFieldFilter = (prefixes: string[]) => (field: string) => prefixes.some(start => field.startsWith(start))

/**
 * The document types, without "SL_". Each has the prefix of its document numbers and the product fields that it changes. Each name stands
 * for all fields that start with it.
 */
const kinds: Record<string, [prefix: string, ...starts: string[]]> = {
  SUPPLIER_POINT_CHANGE: ['KLBG', 'pointVal', 'specialPointVal', 'vipPointVal', 'ladderPoint', 'wholesalePointVal'],
  GOODS_ADJUST_PRICE_SALE_PRICE: ['LSTJ', 'price', 'pointVal', 'specialPointVal'],
  GOODS_ADJUST_PRICE_PURCHASE_PRICE: ['JHTJ', 'purchasePrice'],
  GOODS_ADJUST_PRICE_ALL: [
    'ZHTJ',
    'price',
    'purchasePrice',
    'vip',
    'wholesale',
    'deliveryPrice',
    'ladder',
    'wxPrice',
    'lowestPrice',
  ],
  GOODS_ADJUST_PRICE_VIP_PRICE: ['HYTJ', 'vipPrice', 'vipPointVal'],
  GOODS_ADJUST_PRICE_WHOLESALE_PRICE: ['PFTJ', 'wholesale'],
  GOODS_ADJUST_PRICE_DELIVERY_PRICE: ['PSTJ', 'deliveryPrice'],
  GOODS_ADJUST_PRICE_LADDER_PRICE: ['JTTJ', 'ladder'],
  GOODS_ADJUST_PRICE_WX_PRICE: ['SCTJ', 'wxPrice'],
  GOODS_ADJUST_POINT_PRICE: ['JFTJ', 'vipPrice', 'vipPoint'],
}

/**
 * A document of the type GOODS_ADJUST_PRICE_ALL only changes the kinds of prices that are switched on in its header. For each switch, this
 * table contains the product fields, as above.
 */
const fieldsBySwitch: Record<string, string[]> = {
  havePurchasePrice: ['purchasePrice'],
  haveSalePrice: ['price', 'pointVal', 'specialPointVal'],
  haveVipPrice: ['vipPrice', 'vipPointVal'],
  haveLadderPrice: ['ladder'],
  haveWholesalePrice: ['wholesale'],
  haveDeliveryPrice: ['deliveryPrice'],
  haveWxPrice: ['wxPrice'],
  haveLowestPrice: ['lowestPrice'],
  havePoint: ['vipPoint'],
}
const getSwitchedOnFields = (voucher: Row) =>
  Object.keys(fieldsBySwitch).flatMap(mark => (voucher[mark] ? fieldsBySwitch[mark]! : []))

/** Returns the name of the line field with the previous value, such as `oldPrice` for `price`. */
export const getOldFieldName = (field: string) => `old${field.charAt(0).toUpperCase()}${field.slice(1)}`

/** Returns header fields that limit every third example to two stores. */
const getExampleStoreLimit = (n: number): Row =>
  n % 3 === 1 ? { orgRange: 1, merchants: organisations.slice(0, 2) } : {}

const createAdjustmentType = ([prefix, ...fieldPrefixes]: [string, ...string[]]): DocumentType => ({
  prefix,
  settings: {
    ...{ hasUpdateGoods: 'true', hasUpdateGoodsDef: 'true', goodsValidPrice: 'false', goodsShowRate: 'profit' },
    ...{ adjustPriceAuditSyncElecBalance: 'true', adjustPriceAuditSyncElecGoods: 'true' },
    ...{ improveNormalAdjustEnable: 'true', improveNormalAdjustPrice: '20', improveAdjustEnable: 'false' },
  },
  options: { goodsShowRate: 'profit' },
  getInitialHeader: now => ({
    effectiveTime: formatDay(now),
    effectiveMode: 'IMMEDIATELY',
    orgRange: 2,
    updateGoods: true,
    effectStatus: 0,
  }),
  getExampleHeader: getExampleStoreLimit,
  getApprovalFields: ({ effectiveMode }) => ({ effectStatus: effectiveMode === 'IMMEDIATELY' ? 1 : 0 }),
  getExampleLineFields(line) {
    const prices = getCurrentPrices(findGoods(line.goodsId)!)
    const changed = Object.entries(prices).filter(([field]) => createFieldFilter(fieldPrefixes)(field))
    return {
      ...prices,
      ...Object.fromEntries(
        changed.flatMap(([field, value]) => [
          [getOldFieldName(field), value],
          [field, roundTo(Number(value) * 1.1)],
        ]),
      ),
      ...{ sellWay: 'NORMAL', oldPurchasePrice: line.purchasePrice, count: 0, amount: 0 },
    }
  },
  beforeApproval({ voucher, details }, documents) {
    const isImmediate = voucher.effectiveMode === 'IMMEDIATELY'
    if (!isImmediate && String(voucher.effectiveTime) < formatDay(documents.now()))
      throw new RequestError('生效日期已过，请重新选择')
    if (!isImmediate) return
    const isChanged = createFieldFilter(prefix === 'ZHTJ' ? getSwitchedOnFields(voucher) : fieldPrefixes)
    for (const line of details) {
      const changed = Object.entries(line).filter(([field]) => isChanged(field))
      const goods = findGoods(line.goodsId)
      if (goods) changePrices(goods, Object.fromEntries(changed.map(([field, value]) => [field, Number(value)])))
    }
  },
})

const types: Record<string, DocumentType> = Object.fromEntries(
  Object.entries(kinds).map(([type, kind]) => [`SL_${type}`, createAdjustmentType(kind)]),
)
types.SL_GOODS_ADJUST_PRICE_ALL!.getExampleHeader = n => ({
  haveSalePrice: true,
  haveVipPrice: n % 2 === 0,
  ...getExampleStoreLimit(n),
})
types.SL_SUPPLIER_POINT_CHANGE!.getExampleHeader = n => ({
  supplierId: suppliers[0]!.id,
  merchantName: organisations[0]!.name,
  ...getExampleStoreLimit(n),
})

export const priceAdjustments: ServerPart = { types }
