import type { LineOperation } from '@/common/voucher'
import {
  batchSelectionMethodRow,
  createEmployeeRow,
  createTextHeaderRow,
  type HeaderRow,
  remarkRow,
} from '@/documents/editor/header-rows'
import { createOrganisationRow, createWarehouseRow } from '@/documents/editor/organisation-rows'
import { Batches } from '@/documents/goods/batches'
import {
  createCustomerRow,
  createSalesmanRow,
  ORGANISATION_CHANGE_QUESTION,
  pricePlanRow,
  WholesaleEdit,
} from '../wholesale-edit'
import { WholesaleLinePopup } from '../wholesale-line'
import { saleRow } from './sale'

/** The batches of a return. The line popup allows a line without a batch, because the user can still choose one before saving. */
class ReturnBatches extends Batches {
  override findBatchErrorInPopup() {
    return undefined
  }
}

/** The editor for wholesale returns. If the user chooses the original sale, the lines get the batches from which the products were sold. */
export default class WholesaleReturn extends WholesaleEdit {
  override readonly quantityWord = '退货'
  override readonly titleList = ['商品信息/数量/赠送数量', '单价', '小计金额'] as const
  // no `stockLimit`: returned products are added to their batch, so its stock doesn't restrict the quantity
  override readonly batches = new ReturnBatches(this, { shouldKeepPrice: true })
  override readonly sourceFields = ['saleVoucherId', 'saleVoucherNo'] as const
  protected override readonly sourceCountField = 'saleCount'

  readonly headerRows: readonly HeaderRow[] = [
    saleRow,
    createOrganisationRow('批发机构', { question: ORGANISATION_CHANGE_QUESTION }),
    createWarehouseRow('收货仓库', { whenToDeleteLines: 'ifNotSourced' }),
    batchSelectionMethodRow,
    createCustomerRow(this),
    createEmployeeRow({ ownStaffOnly: true }),
    pricePlanRow,
    createSalesmanRow('orgId'),
    createTextHeaderRow('联系人', 'sender'),
    remarkRow,
  ]

  protected override getExtraHeaderFields() {
    return { ...super.getExtraHeaderFields(), type: 'REFUND' }
  }

  protected override getTextsForPrintedReceipt() {
    return { warehouse: '收货仓库', source: `批发销售单:${this.form.saleVoucherNo ?? ''}` }
  }

  override control(operation: LineOperation) {
    return new ReturnLinePopup(this, operation)
  }
}

class ReturnLinePopup extends WholesaleLinePopup {
  override readonly hasProductionDate = true
  override get isProductionDateRequired() {
    return false
  }
}
