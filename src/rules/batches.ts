import { type Numeric, toNumber } from '@/common/number-format'
import type { GoodsLine, Side } from '@/common/voucher'
import { agreePrice, amountOf, isMissing } from './amounts'

/** The header field that holds a document's own choice of batches. */
export type BatchOutField = 'batchOut' | 'outBatchOut' | 'centreBatchOut'

/** The two ways of choosing outgoing batches that a document can name itself. */
export const batchList = [
  { text: '按仓库配置', value: 'CK' },
  { text: '按指定批次自由选择', value: 'BO' },
] as const

/**
 * How a document's batches are chosen: "BO" freely, "CK" as the warehouse does it. The setting says so itself, or leaves it
 * to the document with "XZ".
 */
export const batchChoice = (setting: unknown, own: unknown): string =>
  String((setting === 'XZ' ? own || 'CK' : setting) ?? '')

/** What a line knows of its batch. */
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
/** The name under which a line holds a side's batch: "centre" and `batchNo` give `centreBatchNo`. */
export const batchField = (side: Side = '', field: BatchField) =>
  (side ? `${side}B${field.slice(1)}` : field) as BatchField

/** A line that names no batch any more, nor the day on which that was made. */
export const withoutBatch = (line: GoodsLine, side?: Side): GoodsLine => ({
  ...line,
  ...(line[batchField(side, 'batchNo')] && { productTime: '', ownPrice: undefined }),
  ...Object.fromEntries(batchFields.map(field => [batchField(side, field), ''])),
})

/** What a line's batch has cost, where somebody has entered it: a cost of 0 is none. */
export function batchCost(line: GoodsLine, side?: Side): Numeric {
  const cost = line[batchField(side, 'batchStockCost')] as Numeric
  return toNumber(cost) === 0 ? undefined : cost
}

/** Whether a line's price is what its batch has cost, or what the cents of its amount have made of that. */
export function isBatchPrice({ count, ...line }: GoodsLine, side?: Side): boolean {
  const price = batchCost(line, side)
  const agreed = agreePrice({ count, price, amount: amountOf(count, price) }).price
  return !isMissing(price) && [price, agreed ?? price].map(toNumber).includes(toNumber(line.price))
}

/** Whether a line takes more than its batch holds, as far as that is known. */
export function exceedsBatch(line: GoodsLine, side?: Side): boolean {
  const stock = line[batchField(side, 'batchStockCount')]
  return !isMissing(stock) && toNumber(line.count) > toNumber(stock)
}
