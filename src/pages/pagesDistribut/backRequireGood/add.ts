import { toNumber } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import { isMissing } from '@/rules/amounts'
import {
  createStoreRequestHeaderRows,
  getStoreRequestHeaderChecks,
  RequestEdit,
  RequestLinePopup,
} from '../request-edit'

/** Editor for requests in which a store asks its distribution centre to take products back. */
export default class ReturnRequest extends RequestEdit {
  readonly requestWord = '退货'
  override readonly quantityWord = this.requestWord
  readonly canExceedLimitByDefault = false
  override readonly titleList = ['商品信息/退货数量', '', '退货数量（小单位）'] as const
  readonly headerRows = createStoreRequestHeaderRows(this.requestWord)
  readonly headerChecks = getStoreRequestHeaderChecks(this.requestWord)

  override get displayedDocumentNumber() {
    return this.form.no || 'YH00000000000000000'
  }

  protected getQuantityLimit({ centreCount }: GoodsLine) {
    return isMissing(centreCount) ? undefined : toNumber(centreCount)
  }

  control(operation: LineOperation) {
    return new RequestLinePopup(this, operation)
  }
}
