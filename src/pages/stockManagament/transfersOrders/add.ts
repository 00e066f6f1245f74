import { isSameId } from '@/common/ids'
import type { GoodsLine, LineOperation, LocationWarehouse, VoucherHeader, WarehouseFields } from '@/common/voucher'
import { type Check, requireField } from '@/documents/editor/checks'
import {
  attachmentsRow,
  batchSelectionMethodRow,
  costsRow,
  createDateHeaderRow,
  createEmployeeRow,
  employeeFields,
  remarkRow,
} from '@/documents/editor/header-rows'
import { createOrganisationRow, createWarehouseRow } from '@/documents/editor/organisation-rows'
import { Batches } from '@/documents/goods/batches'
import { compareWithOrderedQuantity } from '@/rules/amounts'
import { StockOutEdit } from '../stock-edit'
import { WarehouseTransferPopup } from './controlGood'

type HeaderFields = readonly (keyof VoucherHeader)[]

const sendingWarehouseFields: HeaderFields = [
  'transferOutId',
  'transferOutName',
  'outLocationManage',
  'hasBatch',
  'warehouseBatchOutWay',
]
const receivingWarehouseFields: HeaderFields = ['transferInId', 'transferInName', 'inLocationManage']

/** Creates the header row for one of the two warehouses, which must be different. */
const createTransferWarehouseRow = (label: string, fields: HeaderFields, otherIdField: keyof VoucherHeader) =>
  createWarehouseRow(label, {
    fields,
    findChoiceError: ({ id }, { form }) => (isSameId(id, form[otherIdField]) ? '调出和调入仓库不能一致' : undefined),
  })

/** The editor for transfers between two warehouses of one organisation. */
export default class WarehouseTransfer extends StockOutEdit {
  override readonly hasKeypadSearch = true
  override readonly quantityWord = '调拨'
  readonly batches = new Batches(this, {
    chosenMethodField: 'outBatchOut',
    stockLimit: {
      popupError: '调拨数量不能大于批次库存数量',
      saveError: '调拨量不能大于批次库存量',
      isOnlyForPerishable: true,
    },
    shouldKeepPrice: true,
  })
  override readonly sourceFields = ['orderId', 'orderName'] as const

  readonly headerRows = [
    createOrganisationRow('调拨机构', {
      fieldsToClear: [...sendingWarehouseFields, ...receivingWarehouseFields, ...employeeFields],
    }),
    createTransferWarehouseRow('调出仓库', sendingWarehouseFields, 'transferInId'),
    batchSelectionMethodRow,
    createTransferWarehouseRow('调入仓库', receivingWarehouseFields, 'transferOutId'),
    createEmployeeRow(),
    createDateHeaderRow('调拨日期', 'orderTime', { must: true }),
    costsRow,
    remarkRow,
    attachmentsRow,
  ]

  override readonly headerChecks: readonly Check[] = [
    requireField('merchantId', '请选择调拨机构'),
    requireField('transferOutId', '请选择调出仓库'),
    requireField('transferInId', '请选择调入仓库'),
    requireField('purchaseId', '请选择经手人'),
    requireField('orderTime', '请选择调拨日期'),
  ]
  readonly saveChecks = this.headerChecks.filter(({ field }) => field !== 'merchantId' && field !== 'purchaseId')

  /** Returns the sending warehouse, because the products are taken from its stock and batches. */
  override getWarehouse(): WarehouseFields {
    const { transferOutId: warehouseId, outLocationManage: locationManage, hasBatch, warehouseBatchOutWay } = this.form
    return { warehouseId, locationManage, hasBatch, warehouseBatchOutWay }
  }

  protected override getLocationWarehouses(): LocationWarehouse[] {
    const { transferInId, inLocationManage } = this.form
    return [
      { label: '调入仓库库位', fieldPrefix: 'in', warehouseId: transferInId, locationManage: inLocationManage },
      { label: '调出仓库库位', fieldPrefix: '', ...this.getWarehouse() },
    ]
  }

  protected override getProductLookupQuery(code: string) {
    return { code, type: this.voucherType, warehouseId: this.form.transferOutId, warehouseInId: this.form.transferInId }
  }

  override getProductPickerFilters() {
    return { ...super.getProductPickerFilters(), warehouseInId: this.form.transferInId }
  }

  /** Converts a product to a line. The product's `locationId` is in the receiving warehouse, but the line's is in the sending one. */
  protected override controlGoodBefore({ item: product }: LineOperation): GoodsLine {
    return {
      ...product,
      inLocationId: product.locationId,
      inLocationName: product.locationName,
      inLocationNo: product.locationNo,
      locationId: product.outLocationId,
      locationName: product.outLocationName,
      locationNo: product.outLocationNo,
    }
  }

  override getLineColourClass(line: GoodsLine) {
    return this.form.orderId ? compareWithOrderedQuantity(line) : ''
  }

  override control(operation: LineOperation) {
    return new WarehouseTransferPopup(this, operation)
  }
}
