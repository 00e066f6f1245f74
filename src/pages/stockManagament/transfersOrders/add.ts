import { isSameId } from '@/common/ids'
import type { GoodsLine, LineOperation, LocationSide, VoucherHeader, WarehouseFields } from '@/common/voucher'
import type { Check } from '@/documents/editor/document-edit'
import { attachments, batchOut, costs, date, handlerFields, handlerRow, remark } from '@/documents/editor/header-rows'
import { organisation, warehouse } from '@/documents/editor/place-rows'
import { Batches } from '@/documents/goods/batches'
import { getQuantityStatus } from '@/rules/amounts'
import { StockOutEdit } from '../stock-edit'
import { TransferPopup } from './controlGood'

type HeaderFields = readonly (keyof VoucherHeader)[]

const outFields: HeaderFields = [
  'transferOutId',
  'transferOutName',
  'outLocationManage',
  'hasBatch',
  'warehouseBatchOutWay',
]
const inFields: HeaderFields = ['transferInId', 'transferInName', 'inLocationManage']

/** Creates the header row for one of the two warehouses, which must be different. */
const createWarehouseRow = (label: string, fields: HeaderFields, otherIdField: keyof VoucherHeader) =>
  warehouse(label, {
    fields,
    validateChoice: ({ id }, { form }) => (isSameId(id, form[otherIdField]) ? '调出和调入仓库不能一致' : undefined),
  })

/** The editor for transfers between two warehouses of one organisation. */
export default class Transfer extends StockOutEdit {
  override readonly keypadSearch = true
  override readonly quantityWord = '调拨'
  readonly batches = new Batches(this, {
    choice: 'outBatchOut',
    limit: { popup: '调拨数量不能大于批次库存数量', save: '调拨量不能大于批次库存量', perishable: true },
    keepsPrice: true,
  })
  override readonly sourceFields = ['orderId', 'orderName'] as const

  readonly headerRows = [
    organisation('调拨机构', { dependentFields: [...outFields, ...inFields, ...handlerFields] }),
    createWarehouseRow('调出仓库', outFields, 'transferInId'),
    batchOut,
    createWarehouseRow('调入仓库', inFields, 'transferOutId'),
    handlerRow(),
    date('调拨日期', 'orderTime', { must: true }),
    costs,
    remark,
    attachments,
  ]

  override readonly nextChecks: readonly Check[] = [
    ['merchantId', '请选择调拨机构'],
    ['transferOutId', '请选择调出仓库'],
    ['transferInId', '请选择调入仓库'],
    ['purchaseId', '请选择经手人'],
    ['orderTime', '请选择调拨日期'],
  ]
  readonly saveChecks = this.nextChecks.filter(([field]) => field !== 'merchantId' && field !== 'purchaseId')

  /** Returns the warehouse that the products leave, because batches and stock are those of that warehouse. */
  override placeOf(): WarehouseFields {
    const { transferOutId: warehouseId, outLocationManage: locationManage, hasBatch, warehouseBatchOutWay } = this.form
    return { warehouseId, locationManage, hasBatch, warehouseBatchOutWay }
  }

  protected override getAllLocationSides(): LocationSide[] {
    const { transferInId, inLocationManage } = this.form
    return [
      { label: '调入仓库库位', title: 'in', warehouseId: transferInId, locationManage: inLocationManage },
      { label: '调出仓库库位', title: '', ...this.placeOf() },
    ]
  }

  protected override getLookupQuery(code: string) {
    return { code, type: this.voucherType, warehouseId: this.form.transferOutId, warehouseInId: this.form.transferInId }
  }

  override getPickerScope() {
    return { ...super.getPickerScope(), warehouseInId: this.form.transferInId }
  }

  /**
   * Renames the location fields. In a product from the catalogue, `locationId` is the location in the receiving warehouse. In a line, that
   * is `inLocationId`.
   */
  protected override controlGoodBefore({ item }: LineOperation): GoodsLine {
    const { locationId, locationName, locationNo, outLocationId, outLocationName, outLocationNo } = item
    return {
      ...item,
      inLocationId: locationId,
      inLocationName: locationName,
      inLocationNo: locationNo,
      locationId: outLocationId,
      locationName: outLocationName,
      locationNo: outLocationNo,
    }
  }

  override getLineTone(line: GoodsLine) {
    return this.form.orderId ? getQuantityStatus(line) : ''
  }

  override control(operation: LineOperation) {
    return new TransferPopup(this, operation)
  }
}
