import { DocumentListMixin } from '@/documents/list/document-list'
import type { ListKind } from '@/documents/list/list-kind'
import { centreRow, countAndAmountRow, organisationRow } from '@/lists/card-rows'
import type { Screen } from '@/platform/navigation'
import { acceptanceStateRow, createDeliveryFields, paymentRow, reconciliationRow } from '../delivery-list'

const kind = {
  title: '配送单',
  voucherType: 'SL_DELIVERY',
  priceKind: 'DELIVERY_PRICE',
  filters: { type: 'DELIVERY' },
  fields: createDeliveryFields('要货'),
  stateHint: null,
  editors: { add: 'requireGoodsHandle:handle' },
  rows: [
    centreRow,
    organisationRow('要货门店'),
    countAndAmountRow(),
    reconciliationRow,
    paymentRow('已结清'),
    acceptanceStateRow,
  ],
} satisfies ListKind

export default class extends DocumentListMixin {
  static readonly kind: ListKind = kind

  constructor(screen: Screen, own: ListKind) {
    super(screen, own)
    // searches by the date of approval, instead of the date of creation, until the user resets the search
    this.form.values.timeType = 'check'
  }
}
