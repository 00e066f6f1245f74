import { toNumber } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import { isMissing } from '@/rules/amounts'
import { RequestEdit, RequestLinePopup, requestChecks, requestRows } from '../request-edit'

/** Editor for requests in which a store asks its distribution centre to take products back. */
export default class ReturnRequest extends RequestEdit {
  readonly word = '退货'
  override readonly quantityWord = this.word
  readonly canExceedByDefault = false
  override readonly titleList = ['商品信息/退货数量', '', '退货数量（小单位）'] as const
  readonly headerRows = requestRows(this.word)
  readonly nextChecks = requestChecks(this.word)

  override get displayedNumber() {
    return this.form.no || 'YH00000000000000000'
  }

  protected getLimit({ centreCount }: GoodsLine) {
    return isMissing(centreCount) ? undefined : toNumber(centreCount)
  }

  control(operation: LineOperation) {
    return new RequestLinePopup(this, operation)
  }
}
