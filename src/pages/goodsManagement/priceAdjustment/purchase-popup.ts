import { $calculate } from '@/common/calculate'
import { toNumber, whole } from '@/common/number-format'
import { hidesPrice, type PriceKind } from '@/common/session'
import { type GoodsLine, keyOf, type VoucherSettings } from '@/common/voucher'
import type { LineField, PopupChoice } from '@/documents/goods/line-popup'
import { open } from '@/platform/dialogs'
import { toast } from '@/platform/overlay'
import { SelectSupplier } from '@/select-model'
import { PricePopup, type PriceRow } from './price-popup'

/** Fresh goods have a rule of their own: whether their price may be typed, and by how many hundredths it may rise. */
const ruleFor = ({ hasFresh }: GoodsLine, settings: VoucherSettings) =>
  hasFresh
    ? { typed: Boolean(settings.improveAdjustEnable), rise: toNumber(settings.improveAdjustPrice) }
    : { typed: Boolean(settings.improveNormalAdjustEnable), rise: toNumber(settings.improveNormalAdjustPrice) }

/** Whether there are goods whose purchase price may be typed. */
export const typesCosts = (settings: VoucherSettings): boolean =>
  [true, false].some(hasFresh => ruleFor({ hasFresh }, settings).typed)

/** By how many hundredths a typed purchase price may rise, if it has risen further. */
export function exceeded(line: GoodsLine, settings: VoucherSettings): number | undefined {
  const { rise } = ruleFor(line, settings)
  const [price, old] = [toNumber(line.purchasePrice), toNumber(line.oldPurchasePrice)]
  const highest = $calculate.jia(old, $calculate.cheng(old, rise / 100))
  return rise > 0 && old !== 0 && price > old && price > highest ? rise : undefined
}

/**
 * The purchase price: typed where the settings let it be, and the goods is one that `may` be bought. Where it only stands
 * beside other prices, its `kind` can be hidden.
 */
export const purchase =
  (may: (line: GoodsLine) => boolean = () => true, kind: PriceKind | null = null): PriceRow =>
  popup => {
    const { goodMsg: line, settings } = popup
    const typed = may(line) && ruleFor(line, settings).typed && !hidesPrice(kind)
    const label = typed ? `现进货价（  ${whole(line.oldPurchasePrice)}）` : '现进货价'
    return { key: 'purchasePrice', label, show: whole, typed, kind }
  }

/** The popup of documents that change what goods cost, and from whom they are bought. */
export class PurchasePopup extends PricePopup {
  /** The price that the line came with, or that its supplier brought or left: it may be any. */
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
    // a price that may not be typed is none to come back to
    const refusal = this.ownRefusal()
    if (refusal && !toNumber(purchasePrice)) toast(refusal)
    // one for whom nobody has entered a price leaves what it was before any supplier brought his
    const ownPrice = line.ownPrice ?? line.purchasePrice ?? 0
    this.given = toNumber(purchasePrice) ? purchasePrice : ownPrice
    Object.assign(line, { supplierId, supplierNo, supplierName, supplierType, purchasePrice: this.given, ownPrice })
  }
}
