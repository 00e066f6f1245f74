import { type Numeric, toNumber } from '@/common/number-format'
import type { FieldPrefix, GoodsLine } from '@/common/voucher'
import { calculateAmount, isMissing, reconcilePrice } from './amounts'

/** The header field for the document's own setting of how outgoing batches are chosen. */
export type BatchOutField = 'batchOut' | 'outBatchOut' | 'centreBatchOut'

/** The two ways of choosing outgoing batches that can be set in a document: as configured for the warehouse, or freely by the user. */
export const batchMethods = [
  { text: '按仓库配置', value: 'CK' },
  { text: '按指定批次自由选择', value: 'BO' },
] as const

/**
 * Returns how the batches of a document are chosen: "BO" freely by the user, "CK" as configured for the warehouse. If the setting is "XZ",
 * the document's own value decides.
 */
export const getBatchChoice = (setting: unknown, documentChoice: unknown): string =>
  String((setting === 'XZ' ? documentChoice || 'CK' : setting) ?? '')

/** The batch fields of a line. */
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
/** Adds the prefix of a side to the name of a batch field: "centre" and `batchNo` become `centreBatchNo`. */
export const getBatchField = (side: FieldPrefix = '', field: BatchField) =>
  (side ? `${side}B${field.slice(1)}` : field) as BatchField

/** Returns the line without its batch, and without the production date that it got from the batch. */
export const removeBatch = (line: GoodsLine, side?: FieldPrefix): GoodsLine => ({
  ...line,
  ...(line[getBatchField(side, 'batchNo')] && { productTime: '', ownPrice: undefined }),
  ...Object.fromEntries(batchFields.map(field => [getBatchField(side, field), ''])),
})

/** Returns the cost price of a line's batch. A cost of 0 means that nobody has entered one, so the result is undefined. */
export function getBatchCost(line: GoodsLine, side?: FieldPrefix): Numeric {
  const cost = line[getBatchField(side, 'batchStockCost')] as Numeric
  return toNumber(cost) === 0 ? undefined : cost
}

/** Whether the price of a line is the cost price of its batch, or that price after it was adjusted to an amount in cents. */
export function isBatchPrice({ count, ...line }: GoodsLine, side?: FieldPrefix): boolean {
  const price = getBatchCost(line, side)
  const agreed = reconcilePrice({ count, price, amount: calculateAmount(count, price) }).price
  return !isMissing(price) && [price, agreed ?? price].map(toNumber).includes(toNumber(line.price))
}

/** Whether the quantity of a line exceeds the stock of its batch. False if that stock is unknown. */
export function exceedsBatch(line: GoodsLine, side?: FieldPrefix): boolean {
  const stock = line[getBatchField(side, 'batchStockCount')]
  return !isMissing(stock) && toNumber(line.count) > toNumber(stock)
}
