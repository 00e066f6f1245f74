import { money, toNumber } from '@/common/number-format'
import type { GoodsLine, VoucherHeader } from '@/common/voucher'
import type { Note } from '@/documents/goods/goods-entry'
import {
  type BatchOutField,
  batchChoice,
  batchField,
  effectiveBatchOutWay,
  exceedsBatch,
  type LinePrefix,
  needsBatch,
} from '@/rules/batches'
import { DocumentEditMixin } from './document-edit'

/** The batch of a line, on its card. */
export const batchNotes = (line: GoodsLine, prefix: LinePrefix = ''): Note[] => [
  { label: '批次', text: String(line[batchField(prefix, 'batchNo')] || '--') },
  { label: '库存', text: money(line[batchField(prefix, 'batchStockCount')]) },
]

/** The editor of a document that takes goods out of a warehouse, from a named batch where the rules ask for one. */
export abstract class OutgoingEdit extends DocumentEditMixin {
  /** What is said of a line that takes more than its batch holds: "报损货量不能大于批次库存量". */
  abstract readonly overBatch: string
  /** Whether that is tested only for goods with a shelf life. */
  readonly overBatchOnlyPerishable: boolean = true
  /** The header field that holds the document's own choice of batches. */
  readonly batchOutField: BatchOutField = 'batchOut'
  /** The header field that says, in a save, how they are chosen in the end. */
  readonly batchWayField: 'batchOutWay' | 'centreBatchOutWay' = 'batchOutWay'

  override checkBatch(line?: GoodsLine): boolean {
    const { hasBatch, warehouseBatchOutWay } = this.placeOf(line)
    if (!hasBatch) return false
    return needsBatch(this.settingForm.settingBatchOut, this.form[this.batchOutField], warehouseBatchOutWay)
  }

  protected override initFormTable(): void {
    if (this.settingForm.settingBatchOut)
      Object.assign(this.form, batchChoice(this.form, this.settingForm, this.batchOutField))
  }

  private batchNo(line: GoodsLine): string {
    return String(line[batchField(this.linePrefix, 'batchNo')] ?? '')
  }

  protected override refuseLine(line: GoodsLine): string | undefined {
    return this.checkBatch(line) && !this.batchNo(line) ? '请选择批次号' : undefined
  }

  protected override refuseSave(line: GoodsLine): string | undefined {
    // a line without a quantity is asked about, and never sent
    if (!this.checkBatch(line) || (this.zeroTitle && this.isZero(line))) return undefined
    if (!this.batchNo(line)) return `商品[${line.name}],未选择批次号`
    const tested = !this.overBatchOnlyPerishable || toNumber(line.qualityPeriod) > 0
    return tested && exceedsBatch(line, this.linePrefix) ? `商品[${line.name}],${this.overBatch}` : undefined
  }

  protected override extras(): Partial<VoucherHeader> {
    if (!this.settingForm.settingBatchOut) return {}
    const way = effectiveBatchOutWay(this.form[this.batchOutField], this.placeOf().warehouseBatchOutWay)
    return { [this.batchWayField]: way }
  }

  override get noteLines(): number {
    return super.noteLines + (this.checkBatch() ? 1 : 0)
  }

  override lineNotes(line: GoodsLine): Note[][] {
    const notes = super.lineNotes(line)
    return this.checkBatch(line) ? [...notes, batchNotes(line, this.linePrefix)] : notes
  }
}
