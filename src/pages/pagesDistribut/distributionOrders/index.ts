import { DocumentListMixin } from '@/documents/list/document-list'
import type { ListKind } from '@/documents/list/list-kind'
import { centreRow, createOrganisationCardRow, createQuantityAmountCardRow } from '@/lists/card-rows'
import type { Screen } from '@/platform/navigation'
import { acceptanceStateRow, createDeliveryListFields, createPaymentRow, reconciliationRow } from '../delivery-list'

const kind = {
  title: '配送单',
  voucherType: 'SL_DELIVERY',
  priceKind: 'DELIVERY_PRICE',
  filters: { type: 'DELIVERY' },
  fields: createDeliveryListFields('要货'),
  hasStateField: false,
  draftEditors: { add: 'requireGoodsHandle:handle' },
  rows: [
    centreRow,
    createOrganisationCardRow('要货门店'),
    createQuantityAmountCardRow(),
    reconciliationRow,
    createPaymentRow('已结清'),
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
