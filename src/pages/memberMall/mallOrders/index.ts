import { $http } from '@/common/http'
import { type DocumentRow, keyOf } from '@/common/voucher'
import type { DocumentListMixin } from '@/documents/list/document-list'
import { editButton, type ListKind, type RowButton, viewButton } from '@/documents/list/list-kind'
import AskReason from '@/forms/AskReason.vue'
import { open } from '@/platform/dialogs'
import { toastSuccess } from '@/platform/overlay'
import { mallOrders } from '../mall-list'

const ORDERS = 'wxmall/wxOrders'

/** Whether the whole order was returned. Like a cancelled order, it can't be changed any more. */
const isReturned = ({ refundState }: DocumentRow) => keyOf(refundState) === 'ALL'
/** Whether an order has this state and wasn't returned. If `paid` is given, the order must also be paid (true) or unpaid (false). */
const is = (row: DocumentRow, state: string, paid?: boolean): boolean =>
  keyOf(row.orderState) === state &&
  !isReturned(row) &&
  (paid === undefined || keyOf(row.payState) === (paid ? 'YIFUKUAN' : 'WEIFUKUAN'))

/** Reports to the server that the work on an order has started ("startStocking") or was cancelled ("cancelStocking"). */
const step = ({ id: orderId, merchantId: orgId }: DocumentRow, name: string) =>
  $http.post(`${ORDERS}/${name}`, { orderId, orgId })

async function cancelOrder(page: DocumentListMixin, { id: orderId }: DocumentRow): Promise<void> {
  await open(AskReason, {
    title: '取消原因',
    accept: async reason =>
      (await page.change({
        request: () => $http.post(`${ORDERS}/cancelOrder`, { orderId, reason }),
        done: () => toastSuccess('取消成功'),
      })) || !page.stillOffers(orderId, '取消订单'),
  })
}

const buttons: RowButton[] = [
  viewButton,
  {
    text: '开始备货',
    code: 'create',
    shown: row => is(row, 'WAIT_PAID', true),
    run: (page, row) =>
      page.confirmAndSend('是否确定开始备货?', {
        request: () => step(row, 'startStocking'),
        done() {
          toastSuccess('备货成功')
          page.addInventory(row.id)
        },
      }),
  },
  {
    ...editButton,
    text: '继续备货',
    code: 'confirm',
    shown: row => is(row, 'START_STOCKING'),
  },
  {
    text: '取消备货',
    code: 'cancel',
    danger: true,
    shown: row => is(row, 'TIMEOUT', false) || is(row, 'START_STOCKING'),
    run: (page, row) =>
      page.confirmAndSend('是否确定取消备货?', {
        danger: true,
        request: () => step(row, 'cancelStocking'),
        done: () => toastSuccess('取消成功'),
      }),
  },
  {
    text: '取消订单',
    code: 'return',
    danger: true,
    shown: row =>
      !is(row, 'TIMEOUT') && !is(row, 'CANCELLED') && !isReturned(row) && keyOf(row.payState) !== 'WEIFUKUAN',
    run: cancelOrder,
  },
]

/** The list of the orders that members have placed in the mall. The store prepares them. */
export default {
  ...mallOrders('no'),
  defUrl: `${ORDERS}/queryOrders`,
  permissions: 'vipShopOrder:',
  buttons,
} satisfies ListKind
