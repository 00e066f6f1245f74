import { type ListKind, viewButton } from '@/documents/list/list-kind'
import { field } from '@/lists/card-rows'
import { mallOrders, named } from '@/pages/memberMall/mall-list'

const sold = (label: string, key: string) => ({ ...field(label, key), half: true })

/** What wholesale customers have ordered in the mall. Whatever is done with an order begins with a look at it. */
export default {
  ...mallOrders('orderNo', [
    named('客户信息', 'customerName', 'customerNo'),
    named('客户类别', 'customerAreaName', 'customerTypeName'),
    sold('销售单号', 'billNo'),
    sold('销售时间', 'billTime'),
  ]),
  defUrl: 'wsmall/wxOrders/queryOrders',
  editors: { 'salesOrder/add': '' },
  buttons: [{ ...viewButton, code: '' }],
} satisfies ListKind
