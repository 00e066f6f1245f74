import { $http, isSuccess, sendWithMask } from '@/common/http'
import type { Numeric } from '@/common/number-format'
import type { GoodsLine, VoucherHeader } from '@/common/voucher'
import { CodeQueue } from '@/documents/goods/code-queue'
import { reportAndReload } from '@/documents/tasks/handling'
import type { Head, StateButton } from '@/documents/tasks/task'
import { ask } from '@/platform/dialogs'
import { reportMissedCode } from '@/platform/missed-codes'
import { toast, toastSuccess } from '@/platform/overlay'
import { equalsIgnoringCase, hasCode } from '@/rules/best-match'

declare module '@/common/voucher' {
  interface VoucherHeader {
    /** "WAIT_PAID", "START_STOCKING", "TIMEOUT", "CANCELLED" and others. */
    orderState?: string
    orderStateText?: string
    /** The name of the delivery mode. */
    orderTypeText?: string
    userName?: string
    userPhone?: string
    /** "ALL" once everything has been returned. */
    refundState?: string
  }
  interface GoodsLine {
    /** Whether the line is prepared: its product has been fetched and is ready for the customer. */
    hasStockUp?: boolean | Numeric
    /** The amount before the customer's discount. The discount itself is `giftAmount`. */
    shouldAmount?: Numeric
    giftAmount?: Numeric
    /** Id of the product in the wholesale mall. `spuName` and `spuNo` are name and number of the article of which it is a variant. */
    goodsUuid?: string
    spuName?: string
    spuNo?: string
    /** This flag and the next one are sent for a product that the user has added to the order. */
    hasUpdate?: boolean
    hasRefund?: boolean
  }
}

/** An order from the mall for members or from the mall for wholesale customers. */
interface MallOrder {
  order?: VoucherHeader
  details?: GoodsLine[]
}

export const fetchMallOrder = (orderId: string) => $http.get<MallOrder>('wxmall/wxOrders/fetchOrderInfo', { orderId })

const isCancelled = ({ orderState }: VoucherHeader) => orderState === 'CANCELLED'
/**
 * Returns the final state of an order that was cancelled or completely returned, and undefined for any other order. Cancelled orders are
 * checked first, because their payment is refunded, so that they also count as returned.
 */
export function getFinalState(order: VoucherHeader): string | undefined {
  if (isCancelled(order)) return order.orderStateText || '已取消'
  return order.refundState === 'ALL' ? '已退货' : undefined
}

/** What the functions below need from the screen of an order. */
interface OrderScreen {
  selectId: string
  form: VoucherHeader
  pointedLine: number
  init(): Promise<unknown>
}

export const COMPLETE = '备货完成'

/**
 * Asks the user, saves the order and reports to the server that it is completely prepared. Returns whether that succeeded. `missingIndex`
 * is the index of the first line that isn't prepared yet, or -1. If there is one, the user is led to it instead.
 */
export async function complete(page: OrderScreen, missingIndex: number, save = async () => true): Promise<boolean> {
  if (missingIndex >= 0) {
    toast('请将订单商品全部备货')
    page.pointedLine = missingIndex
    return false
  }
  if (!(await ask('是否确认订单全部备货成功?')) || !(await save())) return false
  const query = { orderId: page.selectId, orgId: page.form.merchantId }
  const reply = await sendWithMask('加载中...', () => $http.post('wxmall/wxOrders/stockCompleted', query))
  if (!isSuccess(reply)) await reportAndReload(page, reply)
  return isSuccess(reply)
}

/** Shows the success message of `complete`. Separate from it, so that the screen can show the new state of the order first. */
export const showCompleted = () => toastSuccess('订单全部备货完成')

/** Returns the header of an order, with a button for the state of the work. The button is hidden when the work is over ("STORE_IN"). */
export function createOrderHeader(
  order: VoucherHeader,
  button: Pick<StateButton, 'label' | 'mayMove' | 'choose'>,
): Head {
  const { no, orderTypeText, merchantName = '', userName, userPhone, handleState } = order
  return {
    caption: no ?? '',
    name: orderTypeText ?? '',
    facts: [
      { label: '下单机构', text: merchantName },
      { label: '收货人', text: [userName, userPhone && `(${userPhone})`].filter(Boolean).join(' ') },
    ],
    stateButton: {
      ...button,
      label: handleState === 'STORE_IN' ? '' : button.label,
      isHighlighted: handleState === 'PICKING',
    },
  }
}

/** Returns the number and the size of a product, because products that only differ in size can have the same name. */
export const getNumberAndSize = ({ spuNo, no, goodsSpec }: GoodsLine) =>
  [spuNo || no, goodsSpec].filter(Boolean).join(' ')

/** The lines to which codes belong, and what happens to the line of a code. */
interface CodeTarget {
  lines: () => readonly GoodsLine[]
  /** Whether the lines can be changed. */
  open: () => boolean
  /** Whether a question is open or a request is running. Codes wait until that is over. */
  isBusy: () => boolean
  handleLine: (line: GoodsLine) => Promise<unknown>
}

/**
 * Handles codes that the user scans or types: a product's number, its barcode, or its short code in upper or lower case. If several lines
 * have the same code, handles them one after the other.
 */
export class GoodsCodes {
  private readonly queue: CodeQueue

  constructor(private readonly coded: CodeTarget) {
    this.queue = new CodeQueue(code => this.handleLines(code), coded.isBusy)
  }

  /** Returns the indexes of the lines with this code. It can't return the lines themselves, because a changed line is a new object. */
  private findLineIndexes(code: string): number[] {
    const names = (line: GoodsLine) =>
      [line.spell, line.spuNo].some(own => equalsIgnoringCase(own, code)) || hasCode(line, code)
    return this.coded.lines().flatMap((line, at) => (names(line) ? [at] : []))
  }

  private async handleLines(code: string): Promise<boolean> {
    const { lines, open, handleLine } = this.coded
    for (const place of this.findLineIndexes(code)) {
      const line = lines()[place]
      if (!open()) return false
      if (line) await handleLine(line)
    }
    return true
  }

  /** Handles a code. If no line has it, tells the user and returns false. */
  find(code: string): boolean {
    const found = code !== '' && this.findLineIndexes(code).length > 0
    if (found) void this.queue.add(code)
    else if (code) reportMissedCode('未查询到商品：', code)
    return found
  }
}
