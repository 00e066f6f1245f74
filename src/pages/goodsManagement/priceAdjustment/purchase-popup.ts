import { add, multiply } from '@/common/calculate'
import { formatTwoToFourDecimals, toNumber } from '@/common/number-format'
import { isPriceHidden, type PriceKind } from '@/common/session'
import { type GoodsLine, getEnumKey, type VoucherSettings } from '@/common/voucher'
import type { LineField, LineText } from '@/documents/goods/line-popup'
import { openDialog } from '@/platform/dialogs'
import { toast } from '@/platform/overlay'
import { SelectSupplier, type SupplierRow } from '@/select-model'
import { ALL_ORGANISATIONS, CHOSEN_ORGANISATIONS } from './adjustable-fields'
import { type PriceFieldDefinition, PricePopup } from './price-popup'

interface PurchasePriceRule {
  /** Whether users can type the purchase price. */
  isTypingAllowed: boolean
  /** By how many percent users can raise the price. With 0 percent, there is no limit. */
  maxIncrease: number
}

/** Returns the rule for a product's purchase price. The settings contain one rule for fresh products, and one for all others. */
function getPurchasePriceRule({ hasFresh }: GoodsLine, settings: VoucherSettings): PurchasePriceRule {
  const { improveAdjustEnable, improveAdjustPrice, improveNormalAdjustEnable, improveNormalAdjustPrice } = settings
  if (hasFresh) return { isTypingAllowed: Boolean(improveAdjustEnable), maxIncrease: toNumber(improveAdjustPrice) }
  return { isTypingAllowed: Boolean(improveNormalAdjustEnable), maxIncrease: toNumber(improveNormalAdjustPrice) }
}

/** Whether users can type purchase prices at all: for fresh products, other products, or both. */
export const canTypePurchasePrices = (settings: VoucherSettings): boolean =>
  [true, false].some(hasFresh => getPurchasePriceRule({ hasFresh }, settings).isTypingAllowed)

/** Returns the highest allowed increase in percent if the line's purchase price has risen by more. Otherwise, the result is undefined. */
export function getExceededPriceIncreaseLimit(line: GoodsLine, settings: VoucherSettings): number | undefined {
  const { maxIncrease } = getPurchasePriceRule(line, settings)
  const oldPrice = toNumber(line.oldPurchasePrice)
  const newPrice = toNumber(line.purchasePrice)
  const hasLimit = maxIncrease > 0 && oldPrice !== 0
  const hasRisen = newPrice > oldPrice
  if (!hasLimit || !hasRisen) return undefined

  const allowedIncrease = multiply(oldPrice, maxIncrease / 100)
  const highestPrice = add(oldPrice, allowedIncrease)
  return newPrice > highestPrice ? maxIncrease : undefined
}

interface PurchasePriceFieldOptions {
  /** Whether the product has a purchase price that can be changed. */
  hasPurchasePrice?: (line: GoodsLine) => boolean
  /** "PURCHASE_PRICE" hides the price from users who may not see purchase prices. */
  priceKind?: PriceKind | null
}

/** Defines the field for the purchase price. If the user can type in the field, its caption contains the old price. */
export function definePurchasePriceField(options: PurchasePriceFieldOptions = {}): PriceFieldDefinition {
  // by default, all products have a purchase price, and everybody sees it
  const { hasPurchasePrice = () => true, priceKind = null } = options
  return ({ goodMsg: line, settings }) => {
    const field = { key: 'purchasePrice', format: formatTwoToFourDecimals, priceKind } as const
    // the settings decide whether users can type purchase prices
    const { isTypingAllowed } = getPurchasePriceRule(line, settings)
    const isEditable = isTypingAllowed && hasPurchasePrice(line) && !isPriceHidden(priceKind)
    if (!isEditable) return { ...field, label: '现进货价', isEditable }

    const oldPrice = formatTwoToFourDecimals(line.oldPurchasePrice)
    return { ...field, label: `现进货价（  ${oldPrice}）`, isEditable }
  }
}

