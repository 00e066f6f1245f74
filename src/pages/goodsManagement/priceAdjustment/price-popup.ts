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
  /** Fields whose current values a new line also stores as old values, for example `price` as `oldPrice`. */
  rememberedFields: readonly AdjustableField[]
  /** The deduction rates that can't exceed 100 %. */
  cappedRates: readonly AdjustableField[]
  /** Whether the margin is shown next to each price. Otherwise, the markup is shown. */
  showsMargin: boolean
}

/** Creates a field of the popup. Called again after every key, because the field's texts depend on the line's values. */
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

/** Creates an editable field for a price that is shown exactly as it was typed, without formatting. */
export const plainPriceRow =
  (label: string, field: AdjustableField): PriceRow =>
  popup => ({ ...changedPriceRow(label, field)(popup), show: shown => String(shown ?? 0) })

/** Returns the same field, but at the start of a new row of the popup. */
export const startNewRow =
  (createField: PriceRow): PriceRow =>
  popup => ({ ...createField(popup), first: true })
/** Creates an editable field for the quantity or amount from which a price level applies. */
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

/** Creates an editable field for a deduction rate, the percentage of the sales that the store keeps. Shows "--" if the line has none. */
export const rateRow =
  (label: string, field: AdjustableField): PriceRow =>
  popup => {
    const percentField = percentRow(label, field)(popup)
    return popup.showsRates ? percentField : { ...percentField, show: () => '--' }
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

  /** In a new line, stores the product's current values as the old values. */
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
    const fields = this.page.popupRows.map(createField => createField(this))
    return this.isReadOnly ? fields.map(field => ({ ...field, typed: false })) : fields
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
   * Whether deduction rates are shown. Packages and price levels have none. In a document for a single organisation, they are only shown
   * for products whose supplier gets a share of the sales.
   */
  get showsRates(): boolean {
    const { hasAll, merchants = [] } = this.page.form
    if (toNumber(this.goodMsg.smallGoodsId) !== 0) return false
    return Boolean(hasAll) || merchants.length > 1 || (merchants.length === 1 && isPaidByRate(this.goodMsg))
  }

  /** Returns the margin or markup of a price. Hidden from users who may not see purchase prices, because it would reveal them. */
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
