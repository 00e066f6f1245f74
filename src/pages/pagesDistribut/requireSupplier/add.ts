import { toNumber } from '@/common/number-format'
import type { Action, GoodsLine, LineOperation, VoucherHeader } from '@/common/voucher'
import type { Check } from '@/documents/editor/document-edit'
import { attachments, costs, date, handlerRow, remark, supplier } from '@/documents/editor/header-rows'
import { centre, createStoreRole, organisation, warehouse } from '@/documents/editor/place-rows'
import { parseSources, sourceDocumentsRow, stringifySources } from '@/documents/editor/source-documents'
import { createChangeFromOrders } from '@/documents/editor/supplier-sources'
import { quantity } from '@/documents/goods/line-popup'
import { acceptanceRow } from '@/lists/card-rows'
import { pickSupplierDocument, SupplierDeliveryEdit, SupplierDeliveryPopup } from '../supplied-edit'

/** The row for the centre's order to the supplier. The order provides centre, store, warehouse, supplier and lines. */
const order = sourceDocumentsRow({
  label: '订货单',
  field: 'orderInfos',
  getSources: ({ orderInfos }) => parseSources(orderInfos),
  chooseSources: ({ form }) =>
    pickSupplierDocument(form, {
      voucherType: 'SL_SUPPLIER_DELIVER_PURCHASE',
      store: 'merchantId',
      chosen: parseSources(form.orderInfos),
      rows: [acceptanceRow('danger')],
    }),
  async loadFromSources(orders) {
    const { merchantNo, warehouseNo } = orders[0] as VoucherHeader
    const getLineFields = ({ salePrice }: GoodsLine) => ({ deliveryAmount: 0, oldPrice: salePrice })
    const change = await createChangeFromOrders(orders, {}, getLineFields)
    return change && { ...change, header: { ...change.header, merchantNo, warehouseNo } }
  },
})

/** Editor for products that a supplier delivers to a store. Usually, the store's distribution centre has ordered them. */
export default class RequireSupplier extends SupplierDeliveryEdit {
  override readonly quantityWord = '采购'
  override readonly showsDate = true
  override readonly sourceFields = ['orderInfos', 'orderId', 'orderNo', 'storeInVoucherId', 'storeInVoucherNo'] as const

  readonly headerRows = [
    order,
    supplier({ errorState: '' }),
    organisation('配送中心', { role: centre, isIndependent: true }),
    organisation('组织机构', { role: createStoreRole('组织机构') }),
    warehouse('入库仓库', { clearsLines: 'movingUnlessSourced' }),
    costs,
    date('入库日期'),
    date('付款日期', 'paymentTime', { must: true }),
    handlerRow(),
    remark,
    attachments,
  ]

  readonly nextChecks: readonly Check[] = [
    ['centreId', '请选择配送中心'],
    ['supplierId', '请选择供应商'],
    ['warehouseId', '请选择仓库'],
    ['purchaseId', '请选择经手人'],
    ['paymentTime', '请选择付款日期'],
  ]
  readonly saveChecks: readonly Check[] = [
    ['supplierId', '请选择供应商'],
    ['centreId', '请选择配送中心'],
    ['merchantId', '请选择组织机构'],
    ['warehouseId', '请选择入库仓库'],
    ['paymentTime', '请选择付款日期'],
  ]

  protected override initFormTable() {
    const { orderInfos, storeInVoucherId: id, storeInVoucherNo: no = '' } = this.form
    if (id && parseSources(orderInfos).length === 0) this.form.orderInfos = stringifySources([{ id, no }])
  }

  get hasSource() {
    return parseSources(this.form.orderInfos).length > 0
  }
  /** If there is an order, a scanned code only finds ordered products. The user can still add other products from the picker. */
  override get isLimitedToLines() {
    return this.hasSource
  }
  override get isPickerHidden() {
    return false
  }
  override get searchable() {
    return this.hasSource && !this.readonly
  }

  /** A save keeps ordered products without a quantity, because they may still arrive. Only an approval removes them. */
  protected override getZeroQuantityLines(lines: readonly GoodsLine[], action: Action) {
    const zeroLines = super.getZeroQuantityLines(lines, action)
    return action === 'AUDIT' ? zeroLines : zeroLines.filter(({ purchaseCount }) => toNumber(purchaseCount) <= 0)
  }

  control(operation: LineOperation) {
    return new RequireSupplierLine(this, operation)
  }
}

class RequireSupplierLine extends SupplierDeliveryPopup {
  readonly title = '设定入库数量'
  override readonly hasProductionDate = true

  getNumberFields() {
    return [quantity('采购数量'), ...this.prices]
  }
}
