import { shallow } from '@/common/behaviour'
import { $http, isDone, sending } from '@/common/http'
import { sameId } from '@/common/ids'
import { money } from '@/common/number-format'
import type { GoodsLine, VoucherHeader } from '@/common/voucher'
import { readAgain } from '@/documents/tasks/handling'
import type { Card, Head, Task } from '@/documents/tasks/task'
import { Edit } from '@/forms/edit'
import { ask } from '@/platform/dialogs'
import { back } from '@/platform/navigation'
import { toast, toastSuccess } from '@/platform/overlay'
import { COMPLETE, complete, endOf, fetchMallOrder, GoodsCodes, headOf, idsOf, tellComplete } from '../mall-order'

/** Whether a line is prepared. The server may leave out the field for lines that nobody has changed yet. */
const isReady = ({ hasStockUp }: GoodsLine) => Boolean(Number(hasStockUp))

/** The screen on which the user prepares a member's order, line by line. Each prepared line is sent to the server at once. */
export class Stocking extends Edit implements Task<GoodsLine> {
  readonly title = '商城订单处理'
  form: VoucherHeader = {}
  lines: readonly GoodsLine[] = shallow([])

  async init(): Promise<void> {
    const content = await this.arrival(
      () => fetchMallOrder(this.selectId),
      ({ order, details }) => Boolean(order) && Array.isArray(details),
    )
    if (!content) return
    this.form = content.order ?? {}
    this.lines = content.details ?? []
    this.changed = false
    this.loading = 'done'
  }

  // ---- state of the order ----

  /** Whether the user has changed a line since the order was loaded. */
  private changed = false

  /** Whether the order is read-only: it was opened only for viewing, or it is neither waiting to be prepared nor being prepared. */
  get still(): boolean {
    const { orderState } = this.form
    const isOver = orderState && !['WAIT_PAID', 'START_STOCKING'].includes(orderState)
    return this.show || Boolean(isOver || endOf(this.form))
  }

  private get stateText(): string {
    const { orderState, orderStateText = '' } = this.form
    const told = orderState === 'WAIT_PAID' && !this.changed
    return endOf(this.form) ?? (told ? orderStateText : this.lines.every(isReady) ? COMPLETE : '正在备货')
  }

  get head(): Head {
    return headOf(this.form, { label: this.stateText, mayMove: !this.still, choose: () => this.complete() })
  }

  // ---- the lines ----

  search = ''
  pointedLine = -1
  readonly hint = '请输入商品简码搜索'
  readonly figureLines = 1
  get rows(): readonly GoodsLine[] {
    return this.lines
  }
  get totals() {
    return [{ label: '数量合计', text: String(this.lines.length) }]
  }

  card(line: GoodsLine): Card {
    const ready = isReady(line)
    return {
      name: line.name ?? '',
      note: idsOf(line),
      figures: [
        { label: '备货数量', text: money(line.totalCount) },
        { label: '金额', text: money(line.shouldAmount) },
      ],
      tint: ready ? 'complete' : '',
      ...(ready && !this.still && { remove: () => this.stockUp(line, false), removal: '取消备货' }),
    }
  }

  operate(line: GoodsLine): Promise<void> {
    return this.stockUp(line, true)
  }

  private readonly codes = new GoodsCodes({
    lines: () => this.lines,
    open: () => !this.left && !this.readonly && !this.still,
    busy: () => this.submitLoading,
    // If the product is scanned again, tell the user that it is already prepared.
    act: async line => (isReady(line) ? toast(`【 ${this.nameOf(line)} 】${COMPLETE}`) : this.operate(line)),
  })
  find(code: string): boolean {
    return this.codes.find(code)
  }

  // ---- changes on the server ----

  /** Returns the name of a product, with its size if another line has the same name. */
  private nameOf({ name = '', goodsSpec }: GoodsLine): string {
    const several = this.lines.filter(line => line.name === name).length > 1
    return several && goodsSpec ? `${name} ${goodsSpec}` : name
  }

  /** Marks a line on the server as prepared or as not prepared, after asking the user. */
  private stockUp(line: GoodsLine, stockUp: boolean): Promise<void> {
    return this.submit(async () => {
      if (this.still || isReady(line) === stockUp) return
      if (!(await ask(`是否确定【 ${this.nameOf(line)} 】${stockUp ? '备货成功' : '取消备货'}?`))) return
      const reply = await sending('加载中...', () =>
        $http.post('wxmall/wxOrders/stockUpDetail', { orderId: this.selectId, detailId: line.id, stockUp }),
      )
      if (!isDone(reply)) return readAgain(this, reply)
      this.lines = this.lines.map(other => (sameId(other.id, line.id) ? { ...other, hasStockUp: stockUp } : other))
      this.changed = true
      toastSuccess(stockUp ? COMPLETE : '取消成功')
    })
  }

  private complete(): Promise<void> {
    return this.submit(async () => {
      if (this.still) return
      const missing = this.lines.findIndex(line => !isReady(line))
      if (!(await complete(this, missing))) return
      // After the order has been reported as prepared, its lines can't be changed any more.
      this.show = true
      this.form.orderTypeText = COMPLETE
      tellComplete()
    })
  }

  goBack(): void {
    back()
  }
}
