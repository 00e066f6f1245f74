import { type Numeric, toNumber } from '@/common/number-format'
import type { FieldPrefix, GoodsLine } from '@/common/voucher'
import { calculateAmount, calculateUnitPrice, isMissing } from './amounts'

/** The header field that says how the batches of outgoing products are chosen in this document. */
export type BatchMethodField = 'batchOut' | 'outBatchOut' | 'centreBatchOut'

/** How the batches of outgoing products can be chosen in a document: as configured for the warehouse, or freely by the user. */
export const batchMethods = [
  { text: '按仓库配置', value: 'CK' },
  { text: '按指定批次自由选择', value: 'BO' },
] as const

/**
 * Returns how the batches of a document are chosen: "BO" freely by the user, "CK" as configured for the warehouse. `setting` applies to all
 * documents of a type. If it is "XZ", each document has its own value.
 */
export function getBatchSelectionMethod(setting: unknown, documentChoice: unknown): string {
  if (setting === 'XZ') return String(documentChoice || 'CK')
  return String(setting ?? '')
}

export const batchFields = [
  'batchId',
  'batchNo',
  'batchStockCount',
  'batchStockCost',
  'batchVoucherId',
  'batchVoucherNo',
  'batchVoucherType',
] as const
type BatchField = (typeof batchFields)[number]
/** Adds the prefix for a warehouse to the name of a batch field: "centre" and `batchNo` become `centreBatchNo`. */
export const getBatchFieldName = (fieldPrefix: FieldPrefix = '', field: BatchField) =>
  (fieldPrefix ? `${fieldPrefix}B${field.slice(1)}` : field) as BatchField

/**
 * The value of a line's `ownPrice` if its price isn't the cost of its batch: the user has typed the price, or the batch has no cost. The
 * other possible values are:
 * - A price: The line's price is the cost of its batch, and `ownPrice` is the price from before the batch was chosen.
 * - `undefined`: It isn't known where the price comes from, as in all loaded lines.
 */
export const PRICE_NOT_FROM_BATCH = null

/** Returns where the price of a line with a batch comes from: from the batch, or from elsewhere, such as from the user. */
export function getPriceSource({ ownPrice, price }: GoodsLine): 'batch' | 'other' | 'unknown' {
  if (ownPrice === PRICE_NOT_FROM_BATCH) return 'other'
  // a price of 0 may mean that the user gives the product away
  if (ownPrice === undefined || toNumber(price) <= 0) return 'unknown'
  return 'batch'
}

/** Puts a batch into the line. In a document with two warehouses, `fieldPrefix` says which of them the batch is in. */
export function setBatch(
  line: GoodsLine,
  fieldPrefix: FieldPrefix | undefined,
  batch: Record<BatchField, unknown>,
): void {
  for (const field of batchFields) Object.assign(line, { [getBatchFieldName(fieldPrefix, field)]: batch[field] })
}

/** Returns the line without its batch, and without the fields that were set when the batch was chosen. */
export function removeBatch(line: GoodsLine, fieldPrefix?: FieldPrefix): GoodsLine {
  const changedLine = { ...line }
  const hasBatch = Boolean(line[getBatchFieldName(fieldPrefix, 'batchNo')])
  if (hasBatch) {
    // these two came with the batch; in a line without one, they come from the user, so they stay
    changedLine.productTime = ''
    changedLine.ownPrice = undefined
  }
  // unlike the two fields above, these have a prefix if the line has two warehouses
  for (const field of batchFields) changedLine[getBatchFieldName(fieldPrefix, field)] = ''
  return changedLine
}

/** Returns the cost price of a line's batch. A cost of 0 means that nobody has entered one, so the result is undefined. */
export function getBatchCost(line: GoodsLine, fieldPrefix?: FieldPrefix): Numeric {
  const cost = line[getBatchFieldName(fieldPrefix, 'batchStockCost')] as Numeric
  return toNumber(cost) === 0 ? undefined : cost
}

/** Whether the price of a line is the cost price of its batch, possibly adjusted to an amount in whole cents. */
export function isPriceFromBatch(line: GoodsLine, fieldPrefix?: FieldPrefix): boolean {
  const { count, price } = line
  const batchCost = getBatchCost(line, fieldPrefix)
  if (isMissing(batchCost)) return false
  if (toNumber(price) === toNumber(batchCost)) return true

  // 3 pieces at 1.2346 cost 3.70, because amounts are in whole cents, so the line's price becomes 1.2333
  const roundedAmount = calculateAmount(count, batchCost)
  const adjustedCost = calculateUnitPrice(roundedAmount, count)
  return toNumber(roundedAmount) > 0 && toNumber(price) === toNumber(adjustedCost)
}

/** Whether the quantity of a line exceeds the stock of its batch. False if that stock is unknown. */
export function exceedsStockOfBatch(line: GoodsLine, fieldPrefix?: FieldPrefix): boolean {
  const stock = line[getBatchFieldName(fieldPrefix, 'batchStockCount')]
  return !isMissing(stock) && toNumber(line.count) > toNumber(stock)
}
