import { formatExact, toNumber } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import { optionRow } from '@/documents/editor/header-rows'
import { quantity } from '@/documents/goods/line-popup'
import { formatIfKnown, isMissing } from '@/rules/amounts'
import { RequestEdit, RequestLinePopup, requestChecks, requestRows } from '../request-edit'

const urgencies = [
  { value: '0', text: '普通要货' },
  { value: '1', text: '紧急要货' },
]

const urgency = optionRow('要货等级', urgencies, { text: 'applyTypeText', value: 'applyType', must: true })

/** Editor for requests in which a store asks its distribution centre to deliver products. */
export default class Requisition extends RequestEdit {
  readonly word = '要货'
  override readonly quantityWord = this.word
  readonly canExceedByDefault = true
  override readonly titleList = ['商品信息/要货数量', '', '要货数量（小单位）'] as const
  readonly headerRows = requestRows(this.word, [urgency], 'keeps')
  readonly nextChecks = requestChecks(this.word)

  protected override initFormTable() {
    // the screen shows a missing urgency as 普通要货 (normal), so a save must send that value
    if (isMissing(this.form.applyType)) this.form.applyType = '0'
    this.form.applyTypeText = urgencies[toNumber(this.form.applyType) === 0 ? 0 : 1]?.text
  }

  /** Returns the centre's stock. If the centre has none, there is no limit, because it may have some tomorrow. */
  protected getLimit({ centreCount }: GoodsLine) {
    return toNumber(centreCount) || undefined
  }

  control(operation: LineOperation) {
    return new RequisitionLine(this, operation)
  }
}

class RequisitionLine extends RequestLinePopup {
  override getNumberFields() {
    const show = (count: unknown) => formatIfKnown(count, formatExact)
    return [...super.getNumberFields().slice(0, 1), quantity('要货上限', 'centreCount', { typed: false, show })]
  }
}
