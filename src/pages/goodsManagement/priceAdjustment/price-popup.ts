import { formatExact, formatExactPrice, HIDDEN_PRICE, toNumber } from '@/common/number-format'
import { isPriceHidden } from '@/common/session'
import { getEnumKey, type VoucherHeader, type VoucherSettings } from '@/common/voucher'
import {
  type LineField,
  type LineOwner,
  LinePopup,
  type PopupChoice,
  type PopupField,
} from '@/documents/goods/line-popup'
import { type AdjustableField, calculateProfitPercent, getOldField, isPaidByRate } from './adjusted'

/** What `PricePopup` needs from the screen whose lines it edits. */
export interface PriceOwner extends LineOwner {
  form: VoucherHeader
  popupTitle: string
  popupRows: readonly PriceRow[]
  /** The field that has the focus when the popup opens. */
  initialField?: AdjustableField | undefined
  /** Fields whose current values a new line also stores as the old values. */
  rememberedFields: readonly AdjustableField[]
  /** Rates that can't exceed 100 %. */
  cappedRates: readonly AdjustableField[]
  /** Whether the margin is shown next to a price. Otherwise the markup is shown. */
  showsMargin: boolean
}

/** Creates a field of the popup. It is called again after every key, because the texts depend on the line's values. */
export type PriceRow = (popup: PricePopup) => PopupField

const HIGHEST_RATE = 100

/** Creates a read-only field for the old value. */
export const oldValueRow =
  (label: string, field: AdjustableField): PriceRow =>
  () => ({ key: getOldField(field), label, show: formatExact })

/** Creates an editable field for the new value. */
export const value =
  (label: string, field: AdjustableField): PriceRow =>
  () => ({ key: field, label, show: formatExact, typed: true })

/** Creates an editable field with the old value in its caption, such as "现兑换积分1（ 20.00）". */
export const changedValueRow =
  (label: string, field: AdjustableField): PriceRow =>
  popup => ({ ...value(`${label}${formatExact(popup.goodMsg[getOldField(field)])}）`, field)(popup) })

/** Creates an editable field for a price, with the old price in its caption and the margin or markup next to it. */
export const changedPriceRow =
  (label: string, field: AdjustableField): PriceRow =>
  popup => ({ ...changedValueRow(label, field)(popup), note: popup.getProfitNote(field) })

/** Creates the same field as `changedPriceRow`, but shows the price as it was typed, without formatting. */
export const plainPriceRow =
  (label: string, field: AdjustableField): PriceRow =>
  popup => ({ ...changedPriceRow(label, field)(popup), show: shown => String(shown ?? 0) })

/** Makes a field start a new row of the popup. */
export const startNewRow =
  (row: PriceRow): PriceRow =>
  popup => ({ ...row(popup), first: true })
/** Creates the field for the quantity or amount from which a price level applies. */
export const thresholdRow = (label: string, field: AdjustableField): PriceRow =>
  startNewRow(changedValueRow(label, field))

/** Creates an editable field for a percentage, with the old one in its caption. */
export const percentRow =
  (label: string, field: AdjustableField): PriceRow =>
  popup => ({
    key: field,
    label: `${label}${popup.goodMsg[getOldField(field)] || 0}%）`,
    show: shown => `${shown || 0}%`,
    typed: true,
  })

/** Creates an editable field for a deduction rate. It shows "--" if the line has no such rates. */
export const rateRow =
  (label: string, field: AdjustableField): PriceRow =>
  popup => {
    const row = percentRow(label, field)(popup)
    return popup.showsRates ? row : { ...row, show: () => '--' }
  }

const createProfitRow =
  (profitKind: 'margin' | 'markup', label: string) =>
  (field: AdjustableField): PriceRow =>
  popup => ({
    key: field,
    label,
    show: () => popup.formatProfitPercent(field, profitKind),
  })
export const marginRow = createProfitRow('margin', '毛利率')
export const markupRow = createProfitRow('markup', '加价率')

/** The line popup of documents that change prices. */
export class PricePopup extends LinePopup<PriceOwner> {
  override readonly title = this.page.popupTitle
  protected override readonly initialField = this.page.initialField

  get settings(): VoucherSettings {
    return this.page.settingForm
  }

  /** Stores the product's current values in a new line as the old values. */
  override start(): void {
    const { goodMsg: line } = this
    line.giftCount ||= 0
    if (!this.isNew) return
    for (const field of this.page.rememberedFields) line[getOldField(field)] = line[field]
    line.sellWay = getEnumKey(line.sellWay)
    line.goodsId = line.id ?? line.goodsId
    delete line.id
  }

  protected override leaveField(): void {
    super.leaveField()
    this.reconcileAmounts()
  }
  protected getNumberFields(): PopupField[] {
    const rows = this.page.popupRows.map(row => row(this))
    return this.isReadOnly ? rows.map(row => ({ ...row, typed: false })) : rows
  }

  protected override recompute(_changed: LineField): void {
    if (this.goodMsg.no) Object.assign(this.goodMsg, { stockCount: 0, amountYuan: 0 })
  }

  override reconcileAmounts(): void {
    for (const field of this.page.cappedRates) {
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
    return Boolean(hasAll) || merchants.length > 1 || (merchants.length === 1 && isPaidByRate(this.goodMsg))
  }

  /** Returns the margin or markup of a price. Both are hidden if the user may not see purchase prices, because they would reveal them. */
  formatProfitPercent(field: AdjustableField, profitKind: 'margin' | 'markup'): string {
    return isPriceHidden('PURCHASE_PRICE')
      ? HIDDEN_PRICE
      : `${calculateProfitPercent(this.goodMsg, field, profitKind)}%`
  }
  getProfitNote(field: AdjustableField): string {
    return this.page.showsMargin
      ? `（${this.formatProfitPercent(field, 'margin')}）`
      : `[${this.formatProfitPercent(field, 'markup')}]`
  }

  override getChoiceFields(): PopupChoice[] {
    const { newPurchasePrice, goodsPurchasePrice, stockCost } = this.goodMsg
    return [
      { label: '末次进价', text: formatExactPrice(newPurchasePrice, 'PURCHASE_PRICE') },
      { label: '档案进价', text: formatExactPrice(goodsPurchasePrice, 'PURCHASE_PRICE') },
      { label: '成本均价', text: formatExactPrice(stockCost, 'COST_PRICE') },
    ]
  }
}
