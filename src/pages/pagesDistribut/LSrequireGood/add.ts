import { formatTwoToFourDecimals, toNumber } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import { createOptionRow } from '@/documents/editor/header-rows'
import { createQuantityField } from '@/documents/goods/line-popup'
import { formatIfKnown, isMissing } from '@/rules/amounts'
import {
  createStoreRequestHeaderRows,
  getStoreRequestHeaderChecks,
  RequestEdit,
  RequestLinePopup,
} from '../request-edit'

const normalUrgency = { value: '0', text: '普通要货' }
const highUrgency = { value: '1', text: '紧急要货' }
const urgencyRow = createOptionRow('要货等级', [normalUrgency, highUrgency], {
  textField: 'applyTypeText',
  valueField: 'applyType',
  must: true,
})

/** Editor for requests in which a store asks its distribution centre to deliver products. */
export default class DeliveryRequest extends RequestEdit {
  readonly requestWord = '要货'
  override readonly quantityWord = this.requestWord
  readonly canExceedLimitByDefault = true
  override readonly titleList = ['商品信息/要货数量', '', '要货数量（小单位）'] as const
  readonly headerRows = createStoreRequestHeaderRows(this.requestWord, [urgencyRow], { keepsStore: true })
  readonly headerChecks = getStoreRequestHeaderChecks(this.requestWord)

  protected override initFormTable() {
    // the screen shows a missing urgency as 普通要货 (normal), so a save must send that value
    if (isMissing(this.form.applyType)) this.form.applyType = normalUrgency.value

    const isNormal = toNumber(this.form.applyType) === toNumber(normalUrgency.value)
    this.form.applyTypeText = isNormal ? normalUrgency.text : highUrgency.text
  }

  /** Returns the centre's stock. If the centre has none, there is no limit, because it may have some tomorrow. */
  protected getQuantityLimit({ centreCount }: GoodsLine) {
    return toNumber(centreCount) || undefined
  }

  control(operation: LineOperation) {
    return new DeliveryRequestLinePopup(this, operation)
  }
}

class DeliveryRequestLinePopup extends RequestLinePopup {
  /** Returns the quantity and its limit. The quantity in base units is left out. */
  override getNumberFields() {
    const [quantityField] = super.getNumberFields()
    const formatCount = (count: unknown) => formatIfKnown(count, formatTwoToFourDecimals)
    const limitField = createQuantityField('要货上限', 'centreCount', { isEditable: false, format: formatCount })
    return [quantityField!, limitField]
  }
}
