import { $calculate } from '@/common/calculate'
import { type Numeric, toNumber } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import { type LineField, type PopupChoice, type PopupField, quantity } from '@/documents/goods/line-popup'
import { isMissing } from '@/rules/amounts'
import { isWeighed } from '@/rules/weights'
import { ContainerPopup } from '../container-popup'
import type PurchaseAcceptance from './add'

declare module '@/common/voucher' {
  interface GoodsLine {
    /** What has come of goods that were bought by the container, under names of its own. */
    confirmUnitPrice?: Numeric
    confirmPurchaseRatio?: Numeric
    confirmGrossWeight?: Numeric
    confirmTareWeight?: Numeric
    confirmTotalCount?: Numeric
    confirmTotalGrossWeight?: Numeric
    confirmTotalTareWeight?: Numeric
    confirmPrice?: Numeric
  }
}

/** What goods cost is hidden with their price. */
const cost = (label: string, key: LineField): PopupField => quantity(label, key, { kind: 'line' })

/** What has come of one goods. */
export class AcceptedLine extends ContainerPopup<PurchaseAcceptance> {
  override readonly title = '设定验收数量'
  override readonly needsDate = true
  override readonly names = {
    ...({ unitCount: 'confirmUnitCount', unitPrice: 'confirmUnitPrice', amount: 'confirmAmount' } as const),
    ...({ ratio: 'confirmPurchaseRatio', gross: 'confirmGrossWeight', tare: 'confirmTareWeight' } as const),
    ...({ count: 'confirmCount', price: 'confirmPrice' } as const),
    ...({ totalGross: 'confirmTotalGrossWeight', totalTare: 'confirmTotalTareWeight' } as const),
  }

  /** Goods that no buyer has entered come by their own unit. */
  override start(): void {
    super.start()
    const line = this.goodMsg
    if (!toNumber(line.confirmPurchaseRatio)) line.confirmPurchaseRatio = toNumber(line.purchaseRatio) || this.net
    if (isMissing(line.confirmTotalGrossWeight)) this.weighAll()
  }

  protected fields(): PopupField[] {
    const fields = [
      quantity('验收容器数量', 'confirmUnitCount'),
      cost('验收容器单价', 'confirmUnitPrice'),
      cost('验收金额', 'confirmAmount'),
    ]
    if (!isWeighed(this.goodMsg)) return fields
    return [
      ...fields,
      quantity('验收单位毛重', 'confirmGrossWeight'),
      quantity('验收单位皮重', 'confirmTareWeight'),
      quantity('验收单位净重', 'confirmPurchaseRatio'),
      quantity('验收毛重合计', 'confirmTotalGrossWeight', { typed: false }),
      quantity('验收皮重合计', 'confirmTotalTareWeight', { typed: false }),
      quantity('验收净重合计', 'confirmCount', { typed: false }),
    ]
  }

  override choices(): PopupChoice[] {
    const { purchaseUnit = '', unitCount } = this.goodMsg
    return [
      { label: '采购容器', text: purchaseUnit },
      { label: '采购数量', text: String(unitCount ?? '') },
    ]
  }

  /** It follows from what has come, which nobody has told before. */
  protected override get keepsPrice() {
    return false
  }

  /**
   * So many containers have come as the amount pays for. Once the user has said how many, or where none has a price, the
   * amount tells what one costs.
   */
  protected override changeAmount(): void {
    const gives = this.value('unitPrice') && this.value('amount') && !(this.names.unitCount in this.said)
    if (!gives) super.changeAmount()
    else if (this.value('amount') !== this.cost)
      this.work('unitCount', $calculate.chu(this.raw('amount'), this.raw('unitPrice')))
  }

  /** A count that only followed from the amount follows anew. */
  protected override changePrice(): void {
    const { unitCount, amount } = this.names
    const follows = !(unitCount in this.said) && this.value('unitCount') !== toNumber(this.operation.item[unitCount])
    if (follows && toNumber(this.said[amount]) && this.value('unitPrice')) this.changeAmount()
    else super.changePrice()
    this.unsay(amount)
  }

  /** A tare above the gross is a weight that isn't typed to its end. */
  protected override weigh(): void {
    if (this.value('tare') <= this.value('gross')) super.weigh()
  }

  protected override derive(changed?: LineField): void {
    super.derive(changed)
    const { confirmCount, ratio }: GoodsLine = this.goodMsg
    this.goodMsg.confirmTotalCount = $calculate.cheng(confirmCount, ratio).toFixed(2)
  }
}
