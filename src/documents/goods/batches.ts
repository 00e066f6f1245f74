import { loadWithMask } from '@/common/http'
import { formatExact, type Numeric, toNumber } from '@/common/number-format'
import type { GoodsLine, LineWarehouse, VoucherHeader, VoucherSettings } from '@/common/voucher'
import { open } from '@/platform/dialogs'
import { calculateAmount, formatIfKnown, hasQuantity, isMissing } from '@/rules/amounts'
import {
  type BatchOutField,
  batchFields,
  batchMethods,
  exceedsBatch,
  getBatchChoice,
  getBatchCost,
  getBatchField,
  isBatchPrice,
  removeBatch,
} from '@/rules/batches'
import { SelectBatch } from '@/select-model'
import type { Note, PopupChoice } from './line-popup'
import { loadWarehouse } from './warehouses'

/** What `Batches` needs from a document, or from another screen whose lines are taken from a warehouse. */
interface BatchOwner {
  readonly form: VoucherHeader
  readonly settingForm: VoucherSettings
  placeOf(line?: GoodsLine): LineWarehouse
  /** Returns the price that a new line of the product would get. Missing if the lines have no prices. */
  startingPrice?(line: GoodsLine): Numeric
}

interface BatchOptions {
  /** The header field for the batch method that the user has chosen for this document. */
  choice?: BatchOutField
  /** Two header fields: the batch method that is in force, which a save sends, and the warehouse's own method. */
  ways?: readonly ['batchOutWay', 'warehouseBatchOutWay'] | readonly ['centreBatchOutWay', 'centreWarehouseBatchOutWay']
  /** The validation errors for a line that takes more than its batch contains. Returned products have no such limit. */
  limit?: {
    popup: string
    save: string
    /** Whether a save only checks products with a shelf life. */
    perishable?: boolean
  }
  /** Whether a line keeps its price when the user chooses a batch. Otherwise the batch's cost becomes the price. */
  keepsPrice?: boolean
}

/** The original lines of those whose batch was removed by another batch method. They return if the user changes the method back. */
const linesWithBatch = new WeakMap<GoodsLine, GoodsLine>()

/**
 * The batches from which a document's lines are taken. They belong to the warehouse that `placeOf` returns: the document's only one, or
 * one of two.
 *
 * The batch method decides who chooses them: the user ("BO") or the server, for example "XJXC" (first in, first out). "CK" means that the
 * warehouse's own method applies.
 */
export class Batches {
  /** Whether a line must have a batch if the user chooses batches. If not, a save doesn't send the batch method either. */
  protected readonly must: boolean = true

  private readonly field: BatchOutField
  private readonly ways: NonNullable<BatchOptions['ways']>

  constructor(
    protected readonly holder: BatchOwner,
    private readonly terms: BatchOptions = {},
  ) {
    this.field = terms.choice ?? 'batchOut'
    this.ways = terms.ways ?? ['batchOutWay', 'warehouseBatchOutWay']
  }

  /** The batch method from the settings or, if these leave it open, from the document. */
  private get batchMethod(): string {
    return getBatchChoice(this.holder.settingForm.settingBatchOut, this.holder.form[this.field])
  }
  private resolveMethod(line?: GoodsLine, choice = this.batchMethod): string {
    return choice === 'CK' ? (this.holder.placeOf(line).warehouseBatchOutWay ?? '') : choice
  }

  /** Whether the user chooses the batch of a line. Without `line`, the answer is for the document's own warehouse. */
  isChosenByUser(line?: GoodsLine, choice?: string): boolean {
    return Boolean(this.holder.placeOf(line).hasBatch) && this.resolveMethod(line, choice) === 'BO'
  }

  /**
   * Returns the header fields that the server has left out. If the document was saved with "BO" and its warehouse has another method,
   * the user must have chosen "BO" for the document. If the document follows its warehouse, both have the same method.
   */
  getMissingFields(): Partial<VoucherHeader> {
    const { form } = this.holder
    const [own, ofWarehouse] = this.ways
    const isOwn = form[own] === 'BO' && form[ofWarehouse] && form[ofWarehouse] !== 'BO'
    if (!form[this.field] && isOwn) return this.getMethodFields('BO')
    const isLeft = (form[this.field] || this.batchMethod) === 'CK'
    return isLeft && !form[ofWarehouse] ? { [ofWarehouse]: form[own] } : {}
  }

  // ---- in the header ----

  get methodName(): string | undefined {
    return batchMethods.find(({ value }) => value === this.batchMethod)?.text
  }
  /** Returns the header fields for a batch method: its key and its name. */
  getMethodFields(choice = this.batchMethod): Partial<VoucherHeader> {
    const { field } = this
    return { [field]: choice, [`${field}Text`]: batchMethods.find(({ value }) => value === choice)?.text ?? '' }
  }
  /**
   * Returns the changes that another batch method makes to the header and the lines, or undefined if the warehouse's method can't be
   * loaded. Lines lose a batch that the user no longer chooses: it would be invisible, but the server would still use it.
   */
  async changeMethod(choice: string, lines: readonly GoodsLine[]) {
    if (!(await this.loadWarehouseMethod(choice))) return undefined
    const taken = lines.map(line => {
      if (this.isChosenByUser(line, choice)) return linesWithBatch.get(line) ?? line
      if (!this.getBatchValue(line, 'batchNo')) return line
      const bare = this.restoreOwnPrice(removeBatch(line, this.holder.placeOf(line).side), line)
      linesWithBatch.set(bare, line)
      return bare
    })
    return {
      header: this.getMethodFields(choice),
      ...(taken.some((line, at) => line !== lines[at]) && { lines: taken }),
    }
  }
  /**
   * Returns `bare`, the line without its batch, with a new price if the old one was the batch's cost. The new price is the one from before
   * the batch was chosen. A loaded line doesn't have that price, so it gets the one of a new line. A typed price stays.
   */
  restoreOwnPrice(bare: GoodsLine, line: GoodsLine): GoodsLine {
    const lost = this.getBatchValue(line, 'batchNo') && !this.getBatchValue(bare, 'batchNo')
    if (!lost || this.terms.keepsPrice || !this.hasBatchPrice(line)) return bare
    const price = line.ownPrice ?? this.holder.startingPrice?.(bare)
    // there may be no other price: then the line keeps this one
    if (toNumber(price) === 0 || price === bare.price) return bare
    return { ...bare, price, amount: calculateAmount(bare.count, price) }
  }

