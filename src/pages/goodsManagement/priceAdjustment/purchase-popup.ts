import { $calculate } from '@/common/calculate'
import { toNumber, whole } from '@/common/number-format'
import { hidesPrice, type PriceKind } from '@/common/session'
import { type GoodsLine, keyOf, type VoucherSettings } from '@/common/voucher'
import type { LineField, PopupChoice } from '@/documents/goods/line-popup'
import { open } from '@/platform/dialogs'
import { toast } from '@/platform/overlay'
import { SelectSupplier } from '@/select-model'
import { PricePopup, type PriceRow } from './price-popup'

/**
 * Returns the settings for a product's purchase price: whether users can type it, and by how many percent it can rise. Fresh products have
 * their own settings.
 */
const ruleFor = ({ hasFresh }: GoodsLine, settings: VoucherSettings) =>
  hasFresh
    ? { typed: Boolean(settings.improveAdjustEnable), rise: toNumber(settings.improveAdjustPrice) }
    : { typed: Boolean(settings.improveNormalAdjustEnable), rise: toNumber(settings.improveNormalAdjustPrice) }

/** Whether users can type the purchase prices of fresh products, of other products, or of both. */
export const typesCosts = (settings: VoucherSettings): boolean =>
  [true, false].some(hasFresh => ruleFor({ hasFresh }, settings).typed)

/** Returns the maximum rise in percent if the purchase price of a line has risen by more than that. Otherwise returns undefined. */
export function exceeded(line: GoodsLine, settings: VoucherSettings): number | undefined {
  const { rise } = ruleFor(line, settings)
  const [price, old] = [toNumber(line.purchasePrice), toNumber(line.oldPurchasePrice)]
  const highest = $calculate.jia(old, $calculate.cheng(old, rise / 100))
  return rise > 0 && old !== 0 && price > old && price > highest ? rise : undefined
}

/**
 * Creates the popup's field for the purchase price. Users can type in it if the settings allow that and `isPurchasable` returns true for
 * the product. Documents that are about other prices pass `kind`, so that the field is hidden from users who may not see purchase prices.
 */
export const purchase =
  (may: (line: GoodsLine) => boolean = () => true, kind: PriceKind | null = null): PriceRow =>
  popup => {
    const { goodMsg: line, settings } = popup
    const typed = may(line) && ruleFor(line, settings).typed && !hidesPrice(kind)
    const label = typed ? `现进货价（  ${whole(line.oldPurchasePrice)}）` : '现进货价'
    return { key: 'purchasePrice', label, show: whole, typed, kind }
  }

/** The line popup of documents that change purchase prices and suppliers. */
export class PurchasePopup extends PricePopup {
  /** The purchase price that the line started with or got from its supplier. The maximum rise doesn't apply to it, only to typed prices. */
  private given = this.goodMsg.purchasePrice

  protected override recompute(changed: LineField): void {
    super.recompute(changed)
    if (changed === 'purchasePrice') this.goodMsg.ownPrice = null
  }

  protected override ownRefusal(): string | undefined {
    const typed = toNumber(this.goodMsg.purchasePrice) !== toNumber(this.given)
    const rise = typed ? exceeded(this.goodMsg, this.settings) : undefined
    if (rise === undefined) return undefined
    this.goodMsg.purchasePrice = this.goodMsg.oldPurchasePrice
    return `该商品的采购单价高于进货价调整比例${rise}%`
  }

  override choices(): PopupChoice[] {
    if (!this.page.form.havePurchasePrice) return super.choices()
    const { supplierName, goodsType, sellWay } = this.goodMsg
    const bought = keyOf(goodsType) !== 'COMBINATION' && keyOf(sellWay) === 'NORMAL'
    const pick = bought && !this.onlyReads ? () => this.pickSupplier() : undefined
    return [...super.choices(), { label: '供应商', text: supplierName ?? '', pick }]
  }

  private async pickSupplier(): Promise<void> {
    const { hasAll, merchants = [] } = this.page.form
    const row = await open(SelectSupplier, {
      type: 'tiaojia',
      goodId: this.goodMsg.goodsId,
      orgRange: hasAll ? 2 : 1,
      orgId: hasAll ? '' : merchants.map(({ merchantId }) => merchantId).join(','),
    })
    if (!row) return
    const { supplierId = row.id, supplierNo = row.no, supplierName = row.name, purchasePrice } = row
    const supplierType = keyOf(row.supplierType ?? row.type)
    const { goodMsg: line } = this
    // This also resets a typed price that has risen too far, so that it isn't stored in `ownPrice` below.
    const refusal = this.ownRefusal()
    if (refusal && !toNumber(purchasePrice)) toast(refusal)
    // If this supplier has no price, the line gets back the price from before a supplier's price replaced it.
    const ownPrice = line.ownPrice ?? line.purchasePrice ?? 0
    this.given = toNumber(purchasePrice) ? purchasePrice : ownPrice
    Object.assign(line, { supplierId, supplierNo, supplierName, supplierType, purchasePrice: this.given, ownPrice })
  }
}
