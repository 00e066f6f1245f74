import { $calculate } from '@/common/calculate'
import { formatTwoToFourDecimals, toNumber } from '@/common/number-format'
import { isPriceHidden, type PriceKind } from '@/common/session'
import { type GoodsLine, getEnumKey, type VoucherSettings } from '@/common/voucher'
import type { ChoiceField, LineField } from '@/documents/goods/line-popup'
import { openDialog } from '@/platform/dialogs'
import { toast } from '@/platform/overlay'
import { SelectSupplier } from '@/select-model'
import { type PriceFieldDefinition, PricePopup } from './price-popup'

/**
 * Returns the settings for a product's purchase price: whether users can type it, and by how many percent they can raise it. With 0
 * percent, they can raise it without a limit. Fresh products have their own settings.
 */
const getPurchasePriceRule = ({ hasFresh }: GoodsLine, settings: VoucherSettings) =>
  hasFresh
    ? { typed: Boolean(settings.improveAdjustEnable), rise: toNumber(settings.improveAdjustPrice) }
    : { typed: Boolean(settings.improveNormalAdjustEnable), rise: toNumber(settings.improveNormalAdjustPrice) }

/** Whether users can type purchase prices at all: for fresh products, other products, or both. */
export const canTypePurchasePrices = (settings: VoucherSettings): boolean =>
  [true, false].some(hasFresh => getPurchasePriceRule({ hasFresh }, settings).typed)

/** Returns the allowed price increase in percent if the line's purchase price has risen by more. Otherwise, the result is undefined. */
export function getExceededPriceIncreaseLimit(line: GoodsLine, settings: VoucherSettings): number | undefined {
  const { rise } = getPurchasePriceRule(line, settings)
  const [price, old] = [toNumber(line.purchasePrice), toNumber(line.oldPurchasePrice)]
  const highest = $calculate.jia(old, $calculate.cheng(old, rise / 100))
  return rise > 0 && old !== 0 && price > old && price > highest ? rise : undefined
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
    const isEditable = isPurchasable(line) && getPurchasePriceRule(line, settings).typed && !isPriceHidden(priceKind)
    const label = isEditable ? `现进货价（  ${formatTwoToFourDecimals(line.oldPurchasePrice)}）` : '现进货价'
    return { key: 'purchasePrice', label, format: formatTwoToFourDecimals, isEditable, priceKind }
  }

/** The line popup of documents that can change purchase prices and suppliers. */
export class PurchasePopup extends PricePopup {
  /**
   * The last purchase price that the user didn't type in this popup, such as the chosen supplier's price. The maximum increase only applies
   * to typed prices.
   */
  private untypedPrice = this.goodMsg.purchasePrice

  protected override recalculateFields(changed: LineField): void {
    super.recalculateFields(changed)
    if (changed === 'purchasePrice') this.goodMsg.ownPrice = null
  }

  protected override validateLineValues(): string | undefined {
    const typed = toNumber(this.goodMsg.purchasePrice) !== toNumber(this.untypedPrice)
    const rise = typed ? getExceededPriceIncreaseLimit(this.goodMsg, this.settings) : undefined
    if (rise === undefined) return undefined
    this.goodMsg.purchasePrice = this.goodMsg.oldPurchasePrice
    return `该商品的采购单价高于进货价调整比例${rise}%`
  }

  override getChoiceFields(): ChoiceField[] {
    if (!this.page.form.havePurchasePrice) return super.getChoiceFields()
    const { supplierName, goodsType, sellWay } = this.goodMsg
    const bought = getEnumKey(goodsType) !== 'COMBINATION' && getEnumKey(sellWay) === 'NORMAL'
    const openPicker = bought && !this.isReadOnly ? () => this.pickSupplier() : undefined
    return [...super.getChoiceFields(), { label: '供应商', text: supplierName ?? '', openPicker }]
  }

  private async pickSupplier(): Promise<void> {
    const { hasAll, merchants = [] } = this.page.form
    const row = await openDialog(SelectSupplier, {
      type: 'tiaojia',
      goodId: this.goodMsg.goodsId,
      orgRange: hasAll ? 2 : 1,
      orgId: hasAll ? '' : merchants.map(({ merchantId }) => merchantId).join(','),
    })
    if (!row) return
    const { supplierId = row.id, supplierNo = row.no, supplierName = row.name, purchasePrice } = row
    const supplierType = getEnumKey(row.supplierType ?? row.type)
    const { goodMsg: line } = this
    // `validateLineValues` also resets a typed price that has risen too far, so that it isn't stored in `ownPrice` below.
    const error = this.validateLineValues()
    if (error && !toNumber(purchasePrice)) toast(error)
    // If this supplier has no price, restore the price that the line had before a supplier's price replaced it.
    const ownPrice = line.ownPrice ?? line.purchasePrice ?? 0
    this.untypedPrice = toNumber(purchasePrice) ? purchasePrice : ownPrice
    Object.assign(line, {
      supplierId,
      supplierNo,
      supplierName,
      supplierType,
      purchasePrice: this.untypedPrice,
      ownPrice,
    })
  }
}
