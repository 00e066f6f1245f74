import { toNumber } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import { getPurchasePrice } from './price-basis'

/** How a store gets or returns products: through a distribution centre, or directly from or to a supplier. */
export const BY_CENTRE = 1
export const BY_STORE = 2
export const deliveryModes = [
  { value: BY_CENTRE, text: '统一配送' },
  { value: BY_STORE, text: '门店自采' },
] as const

/** Returns the delivery mode with this value, or undefined for products that can be delivered in both ways. */
export const findDeliveryMode = (value: unknown) => deliveryModes.find(mode => mode.value === toNumber(value))

/** Returns the delivery mode of a new line, with its price. It is the product's own mode, or the document's default if it has none. */
export function getInitialDelivery(goods: GoodsLine, defaultMode: unknown): Partial<GoodsLine> {
  const mode = findDeliveryMode(goods.deliveryMode) ?? findDeliveryMode(defaultMode)
  const price = mode?.value === BY_CENTRE ? goods.deliveryPrice : getPurchasePrice(goods)
  return { goodsDeliveryMode: mode?.value, price: toNumber(price).toFixed(4) }
}
