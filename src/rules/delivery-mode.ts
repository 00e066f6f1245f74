import { toNumber } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import { boughtAt } from './price-basis'

/** How a store gets goods, or gives them back: through a distribution centre, or dealing with a supplier itself. */
export const BY_CENTRE = 1
export const BY_STORE = 2
export const deliveryModes = [
  { value: BY_CENTRE, text: '统一配送' },
  { value: BY_STORE, text: '门店自采' },
] as const

/** One of the two ways; nothing for goods that may go either way. */
export const modeOf = (value: unknown) => deliveryModes.find(mode => mode.value === toNumber(value))

/** The way that a new line starts with: the goods' own, else the document's usual one. Each way has its price. */
export function startDelivery(goods: GoodsLine, usual: unknown): Partial<GoodsLine> {
  const mode = modeOf(goods.deliveryMode) ?? modeOf(usual)
  const price = mode?.value === BY_CENTRE ? goods.deliveryPrice : boughtAt(goods)
  return { goodsDeliveryMode: mode?.value, price: toNumber(price).toFixed(4) }
}
