import { multiply } from '@/common/calculate'
import { type Numeric, toNumber } from '@/common/number-format'
import type { GoodsLine, VoucherSettings } from '@/common/voucher'

/** The sources for initial prices in purchasing: the last purchase price, the average cost of the stock, or the price agreed on. */
export const priceBases = [
  { key: 'NEW_PURCHASE_PRICE', text: '最后采购单价' },
  { key: 'STOCK_COST', text: '库存成本均价' },
  { key: 'GOODS_FUTURE_PRICE', text: '供应商约定价' },
] as const

export const getPriceBasisText = (basis: unknown): string => priceBases.find(type => type.key === basis)?.text ?? ''

/** Returns the price basis of the supplier, or that of the document if the supplier has none. */
export const getPurchasePriceBasis = (settings: VoucherSettings): string =>
  settings.supPriceSetting || settings.priceSetting || ''

/**
 * The field with the average cost of the stock: `cost` or `stockCost`. "eachBaseUnit" also stands for `stockCost`, but for the cost of one
 * base unit, such as a bottle instead of a box.
 */
type StockCostSource = 'cost' | 'stockCost' | 'eachBaseUnit'
const getStockCost = (goods: GoodsLine, source: StockCostSource): Numeric =>
  source === 'eachBaseUnit' ? multiply(goods.stockCost, toNumber(goods.ratio) || 1) : goods[source]

/** Returns the first price that isn't 0. A loaded price of 0 or "0.00" means that there is none. */
export const getFirstNonZeroPrice = (...prices: Numeric[]): Numeric => prices.find(price => toNumber(price) !== 0) ?? 0

/** Returns the default price for purchases and returns: the agreed price, else the last purchase price, else the catalogue price. */
export const getPurchasePrice = ({ purchasePrice, newPurchasePrice, price }: GoodsLine): Numeric =>
  getFirstNonZeroPrice(purchasePrice, newPurchasePrice, price)

/**
 * Returns the price for one of the `priceBases`, or else the agreed price. Without a basis, returns the catalogue price. The result is 0 if
 * there is none.
 */
export function getBasisPrice(goods: GoodsLine, basis: string, stockCostSource: StockCostSource = 'cost'): Numeric {
  const { purchasePrice: agreedPrice } = goods
  switch (basis) {
    case 'NEW_PURCHASE_PRICE':
      return getFirstNonZeroPrice(goods.newPurchasePrice, agreedPrice)
    case 'STOCK_COST':
      return getFirstNonZeroPrice(getStockCost(goods, stockCostSource), agreedPrice)
    // despite its name, this is the price agreed on with the supplier
    case 'GOODS_FUTURE_PRICE':
      return getFirstNonZeroPrice(agreedPrice)
    default:
      return getFirstNonZeroPrice(goods.price)
  }
}

interface InitialPriceOptions {
  stockCostSource?: StockCostSource
  /** Whether the document ignores promotions, as returns do. */
  ignoresPromotions?: boolean
}

/**
 * Returns the initial price of a new line: the price of its promotion, or without one, the price for `basis`. If that is 0, returns the
 * usual purchase price.
 */
export function getInitialPrice(
  goods: GoodsLine,
  basis: string,
  { stockCostSource, ignoresPromotions = false }: InitialPriceOptions = {},
): Numeric {
  // the server sends -1 if there is no promotion
  const hasPromotion = toNumber(goods.activityPrice) >= 0
  const price = hasPromotion && !ignoresPromotions ? goods.activityPrice : getBasisPrice(goods, basis, stockCostSource)
  // the promotion price can also be missing or 0
  return getFirstNonZeroPrice(price, getPurchasePrice(goods))
}
