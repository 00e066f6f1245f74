import { Behaviour } from '@/common/behaviour'
import { countFormat, money, priceFormat, toNumber } from '@/common/number-format'
import { type GoodsLine, keyOf, type LineOperation } from '@/common/voucher'
import type { DocumentEditMixin } from '@/documents/editor/document-edit'
import { open } from '@/platform/dialogs'
import { toast } from '@/platform/overlay'
import { parseJson } from '@/platform/storage'
import { agreePrice, agreeSmallUnits, amountOf, fromSmallUnits, isSet, smallUnits } from '@/rules/amounts'
import { exceedsBatch } from '@/rules/batches'
import { SelectBatch } from '@/select-model'

export type LineField = keyof GoodsLine

/** One figure of the popup. */
export interface PopupField {
  key: LineField
  label: string
  show: (value: unknown) => string
  /** Takes the keypad. */
  typed?: boolean
}

export const quantity = (key: LineField, label: string, typed = true): PopupField => ({
  key,
  label,
  show: countFormat,
  typed,
})
export const price = (typed = true, key: LineField = 'price', label = '单价'): PopupField => ({
  key,
  label,
  show: priceFormat,
  typed,
})
export const amount = (typed = false, key: LineField = 'amount', label = '金额小计'): PopupField => ({
  key,
  label,
  show: money,
  typed,
})

/** A choice in the popup, above its figures: a supplier, a warehouse, a delivery mode. */
export interface PopupChoice {
  label: string
  text: string
  placeholder?: string
  pick?: () => Promise<void>
}

/**
 * The popup in which a line gets its figures, on the app's own keypad. It works on a copy: the document changes only
 * when the editor has accepted the finished line.
 */
export abstract class ControlGoodMixin<Page extends DocumentEditMixin = DocumentEditMixin> extends Behaviour {
  /** "设定入库数量" */
  abstract readonly title: string
  /** A function, since settings may open or close a field. */
  abstract fields(): PopupField[]
  /** The field that holds the quantity in the goods' small unit, where the popup has one. */
  readonly smallUnit: 'adjustCount' | 'totalCount' | undefined = undefined
  /** Whether keys replace the value of a tapped field; otherwise they continue it. */
  readonly tapReplaces: boolean = false
  /** Whether an amount and a price can give the missing quantity. */
  readonly countFromAmount: boolean = false
  /** Whether goods with a shelf life get their production date here. */
  readonly needsDate: boolean = false
  /** What the quantity of a line may not exceed its batch's by, as a message; empty when it isn't limited. */
  readonly overBatch: string = ''
  /** Whether a chosen batch brings its cost as the line's price. */
  readonly batchPrice: boolean = false

  goodMsg: GoodsLine
  focusKey: LineField | '' = ''
  /** The focused field's value is marked: the next key replaces it. */
  marked = false
  /** What the focused field held before: it comes back when the field is left empty. */
  private before: unknown = ''
  private pressed = false

  constructor(
    protected readonly page: Page,
    readonly operation: LineOperation,
  ) {
    super()
    const line = parseJson<GoodsLine>(JSON.stringify(operation.item)) ?? {}
    this.goodMsg = { ...line, goodsType: keyOf(line.goodsType), count: line.count || 0 }
  }

  /** Fills a new line, or what an old one lacks. Called once, when the popup opens. */
  start(): void {}

  protected get isNew(): boolean {
    return this.operation.index < 0
  }

  /** Opening price for a line that has none of its own. */
  protected startPrice(value: unknown): void {
    if (this.isNew || !isSet(this.goodMsg.price)) this.goodMsg.price = (value as string) || 0
  }

  /** The keypad's text for the focused field. What was worked out is gone on with as a plain number: "0.00" is nothing. */
  get typing(): string | number {
    if (this.marked) return ''
    const value = this.focusKey && (this.goodMsg[this.focusKey] as string)
    return (this.pressed ? value : toNumber(value)) || ''
  }

  bindFocus(field: PopupField): void {
    if (!field.typed) return
    if (field.key !== this.focusKey) {
      this.restore()
      this.focusKey = field.key
      this.before = this.goodMsg[field.key]
      this.pressed = false
    }
    this.marked = false
    if (this.tapReplaces) this.mark()
  }

  private mark(): void {
    this.marked = this.focusKey !== '' && isSet(this.goodMsg[this.focusKey])
  }

  /** The quantity takes the keypad at once. A tap goes on with one that is there already. */
  focusFirst(): void {
    const first = this.fields().find(field => field.typed)
    if (first) this.bindFocus(first)
    this.mark()
  }

