import { money, toNumber } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import { PurchaseLine } from '@/documents/editor/purchase-line'
import type { SupplierDocumentEdit } from '@/documents/editor/supplier-edit'
import { type Cost, costOf, inCents, priceFor, sameFigure } from '@/rules/amounts'

/** The popup of goods from an earlier document, an order or a receipt: at its price, they cost what that one says. */
export abstract class AgreedLine<Page extends SupplierDocumentEdit> extends PurchaseLine<Page> {
  /** The line's field for how many that document names; its exact price lies in `oldPrice`. */
  protected abstract readonly agreedCount: 'purchaseCount' | 'saleCount'

  /** Whether a line has the price agreed on. That may be a rounded one: 7.7083 each, where 480 cost 3700. */
  private isAgreed({ [this.agreedCount]: count, price, oldPrice }: GoodsLine): boolean {
    const isKnown = toNumber(count) > 0 && toNumber(oldPrice) > 0
    return isKnown && sameFigure(priceFor(price, 1), priceFor(oldPrice, 1))
  }
  private exact(line: GoodsLine): GoodsLine {
    return this.isAgreed(line) ? { ...line, price: line.oldPrice } : line
  }

  /** At that price, goods cost what the document says; or, as many as they came with, what they came with. */
  protected override worth(cost?: Cost): string {
    return inCents(costOf(this.exact(this.goodMsg), this.exact(this.came), cost))
  }

  /** The cents of a part of them make no other price of it. */
  override settle() {
    const { goodMsg: line } = this
    const { price } = line
    const stays = this.isAgreed(line) && money(line.amount) === this.worth()
    super.settle()
    if (stays) line.price = priceFor(price, 1)
  }
}
