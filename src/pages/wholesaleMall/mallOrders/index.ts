import { type ListKind, viewButton } from '@/documents/list/list-kind'
import { textRow } from '@/lists/card-rows'
import { createMallOrderList, nameRow } from '@/pages/memberMall/mall-list'

const halfWidthRow = (label: string, key: string) => ({ ...textRow(label, key), half: true })

/**
 * The list of wholesale customers' orders from the online mall. A row only has a button to view the order, whose menu contains all other
 * actions.
 */
export default {
  ...createMallOrderList('orderNo', [
    nameRow('客户信息', 'customerName', 'customerNo'),
    nameRow('客户类别', 'customerAreaName', 'customerTypeName'),
    halfWidthRow('销售单号', 'billNo'),
    halfWidthRow('销售时间', 'billTime'),
  ]),
  defUrl: 'wsmall/wxOrders/queryOrders',
  editors: { 'salesOrder/add': '' },
  buttons: [{ ...viewButton, code: '' }],
} satisfies ListKind
