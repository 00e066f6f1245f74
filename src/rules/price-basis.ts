import { $calculate } from '@/common/calculate'
import { type Numeric, toNumber } from '@/common/number-format'
import type { GoodsLine, VoucherSettings } from '@/common/voucher'

/** The price bases: what the initial prices of a purchasing document are taken from. */
export const priceTypes = [
  { key: 'NEW_PURCHASE_PRICE', text: '最后采购单价' },
  { key: 'STOCK_COST', text: '库存成本均价' },
  { key: 'GOODS_FUTURE_PRICE', text: '供应商约定价' },
] as const

export const priceBasisText = (basis: unknown): string => priceTypes.find(type => type.key === basis)?.text ?? ''

/** Returns the price basis of the supplier, or that of the document if the supplier has none. */
export const priceBasis = (settings: VoucherSettings): string => settings.supPriceSetting || settings.priceSetting || ''

/** Where the average cost of the stock comes from: the field `cost` or `stockCost`, or `stockCost` as the cost of one small unit. */
type StockCost = 'cost' | 'stockCost' | 'eachSmallUnit'
const costOf = (goods: GoodsLine, known: StockCost): Numeric =>
  known === 'eachSmallUnit' ? $calculate.cheng(goods.stockCost, toNumber(goods.ratio) || 1) : goods[known]

/** Returns the first price that isn't 0. A loaded price of 0 or "0.00" means that there is none. */
export const firstOf = (...prices: Numeric[]): Numeric => prices.find(price => toNumber(price) !== 0) ?? 0

/** Returns the default price for purchases and returns: the agreed price, the last purchase price, or the catalogue price. */
export const boughtAt = ({ purchasePrice, newPurchasePrice, price }: GoodsLine): Numeric =>
  firstOf(purchasePrice, newPurchasePrice, price)

/** Returns the price for a basis, or the agreed price if there is none. 0 if nobody has entered either. */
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

/** Returns the initial price of a new line. During a promotion, `activityPrice` replaces the basis. It is -1 if there is no promotion. */
export function priceByBasis(goods: GoodsLine, basis: string, stockCost?: StockCost, activity = true): Numeric {
  const runs = activity && !(toNumber(goods.activityPrice) < 0)
  return firstOf(runs ? goods.activityPrice : namedPrice(goods, basis, stockCost), boughtAt(goods))
}
