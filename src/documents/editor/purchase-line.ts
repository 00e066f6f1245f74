import { ControlGoodMixin } from '@/documents/goods/control-good'
import type { SupplierEditMixin } from './supplier-edit'

/** The popup of a line bought from a supplier, or returned to him. Its price starts from what he asks. */
export abstract class PurchaseLineMixin<
  Page extends SupplierEditMixin = SupplierEditMixin,
> extends ControlGoodMixin<Page> {
  override readonly countFromAmount = true

  override start(): void {
    this.goodMsg.oldCount = this.goodMsg.count
    this.goodMsg.giftCount ||= 0
    if (this.isNew) Object.assign(this.goodMsg, this.page.priced(this.goodMsg))
  }
}
