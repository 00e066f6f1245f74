import { type ListKind, viewButton } from '@/documents/list/list-kind'
import { createTextCardRow } from '@/lists/card-rows'
import { createMallOrderListDefinition, createNameRow } from '@/pages/memberMall/mall-list'

const createHalfWidthRow = (label: string, key: string) => ({ ...createTextCardRow(label, key), isHalfWidth: true })

/**
 * The list of wholesale customers' orders from the online mall. Each row only has a button to view the order. All other actions are in the
 * menu of the opened order.
 */
export default {
  ...createMallOrderListDefinition('orderNo', [
    createNameRow('客户信息', 'customerName', 'customerNo'),
    createNameRow('客户类别', 'customerAreaName', 'customerTypeName'),
    createHalfWidthRow('销售单号', 'billNo'),
    createHalfWidthRow('销售时间', 'billTime'),
  ]),
  defUrl: 'wsmall/wxOrders/queryOrders',
  draftEditors: { 'salesOrder/add': '' },
  buttons: [{ ...viewButton, permission: '' }],
} satisfies ListKind
