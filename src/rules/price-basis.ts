import { $calculate } from '@/common/calculate'
import { type Numeric, toNumber } from '@/common/number-format'
import type { GoodsLine, VoucherSettings } from '@/common/voucher'

/** What a document's purchase prices start from. */
export const priceTypes = [
  { key: 'NEW_PURCHASE_PRICE', text: '最后采购单价' },
  { key: 'STOCK_COST', text: '库存成本均价' },
  { key: 'GOODS_FUTURE_PRICE', text: '供应商约定价' },
] as const

export const priceBasisText = (basis: unknown): string => priceTypes.find(type => type.key === basis)?.text ?? ''

/** The supplier's basis, where he has one, before the document's. */
export const priceBasis = (settings: VoucherSettings): string => settings.supPriceSetting || settings.priceSetting || ''

/** What of it lies in stock has cost: what two fields say of one, or what each of its small units has cost. */
type StockCost = 'cost' | 'stockCost' | 'eachSmallUnit'
const costOf = (goods: GoodsLine, known: StockCost): Numeric =>
  known === 'eachSmallUnit' ? $calculate.cheng(goods.stockCost, toNumber(goods.ratio) || 1) : goods[known]

/** The first price that says something: one that was loaded as 0, or as "0.00", is none. */
export const firstOf = (...prices: Numeric[]): Numeric => prices.find(price => toNumber(price) !== 0) ?? 0

/** What goods are bought at, and go back at, where nothing else tells it: as agreed, as the last time, or as looked up. */
export const boughtAt = ({ purchasePrice, newPurchasePrice, price }: GoodsLine): Numeric =>
  firstOf(purchasePrice, newPurchasePrice, price)

/** The price that a basis names, or else the agreed one; 0 where nobody has entered either. */
export function namedPrice(goods: GoodsLine, basis: string, stockCost: StockCost = 'cost'): Numeric {
  switch (basis) {
    case 'NEW_PURCHASE_PRICE':
      return firstOf(goods.newPurchasePrice, goods.purchasePrice)
    case 'STOCK_COST':
      return firstOf(costOf(goods, stockCost), goods.purchasePrice)
    case 'GOODS_FUTURE_PRICE':
      return firstOf(goods.purchasePrice)
    default:
      return firstOf(goods.price)
  }
}

/** The price that a goods starts from. An activity price of 0 or more comes first (-1 means that no activity runs). */
export function priceByBasis(goods: GoodsLine, basis: string, stockCost?: StockCost, activity = true): Numeric {
  const runs = activity && !(toNumber(goods.activityPrice) < 0)
  return firstOf(runs ? goods.activityPrice : namedPrice(goods, basis, stockCost), boughtAt(goods))
}
