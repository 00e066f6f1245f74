import { toNumber } from '@/common/number-format'
import type { Action, GoodsLine, LineOperation, VoucherHeader } from '@/common/voucher'
import type { Check } from '@/documents/editor/document-edit'
import { attachments, costs, date, handler, remark, supplier } from '@/documents/editor/header-rows'
import { centre, organisation, storeOf, warehouse } from '@/documents/editor/place-rows'
import { sources, sourcesIn, sourcesText } from '@/documents/editor/source-documents'
import { fromOrders } from '@/documents/editor/supplier-sources'
import { quantity } from '@/documents/goods/line-popup'
import { acceptance } from '@/lists/card-rows'
import { pickSupplied, SuppliedEdit, SuppliedLine } from '../supplied-edit'

/** The row for the centre's order to the supplier. The order provides centre, store, warehouse, supplier and lines. */
const order = sources({
  label: '订货单',
  field: 'orderInfos',
  chosen: ({ orderInfos }) => sourcesIn(orderInfos),
  choose: ({ form }) =>
    pickSupplied(form, {
      voucherType: 'SL_SUPPLIER_DELIVER_PURCHASE',
      store: 'merchantId',
      chosen: sourcesIn(form.orderInfos),
      rows: [acceptance('danger')],
    }),
  async take(orders) {
    const { merchantNo, warehouseNo } = orders[0] as VoucherHeader
    const expected = ({ salePrice }: GoodsLine) => ({ deliveryAmount: 0, oldPrice: salePrice })
    const change = await fromOrders(orders, {}, expected)
    return change && { ...change, header: { ...change.header, merchantNo, warehouseNo } }
  },
})

/** Editor for products that a supplier delivers to a store. Usually, the store's distribution centre has ordered them. */
export default class RequireSupplier extends SuppliedEdit {
  override readonly zeroTitle = '采购'
  override readonly showsDate = true
  override readonly sourceFields = ['orderInfos', 'orderId', 'orderNo', 'storeInVoucherId', 'storeInVoucherNo'] as const

  readonly headerRows = [
    order,
    supplier({ errorState: '' }),
    organisation('配送中心', { party: centre, free: true }),
    organisation('组织机构', { party: storeOf('组织机构') }),
    warehouse('入库仓库', { clearsLines: 'movingUnlessSourced' }),
    costs,
    date('入库日期'),
    date('付款日期', 'paymentTime', { must: true }),
    handler(),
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
    if (id && sourcesIn(orderInfos).length === 0) this.form.orderInfos = sourcesText([{ id, no }])
  }

  get sourced() {
    return sourcesIn(this.form.orderInfos).length > 0
  }
  /** If there is an order, a scanned code only finds ordered products. Others can still be added from the picker. */
  override get inDocument() {
    return this.sourced
  }
  override get hidesPicker() {
    return false
  }
  override get searchable() {
    return this.sourced && !this.readonly
  }

  /** A save keeps ordered products without a quantity, because they may still arrive. Only an approval removes them. */
  protected override zeroLines(lines: readonly GoodsLine[], action: Action) {
    const zero = super.zeroLines(lines, action)
    return action === 'AUDIT' ? zero : zero.filter(({ purchaseCount }) => toNumber(purchaseCount) <= 0)
  }

  control(operation: LineOperation) {
    return new RequireSupplierLine(this, operation)
  }
}

class RequireSupplierLine extends SuppliedLine {
  readonly title = '设定入库数量'
  override readonly needsDate = true

  fields() {
    return [quantity('采购数量'), ...this.prices]
  }
}
