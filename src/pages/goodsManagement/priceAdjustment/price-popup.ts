import { formatExactPrice, formatTwoToFourDecimals, HIDDEN_PRICE, toNumber } from '@/common/number-format'
import { isPriceHidden } from '@/common/session'
import { getEnumKey, type VoucherHeader, type VoucherSettings } from '@/common/voucher'
import {
  type LineField,
  type LineOwner,
  LinePopup,
  type LineText,
  type NumberField,
} from '@/documents/goods/line-popup'
import { type AdjustableField, calculateProfitPercent, getOldField, hasDeductionRate } from './adjustable-fields'

/** What `PricePopup` needs from the screen whose lines it edits. */
export interface PricePopupOwner extends LineOwner {
  form: VoucherHeader
  popupTitle: string
  popupFields: readonly PriceFieldDefinition[]
  initiallyFocusedField?: AdjustableField | undefined
  /** The fields whose initial values are copied to the "old" fields of a new line, for example `price` to `oldPrice`. */
  fieldsWithOldValue: readonly AdjustableField[]
  /** The deduction rates that the popup limits to 100%. */
  cappedRates: readonly AdjustableField[]
  /** Whether the margin is shown next to each price. Otherwise, the markup is shown. */
  showsMargin: boolean
}

/**
 * A function that defines a field of the popup. Called again after every keystroke, because the field's texts depend on the line's values.
 */
export type PriceFieldDefinition = (popup: PricePopup) => NumberField

const HIGHEST_RATE = 100

/** Defines a read-only field for the old value. */
export const defineOldValueField =
  (label: string, field: AdjustableField): PriceFieldDefinition =>
  () => ({ key: getOldField(field), label, format: formatTwoToFourDecimals })

export const defineNewValueField =
  (label: string, field: AdjustableField): PriceFieldDefinition =>
  () => ({ key: field, label, format: formatTwoToFourDecimals, isEditable: true })

/** Defines an editable field with the old value in its label: "现会员价（{old}）" becomes "现会员价（20.00）". */
export const defineComparedValueField =
  (label: string, field: AdjustableField): PriceFieldDefinition =>
  popup => {
    const oldValue = formatTwoToFourDecimals(popup.goodMsg[getOldField(field)])
    return defineNewValueField(label.replace('{old}', oldValue), field)(popup)
  }

/** Defines an editable field for a price, with the old price in its label and the margin or markup next to it. */
export const defineComparedPriceField =
  (label: string, field: AdjustableField): PriceFieldDefinition =>
  popup => ({ ...defineComparedValueField(label, field)(popup), note: popup.getProfitNote(field) })

/** Defines an editable field for a price that is shown exactly as it was typed, without formatting. */
export const defineUnformattedPriceField =
  (label: string, field: AdjustableField): PriceFieldDefinition =>
  popup => ({ ...defineComparedPriceField(label, field)(popup), format: shown => String(shown ?? 0) })

export const placeInNewRow =
  (createField: PriceFieldDefinition): PriceFieldDefinition =>
  popup => ({ ...createField(popup), isFirstInRow: true })
/** Defines an editable field for the minimum quantity or amount of a quantity tier. */
export const defineTierThresholdField = (label: string, field: AdjustableField): PriceFieldDefinition =>
  placeInNewRow(defineComparedValueField(label, field))

/** Defines an editable field for a percentage, with the old one in its label: "现折扣率（{old}）" becomes "现折扣率（5%）". */
export const definePercentageField =
  (label: string, field: AdjustableField): PriceFieldDefinition =>
  popup => {
    const oldPercentage = popup.goodMsg[getOldField(field)] || 0
    return {
      key: field,
      label: label.replace('{old}', `${oldPercentage}%`),
      format: percentage => `${percentage || 0}%`,
      isEditable: true,
    }
  }

/** Defines an editable field for a deduction rate, the percentage of the sales that the store keeps. Shows "--" if the line has none. */
export const defineDeductionRateField =
  (label: string, field: AdjustableField): PriceFieldDefinition =>
  popup => {
    const percentField = definePercentageField(label, field)(popup)
    return popup.showsDeductionRates ? percentField : { ...percentField, format: () => '--' }
  }

