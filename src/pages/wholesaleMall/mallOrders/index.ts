import { type ListKind, viewButton } from '@/documents/list/list-kind'
import { field } from '@/lists/card-rows'
import { mallOrders, named } from '@/pages/memberMall/mall-list'

const sold = (label: string, key: string) => ({ ...field(label, key), half: true })

/** The list of wholesale customers' mall orders. A row only has a view button; all other actions are in the menu of the viewed order. */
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
