import type { ListKind } from '@/documents/list/list-kind'
import { centreRow, countAndAmountRow, organisationRow } from '@/lists/card-rows'
import { createDeliveryFields, paymentRow, reconciliationRow } from '../delivery-list'

export default {
  title: '配退单',
  voucherType: 'SL_REFUND',
  priceKind: 'DELIVERY_PRICE',
  fields: createDeliveryFields('退货'),
  stateHint: null,
  editors: { add: 'requireGoodsHandle:handle' },
  rows: [centreRow, organisationRow('退货门店'), countAndAmountRow(), reconciliationRow, paymentRow('已结清')],
} satisfies ListKind