const createProfitFieldFactory =
  (profitKind: 'margin' | 'markup', label: string) =>
  (field: AdjustableField): PriceFieldDefinition =>
  popup => ({
    key: field,
    label,
    format: () => popup.formatProfitPercent(field, profitKind),
  })
export const defineMarginField = createProfitFieldFactory('margin', '毛利率')
export const defineMarkupField = createProfitFieldFactory('markup', '加价率')

/** The line popup of documents that change prices. */
export class PricePopup extends LinePopup<PricePopupOwner> {
  override readonly title = this.page.popupTitle
  protected override readonly initialField = this.page.initiallyFocusedField

  get settings(): VoucherSettings {
    return this.page.settingForm
  }

  /** Prepares the line for the popup. A chosen product becomes a new line, which stores the product's current values as the old values. */
  override setInitialValues(): void {
    const { goodMsg: line } = this
    line.giftCount ||= 0
    if (!this.isAddingLine) return

    for (const field of this.page.fieldsWithOldValue) line[getOldField(field)] = line[field]
    line.sellWay = getEnumKey(line.sellWay)
    // `id` is still that of the product; a new line has none until it is saved
    line.goodsId = line.id ?? line.goodsId
    delete line.id
  }

  protected override commitFieldBeforeFocusChange(): void {
    super.commitFieldBeforeFocusChange()
    this.correctInconsistentValues()
  }
  protected getNumberFields(): NumberField[] {
    const fields = this.page.popupFields.map(createField => createField(this))
    return this.isReadOnly ? fields.map(field => ({ ...field, isEditable: false })) : fields
  }

  protected override recalculateFields(_changed: LineField): void {
    if (this.goodMsg.no) Object.assign(this.goodMsg, { stockCount: 0, amountYuan: 0 })
  }

  override correctInconsistentValues(): void {
    for (const field of this.page.cappedRates) {
      if (toNumber(this.goodMsg[field]) > HIGHEST_RATE) this.goodMsg[field] = HIGHEST_RATE
    }
  }

  /**
   * Whether deduction rates are shown. Packages and grades (see `smallGoodsId`) have none. If the document is for a single organisation,
   * the rates are only shown for products whose supplier gets a share of the sales.
   */
  get showsDeductionRates(): boolean {
    const isPackageOrGrade = toNumber(this.goodMsg.smallGoodsId) !== 0
    if (isPackageOrGrade) return false
    const { hasAll, merchants = [] } = this.page.form
    if (hasAll || merchants.length > 1) return true
    return merchants.length === 1 && hasDeductionRate(this.goodMsg)
  }

  /**
   * Returns the margin or markup of a price. Users who may not see purchase prices only see a placeholder, because they could calculate the
   * purchase price from the percentage.
   */
  formatProfitPercent(field: AdjustableField, profitKind: 'margin' | 'markup'): string {
    if (isPriceHidden('PURCHASE_PRICE')) return HIDDEN_PRICE
    return `${calculateProfitPercent(this.goodMsg, field, profitKind)}%`
  }
  /** Returns the note next to a price: its margin, such as "（20%）", or its markup, such as "[25%]". */
  getProfitNote(field: AdjustableField): string {
    return this.page.showsMargin
      ? `（${this.formatProfitPercent(field, 'margin')}）`
      : `[${this.formatProfitPercent(field, 'markup')}]`
  }

  override getLineTexts(): LineText[] {
    const { newPurchasePrice, goodsPurchasePrice, stockCost } = this.goodMsg
    return [
      { label: '末次进价', text: formatExactPrice(newPurchasePrice, 'PURCHASE_PRICE') },
      { label: '档案进价', text: formatExactPrice(goodsPurchasePrice, 'PURCHASE_PRICE') },
      { label: '成本均价', text: formatExactPrice(stockCost, 'COST_PRICE') },
    ]
  }
}
