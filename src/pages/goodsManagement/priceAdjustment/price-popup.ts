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

/** What `PricePopup` needs from the screen whose lines it edits. */
export interface PriceOwner extends LineOwner {
  form: VoucherHeader
  popupTitle: string
  popupRows: readonly PriceRow[]
  /** The field that has the focus when the popup opens. */
  leading?: Adjusted | undefined
  /** Fields whose current values a new line also stores as the old values. */
  kept: readonly Adjusted[]
  /** Rates that can't exceed 100 %. */
  capped: readonly Adjusted[]
  /** Whether the margin is shown next to a price. Otherwise the markup is shown. */
  showsMargin: boolean
}

/** Creates a field of the popup. It is called again after every key, because the texts depend on the line's values. */
export type PriceRow = (popup: PricePopup) => PopupField

const HIGHEST_RATE = 100

/** Creates a read-only field for the old value. */
export const before =
  (label: string, field: Adjusted): PriceRow =>
  () => ({ key: former(field), label, show: whole })

/** Creates an editable field for the new value. */
export const value =
  (label: string, field: Adjusted): PriceRow =>
  () => ({ key: field, label, show: whole, typed: true })

/** Creates an editable field with the old value in its caption, such as "现兑换积分1（ 20.00）". */
export const changed =
  (label: string, field: Adjusted): PriceRow =>
  popup => ({ ...value(`${label}${whole(popup.goodMsg[former(field)])}）`, field)(popup) })

/** Creates an editable field for a price, with the old price in its caption and the margin or markup next to it. */
export const priced =
  (label: string, field: Adjusted): PriceRow =>
  popup => ({ ...changed(label, field)(popup), note: popup.earned(field) })

/** Creates the same field as `changedPriceRow`, but shows the price as it was typed, without formatting. */
export const plain =
  (label: string, field: Adjusted): PriceRow =>
  popup => ({ ...priced(label, field)(popup), show: shown => String(shown ?? 0) })

/** Makes a field start a new row of the popup. */
export const heading =
  (row: PriceRow): PriceRow =>
  popup => ({ ...row(popup), first: true })
/** Creates the field for the quantity or amount from which a price level applies. */
export const levelFrom = (label: string, field: Adjusted): PriceRow => heading(changed(label, field))

/** Creates an editable field for a percentage, with the old one in its caption. */
export const percent =
  (label: string, field: Adjusted): PriceRow =>
  popup => ({
    key: field,
    label: `${label}${popup.goodMsg[former(field)] || 0}%）`,
    show: shown => `${shown || 0}%`,
    typed: true,
  })

/** Creates an editable field for a deduction rate. It shows "--" if the line has no such rates. */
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

/** The line popup of documents that change prices. */
export class PricePopup extends LinePopup<PriceOwner> {
  override readonly title = this.page.popupTitle
  protected override readonly leading = this.page.leading

  get settings(): VoucherSettings {
    return this.page.settingForm
  }

  /** Stores the product's current values in a new line as the old values. */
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

  /**
   * Whether the line shows deduction rates. Packages have none. If the document is for a single organisation, only products whose supplier
   * is paid by such a rate have them.
   */
  get showsRates(): boolean {
    const { hasAll, merchants = [] } = this.page.form
    if (toNumber(this.goodMsg.smallGoodsId) !== 0) return false
    return Boolean(hasAll) || merchants.length > 1 || (merchants.length === 1 && isByRate(this.goodMsg))
  }

  /** Returns the margin or markup of a price. Both are hidden if the user may not see purchase prices, because they would reveal them. */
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
