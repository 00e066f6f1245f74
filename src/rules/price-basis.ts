import { $calculate } from '@/common/calculate'
import { type Numeric, toNumber } from '@/common/number-format'
import type { GoodsLine, VoucherSettings } from '@/common/voucher'

/** The price bases: what the initial prices of a purchasing document are taken from. */
export const priceBases = [
  { key: 'NEW_PURCHASE_PRICE', text: '最后采购单价' },
  { key: 'STOCK_COST', text: '库存成本均价' },
  { key: 'GOODS_FUTURE_PRICE', text: '供应商约定价' },
] as const

export const getPriceBasisText = (basis: unknown): string => priceBases.find(type => type.key === basis)?.text ?? ''

/** Returns the price basis of the supplier, or that of the document if the supplier has none. */
export const getPriceBasis = (settings: VoucherSettings): string =>
  settings.supPriceSetting || settings.priceSetting || ''

/** Where the average cost of the stock comes from: the field `cost` or `stockCost`, or `stockCost` as the cost of one small unit. */
type StockCostSource = 'cost' | 'stockCost' | 'eachSmallUnit'
const getStockCost = (goods: GoodsLine, known: StockCostSource): Numeric =>
  known === 'eachSmallUnit' ? $calculate.cheng(goods.stockCost, toNumber(goods.ratio) || 1) : goods[known]

/** Returns the first price that isn't 0. A loaded price of 0 or "0.00" means that there is none. */
export const findKnownPrice = (...prices: Numeric[]): Numeric => prices.find(price => toNumber(price) !== 0) ?? 0

/** Returns the default price for purchases and returns: the agreed price, the last purchase price, or the catalogue price. */
export const getPurchasePrice = ({ purchasePrice, newPurchasePrice, price }: GoodsLine): Numeric =>
  findKnownPrice(purchasePrice, newPurchasePrice, price)

/** Returns the price for a basis, or the agreed price if there is none. 0 if nobody has entered either. */
export function getBasisPrice(goods: GoodsLine, basis: string, stockCost: StockCostSource = 'cost'): Numeric {
  switch (basis) {
    case 'NEW_PURCHASE_PRICE':
      return findKnownPrice(goods.newPurchasePrice, goods.purchasePrice)
    case 'STOCK_COST':
      return findKnownPrice(getStockCost(goods, stockCost), goods.purchasePrice)
    case 'GOODS_FUTURE_PRICE':
      return findKnownPrice(goods.purchasePrice)
    default:
      return findKnownPrice(goods.price)
  }
}

/**
 * Returns the initial price of a new line. During a promotion, `activityPrice` replaces the basis; if it is 0, the default price for
 * purchases counts. It is -1 if there is no promotion.
 */
export function getInitialPrice(
  goods: GoodsLine,
  basis: string,
  stockCost?: StockCostSource,
  activity = true,
): Numeric {
  const hasPromotion = activity && !(toNumber(goods.activityPrice) < 0)
  return findKnownPrice(
    hasPromotion ? goods.activityPrice : getBasisPrice(goods, basis, stockCost),
    getPurchasePrice(goods),
  )
}
