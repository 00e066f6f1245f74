import { $http, isSuccess, sendWithSpinner } from '@/common/http'
import type { Numeric } from '@/common/number-format'
import type { GoodsLine, VoucherHeader } from '@/common/voucher'
import { CodeQueue } from '@/documents/goods/code-queue'
import type { StateButton, TaskHeader } from '@/documents/tasks/task'
import { showErrorAndReload } from '@/documents/tasks/work-state'
import { ask } from '@/platform/dialogs'
import { toast, toastSuccess } from '@/platform/overlay'
import { reportUnknownCode } from '@/platform/unknown-codes'
import { equalsIgnoringCase, hasCode } from '@/rules/best-match'
import { removeDirectionCharacters } from '@/rules/phone-numbers'

declare module '@/common/voucher' {
  interface VoucherHeader {
    /** "WAIT_PAID" (awaiting payment or preparation), "START_STOCKING" (being prepared), "TIMEOUT", "CANCELLED" and others. */
    orderState?: string
    orderStateText?: string
    /** The text for the delivery mode, such as 送货上门 (home delivery). */
    orderTypeText?: string
    userName?: string
    userPhone?: string
    /** "ALL" if the whole order was returned. */
    refundState?: string
  }
  interface GoodsLine {
    /** Whether the line is prepared: an employee has fetched the product, and it is ready for the customer. */
    hasStockUp?: boolean | Numeric
    /** The amount before the customer's discount. The discount itself is `giftAmount`. */
    shouldAmount?: Numeric
    giftAmount?: Numeric
    /** Id of a product variant in the wholesale mall, such as the large size. `spuName` and `spuNo` are the same for all variants. */
    goodsUuid?: string
    spuName?: string
    spuNo?: string
    /** Only for the server: in lines that the user adds to a wholesale order, `hasUpdate` is true and `hasRefund` is false. */
    hasUpdate?: boolean
    hasRefund?: boolean
  }
}

/** An order from one of the two malls: the one for members, or the one for wholesale customers. */
export interface MallOrder {
  order?: VoucherHeader
  details?: GoodsLine[]
}

export const fetchMallOrder = (orderId: string) => $http.get<MallOrder>('wxmall/wxOrders/fetchOrderInfo', { orderId })

const isCancelled = ({ orderState }: VoucherHeader) => orderState === 'CANCELLED'
/**
 * Returns the text for the state of an order that was cancelled or completely returned, or undefined for any other order. Cancelled orders
 * are checked first: their payment is refunded, so the server also marks them as returned.
 */
export function getFinalStateText(order: VoucherHeader): string | undefined {
  if (isCancelled(order)) return order.orderStateText || '已取消'
  return order.refundState === 'ALL' ? '已退货' : undefined
}

/** What the functions below need from an order's screen. */
interface OrderScreen {
  selectId: string
  form: VoucherHeader
  highlightedLine: number | undefined
  init(): Promise<unknown>
}

export const PREPARED_TEXT = '备货完成'

/** Tells the user that a line isn't prepared yet, and scrolls to it. */
export function showUnpreparedLine(page: OrderScreen, index: number): void {
  toast('请将订单商品全部备货')
  page.highlightedLine = index
}

/** Asks the user to confirm that the whole order is prepared. */
export const askToCompleteOrder = () => ask('是否确认订单全部备货成功?')

/**
 * Tells the server that the whole order is prepared. Returns false if that fails. The user then sees the reason, and the order is loaded
 * again.
 */
export async function reportOrderAsPrepared(page: OrderScreen): Promise<boolean> {
  const query = { orderId: page.selectId, orgId: page.form.merchantId }
  const reply = await sendWithSpinner('加载中...', () => $http.post('wxmall/wxOrders/stockCompleted', query))
  if (isSuccess(reply)) return true
  await showErrorAndReload(page, reply)
  return false
}

/** Shows the message that the whole order is prepared. Screens call this after they have updated the order's state. */
export const showOrderPreparedMessage = () => toastSuccess('订单全部备货完成')

/** Creates the header of an order's screen. Its button shows the progress of the preparation, and lets the user complete it. */
export function createOrderHeader(
  order: VoucherHeader,
  button: Pick<StateButton, 'label' | 'canChangeTaskState' | 'chooseTaskState'>,
): TaskHeader {
  const { no, orderTypeText, merchantName = '', userName, userPhone, handleState } = order
  const recipient = [removeDirectionCharacters(userName), userPhone && `(${userPhone})`].filter(Boolean).join(' ')
  // the last of three states, after "PICKING" and "FINISH"
  const isWorkOver = handleState === 'STORE_IN'
  return {
    caption: no ?? '',
    name: orderTypeText ?? '',
    infos: [
      { label: '下单机构', text: merchantName },
      { label: '收货人', text: recipient },
    ],
    stateButton: {
      ...button,
      // without a label, the button is hidden
      label: isWorkOver ? '' : button.label,
      isHighlighted: handleState === 'PICKING',
    },
  }
}

/** Returns the number and the size of a product. Users need them, because different sizes of a product can have the same name. */
export const formatProductNumberAndSize = ({ spuNo, no, goodsSpec }: GoodsLine) =>
  [spuNo || no, goodsSpec].filter(Boolean).join(' ')

/** What `ProductCodeHandler` needs from an order's screen: the lines to search, and what to do with the lines that match. */
interface CodeHandlerOptions {
  getLines: () => readonly GoodsLine[]
  /** Whether the user can change the lines now. Otherwise, codes aren't accepted. */
  canEditLines: () => boolean
  /** Whether the user is answering a question, or a request is running. The next code waits until that is over. */
  isBusy: () => boolean
  handleLine: (line: GoodsLine) => Promise<unknown>
}

/**
 * Handles codes that the user scans or types: a product's number, its barcode, or the initials of its name in pinyin. Capital and small
 * letters count as the same. If several lines match, they are handled one after the other.
 */
export class ProductCodeHandler {
  private readonly queue: CodeQueue

  constructor(private readonly options: CodeHandlerOptions) {
    this.queue = new CodeQueue(code => this.handleMatchingLines(code), options.isBusy)
  }

  /** Returns the indexes of the matching lines, not the lines themselves, because each change replaces a line with a new object. */
  private findLineIndexes(code: string): number[] {
    const hasMatchingCode = (line: GoodsLine) =>
      [line.spell, line.spuNo].some(ownCode => equalsIgnoringCase(ownCode, code)) || hasCode(line, code)
    return this.options.getLines().flatMap((line, index) => (hasMatchingCode(line) ? [index] : []))
  }

  /** Handles all lines with this code. Returns false if codes aren't accepted any more. */
  private async handleMatchingLines(code: string): Promise<boolean> {
    for (const index of this.findLineIndexes(code)) {
      if (!this.options.canEditLines()) return false
      // get the line only now: while the previous one was handled, this one may have been replaced
      const line = this.options.getLines()[index]
      if (line) await this.options.handleLine(line)
    }
    return true
  }

  /** Handles a code, and returns whether any line has this code. If there is none, the user sees a message. */
  handleCode(code: string): boolean {
    const isFound = this.findLineIndexes(code).length > 0
    if (isFound) void this.queue.addCode(code)
    else reportUnknownCode({ reason: '未查询到商品：', code })
    return isFound
  }
}