/** The line popup of documents that can change purchase prices and suppliers. */
export class PurchasePopup extends PricePopup {
  /**
   * The purchase price with which the popup opened, or the one that the app has set when the user chose a supplier. Any other price
   * counts as typed by the user. The maximum increase only applies to typed prices.
   */
  private lastPriceSetByApp = this.goodMsg.purchasePrice

  protected override recalculateFields(changed: LineField): void {
    super.recalculateFields(changed)
    if (changed === 'purchasePrice') this.goodMsg.ownPrice = null
  }

  /** Restores the old purchase price if the user has typed one above the allowed increase. */
  protected override checkAndCorrectLineValues(): string | undefined {
    const error = this.findPriceIncreaseError()
    if (error) this.goodMsg.purchasePrice = this.goodMsg.oldPurchasePrice
    return error
  }
  /** Returns the validation error if the user has typed a purchase price above the allowed increase. */
  private findPriceIncreaseError(): string | undefined {
    const { goodMsg: line } = this
    const isTyped = toNumber(line.purchasePrice) !== toNumber(this.lastPriceSetByApp)
    const exceededLimit = getExceededPriceIncreaseLimit(line, this.settings)
    if (!isTyped || exceededLimit === undefined) return undefined
    return `该商品的采购单价高于进货价调整比例${exceededLimit}%`
  }

  override getLineTexts(): LineText[] {
    if (!this.page.form.havePurchasePrice) return super.getLineTexts()
    const { supplierName, goodsType, sellWay } = this.goodMsg
    const isPurchased = getEnumKey(goodsType) !== 'COMBINATION' && getEnumKey(sellWay) === 'NORMAL'
    const openPicker = isPurchased && !this.isReadOnly ? () => this.pickSupplier() : undefined
    return [...super.getLineTexts(), { label: '供应商', text: supplierName ?? '', openPicker }]
  }

  /**
   * Lets the user choose the line's supplier. The supplier's price for the product becomes the purchase price. If the supplier has none,
   * the line gets back its own price.
   */
  private async pickSupplier(): Promise<void> {
    const supplier = await this.openPickerForProductSuppliers()
    if (!supplier) return

    const { goodMsg: line } = this
    const priceError = this.findPriceIncreaseError()
    const validPrice = priceError ? line.oldPurchasePrice : line.purchasePrice
    // the last price that didn't come from a supplier; the stored `ownPrice` is removed when the user types another price
    const ownPrice = line.ownPrice ?? validPrice ?? 0

    if (toNumber(supplier.purchasePrice) !== 0) {
      this.setSupplier(supplier, { purchasePrice: supplier.purchasePrice, ownPrice })
      return
    }
    if (priceError) toast(priceError)
    this.setSupplier(supplier, { purchasePrice: ownPrice, ownPrice })
  }
  /** Lets the user choose one of the product's suppliers. The list also shows their purchase prices. */
  private openPickerForProductSuppliers(): Promise<SupplierRow | undefined> {
    const { hasAll, merchants = [] } = this.page.form
    return openDialog(SelectSupplier, {
      // lists the suppliers of one product
      type: 'tiaojia',
      goodId: this.goodMsg.goodsId,
      orgRange: hasAll ? ALL_ORGANISATIONS : CHOSEN_ORGANISATIONS,
      orgId: hasAll ? '' : merchants.map(({ merchantId }) => merchantId).join(','),
    })
  }
  private setSupplier(supplier: SupplierRow, prices: Pick<GoodsLine, 'purchasePrice' | 'ownPrice'>): void {
    Object.assign(this.goodMsg, getSupplierFields(supplier), prices)
    // the user hasn't typed this price, so it may be above the allowed increase
    this.lastPriceSetByApp = prices.purchasePrice
  }
}

/** Returns the line's fields for a supplier. In a list of one product's suppliers, they have the same names as in a line. */
const getSupplierFields = (supplier: SupplierRow) => ({
  supplierId: supplier.supplierId ?? supplier.id,
  supplierNo: supplier.supplierNo ?? supplier.no,
  supplierName: supplier.supplierName ?? supplier.name,
  supplierType: getEnumKey(supplier.supplierType ?? supplier.type),
})
