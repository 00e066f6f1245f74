import { reading } from '@/common/http'
import { type Numeric, toNumber, whole } from '@/common/number-format'
import type { GoodsLine, GoodsPlace, VoucherHeader, VoucherSettings } from '@/common/voucher'
import { open } from '@/platform/dialogs'
import { amountOf, hasQuantity, ifKnown, isMissing } from '@/rules/amounts'
import {
  type BatchOutField,
  batchChoice,
  batchCost,
  batchField,
  batchFields,
  batchList,
  exceedsBatch,
  isBatchPrice,
  withoutBatch,
} from '@/rules/batches'
import { SelectBatch } from '@/select-model'
import type { Note, PopupChoice } from './line-popup'
import { readWarehouse } from './warehouses'

/** What batches depend on, of a document or of anything else whose lines are taken from a warehouse. */
interface Holder {
  readonly form: VoucherHeader
  readonly settingForm: VoucherSettings
  placeOf(line?: GoodsLine): GoodsPlace
  /** What a goods costs as a new line, where lines have prices. */
  startingPrice?(line: GoodsLine): Numeric
}

interface Terms {
  /** The header field that holds the document's own choice. */
  choice?: BatchOutField
  /** The header fields for how batches are chosen: the way in force, which a save sends, and the warehouse's own. */
  ways?: readonly ['batchOutWay', 'warehouseBatchOutWay'] | readonly ['centreBatchOutWay', 'centreWarehouseBatchOutWay']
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

/** Lines whose batch went with another choice, as they were: who comes back to the first one has it again. */
const before = new WeakMap<GoodsLine, GoodsLine>()

/**
 * The batches from which lines take their goods, held by whoever needs them. They are those of the warehouse that
 * `placeOf` names, be it the document's own, or one of two.
 */
export class Batches {
  /** Whether lines can't go without one where they have any. A document that needs none says nothing of them either. */
  protected readonly must: boolean = true

  private readonly field: BatchOutField
  private readonly ways: NonNullable<Terms['ways']>

  constructor(
    protected readonly holder: Holder,
    private readonly terms: Terms = {},
  ) {
    this.field = terms.choice ?? 'batchOut'
    this.ways = terms.ways ?? ['batchOutWay', 'warehouseBatchOutWay']
  }

  /** How they are chosen: as the settings say, or as the document does where they leave it to it. */
  private get choice(): string {
    return batchChoice(this.holder.settingForm.settingBatchOut, this.holder.form[this.field])
  }
  private wayOut(line?: GoodsLine, choice = this.choice): string {
    return choice === 'CK' ? (this.holder.placeOf(line).warehouseBatchOutWay ?? '') : choice
  }

  /** Whether a line names its batch; without a line, whether those of the document's own warehouse do. */
  has(line?: GoodsLine, choice?: string): boolean {
    return Boolean(this.holder.placeOf(line).hasBatch) && this.wayOut(line, choice) === 'BO'
  }

  /**
   * What a reply leaves out of it. Chosen batches that the warehouse doesn't ask for were the document's choice; a document
   * that follows its warehouse was saved with that one's way in force.
   */
  leftOut(): Partial<VoucherHeader> {
    const { form } = this.holder
    const [own, ofWarehouse] = this.ways
    const isOwn = form[own] === 'BO' && form[ofWarehouse] && form[ofWarehouse] !== 'BO'
    if (!form[this.field] && isOwn) return this.chosen('BO')
    const isLeft = (form[this.field] || this.choice) === 'CK'
    return isLeft && !form[ofWarehouse] ? { [ofWarehouse]: form[own] } : {}
  }

  // ---- in the header ----

  get choiceText(): string | undefined {
    return batchList.find(({ value }) => value === this.choice)?.text
  }
  /** What a choice, or a save, writes into the header. */
  chosen(choice = this.choice): Partial<VoucherHeader> {
    const { field } = this
    return { [field]: choice, [`${field}Text`]: batchList.find(({ value }) => value === choice)?.text ?? '' }
  }
  /** Another choice. A batch that it doesn't ask for goes: no screen shows it any more, and the server would still take it. */
  async choose(choice: string, lines: readonly GoodsLine[]) {
    if (!(await this.knowsWarehouse(choice))) return undefined
    const taken = lines.map(line => {
      if (this.has(line, choice)) return before.get(line) ?? line
      if (!this.of(line, 'batchNo')) return line
      const bare = this.repriced(withoutBatch(line, this.holder.placeOf(line).side), line)
      before.set(bare, line)
      return bare
    })
    return { header: this.chosen(choice), ...(taken.some((line, at) => line !== lines[at]) && { lines: taken }) }
  }
  /**
   * A line that has lost its batch. What that had cost was the line's price: now it is the one from before again, or, where a
   * load doesn't tell that, what new goods cost. A price that was typed stays.
   */
  repriced(bare: GoodsLine, line: GoodsLine): GoodsLine {
    const lost = this.of(line, 'batchNo') && !this.of(bare, 'batchNo')
    if (!lost || this.terms.keepsPrice || !this.isPriced(line)) return bare
    const price = line.ownPrice ?? this.holder.startingPrice?.(bare)
    // a loaded line may not know any other
    if (toNumber(price) === 0 || price === bare.price) return bare
    return { ...bare, price, amount: amountOf(bare.count, price) }
  }

