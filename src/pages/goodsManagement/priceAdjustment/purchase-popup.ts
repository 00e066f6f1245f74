import { $calculate } from '@/common/calculate'
import { formatTwoToFourDecimals, toNumber } from '@/common/number-format'
import { isPriceHidden, type PriceKind } from '@/common/session'
import { type GoodsLine, getEnumKey, type VoucherSettings } from '@/common/voucher'
import type { ChoiceField, LineField } from '@/documents/goods/line-popup'
import { openDialog } from '@/platform/dialogs'
import { toast } from '@/platform/overlay'
import { SelectSupplier } from '@/select-model'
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

/** Returns the allowed price increase in percent if the line's purchase price has risen by more. Otherwise, the result is undefined. */
export function getExceededPriceIncreaseLimit(line: GoodsLine, settings: VoucherSettings): number | undefined {
  const { maxIncrease } = getPurchasePriceRule(line, settings)
  const oldPrice = toNumber(line.oldPurchasePrice)
  const newPrice = toNumber(line.purchasePrice)
  const hasLimit = maxIncrease > 0 && oldPrice !== 0
  if (!hasLimit || newPrice <= oldPrice) return undefined

  const highestPrice = $calculate.jia(oldPrice, $calculate.cheng(oldPrice, maxIncrease / 100))
  return newPrice > highestPrice ? maxIncrease : undefined
}

/**
 * Defines the popup's field for the purchase price. Users can type in it if the settings allow that and `isPurchasable` returns true. Pass
 * `priceKind` to hide the price from users who may not see purchase prices.
 */
export const definePurchasePriceField =
  (
    isPurchasable: (line: GoodsLine) => boolean = () => true,
    priceKind: PriceKind | null = null,
  ): PriceFieldDefinition =>
  popup => {
    const { goodMsg: line, settings } = popup
    const { isTypingAllowed } = getPurchasePriceRule(line, settings)
    const isEditable = isPurchasable(line) && isTypingAllowed && !isPriceHidden(priceKind)
    // Only an editable field has the old price in its label, so the label never reveals a price that is hidden from the user.
    const label = isEditable ? `现进货价（  ${formatTwoToFourDecimals(line.oldPurchasePrice)}）` : '现进货价'
    return { key: 'purchasePrice', label, format: formatTwoToFourDecimals, isEditable, priceKind }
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

  protected override checkAndCorrectLineValues(): string | undefined {
    return this.resetPriceIfRaisedTooFar()
  }
  /** If the user has typed a purchase price above the allowed increase, restores the old price and returns the validation error. */
  private resetPriceIfRaisedTooFar(): string | undefined {
    const isTyped = toNumber(this.goodMsg.purchasePrice) !== toNumber(this.lastPriceSetByApp)
    if (!isTyped) return undefined

    const exceededLimit = getExceededPriceIncreaseLimit(this.goodMsg, this.settings)
    if (exceededLimit === undefined) return undefined

    this.goodMsg.purchasePrice = this.goodMsg.oldPurchasePrice
    return `该商品的采购单价高于进货价调整比例${exceededLimit}%`
  }

  override getChoiceFields(): ChoiceField[] {
    if (!this.page.form.havePurchasePrice) return super.getChoiceFields()
    const { supplierName, goodsType, sellWay } = this.goodMsg
    const isPurchased = getEnumKey(goodsType) !== 'COMBINATION' && getEnumKey(sellWay) === 'NORMAL'
    const openPicker = isPurchased && !this.isReadOnly ? () => this.pickSupplier() : undefined
    return [...super.getChoiceFields(), { label: '供应商', text: supplierName ?? '', openPicker }]
  }

  /** Lets the user choose the line's supplier. The supplier's price for the product becomes the purchase price. */
  private async pickSupplier(): Promise<void> {
    const { hasAll, merchants = [] } = this.page.form
    const supplier = await openDialog(SelectSupplier, {
      type: 'tiaojia',
      goodId: this.goodMsg.goodsId,
      orgRange: hasAll ? ALL_ORGANISATIONS : CHOSEN_ORGANISATIONS,
      orgId: hasAll ? '' : merchants.map(({ merchantId }) => merchantId).join(','),
    })
    if (!supplier) return

    // Reset the price first, so that a typed price that has risen too far isn't stored in `ownPrice` below. The user only has to know this
    // if no supplier's price replaces the typed one.
    const hasSupplierPrice = toNumber(supplier.purchasePrice) !== 0
    const error = this.resetPriceIfRaisedTooFar()
    if (error && !hasSupplierPrice) toast(error)

    // If this supplier has no price, restore the price that the line had before a supplier's price replaced it.
    const { goodMsg: line } = this
    const ownPrice = line.ownPrice ?? line.purchasePrice ?? 0
    const newPrice = hasSupplierPrice ? supplier.purchasePrice : ownPrice
    this.lastPriceSetByApp = newPrice
    Object.assign(line, {
      supplierId: supplier.supplierId ?? supplier.id,
      supplierNo: supplier.supplierNo ?? supplier.no,
      supplierName: supplier.supplierName ?? supplier.name,
      supplierType: getEnumKey(supplier.supplierType ?? supplier.type),
      purchasePrice: newPrice,
      ownPrice,
    })
  }
}
