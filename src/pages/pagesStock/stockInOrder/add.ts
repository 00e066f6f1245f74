import { toNumber } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import { AgreedPrices } from '@/documents/editor/agreement'
import { type Check, requireField } from '@/documents/editor/checks'
import {
  attachmentsRow,
  costsRow,
  createDateHeaderRow,
  createEmployeeRow,
  createPriceSettingRow,
  createSupplierRow,
  remarkRow,
} from '@/documents/editor/header-rows'
import { createOrganisationRow, createWarehouseRow } from '@/documents/editor/organisation-rows'
import { offerToUpdateDefaultPrices } from '@/documents/editor/price-question'
import { PurchaseEdit, purchaseFilters } from '@/documents/editor/purchase-edit'
import { compareWithOrderedQuantity, getExactPrice, getQuantityWithGifts, hasPaidOrFreeItems } from '@/rules/amounts'
import { getMergeKey, mergeLines } from '@/rules/merging'
import { getInitialPrice, getPurchasePriceBasis } from '@/rules/price-basis'
import { purchaseSupplierOptions } from '@/select-model'
import { StockInOrderPopup } from './controlGood'
import { getSourceOrders, ordersRow } from './orders'

/** The editor for receiving products from a supplier. The user can choose the purchase orders that the products belong to. */
export default class StockInOrder extends PurchaseEdit {
  override readonly quantityWord = '采购'
  readonly supplierLockSetting = 'storeInLockSupplierGoods'
  readonly documentTypeNumber = 3
  readonly missingFieldsMessage = '请选择供应商和入库仓库后操作'
  override readonly searchForm = { ...purchaseFilters, bigType: '0' }
  override readonly sourceFields = ['orderInfos', 'orderId', 'orderNo'] as const
  override readonly showsProductionDate = true

  readonly headerRows = [
    ordersRow,
    createSupplierRow({ paymentRule: 'nextMonth' }),
    createOrganisationRow('组织机构'),
    createWarehouseRow('入库仓库', { whenToDeleteLines: 'ifDynamicOrSourced' }),
    costsRow,
    createPriceSettingRow('采购单价'),
    createDateHeaderRow('入库日期'),
    createDateHeaderRow('付款日期', 'paymentTime', { must: true }),
    createEmployeeRow(),
    remarkRow,
    attachmentsRow,
  ]

  readonly headerChecks: readonly Check[] = [
    requireField('supplierId', '请选择供应商'),
    requireField('warehouseId', '请选择仓库'),
    requireField('purchaseId', '请选择经手人'),
    requireField('paymentTime', '请选择付款日期'),
  ]
  readonly saveChecks = this.headerChecks.filter(({ field }) => field !== 'purchaseId')

  override getInitialPrices(goods: GoodsLine) {
    const price = getInitialPrice(goods, getPurchasePriceBasis(this.settingForm), { stockCostSource: 'stockCost' })
    return { price, oldPrice: goods.price, salePrice2: goods.salePrice }
  }

  override getProductPickerProps() {
    return {
      ...super.getProductPickerProps(),
      supplierType: purchaseSupplierOptions.types,
      errorSupplier: purchaseSupplierOptions.errorState,
    }
  }

  // ---- purchase orders ----

  private get hasOrders(): boolean {
    return getSourceOrders(this.form).length > 0
  }

  /** Whether the settings limit the receipt to the products of its orders. */
  override get isLookupLimitedToLines() {
    return this.hasOrders && !this.settingForm.storeInOrderPurchaseGoodsAdd
  }
  override get canShowSearchButton() {
    return this.isLookupLimitedToLines && !this.readonly
  }

  /**
   * Returns whether to add a product. If the product already has a line, the user has to confirm this. Scans for a receipt with orders are
   * the exception, because suppliers may deliver more than was ordered.
   */
  protected override async confirmAddingProductAgain(goods: GoodsLine, { isScanned = false } = {}) {
    if (isScanned && this.hasOrders) return true
    return super.confirmAddingProductAgain(goods)
  }

  private isLineFromOrder({ purchaseCount }: GoodsLine): boolean {
    return this.hasOrders && toNumber(purchaseCount) > 0
  }
  override readonly agreedPrices = new AgreedPrices(
    line => this.isLineFromOrder(line) && { price: getExactPrice(line), oldPrice: line.oldPrice },
  )

  override canDeleteLine(line: GoodsLine) {
    return !this.isLineFromOrder(line) || Boolean(this.settingForm.storeInOrderPurchaseGoodsDelete)
  }

  protected override validateLine(line: GoodsLine) {
    const isLimited = this.isLineFromOrder(line) && !this.settingForm.purchaseStoreInGtPurchaseCount
    const exceedsOrder = isLimited && toNumber(line.count) > toNumber(line.purchaseCount)
    return exceedsOrder ? '入库数量不能大于订货单订货数量' : super.validateLine(line)
  }

  override getLineColourClass(line: GoodsLine) {
    return this.hasOrders ? compareWithOrderedQuantity(line) : ''
  }

  // ---- lines ----

  protected override readonly getLineQuantity = getQuantityWithGifts
  /** Ignores free items in lines from an order: they were copied from the order, so they don't show that anything has arrived. */
  protected override isMissingQuantity(line: GoodsLine) {
    return this.isLineFromOrder(line) ? toNumber(line.count) === 0 : super.isMissingQuantity(line)
  }

  override hasZeroQuantity(line: GoodsLine) {
    return !hasPaidOrFreeItems(line) && toNumber(line.purchaseCount) <= 0
  }

  protected override getLinesToSend() {
    if (!this.settingForm.storeInOrderMerge) return this.tableData
    return mergeLines(this.tableData, getMergeKey)
  }

  protected override onServerTaskSuccess() {
    void offerToUpdateDefaultPrices(this)
  }

  control(operation: LineOperation) {
    return new StockInOrderPopup(this, operation)
  }
}
