import { toNumber } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import { getPurchasePrice } from './price-basis'

/** The delivery modes: a store gets or returns products through a distribution centre, or deals with the supplier itself. */
export const BY_CENTRE = 1
export const BY_SUPPLIER = 2
export const deliveryModes = [
  { value: BY_CENTRE, text: '统一配送' },
  { value: BY_SUPPLIER, text: '门店自采' },
] as const

/** Returns the delivery mode with this value. Returns undefined for 3, which means that both modes are possible. */
export const findDeliveryMode = (value: unknown) => deliveryModes.find(mode => mode.value === toNumber(value))

/** Returns the delivery mode and price of a new line. The document's `defaultMode` applies if the product doesn't prescribe a mode. */
export function getDeliveryModeAndPrice(goods: GoodsLine, defaultMode: unknown): Partial<GoodsLine> {
  const mode = findDeliveryMode(goods.deliveryMode) ?? findDeliveryMode(defaultMode)
  const price = mode?.value === BY_CENTRE ? goods.deliveryPrice : getPurchasePrice(goods)
  return { goodsDeliveryMode: mode?.value, price: toNumber(price).toFixed(4) }
}
