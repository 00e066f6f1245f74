import { countFormat } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import { formatStock, toSmallUnits } from '@/rules/amounts'
import { type LineField, type PopupField, quantity } from './line-popup'

/** Returns a read-only popup field that shows a line's quantity in the product's small unit. */
export const createSmallUnitField = (label: string, key: LineField, { count, ratio }: GoodsLine): PopupField =>
  quantity(label, key, { typed: false, show: () => countFormat(toSmallUnits(count, ratio)) })

/** Returns a read-only popup field for a stock. The server sends stocks in the small unit; the field shows the product's own unit. */
export const createStockField = (label: string, key: LineField, { ratio }: GoodsLine): PopupField =>
  quantity(label, key, { typed: false, show: count => formatStock(count, ratio) })
