import { money } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import { open } from '@/platform/dialogs'
import { batchField, batchFields, exceedsBatch, type LinePrefix } from '@/rules/batches'
import { SelectBatch } from '@/select-model'
import { type LineOwner, LinePopup, type PopupChoice } from './line-popup'

/** What the popup needs of a screen whose goods lie in batches. */
export interface BatchOwner extends LineOwner {
  /** Before the names under which a line keeps its batch. */
  readonly linePrefix: LinePrefix
  /** Whether a line names its batch. */
  checkBatch(line?: GoodsLine): boolean
  /** The organisation and warehouse whose batches are offered. */
  batchScope(line: GoodsLine): { merchantId?: string; warehouseId?: string }
}

/** The popup of a line that lies in a batch, or is taken from one. */
export abstract class BatchPopup<Page extends BatchOwner = BatchOwner> extends LinePopup<Page> {
  /** What the quantity of a line may not exceed its batch's by, as a message; empty when it isn't limited. */
  readonly overBatch: string = ''
  /** Whether the line can't go without its batch. */
  readonly mustBatch: boolean = true
  /** Whether a chosen batch brings its cost as the line's price. */
  readonly batchPrice: boolean = false

  /** Whether the line names its batch. */
  get hasBatch(): boolean {
    return this.page.checkBatch(this.goodMsg)
  }
  private batch(field: (typeof batchFields)[number]): unknown {
    return this.goodMsg[batchField(this.page.linePrefix, field)]
  }

  override choices(): PopupChoice[] {
    if (!this.hasBatch) return []
    return [
      { label: '批次库存', text: money(this.batch('batchStockCount')) },
      {
        label: '批次号',
        text: String(this.batch('batchNo') ?? ''),
        placeholder: '点击选择批次',
        must: this.mustBatch,
        pick: () => this.pickBatch(),
      },
    ]
  }

  protected override refusal(): string | undefined {
    const refusal = super.refusal()
    if (refusal || !this.hasBatch || !this.mustBatch) return refusal
    if (!this.batch('batchNo')) return '请选择批次号'
    return exceedsBatch(this.goodMsg, this.page.linePrefix) && this.overBatch ? this.overBatch : undefined
  }

  async pickBatch(): Promise<void> {
    const row = await open(SelectBatch, { goodsId: this.goodMsg.goodsItemId, ...this.page.batchScope(this.goodMsg) })
    if (!row) return
    const chosen = {
      batchId: row.id,
      batchNo: row.batchNo,
      batchStockCount: row.count,
      batchStockCost: row.price,
      batchVoucherId: row.voucherId,
      batchVoucherNo: row.voucherNo,
      batchVoucherType: row.voucherType,
    }
    for (const field of batchFields) {
      Object.assign(this.goodMsg, { [batchField(this.page.linePrefix, field)]: chosen[field] })
    }
    this.goodMsg.productTime = row.productTime
    if (this.batchPrice) this.goodMsg.price = row.price
    this.recompute('price')
  }
}
