import { HIDDEN, toNumber, whole, wholePrice } from '@/common/number-format'
import { hidesPrice } from '@/common/session'
import { keyOf, type VoucherHeader, type VoucherSettings } from '@/common/voucher'
import {
  type LineField,
  type LineOwner,
  LinePopup,
  type PopupChoice,
  type PopupField,
} from '@/documents/goods/line-popup'
import { type Adjusted, former, isByRate, priceFigure } from './adjusted'

/** What the popup needs of the screen whose lines it prices. */
export interface PriceOwner extends LineOwner {
  form: VoucherHeader
  popupTitle: string
  popupRows: readonly PriceRow[]
  /** The figure that the document is about. */
  leading?: Adjusted | undefined
  /** Values that a new line remembers, and rates that end at a hundred. */
  kept: readonly Adjusted[]
  capped: readonly Adjusted[]
  /** Whether a price's margin stands beside it; else by how much it lies above the cost. */
  showsMargin: boolean
}

/** A figure of the popup, drawn anew with every key. */
export type PriceRow = (popup: PricePopup) => PopupField

const HIGHEST_RATE = 100

/** A value as it was; it can't be changed. */
export const before =
  (label: string, field: Adjusted): PriceRow =>
  () => ({ key: former(field), label, show: whole })

/** A value to type. */
export const value =
  (label: string, field: Adjusted): PriceRow =>
  () => ({ key: field, label, show: whole, typed: true })

/** A value to type, with what it was in its caption: "现兑换积分1（ 20.00）". */
export const changed =
  (label: string, field: Adjusted): PriceRow =>
  popup => ({ ...value(`${label}${whole(popup.goodMsg[former(field)])}）`, field)(popup) })

/** The same for a price, with what is earned by it. */
export const priced =
  (label: string, field: Adjusted): PriceRow =>
  popup => ({ ...changed(label, field)(popup), note: popup.earned(field) })

/** The same for a price that shows as it was typed. */
export const plain =
  (label: string, field: Adjusted): PriceRow =>
  popup => ({ ...priced(label, field)(popup), show: shown => String(shown ?? 0) })

/** A figure at the head of a row. */
export const heading =
  (row: PriceRow): PriceRow =>
  popup => ({ ...row(popup), first: true })
/** What a level of a ladder begins at. */
export const levelFrom = (label: string, field: Adjusted): PriceRow => heading(changed(label, field))

/** A rate to type, with what it was in its caption. */
export const percent =
  (label: string, field: Adjusted): PriceRow =>
  popup => ({
    key: field,
    label: `${label}${popup.goodMsg[former(field)] || 0}%）`,
    show: shown => `${shown || 0}%`,
    typed: true,
  })

/** The same for a rate that counts in some organisations only. */
export const rate =
  (label: string, field: Adjusted): PriceRow =>
  popup => {
    const row = percent(label, field)(popup)
    return popup.showsRates ? row : { ...row, show: () => '--' }
  }

const ofCost =
  (figure: 'margin' | 'markup', label: string) =>
  (field: Adjusted): PriceRow =>
  popup => ({
    key: field,
    label,
    show: () => popup.percent(field, figure),
  })
export const margin = ofCost('margin', '毛利率')
export const markup = ofCost('markup', '加价率')

/** The popup in which a goods gets its new prices. */
export class PricePopup extends LinePopup<PriceOwner> {
  override readonly title = this.page.popupTitle
  protected override readonly leading = this.page.leading

  get settings(): VoucherSettings {
    return this.page.settingForm
  }

  /** A new line remembers what the goods' values were. */
  override start(): void {
    const { goodMsg: line } = this
    line.giftCount ||= 0
    if (!this.isNew) return
    for (const field of this.page.kept) line[former(field)] = line[field]
    line.sellWay = keyOf(line.sellWay)
    line.goodsId = line.id ?? line.goodsId
    delete line.id
  }

  protected override leave(): void {
    super.leave()
    this.settle()
  }
  protected fields(): PopupField[] {
    const rows = this.page.popupRows.map(row => row(this))
    return this.onlyReads ? rows.map(row => ({ ...row, typed: false })) : rows
  }

  protected override recompute(_changed: LineField): void {
    if (this.goodMsg.no) Object.assign(this.goodMsg, { stockCount: 0, amountYuan: 0 })
  }

  override settle(): void {
    for (const field of this.page.capped) {
      if (toNumber(this.goodMsg[field]) > HIGHEST_RATE) this.goodMsg[field] = HIGHEST_RATE
    }
  }

  /** Rates are those of a goods of its own, in more than one organisation or where its supplier lives by them. */
  get showsRates(): boolean {
    const { hasAll, merchants = [] } = this.page.form
    if (toNumber(this.goodMsg.smallGoodsId) !== 0) return false
    return Boolean(hasAll) || merchants.length > 1 || (merchants.length === 1 && isByRate(this.goodMsg))
  }

  /** What a price earns says what the goods costs. */
  percent(field: Adjusted, figure: 'margin' | 'markup'): string {
    return hidesPrice('PURCHASE_PRICE') ? HIDDEN : `${priceFigure(this.goodMsg, field, figure)}%`
  }
  earned(field: Adjusted): string {
    return this.page.showsMargin ? `（${this.percent(field, 'margin')}）` : `[${this.percent(field, 'markup')}]`
  }

  override choices(): PopupChoice[] {
    const { newPurchasePrice, goodsPurchasePrice, stockCost } = this.goodMsg
    return [
      { label: '末次进价', text: wholePrice(newPurchasePrice, 'PURCHASE_PRICE') },
      { label: '档案进价', text: wholePrice(goodsPurchasePrice, 'PURCHASE_PRICE') },
      { label: '成本均价', text: wholePrice(stockCost, 'COST_PRICE') },
    ]
  }
}
