import { $calculate } from '@/common/calculate'
import { type Numeric, toNumber, whole } from '@/common/number-format'
import { valueKey } from '@/common/values'
import type { GoodsLine } from '@/common/voucher'
import {
  amount,
  type LineField,
  type PopupChoice,
  type PopupField,
  price,
  quantity,
} from '@/documents/goods/line-popup'
import { type Cost, costOf, inCents, isMissing, priceFor, sameFigure } from '@/rules/amounts'
import { isWeighed } from '@/rules/weights'
import { ContainerPopup, isWorth } from '../container-popup'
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

/** What one container has cost: as the task tells it, or its share of what was paid for all, where that price is rounded. */
export const paidEach = ({ unitCount, unitPrice, amount }: GoodsLine): Numeric => {
  const isRounded = toNumber(unitCount) && toNumber(amount) && !isWorth(amount, unitCount, unitPrice)
  return isRounded ? $calculate.chu(amount, unitCount) : unitPrice
}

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
    if (!toNumber(line.confirmUnitCount)) this.askByContent()
    // what a full container weighs may be known before anybody has bought one
    if (!toNumber(line.confirmUnitPrice)) this.priceContent()
  }

  protected fields(): PopupField[] {
    const fields = [
      quantity('验收容器数量', 'confirmUnitCount'),
      price('验收容器单价', 'confirmUnitPrice'),
      amount('验收金额', 'confirmAmount', { typed: true }),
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
      { label: '采购数量', text: valueKey(unitCount) },
    ]
  }

  /** At the price that was paid, which is shown in four decimals, so many cost their share. */
  private exact(line: GoodsLine): GoodsLine {
    const paid = paidEach(line)
    const isPaid = toNumber(paid) > 0 && sameFigure(priceFor(line.confirmUnitPrice, 1), priceFor(paid, 1))
    return isPaid ? { ...line, confirmUnitPrice: paid } : line
  }
  /** Until somebody has said how many have come, all that were bought cost what was paid. */
  protected override get came(): GoodsLine {
    const { item } = this.operation
    const isBought = !toNumber(item.confirmUnitCount)
    return isBought ? { ...item, confirmUnitCount: item.unitCount, confirmAmount: item.amount } : item
  }
  protected override worth(cost = this.costs[0]): string {
    return inCents(costOf(this.exact(this.goodMsg), this.exact(this.came), cost))
  }

  /** It follows from what has come, which nobody has told before. */
  protected override get keepsPrice() {
    return false
  }

  /** Somebody has said how many have come: no amount takes that back. */
  private get isCounted(): boolean {
    return 'confirmUnitCount' in this.said || toNumber(this.operation.item.confirmUnitCount) > 0
  }

  /** Until then, so many have come as the amount pays for. */
  protected override spread(cost: Cost): void {
    if (this.isCounted || !this.value('unitPrice') || !this.value('amount')) super.spread(cost)
    else this.work('unitCount', $calculate.chu(this.raw('amount'), this.exact(this.goodMsg).confirmUnitPrice))
  }

  /** A count that only followed from the amount follows anew from its price. */
  protected override follow(cost: Cost, changed: LineField): void {
    const gives = !this.isCounted && toNumber(this.said.confirmAmount) > 0 && this.value('unitPrice') > 0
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
    if (changed === names.ratio) this.priceContent()
    super.derive(changed)
    const { confirmCount, ratio } = this.goodMsg
    this.goodMsg.confirmTotalCount = whole($calculate.cheng(confirmCount, toNumber(ratio) || 1))
  }
}
