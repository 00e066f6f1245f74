import type { ListKind } from '@/documents/list/list-kind'
import { centreRow, createOrganisationCardRow, createQuantityAmountCardRow } from '@/lists/card-rows'
import { createDeliveryListFields, createPaymentRow, reconciliationRow } from '../delivery-list'

export default {
  title: '配退单',
  voucherType: 'SL_REFUND',
  priceKind: 'DELIVERY_PRICE',
  fields: createDeliveryListFields('退货'),
  hasStateField: false,
  draftEditors: { add: 'requireGoodsHandle:handle' },
  rows: [
    centreRow,
    createOrganisationCardRow('退货门店'),
    createQuantityAmountCardRow(),
    reconciliationRow,
    createPaymentRow('已结清'),
  ],
} satisfies ListKind