  private write(value: unknown): void {
    Object.assign(this.goodMsg, { [this.focusKey]: value })
  }

  /** Puts back what the focused field held, if it was left empty. */
  private restore(): void {
    if (!this.focusKey || isSet(this.goodMsg[this.focusKey])) return
    this.write(this.before || 0)
    // a field that was only tapped has changed nothing: an amount typed before stays
    if (this.pressed) this.recompute(this.focusKey)
  }

  /** Takes a key of the keypad. */
  async changeValue(text: string): Promise<GoodsLine | undefined> {
    if (text === 'enter') return this.enter()
    if (this.focusKey) {
      this.pressed = true
      this.marked = false
      this.write(text)
      this.recompute(this.focusKey)
    }
    return undefined
  }

  /** Works out what depends on a changed field. The field under the finger stays as typed. */
  protected recompute(changed: LineField): void {
    const line = this.goodMsg
    if (this.smallUnit && changed === this.smallUnit) {
      const count = fromSmallUnits(line[this.smallUnit], line.ratio)
      if (count !== undefined) line.count = count
    }
    // a quantity that was emptied counts as none; where none was ever given there is nothing to work out
    if (line.count !== '' && !isSet(line.count)) return
    if (this.smallUnit && changed !== this.smallUnit) line[this.smallUnit] = smallUnits(line.count, line.ratio)
    this.changeAmount(changed)
  }

  /** What the line's quantity costs. */
  protected changeAmount(changed: LineField): void {
    if (changed !== 'amount') this.goodMsg.amount = amountOf(this.goodMsg.count, this.goodMsg.price)
  }

  /** The user asks for the figures to agree: he is done with the one that he was typing. */
  agree(): void {
    this.restore()
    this.settle()
    this.mark()
  }

  /** Brings the figures into agreement: before the line is handed back, or when the user asks for it. */
  settle(): void {
    const line = this.goodMsg
    Object.assign(line, agreePrice(line, this.countFromAmount))
    if (this.smallUnit) line[this.smallUnit] = agreeSmallUnits(line[this.smallUnit], line.count, line.ratio)
  }

  /** Whether the line may not go without its production date. */
  get mustDate(): boolean {
    const asked = this.needsDate && Boolean(this.page.settingForm.voucherQualityPeriod)
    return asked && toNumber(this.goodMsg.qualityPeriod) > 0
  }

  /** What keeps the popup from ending. */
  protected refusal(): string | undefined {
    const line = this.goodMsg
    if (this.mustDate && !line.productTime) return '请选择生产日期'
    if (!this.hasBatch) return undefined
    if (!line.batchNo) return '请选择批次号'
    return exceedsBatch(line) && this.overBatch ? this.overBatch : undefined
  }

  private ending = false

  /** The finished line, once the editor has taken it; nothing while the popup stays open. */
  private async enter(): Promise<GoodsLine | undefined> {
    if (this.ending) return undefined
    this.restore()
    this.settle()
    this.pressed = false
    const refusal = this.refusal()
    if (refusal) {
      toast(refusal)
      return undefined
    }
    this.ending = true
    try {
      const line = { ...this.goodMsg }
      if (!(await this.page.confirmEdit(line, this.operation.index))) return undefined
      this.focusKey = ''
      return line
    } finally {
      this.ending = false
    }
  }

  /** Choices above the figures. */
  choices(): PopupChoice[] {
    return []
  }

  // ---- batch ----

  /** Whether the line names the batch it takes from. */
  get hasBatch(): boolean {
    return this.page.checkBatch(this.goodMsg)
  }

  /** The warehouse and organisation whose batches are offered. */
  protected batchScope(): { merchantId?: string; warehouseId?: string } {
    return { merchantId: this.page.form.merchantId, warehouseId: this.page.placeOf(this.goodMsg).warehouseId }
  }

  async pickBatch(): Promise<void> {
    const row = await open(SelectBatch, { goodsId: this.goodMsg.goodsItemId, ...this.batchScope() })
    if (!row) return
    Object.assign(this.goodMsg, {
      batchId: row.id,
      batchNo: row.batchNo,
      batchStockCount: row.count,
      batchStockCost: row.price,
      batchVoucherId: row.voucherId,
      batchVoucherNo: row.voucherNo,
      batchVoucherType: row.voucherType,
      productTime: row.productTime,
    })
    if (this.batchPrice) this.goodMsg.price = row.price
    this.recompute('price')
  }
}
