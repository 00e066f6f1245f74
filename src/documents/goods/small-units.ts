import { countFormat } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import { smallUnits, stockInUnits } from '@/rules/amounts'
import { type LineField, type PopupField, quantity } from './line-popup'

/** A popup's figure that only shows what a quantity comes to in the goods' small unit. */
export const inSmallUnits = (label: string, key: LineField, { count, ratio }: GoodsLine): PopupField =>
  quantity(label, key, { typed: false, show: () => countFormat(smallUnits(count, ratio)) })

/** A stock, which the server tells in small units, as so many of the goods' own unit. */
export const inStock = (label: string, key: LineField, { ratio }: GoodsLine): PopupField =>
  quantity(label, key, { typed: false, show: count => stockInUnits(count, ratio) })
