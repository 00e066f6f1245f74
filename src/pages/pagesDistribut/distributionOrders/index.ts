import type { ListKind } from '@/documents/list/document-list'
import { centrePlace, countAndAmount, place } from '@/lists/card-rows'
import { accepted, reconciled, searchedDeliveries, settled } from '../delivery-list'

export default {
  title: '配送单',
  voucherType: 'SL_DELIVERY',
  priceKind: 'DELIVERY_PRICE',
  filters: { type: 'DELIVERY' },
  untilReset: { timeType: 'check' },
  fields: searchedDeliveries('要货'),
  stateHint: null,
  rows: [centrePlace, place('要货门店'), countAndAmount(), reconciled, settled('已结清'), accepted],
} satisfies ListKind
