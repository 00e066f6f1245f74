import { $calculate } from '@/common/calculate'
import { type Numeric, toNumber } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import { type LineField, type PopupChoice, type PopupField, quantity } from '@/documents/goods/line-popup'
import { type Cost, isMissing, sameFigure } from '@/rules/amounts'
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

const names = {
  ...({ unitCount: 'confirmUnitCount', unitPrice: 'confirmUnitPrice', amount: 'confirmAmount' } as const),
  ...({ ratio: 'confirmPurchaseRatio', gross: 'confirmGrossWeight', tare: 'confirmTareWeight' } as const),
  ...({ count: 'confirmCount', price: 'confirmPrice' } as const),
  ...({ totalGross: 'confirmTotalGrossWeight', totalTare: 'confirmTotalTareWeight' } as const),
}

/** What has come of one goods. */
export class AcceptedLine extends ContainerPopup<PurchaseAcceptance> {
  override readonly title = '设定验收数量'
  override readonly needsDate = true
  override get names() {
    return names
  }

  /** Goods that no buyer has entered come by their own unit. */
  override start(): void {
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

  /** All that was bought costs what was paid for it, whatever its price was rounded to, until the line says otherwise. */
  protected override get came(): GoodsLine {
    const { item } = this.operation
    const { unitCount, unitPrice, amount } = item
    const isAsBefore = toNumber(item.confirmAmount) && sameFigure(item.confirmUnitCount, this.goodMsg.confirmUnitCount)
    if (isAsBefore) return item
    return { ...item, confirmUnitCount: unitCount, confirmUnitPrice: unitPrice, confirmAmount: amount }
  }

  /** It follows from what has come, which nobody has told before. */
  protected override get keepsPrice() {
    return false
  }

  /**
   * So many containers have come as the amount pays for. Once the user has said how many, or where none has a price, the
   * amount tells what one costs.
   */
  protected override spread(cost: Cost): void {
    const gives = this.value('unitPrice') && this.value('amount') && !('confirmUnitCount' in this.said)
    if (!gives) super.spread(cost)
    else if (this.value('amount') !== toNumber(this.worth()))
      this.work('unitCount', $calculate.chu(this.raw('amount'), this.raw('unitPrice')))
  }

  /** A count that only followed from the amount follows anew from its price. */
  protected override follow(cost: Cost, changed: LineField): void {
    const { said, operation } = this
    const came = toNumber(operation.item.confirmUnitCount)
    const isCounted = 'confirmUnitCount' in said || (came > 0 && this.value('unitCount') === came)
    const gives = !isCounted && toNumber(said.confirmAmount) > 0 && this.value('unitPrice') > 0
    if (changed === 'confirmUnitPrice' && gives) {
      this.spread(cost)
      this.unsay('confirmAmount')
    } else super.follow(cost, changed)
  }

  /** A tare above the gross is a weight that isn't typed to its end. */
  protected override weigh(): void {
    if (this.value('tare') <= this.value('gross')) super.weigh()
  }

  protected override derive(changed?: LineField): void {
    super.derive(changed)
    const { confirmCount, ratio } = this.goodMsg
    this.goodMsg.confirmTotalCount = $calculate.cheng(confirmCount, toNumber(ratio) || 1).toFixed(2)
  }
}
