import { sameId } from '@/common/ids'
import type { GoodsLine, LineOperation, LocationSide, Place, VoucherHeader } from '@/common/voucher'
import type { Check } from '@/documents/editor/document-edit'
import { attachments, batchOut, costs, date, handler, handlerFields, remark } from '@/documents/editor/header-rows'
import { organisation, warehouse } from '@/documents/editor/place-rows'
import { Batches } from '@/documents/goods/batches'
import { orderedTone } from '@/rules/amounts'
import { StockOutEdit } from '../stock-edit'
import { TransferLine } from './controlGood'

type Fields = readonly (keyof VoucherHeader)[]

const outFields: Fields = ['transferOutId', 'transferOutName', 'outLocationManage', 'hasBatch', 'warehouseBatchOutWay']
const inFields: Fields = ['transferInId', 'transferInName', 'inLocationManage']

/** Returns the header row for one of the two warehouses, which must be different. */
const side = (label: string, fields: Fields, other: keyof VoucherHeader) =>
  warehouse(label, {
    fields,
    refuses: ({ id }, { form }) => (sameId(id, form[other]) ? '调出和调入仓库不能一致' : undefined),
  })

/** The editor for transfers between two warehouses of one organisation. */
export default class Transfer extends StockOutEdit {
  override readonly searches = true
  override readonly zeroTitle = '调拨'
  readonly batches = new Batches(this, {
    choice: 'outBatchOut',
    limit: { popup: '调拨数量不能大于批次库存数量', save: '调拨量不能大于批次库存量', perishable: true },
    keepsPrice: true,
  })
  override readonly sourceFields = ['orderId', 'orderName'] as const

  readonly headerRows = [
    organisation('调拨机构', { clears: [...outFields, ...inFields, ...handlerFields] }),
    side('调出仓库', outFields, 'transferInId'),
    batchOut,
    side('调入仓库', inFields, 'transferOutId'),
    handler(),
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

  /** Returns the warehouse that the products leave. Batches and stock belong to it. */
  override placeOf(): Place {
    const { transferOutId: warehouseId, outLocationManage: locationManage, hasBatch, warehouseBatchOutWay } = this.form
    return { warehouseId, locationManage, hasBatch, warehouseBatchOutWay }
  }

  protected override sides(): LocationSide[] {
    const { transferInId, inLocationManage } = this.form
    return [
      { label: '调入仓库库位', title: 'in', warehouseId: transferInId, locationManage: inLocationManage },
      { label: '调出仓库库位', title: '', ...this.placeOf() },
    ]
  }

  protected override lookup(code: string) {
    return { code, type: this.voucherType, warehouseId: this.form.transferOutId, warehouseInId: this.form.transferInId }
  }

  override pickerScope() {
    return { ...super.pickerScope(), warehouseInId: this.form.transferInId }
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

  override lineTone(line: GoodsLine) {
    return this.form.orderId ? orderedTone(line) : ''
  }

  override control(operation: LineOperation) {
    return new TransferLine(this, operation)
  }
}