  /**
   * Whether a line's price is what its batch has cost. A load doesn't say so, nor does an amount of 0, which gives the goods
   * away: there the two are compared.
   */
  private isPriced(line: GoodsLine): boolean {
    const { ownPrice, price } = line
    if (ownPrice === null) return false
    return (ownPrice !== undefined && toNumber(price) > 0) || isBatchPrice(line, this.holder.placeOf(line).side)
  }
  /** What the batch of a line has cost, where that is the line's price. */
  cost(line: GoodsLine): Numeric {
    const counts = this.of(line, 'batchNo') && !this.terms.keepsPrice && this.isPriced(line)
    return counts ? batchCost(line, this.holder.placeOf(line).side) : undefined
  }

  /**
   * Reads how the warehouse chooses, where the document leaves it to that and nothing loaded tells it; false once the user was
   * told why not.
   */
  async knowsWarehouse(choice = this.choice): Promise<boolean> {
    if (choice !== 'CK') return true
    const { form } = this.holder
    const { merchantId = form.merchantId, hasBatch, warehouseBatchOutWay, ...place } = this.holder.placeOf()
    if (!hasBatch || !isMissing(warehouseBatchOutWay)) return true
    const found = await reading('加载中', () => readWarehouse({ ...place, merchantId }))
    if (found) form[this.ways[1]] = found.warehouseBatchOutWay
    return found !== undefined
  }
  sent(): Partial<VoucherHeader> {
    if (!this.must || !this.holder.settingForm.settingBatchOut) return {}
    return { ...this.chosen(), [this.ways[0]]: this.wayOut() }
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
      { label: '库存', text: ifKnown(this.of(line, 'batchStockCount'), whole) },
    ]
  }

  /** Whether a line has still to name its batch. */
  lacks(line: GoodsLine): boolean {
    return this.must && this.has(line) && !this.of(line, 'batchNo')
  }

  /** What is wrong with a line that is to be saved. */
  refuseSave(line: GoodsLine): string | undefined {
    if (!this.must || !this.has(line)) return undefined
    if (this.lacks(line)) return `商品[${line.name}],未选择批次号`
    const { limit } = this.terms
    const tested = limit && (!limit.perishable || toNumber(line.qualityPeriod) > 0)
    return tested && this.exceeds(line) ? `商品[${line.name}],${limit.save}` : undefined
  }

  // ---- in a line's popup ----

  /** What doesn't go comes out of no batch: there may be none left. */
  refuse(line: GoodsLine): string | undefined {
    if (!this.must || !this.has(line) || !hasQuantity(line)) return undefined
    if (this.lacks(line)) return '请选择批次号'
    return this.exceeds(line) ? this.terms.limit?.popup : undefined
  }

  /** A batch brings what it has cost, and `priced` follows; goods of one that says nothing of that go at their own price. */
  choices(line: GoodsLine, priced: () => void): PopupChoice[] {
    if (!this.has(line)) return []
    return [
      { label: '批次库存', text: ifKnown(this.of(line, 'batchStockCount'), whole) },
      {
        label: '批次号',
        text: String(this.of(line, 'batchNo') ?? ''),
        placeholder: '点击选择批次',
        must: this.must,
        pick: async () => {
          const { side } = this.holder.placeOf(line)
          const { price: ownPrice } = this.repriced(withoutBatch(line, side), line)
          if (!(await this.pick(line)) || this.terms.keepsPrice) return
          const cost = batchCost(line, side)
          if (cost || ownPrice !== line.price) {
            line.price = cost ?? ownPrice
            priced()
          }
          line.ownPrice = cost ? (ownPrice ?? undefined) : null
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
    return true
  }
}
