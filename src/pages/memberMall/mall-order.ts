import { $http, isDone, sending } from '@/common/http'
import type { Numeric } from '@/common/number-format'
import type { GoodsLine, VoucherHeader } from '@/common/voucher'
import { CodeQueue } from '@/documents/goods/code-queue'
import { readAgain } from '@/documents/tasks/handling'
import type { Head, StateButton } from '@/documents/tasks/task'
import { ask } from '@/platform/dialogs'
import { miss } from '@/platform/missed-codes'
import { toast, toastSuccess } from '@/platform/overlay'
import { isNamed, isText } from '@/rules/best-match'

declare module '@/common/voucher' {
  interface VoucherHeader {
    /** "WAIT_PAID", "START_STOCKING", "TIMEOUT", "CANCELLED" and others. */
    orderState?: string
    orderStateText?: string
    /** How the goods get to whom they are for. */
    orderTypeText?: string
    userName?: string
    userPhone?: string
    /** "ALL" once everything has been returned. */
    refundState?: string
  }
  interface GoodsLine {
    /** It has been fetched and lies ready. */
    hasStockUp?: boolean | Numeric
    /** What the line costs without the customer's discount, and the discount. */
    shouldAmount?: Numeric
    giftAmount?: Numeric
    /** The goods as the wholesale mall offers it, and the article that it is one kind of. */
    goodsUuid?: string
    spuName?: string
    spuNo?: string
    /** What the mall is told of a goods that was added to the order. */
    hasUpdate?: boolean
    hasRefund?: boolean
  }
}

/** What a customer has ordered in one of the malls. */
interface MallOrder {
  order?: VoucherHeader
  details?: GoodsLine[]
}

export const fetchMallOrder = (orderId: string) => $http.get<MallOrder>('wxmall/wxOrders/fetchOrderInfo', { orderId })

const isCancelled = ({ orderState }: VoucherHeader) => orderState === 'CANCELLED'
/** How an order has ended that was cancelled, or has gone back whole. What was paid for a cancelled one has gone back, too. */
export function endOf(order: VoucherHeader): string | undefined {
  if (isCancelled(order)) return order.orderStateText || '已取消'
  return order.refundState === 'ALL' ? '已退货' : undefined
}

/** The screen of an order. */
interface Page {
  selectId: string
  form: VoucherHeader
  pointedLine: number
  init(): Promise<unknown>
}

export const COMPLETE = '备货完成'

/**
 * Says that all the goods of an order lie ready, once it is saved; true when the server has heard it. `missing` is the place
 * of the first line that doesn't, to which the user is led.
 */
export async function complete(page: Page, missing: number, save = async () => true): Promise<boolean> {
  if (missing >= 0) {
    toast('请将订单商品全部备货')
    page.pointedLine = missing
    return false
  }
  if (!(await ask('是否确认订单全部备货成功?')) || !(await save())) return false
  const query = { orderId: page.selectId, orgId: page.form.merchantId }
  const reply = await sending('加载中...', () => $http.post('wxmall/wxOrders/stockCompleted', query))
  if (!isDone(reply)) await readAgain(page, reply)
  return isDone(reply)
}

/** Says so, once the screen shows it. */
export const tellComplete = () => toastSuccess('订单全部备货完成')

/** The head of an order. Its button says how far the goods are, until they have gone on. */
export function headOf(order: VoucherHeader, button: Pick<StateButton, 'label' | 'mayMove' | 'choose'>): Head {
  const { no, orderTypeText, merchantName = '', userName, userPhone, handleState } = order
  return {
    over: no ?? '',
    name: orderTypeText ?? '',
    facts: [
      { label: '下单机构', text: merchantName },
      { label: '收货人', text: [userName, userPhone && `(${userPhone})`].filter(Boolean).join(' ') },
    ],
    handling: { ...button, label: handleState === 'STORE_IN' ? '' : button.label, marked: handleState === 'PICKING' },
  }
}

/** By what a goods is told from others: it may have the name of another size. */
export const idsOf = ({ spuNo, no, goodsSpec }: GoodsLine) => [spuNo || no, goodsSpec].filter(Boolean).join(' ')

/** What codes act on. */
interface Coded {
  lines: () => readonly GoodsLine[]
  /** Whether anything can be done with them. */
  open: () => boolean
  /** Something is being asked or sent. */
  busy: () => boolean
  act: (line: GoodsLine) => Promise<unknown>
}

/**
 * Takes scanned and typed codes: a goods' short code, in capitals or not, its number or its barcode. Each acts on all its
 * lines, one after the other.
 */
export class GoodsCodes {
  private readonly queue: CodeQueue

  constructor(private readonly coded: Coded) {
    this.queue = new CodeQueue(code => this.take(code), coded.busy)
  }

  /** Where the lines of a code are: each is another record once it has been changed. */
  private places(code: string): number[] {
    const names = (line: GoodsLine) => [line.spell, line.spuNo].some(own => isText(own, code)) || isNamed(line, code)
    return this.coded.lines().flatMap((line, at) => (names(line) ? [at] : []))
  }

  private async take(code: string): Promise<boolean> {
    const { lines, open, act } = this.coded
    for (const place of this.places(code)) {
      const line = lines()[place]
      if (!open()) return false
      if (line) await act(line)
    }
    return true
  }

  /** False when the text is no code of a line, which is said. */
  find(code: string): boolean {
    const found = code !== '' && this.places(code).length > 0
    if (found) void this.queue.add(code)
    else if (code) miss('未查询到商品：', code)
    return found
  }
}
