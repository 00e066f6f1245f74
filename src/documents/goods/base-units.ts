import { countFormat } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import { formatStock, toBaseUnits } from '@/rules/amounts'
import { createQuantityField, type LineField, type NumberField } from './line-popup'

/** Returns a read-only popup field with a line's quantity in the product's base unit: 48 bottles for 2 boxes of 24, for example. */
export const createBaseUnitQuantityField = (label: string, key: LineField, { count, ratio }: GoodsLine): NumberField =>
  createQuantityField(label, key, { isEditable: false, format: () => countFormat(toBaseUnits(count, ratio)) })

/** Returns a read-only popup field for a stock level, converted to the line's unit, because the server sends stock levels in base units. */
export const createStockField = (label: string, key: LineField, { ratio }: GoodsLine): NumberField =>
  createQuantityField(label, key, { isEditable: false, format: count => formatStock(count, ratio) })
