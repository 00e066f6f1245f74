import { toNumber } from '@/common/number-format'
import { APPROVE, type DocumentAction, type GoodsLine, type LineOperation, type VoucherHeader } from '@/common/voucher'
import { type Check, requireField } from '@/documents/editor/checks'
import {
  attachmentsRow,
  costsRow,
  createDateHeaderRow,
  createEmployeeRow,
  createSupplierRow,
  remarkRow,
} from '@/documents/editor/header-rows'
import {
  centreRole,
  createOrganisationRow,
  createStoreRoleInDocument,
  createWarehouseRow,
} from '@/documents/editor/organisation-rows'
import {
  createSourceDocumentsRow,
  parseSourceDocuments,
  stringifySourceDocuments,
} from '@/documents/editor/source-documents'
import { loadReceiptContentFromOrders } from '@/documents/editor/supplier-sources'
import { createQuantityField } from '@/documents/goods/line-popup'
import { createReceiptStateCardRow } from '@/lists/card-rows'
import { chooseSupplierDocument, SupplierDeliveryEdit, SupplierDeliveryPopup } from '../supplier-delivery-edit'

/** The row for the centre's order to the supplier. Choosing an order fills in the centre, store, warehouse, supplier and lines. */
const orderRow = createSourceDocumentsRow({
  label: '订货单',
  field: 'orderInfos',
  getSources: ({ orderInfos }) => parseSourceDocuments(orderInfos),
  chooseSourceDocuments: ({ form }) =>
    chooseSupplierDocument(form, {
      voucherType: 'SL_SUPPLIER_DELIVER_PURCHASE',
      storeParameter: 'merchantId',
      chosen: parseSourceDocuments(form.orderInfos),
      extraCardRows: [createReceiptStateCardRow('danger')],
    }),
  async loadContentFromSourceDocuments(orders) {
    const getInitialPriceFields = ({ salePrice }: GoodsLine) => ({ deliveryAmount: 0, oldPrice: salePrice })
    const change = await loadReceiptContentFromOrders(orders, {}, getInitialPriceFields)
    if (!change) return undefined

    const { merchantNo, warehouseNo } = orders[0] as VoucherHeader
    return { ...change, header: { ...change.header, merchantNo, warehouseNo } }
  },
})

/** Editor for products that a supplier delivers to a store. Usually, the store's distribution centre has ordered them. */
export default class RequireSupplier extends SupplierDeliveryEdit {
  override readonly quantityWord = '采购'
  override readonly showsProductionDate = true
  override readonly sourceFields = ['orderInfos', 'orderId', 'orderNo', 'storeInVoucherId', 'storeInVoucherNo'] as const

  readonly headerRows = [
    orderRow,
    createSupplierRow({ errorState: '' }),
    createOrganisationRow('配送中心', { role: centreRole, whenToClear: 'never' }),
    createOrganisationRow('组织机构', { role: createStoreRoleInDocument('组织机构') }),
    createWarehouseRow('入库仓库', { whenToDeleteLines: 'ifDynamicAndNotSourced' }),
    costsRow,
    createDateHeaderRow('入库日期'),
    createDateHeaderRow('付款日期', 'paymentTime', { must: true }),
    createEmployeeRow(),
    remarkRow,
    attachmentsRow,
  ]

  readonly headerChecks: readonly Check[] = [
    requireField('centreId', '请选择配送中心'),
    requireField('supplierId', '请选择供应商'),
    requireField('warehouseId', '请选择仓库'),
    requireField('purchaseId', '请选择经手人'),
    requireField('paymentTime', '请选择付款日期'),
  ]
  readonly saveChecks: readonly Check[] = [
    requireField('supplierId', '请选择供应商'),
    requireField('centreId', '请选择配送中心'),
    requireField('merchantId', '请选择组织机构'),
    requireField('warehouseId', '请选择入库仓库'),
    requireField('paymentTime', '请选择付款日期'),
  ]

  protected override initFormTable() {
    const { storeInVoucherId: id, storeInVoucherNo: no = '' } = this.form
    if (id && !this.hasSourceDocument) this.form.orderInfos = stringifySourceDocuments([{ id, no }])
  }

  get hasSourceDocument() {
    return parseSourceDocuments(this.form.orderInfos).length > 0
  }
  /** If there is an order, a scanned code only finds ordered products. The user can still add other products from the picker. */
  override get isLookupLimitedToLines() {
    return this.hasSourceDocument
  }
  override get isProductPickerHidden() {
    return false
  }
  override get canShowSearchButton() {
    return this.hasSourceDocument && !this.readonly
  }

  /** A save keeps ordered products without a quantity, because they may still arrive. Only an approval removes them. */
  protected override getZeroQuantityLines(lines: readonly GoodsLine[], action: DocumentAction) {
    const zeroLines = super.getZeroQuantityLines(lines, action)
    if (action === APPROVE) return zeroLines
    return zeroLines.filter(({ purchaseCount }) => toNumber(purchaseCount) <= 0)
  }

  control(operation: LineOperation) {
    return new RequireSupplierLinePopup(this, operation)
  }
}

class RequireSupplierLinePopup extends SupplierDeliveryPopup {
  readonly title = '设定入库数量'
  override readonly hasProductionDate = true

  getNumberFields() {
    return [createQuantityField('采购数量'), ...this.priceFields]
  }
}
