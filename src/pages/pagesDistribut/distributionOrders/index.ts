import type { ListKind } from '@/documents/list/document-list'
import { countAndAmount, place } from '@/lists/card-rows'
import { accepted, centrePlace, deliveryFields, reconciled, settled } from '../delivery-list'

export default {
  title: '配送单',
  voucherType: 'SL_DELIVERY',
  priceKind: 'DELIVERY_PRICE',
  filters: { type: 'DELIVERY' },
  untilReset: { timeType: 'check' },
  fields: deliveryFields('要货'),
  stateHint: null,
  rows: [centrePlace, place('要货门店'), countAndAmount(), reconciled, settled('已结清'), accepted],
} satisfies ListKind