  /**
   * Whether the line's price is the batch's cost. `ownPrice` usually tells. It doesn't in a loaded line, or if the price is 0: then the
   * price is compared with the cost.
   */
  private hasBatchPrice(line: GoodsLine): boolean {
    const { ownPrice, price } = line
    if (ownPrice === null) return false
    return (ownPrice !== undefined && toNumber(price) > 0) || isBatchPrice(line, this.holder.placeOf(line).side)
  }
  /** Returns the cost of the line's batch, or undefined if the line has another price. */
  cost(line: GoodsLine): Numeric {
    const counts = this.getBatchValue(line, 'batchNo') && !this.terms.keepsPrice && this.hasBatchPrice(line)
    return counts ? getBatchCost(line, this.holder.placeOf(line).side) : undefined
  }

  /** Loads the warehouse's batch method if the document needs it and doesn't have it. Returns false if that fails or the user cancels. */
  async loadWarehouseMethod(choice = this.batchMethod): Promise<boolean> {
    if (choice !== 'CK') return true
    const { form } = this.holder
    const { merchantId = form.merchantId, hasBatch, warehouseBatchOutWay, ...place } = this.holder.placeOf()
    if (!hasBatch || !isMissing(warehouseBatchOutWay)) return true
    const found = await loadWithMask('加载中', () => loadWarehouse({ ...place, merchantId }))
    if (found) form[this.ways[1]] = found.warehouseBatchOutWay
    return found !== undefined
  }
  getFieldsToSave(): Partial<VoucherHeader> {
    if (!this.must || !this.holder.settingForm.settingBatchOut) return {}
    return { ...this.getMethodFields(), [this.ways[0]]: this.resolveMethod() }
  }

  // ---- on a line ----

  protected getBatchValue(line: GoodsLine, field: (typeof batchFields)[number]): unknown {
    return line[getBatchField(this.holder.placeOf(line).side, field)]
  }
  private exceeds(line: GoodsLine): boolean {
    return exceedsBatch(line, this.holder.placeOf(line).side)
  }

  /** Whether the card of a line shows its batch. */
  isBatchShown(line?: GoodsLine): boolean {
    return this.isChosenByUser(line)
  }
  getCardNotes(line: GoodsLine): Note[] {
    return [
      { label: '批次', text: String(this.getBatchValue(line, 'batchNo') || '--') },
      { label: '库存', text: formatIfKnown(this.getBatchValue(line, 'batchStockCount'), formatExact) },
    ]
  }

  /** Whether a line still needs a batch. */
  lacksBatch(line: GoodsLine): boolean {
    return this.must && this.isChosenByUser(line) && !this.getBatchValue(line, 'batchNo')
  }

  /** Returns the validation error for a line when the document is saved. */
  getSaveError(line: GoodsLine): string | undefined {
    if (!this.must || !this.isChosenByUser(line)) return undefined
    if (this.lacksBatch(line)) return `商品[${line.name}],未选择批次号`
    const { limit } = this.terms
    const tested = limit && (!limit.perishable || toNumber(line.qualityPeriod) > 0)
    return tested && this.exceeds(line) ? `商品[${line.name}],${limit.save}` : undefined
  }

  // ---- in a line's popup ----

  /** Returns the validation error for a line in its popup. Without a quantity, a line needs no batch, because there may be none left. */
  getPopupError(line: GoodsLine): string | undefined {
    if (!this.must || !this.isChosenByUser(line) || !hasQuantity(line)) return undefined
    if (this.lacksBatch(line)) return '请选择批次号'
    return this.exceeds(line) ? this.terms.limit?.popup : undefined
  }

  /**
   * Returns the popup's rows for the batch. When the user chooses a batch, its cost becomes the line's price, and `priced` recalculates the
   * amount. If the batch has no cost, the line gets the price from before any batch was chosen.
   */
  choices(line: GoodsLine, priced: () => void): PopupChoice[] {
    if (!this.isChosenByUser(line)) return []
    return [
      { label: '批次库存', text: formatIfKnown(this.getBatchValue(line, 'batchStockCount'), formatExact) },
      {
        label: '批次号',
        text: String(this.getBatchValue(line, 'batchNo') ?? ''),
        placeholder: '点击选择批次',
        must: this.must,
        openPicker: async () => {
          const { side } = this.holder.placeOf(line)
          const { price: ownPrice } = this.restoreOwnPrice(removeBatch(line, side), line)
          if (!(await this.pickBatch(line)) || this.terms.keepsPrice) return
          const cost = getBatchCost(line, side)
          if (cost || ownPrice !== line.price) {
            line.price = cost ?? ownPrice
            priced()
          }
          line.ownPrice = cost ? (ownPrice ?? undefined) : null
        },
      },
    ]
  }

  private async pickBatch(line: GoodsLine): Promise<boolean> {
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
    for (const field of batchFields) Object.assign(line, { [getBatchField(side, field)]: batch[field] })
    line.productTime = row.productTime
    return true
  }
}
