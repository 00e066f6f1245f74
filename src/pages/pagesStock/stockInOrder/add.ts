import { toNumber } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import { Agreement } from '@/documents/editor/agreement'
import type { Check } from '@/documents/editor/document-edit'
import { attachments, costs, date, handler, priceSetting, remark, supplier } from '@/documents/editor/header-rows'
import { organisation, warehouse } from '@/documents/editor/place-rows'
import { askPurchasePrice } from '@/documents/editor/price-question'
import { goodsToBuy, PurchaseEdit } from '@/documents/editor/purchase-edit'
import { countWithGifts, exactPrice, hasQuantity, orderedTone } from '@/rules/amounts'
import { mergeLines, sameStock } from '@/rules/merging'
import { priceBasis, priceByBasis } from '@/rules/price-basis'
import { buyFrom } from '@/select-model'
import { StockInOrderLine } from './controlGood'
import { orders, ordersOf } from './orders'

/** The editor for products received from a supplier, with or without purchase orders. */
export default class StockInOrder extends PurchaseEdit {
  override readonly zeroTitle = '采购'
  readonly lockSetting = 'storeInLockSupplierGoods'
  readonly source = 3
  readonly fetchHint = '请选择供应商和入库仓库后操作'
  override readonly searchForm = { ...goodsToBuy, bigType: '0' }
  override readonly sourceFields = ['orderInfos', 'orderId', 'orderNo'] as const
  override readonly showsDate = true

  readonly headerRows = [
    orders,
    supplier({ pays: 'nextMonth' }),
    organisation('组织机构'),
    warehouse('入库仓库', { clearsLines: 'moving' }),
    costs,
    priceSetting('采购单价'),
    date('入库日期'),
    date('付款日期', 'paymentTime', { must: true }),
    handler(),
    remark,
    attachments,
  ]

  readonly nextChecks: readonly Check[] = [
    ['supplierId', '请选择供应商'],
    ['warehouseId', '请选择仓库'],
    ['purchaseId', '请选择经手人'],
    ['paymentTime', '请选择付款日期'],
  ]
  readonly saveChecks = this.nextChecks.filter(([field]) => field !== 'purchaseId')

  override priced(goods: GoodsLine) {
    const price = priceByBasis(goods, priceBasis(this.settingForm), 'stockCost')
    return { price, oldPrice: goods.price, salePrice2: goods.salePrice }
  }

  override pickerOptions() {
    return { ...super.pickerOptions(), supplierType: buyFrom.types, errorSupplier: buyFrom.errorState }
  }

  // ---- purchase orders ----

  private get hasOrders(): boolean {
    return ordersOf(this.form).length > 0
  }

  /** Whether only the ordered products can be received, because the settings don't allow others. */
  override get inDocument() {
    return this.hasOrders && !this.settingForm.storeInOrderPurchaseGoodsAdd
  }
  override get searchable() {
    return this.inDocument && !this.readonly
  }

  /** Whether a product can get another line. In a receipt for orders, a scan needs no confirmation: more may arrive than was ordered. */
  protected override async mayRepeat(goods: GoodsLine, scanned = false) {
    return (scanned && this.hasOrders) || super.mayRepeat(goods)
  }

  private isOrdered({ purchaseCount }: GoodsLine): boolean {
    return this.hasOrders && toNumber(purchaseCount) > 0
  }
  override readonly agreement = new Agreement(
    line => this.isOrdered(line) && { price: exactPrice(line), oldPrice: line.oldPrice },
  )

  override mayDelete(line: GoodsLine) {
    return !this.isOrdered(line) || Boolean(this.settingForm.storeInOrderPurchaseGoodsDelete)
  }

  protected override refuseLine(line: GoodsLine) {
    const limited = this.isOrdered(line) && !this.settingForm.purchaseStoreInGtPurchaseCount
    const exceeds = limited && toNumber(line.count) > toNumber(line.purchaseCount)
    return exceeds ? '入库数量不能大于订货单订货数量' : super.refuseLine(line)
  }

  override lineTone(line: GoodsLine) {
    return this.hasOrders ? orderedTone(line) : ''
  }

  // ---- lines ----

  protected override readonly counted = countWithGifts
  /** The lines of an order contain its free items from the start, so a line that only has free items still needs its quantity. */
  protected override waits(line: GoodsLine) {
    return this.isOrdered(line) ? toNumber(line.count) === 0 : super.waits(line)
  }

  override isZero(line: GoodsLine) {
    return !hasQuantity(line) && toNumber(line.purchaseCount) <= 0
  }

  protected override sentLines() {
    if (!this.settingForm.storeInOrderMerge) return this.tableData
    return mergeLines(this.tableData, sameStock)
  }

  protected override taskDone() {
    void askPurchasePrice(this)
  }

  control(operation: LineOperation) {
    return new StockInOrderLine(this, operation)
  }
}
