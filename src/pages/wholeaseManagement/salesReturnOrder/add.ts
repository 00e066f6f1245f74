import type { LineOperation } from '@/common/voucher'
import { batchOut, handlerRow, remark, text } from '@/documents/editor/header-rows'
import { organisation, warehouse } from '@/documents/editor/place-rows'
import { Batches } from '@/documents/goods/batches'
import { ASK_ORGANISATION, createSalesmanRow, customerRow, plan, WholesaleEdit } from '../wholesale-edit'
import { WholesaleLine } from '../wholesale-line'
import { saleRow } from './sale'

/** The batches of a return. The line popup accepts a line without a batch, because the user can still choose one before the save. */
class ReturnedBatches extends Batches {
  override getPopupError() {
    return undefined
  }
}

/** The editor of a wholesale return. If the user chooses the original sale, the lines get the batches from which the products were sold. */
export default class WholesaleReturn extends WholesaleEdit {
  override readonly quantityWord = '退货'
  override readonly titleList = ['商品信息/数量/赠送数量', '单价', '小计金额'] as const
  // no `limit`: returned products are added to their batch, so its stock doesn't restrict the quantity
  override readonly batches = new ReturnedBatches(this, { keepsPrice: true })
  override readonly sourceFields = ['saleVoucherId', 'saleVoucherNo'] as const
  protected override readonly sourceCountField = 'saleCount'

  readonly headerRows = [
    saleRow,
    organisation('批发机构', { ask: ASK_ORGANISATION }),
    warehouse('收货仓库', { clearsLines: 'unlessSourced' }),
    batchOut,
    customerRow(),
    handlerRow({ ownStaffOnly: true }),
    plan,
    createSalesmanRow('orgId'),
    text('联系人', 'sender'),
    remark,
  ]

  protected override getExtraFields() {
    return { ...super.getExtraFields(), type: 'REFUND' }
  }

  protected override getReceiptTexts() {
    return { warehouse: '收货仓库', source: `批发销售单:${this.form.saleVoucherNo ?? ''}` }
  }

  override control(operation: LineOperation) {
    return new ReturnedLine(this, operation)
  }
}

class ReturnedLine extends WholesaleLine {
  override readonly hasProductionDate = true
  override get isDateRequired() {
    return false
  }
}
