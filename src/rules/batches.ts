import { toNumber } from '@/common/number-format'
import type { GoodsLine, VoucherHeader, VoucherSettings } from '@/common/voucher'

/** The header field that holds a document's own choice of batches. */
export type BatchOutField = 'batchOut' | 'outBatchOut' | 'centreBatchOut'

/** The two ways of choosing outgoing batches that a document can name itself. */
export const batchList = [
  { text: '按仓库配置', value: 'CK' },
  { text: '按指定批次自由选择', value: 'BO' },
] as const

/**
 * Whether lines name the batch they take from. The setting "BO" always asks for it, "CK" leaves it to the warehouse,
 * and "XZ" to the document, which may leave it to the warehouse in turn.
 */
export function needsBatch(setting: unknown, documentChoice: unknown, warehouseWay: unknown): boolean {
  const way = setting === 'XZ' ? documentChoice : setting
  return way === 'BO' || (way === 'CK' && warehouseWay === 'BO')
}

/** The choice that a loaded document starts with, and its text: its own, where the setting leaves it one. */
export function batchChoice(
  header: VoucherHeader,
  settings: VoucherSettings,
  field: BatchOutField = 'batchOut',
): Partial<VoucherHeader> {
  const { settingBatchOut = '' } = settings
  const choice = settingBatchOut === 'XZ' ? header[field] || 'CK' : settingBatchOut
  const text = batchList.find(entry => entry.value === choice)?.text ?? ''
  return { [field]: choice, [`${field}Text`]: text }
}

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
/** Stands before a line's batch and location where the document has two sides: "centre" gives `centreBatchNo`. */
export type LinePrefix = '' | 'centre' | 'out'

/** The name under which a line holds a side's batch: "centre" and `batchNo` give `centreBatchNo`. */
export const batchField = (prefix: LinePrefix, field: BatchField) =>
  (prefix ? `${prefix}B${field.slice(1)}` : field) as BatchField

/** Whether a line takes more than its batch holds, as far as that is known. */
export function exceedsBatch(line: GoodsLine, prefix: LinePrefix = ''): boolean {
  const stock = line[batchField(prefix, 'batchStockCount')]
  return (stock ?? '') !== '' && toNumber(line.count) > toNumber(stock)
}

/** What the saved document carries as its way out. */
export const effectiveBatchOutWay = (documentChoice: unknown, warehouseWay: unknown): string =>
  String((documentChoice === 'CK' ? warehouseWay : documentChoice) ?? '')
