import type { ListKind } from '@/documents/list/list-kind'
import { centrePlace, countAndAmount, place } from '@/lists/card-rows'
import { reconciled, searchedDeliveries, settled } from '../delivery-list'

export default {
  title: '配退单',
  voucherType: 'SL_REFUND',
  priceKind: 'DELIVERY_PRICE',
  fields: searchedDeliveries('退货'),
  stateHint: null,
  editors: { add: 'requireGoodsHandle:handle' },
  rows: [centrePlace, place('退货门店'), countAndAmount(), reconciled, settled('已结清')],
} satisfies ListKind
