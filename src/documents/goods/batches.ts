import { money, toNumber } from '@/common/number-format'
import type { GoodsLine, GoodsPlace, VoucherHeader, VoucherSettings } from '@/common/voucher'
import { open } from '@/platform/dialogs'
import { ifKnown } from '@/rules/amounts'
import { type BatchOutField, batchChoice, batchField, batchFields, batchList, exceedsBatch } from '@/rules/batches'
import { SelectBatch } from '@/select-model'
import type { Note } from './goods-entry'
import type { PopupChoice } from './line-popup'

/** What batches depend on, of a document or of anything else whose lines are taken from a warehouse. */
interface Holder {
  readonly form: VoucherHeader
  readonly settingForm: VoucherSettings
  placeOf(line?: GoodsLine): GoodsPlace
}

interface Terms {
  /** The header field that holds the document's own choice. */
  choice?: BatchOutField
  /** The header field that says, in a save, how they are chosen in the end. */
  way?: 'batchOutWay' | 'centreBatchOutWay'
  /** What is said of a line that takes more than its batch holds. Goods that come in again have no such limit. */
  limit?: {
    popup: string
    save: string
    /** A save tests only goods with a shelf life. */
    perishable?: boolean
  }
  /** A chosen batch leaves the line's price as it is; otherwise it brings what it has cost. */
  keepsPrice?: boolean
}

/**
 * The batches from which lines take their goods, held by whoever needs them. They are those of the warehouse that
 * `placeOf` names, be it the document's own, or one of two.
 */
export class Batches {
  /** Whether lines can't go without one where they have any. A document that needs none says nothing of them either. */
  protected readonly must: boolean = true

  constructor(
    protected readonly holder: Holder,
    private readonly terms: Terms = {},
  ) {}

  /** How they are chosen: as the settings say, or as the document does where they leave it to it. */
  private get choice(): string {
    return batchChoice(this.holder.settingForm.settingBatchOut, this.holder.form[this.terms.choice ?? 'batchOut'])
  }
  private wayOut(line?: GoodsLine): string {
    return this.choice === 'CK' ? (this.holder.placeOf(line).warehouseBatchOutWay ?? '') : this.choice
  }

  /** Whether a line names its batch; without a line, whether those of the document's own warehouse do. */
  has(line?: GoodsLine): boolean {
    return Boolean(this.holder.placeOf(line).hasBatch) && this.wayOut(line) === 'BO'
  }

  // ---- in the header ----

  get choiceText(): string | undefined {
    return batchList.find(({ value }) => value === this.choice)?.text
  }
  /** What a choice, or a save, writes into the header. */
  chosen(choice = this.choice): Partial<VoucherHeader> {
    const { choice: field = 'batchOut' } = this.terms
    return { [field]: choice, [`${field}Text`]: batchList.find(({ value }) => value === choice)?.text ?? '' }
  }
  sent(): Partial<VoucherHeader> {
    if (!this.must || !this.holder.settingForm.settingBatchOut) return {}
    return { ...this.chosen(), [this.terms.way ?? 'batchOutWay']: this.wayOut() }
  }

  // ---- on a line ----

  protected of(line: GoodsLine, field: (typeof batchFields)[number]): unknown {
    return line[batchField(this.holder.placeOf(line).side, field)]
  }
  private exceeds(line: GoodsLine): boolean {
    return exceedsBatch(line, this.holder.placeOf(line).side)
  }

  /** Whether cards say which one it is. */
  tells(line?: GoodsLine): boolean {
    return this.has(line)
  }
  notes(line: GoodsLine): Note[] {
    return [
      { label: '批次', text: String(this.of(line, 'batchNo') || '--') },
      { label: '库存', text: ifKnown(this.of(line, 'batchStockCount'), money) },
    ]
  }

  /** What is wrong with a line that is to be saved. */
  refuseSave(line: GoodsLine): string | undefined {
    if (!this.must || !this.has(line)) return undefined
    if (!this.of(line, 'batchNo')) return `商品[${line.name}],未选择批次号`
    const { limit } = this.terms
    const tested = limit && (!limit.perishable || toNumber(line.qualityPeriod) > 0)
    return tested && this.exceeds(line) ? `商品[${line.name}],${limit.save}` : undefined
  }

  // ---- in a line's popup ----

  refuse(line: GoodsLine): string | undefined {
    if (!this.must || !this.has(line)) return undefined
    if (!this.of(line, 'batchNo')) return '请选择批次号'
    return this.exceeds(line) ? this.terms.limit?.popup : undefined
  }

  /** `taken` follows once the line has another one. */
  choices(line: GoodsLine, taken: () => void): PopupChoice[] {
    if (!this.has(line)) return []
    return [
      { label: '批次库存', text: ifKnown(this.of(line, 'batchStockCount'), money) },
      {
        label: '批次号',
        text: String(this.of(line, 'batchNo') ?? ''),
        placeholder: '点击选择批次',
        must: this.must,
        pick: async () => {
          if (await this.pick(line)) taken()
        },
      },
    ]
  }

  private async pick(line: GoodsLine): Promise<boolean> {
    const { merchantId = this.holder.form.merchantId, warehouseId, side } = this.holder.placeOf(line)
    const row = await open(SelectBatch, { goodsId: line.goodsItemId, merchantId, warehouseId })
    if (!row) return false
    const batch = {
      batchId: row.id,
      batchNo: row.batchNo,
      batchStockCount: row.count,
      batchStockCost: row.price,
      batchVoucherId: row.voucherId,
      batchVoucherNo: row.voucherNo,
      batchVoucherType: row.voucherType,
    }
    for (const field of batchFields) Object.assign(line, { [batchField(side, field)]: batch[field] })
    line.productTime = row.productTime
    if (!this.terms.keepsPrice) line.price = row.price
    return true
  }
}
