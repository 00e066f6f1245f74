import type { VoucherLoadReply } from '@/common/voucher'
import { type Check, requireField } from '@/documents/editor/checks'
import {
  batchSelectionMethodRow,
  createEmployeeRow,
  createTextHeaderRow,
  type HeaderRow,
  remarkRow,
} from '@/documents/editor/header-rows'
import { createOrganisationRow, createWarehouseRow } from '@/documents/editor/organisation-rows'
import type { SourceRef } from '@/documents/editor/source-documents'
import { Batches } from '@/documents/goods/batches'
import { createCustomerRow, pricePlanRow, salesmanRow, WholesaleEdit } from '../wholesale-edit'
import { createWholesaleOrdersRow } from './orders'

export default class WholesaleSale extends WholesaleEdit {
  override readonly quantityWord = '批发'
  override readonly batches = new Batches(this, {
    stockLimit: { popupError: '批发数量不能大于批次库存数量', saveError: '批发数量不能大于批次库存量' },
    shouldKeepPrice: true,
  })

  override readonly sourceFields = [
    'purchaseVoucherIds',
    'purchaseVoucherNos',
    'purchaseOrderId',
    'purchaseOrderNo',
  ] as const
  protected override readonly sourceCountField = 'purchaseCount'

  readonly headerRows: readonly HeaderRow[] = [
    createWholesaleOrdersRow(this),
    createOrganisationRow('批发机构'),
    createWarehouseRow('出货仓库'),
    batchSelectionMethodRow,
    createCustomerRow(this),
    createEmployeeRow(),
    pricePlanRow,
    salesmanRow,
    createTextHeaderRow('送货人', 'sender'),
    remarkRow,
  ]

  override readonly saveChecks: readonly Check[] = [
    requireField('merchantId', '请选择批发机构'),
    requireField('warehouseId', '请选择仓库'),
  ]
  override readonly headerChecks: readonly Check[] = [
    requireField('merchantId', '请选择批发机构'),
    requireField('customerId', '请选择大客户'),
    requireField('warehouseId', '请选择仓库'),
    requireField('purchaseId', '请选择经手人'),
  ]

  protected override initFormTable(content: VoucherLoadReply) {
    const { purchaseList } = this.options as { purchaseList?: readonly SourceRef[] }
    const orders = (this.selectId && purchaseList) || []
    this.form.purchaseVoucherIds = orders.map(({ id }) => String(id))
    this.form.purchaseVoucherNos = orders.map(({ no }) => no)
    super.initFormTable(content)
  }
  /** Doesn't send the numbers of the orders, because the server identifies orders by their ids. */
  protected override getExtraHeaderFields() {
    return { ...super.getExtraHeaderFields(), type: 'SALE', purchaseVoucherNos: undefined }
  }

  protected override getTextsForPrintedReceipt() {
    const { purchaseOrderNo, purchaseVoucherNos = [] } = this.form
    return { warehouse: '出货仓库', source: `订货单:${purchaseOrderNo || purchaseVoucherNos.join(',')}` }
  }
}
