import type { LineOperation } from '@/common/voucher'
import { batchOut, handler, remark, text } from '@/documents/editor/header-rows'
import { organisation, warehouse } from '@/documents/editor/place-rows'
import { Batches } from '@/documents/goods/batches'
import { ASK_ORGANISATION, customer, plan, salesmanIn, WholesaleEdit } from '../wholesale-edit'
import { WholesaleLine } from '../wholesale-line'
import { sale } from './sale'

/** Returned goods may find their batch later: it is asked for by the save. */
class ReturnedBatches extends Batches {
  override refuse() {
    return undefined
  }
}

/** Goods that a wholesale customer brings back, mostly of one sale: into the batches that they came from. */
export default class WholesaleReturn extends WholesaleEdit {
  override readonly zeroTitle = '退货'
  override readonly titleList = ['商品信息/数量/赠送数量', '单价', '小计金额'] as const
  // goods come in again: what is left of their batch is no limit
  override readonly batches = new ReturnedBatches(this, { keepsPrice: true })
  override readonly sourceFields = ['saleVoucherId', 'saleVoucherNo'] as const
  protected override readonly agreedCount = 'saleCount'

  readonly headerRows = [
    sale,
    organisation('批发机构', { ask: ASK_ORGANISATION }),
    warehouse('收货仓库', { clearsLines: 'unlessSourced' }),
    batchOut,
    customer(),
    handler({ own: true }),
    plan,
    salesmanIn('orgId'),
    text('联系人', 'sender'),
    remark,
  ]

  protected override extras() {
    return { ...super.extras(), type: 'REFUND' }
  }

  protected override receipt() {
    return { warehouse: '收货仓库', source: `批发销售单:${this.form.saleVoucherNo ?? ''}` }
  }

  override control(operation: LineOperation) {
    return new ReturnedLine(this, operation)
  }
}

class ReturnedLine extends WholesaleLine {
  /** When goods were made may be said, but needn't. */
  override readonly needsDate = true
  override get mustDate() {
    return false
  }
}
