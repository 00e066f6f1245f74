import { $http } from '@/common/http'
import { type DocumentRow, getEnumKey } from '@/common/voucher'
import type { DocumentListMixin } from '@/documents/list/document-list'
import { editButton, type ListKind, type RowButton, viewButton } from '@/documents/list/list-kind'
import AskReason from '@/forms/AskReason.vue'
import { openDialog } from '@/platform/dialogs'
import { toastSuccess } from '@/platform/overlay'
import { createMallOrderListDefinition } from '../mall-list'

const ORDERS_PATH = 'wxmall/wxOrders'
const CANCEL_ORDER = '取消订单'

/** Whether the whole order was returned. Like a cancelled order, it can't be changed any more. */
const isCompletelyReturned = ({ refundState }: DocumentRow) => getEnumKey(refundState) === 'ALL'
/** Whether an order has one of these states and wasn't returned. */
const isInState = (row: DocumentRow, ...states: string[]): boolean =>
  states.includes(getEnumKey(row.orderState)) && !isCompletelyReturned(row)
const isPaid = ({ payState }: DocumentRow) => getEnumKey(payState) === 'YIFUKUAN'
const isUnpaid = ({ payState }: DocumentRow) => getEnumKey(payState) === 'WEIFUKUAN'

/** Tells the server that the store starts to prepare an order, or that it cancels the preparation. */
const sendStockingAction = (
  { id: orderId, merchantId: orgId }: DocumentRow,
  action: 'startStocking' | 'cancelStocking',
) => $http.post(`${ORDERS_PATH}/${action}`, { orderId, orgId })

/** Asks for a reason, and cancels the order. The dialog stays open until that has succeeded. */
async function cancelOrder(page: DocumentListMixin, { id: orderId }: DocumentRow): Promise<void> {
  await openDialog(AskReason, {
    title: '取消原因',
    submitReason: async reason => {
      const isCancelled = await page.sendChange({
        request: () => $http.post(`${ORDERS_PATH}/cancelOrder`, { orderId, reason }),
        onSuccess: () => toastSuccess('取消成功'),
      })
      // `sendChange` has reloaded the list, which shows the outcome even if the response was lost
      const canCloseDialog = isCancelled || !page.isActionStillAvailable(orderId, CANCEL_ORDER)
      return canCloseDialog
    },
  })
}

const buttons: RowButton[] = [
  viewButton,
  {
    text: '开始备货',
    permission: 'create',
    isShown: row => isInState(row, 'WAIT_PAID') && isPaid(row),
    run: (page, row) =>
      page.confirmAndSend('是否确定开始备货?', {
        request: () => sendStockingAction(row, 'startStocking'),
        onSuccess() {
          toastSuccess('备货成功')
          page.addInventory(row.id)
        },
      }),
  },
  {
    ...editButton,
    text: '继续备货',
    permission: 'confirm',
    isShown: row => isInState(row, 'START_STOCKING'),
  },
  {
    text: '取消备货',
    permission: 'cancel',
    isDestructive: true,
    isShown: row => isInState(row, 'START_STOCKING') || (isInState(row, 'TIMEOUT') && isUnpaid(row)),
    run: (page, row) =>
      page.confirmAndSend('是否确定取消备货?', {
        isDestructive: true,
        request: () => sendStockingAction(row, 'cancelStocking'),
        onSuccess: () => toastSuccess('取消成功'),
      }),
  },
  {
    text: CANCEL_ORDER,
    permission: 'return',
    isDestructive: true,
    isShown: row => !isInState(row, 'TIMEOUT', 'CANCELLED') && !isCompletelyReturned(row) && !isUnpaid(row),
    run: cancelOrder,
  },
]

/** The list of orders that members have placed in the online mall. The store prepares them for delivery or pickup. */
export default {
  ...createMallOrderListDefinition('no'),
  defUrl: `${ORDERS_PATH}/queryOrders`,
  permissionPrefix: 'vipShopOrder:',
  buttons,
} satisfies ListKind
