import { $http, isSuccess, sendWithSpinner } from '@/common/http'
import { isSameId } from '@/common/ids'
import { money } from '@/common/number-format'
import { shallowField } from '@/common/reactive-object'
import type { GoodsLine, VoucherHeader } from '@/common/voucher'
import type { RowDescription, Task, TaskHeader } from '@/documents/tasks/task'
import { showErrorAndReload } from '@/documents/tasks/work-state'
import { BaseEditor } from '@/forms/edit'
import { ask } from '@/platform/dialogs'
import { back } from '@/platform/navigation'
import { toast, toastSuccess } from '@/platform/overlay'
import {
  askToCompleteOrder,
  createOrderHeader,
  fetchMallOrder,
  formatProductNumberAndSize,
  getFinalStateText,
  type MallOrder,
  PREPARED_TEXT,
  ProductCodeHandler,
  reportOrderAsPrepared,
  showOrderPreparedMessage,
  showUnpreparedLine,
} from '../mall-order'

/** Whether a line is prepared. In lines that nobody has changed yet, the field can be missing. */
const isLinePrepared = ({ hasStockUp }: GoodsLine) => Boolean(Number(hasStockUp))

/** The screen on which the user prepares a member's order, line by line. Each prepared line is sent to the server immediately. */
export class OrderPreparation extends BaseEditor implements Task<GoodsLine> {
  readonly title = '商城订单处理'
  form: VoucherHeader = {}
  lines: readonly GoodsLine[] = shallowField([])

  async init(): Promise<void> {
    const isComplete = ({ order, details }: MallOrder) => Boolean(order) && Array.isArray(details)
    const content = await this.loadContent(() => fetchMallOrder(this.selectId), isComplete)
    if (!content) return
    this.form = content.order ?? {}
    this.lines = content.details ?? []
    this.hasChangedLines = false
    this.loading = 'done'
  }

  // ---- state of the order ----

  /** Whether the user has changed a line since the order was loaded. */
  private hasChangedLines = false

  /** Whether the order is read-only: it was opened only for viewing, or its state doesn't allow changes any more. */
  get isViewOnly(): boolean {
    const { orderState } = this.form
    const isFinished = orderState && !['WAIT_PAID', 'START_STOCKING'].includes(orderState)
    return this.isViewingOnly || Boolean(isFinished || getFinalStateText(this.form))
  }

  /** The label of the state button. For an order in the state "WAIT_PAID", this is the server's text until the user changes a line. */
  private get stateButtonLabel(): string {
    const finalStateText = getFinalStateText(this.form)
    if (finalStateText) return finalStateText
    const { orderState, orderStateText = '' } = this.form
    if (orderState === 'WAIT_PAID' && !this.hasChangedLines) return orderStateText
    return this.lines.every(isLinePrepared) ? PREPARED_TEXT : '正在备货'
  }

  get header(): TaskHeader {
    return createOrderHeader(this.form, {
      label: this.stateButtonLabel,
      canChangeTaskState: !this.isViewOnly,
      chooseTaskState: () => this.completeOrder(),
    })
  }

  // ---- the lines ----

  search = ''
  highlightedLine: number | undefined
  readonly searchHint = '请输入商品简码搜索'
  readonly textLinesPerRow = 1
  get rows(): readonly GoodsLine[] {
    return this.lines
  }
  get totals() {
    return [{ label: '数量合计', text: String(this.lines.length) }]
  }

  describeRow(line: GoodsLine): RowDescription {
    const isPrepared = isLinePrepared(line)
    const canCancel = isPrepared && !this.isViewOnly
    return {
      name: line.name ?? '',
      note: formatProductNumberAndSize(line),
      values: [
        { label: '备货数量', text: money(line.totalCount) },
        { label: '金额', text: money(line.shouldAmount) },
      ],
      tint: isPrepared ? 'complete' : '',
      ...(canCancel && { deleteOrReset: () => this.setLinePrepared(line, false), resetLabel: '取消备货' }),
    }
  }
  /** Returns the name of a line's product. Adds the size if another line has the same name. */
  private getUnambiguousProductName({ name = '', goodsSpec }: GoodsLine): string {
    const isRepeated = this.lines.filter(line => line.name === name).length > 1
    return isRepeated && goodsSpec ? `${name} ${goodsSpec}` : name
  }

  openOrCompleteRow(line: GoodsLine): Promise<void> {
    return this.setLinePrepared(line, true)
  }

  private readonly codeHandler = new ProductCodeHandler({
    getLines: () => this.lines,
    canEditLines: () => !this.isScreenClosed && !this.readonly && !this.isViewOnly,
    isBusy: () => this.submitLoading,
    handleLine: async line => {
      // If a prepared product is scanned again, the user only sees a message.
      if (isLinePrepared(line)) toast(`【 ${this.getUnambiguousProductName(line)} 】${PREPARED_TEXT}`)
      else await this.openOrCompleteRow(line)
    },
  })
  handleCode(code: string): boolean {
    return this.codeHandler.handleCode(code)
  }

  // ---- changes on the server ----

  /** Marks a line as prepared or as not prepared, after asking the user. */
  private setLinePrepared(line: GoodsLine, shouldBePrepared: boolean): Promise<void> {
    return this.submitIfReady(async () => {
      const isAlreadyDone = isLinePrepared(line) === shouldBePrepared
      if (this.isViewOnly || isAlreadyDone) return

      const action = shouldBePrepared ? '备货成功' : '取消备货'
      const isConfirmed = await ask(`是否确定【 ${this.getUnambiguousProductName(line)} 】${action}?`)
      if (!isConfirmed) return

      const query = { orderId: this.selectId, detailId: line.id, stockUp: shouldBePrepared }
      const reply = await sendWithSpinner('加载中...', () => $http.post('wxmall/wxOrders/stockUpDetail', query))
      if (!isSuccess(reply)) return showErrorAndReload(this, reply)

      this.lines = this.lines.map(other =>
        isSameId(other.id, line.id) ? { ...other, hasStockUp: shouldBePrepared } : other,
      )
      this.hasChangedLines = true
      toastSuccess(shouldBePrepared ? PREPARED_TEXT : '取消成功')
    })
  }

  /** Reports the whole order as prepared, if all its lines are. */
  private completeOrder(): Promise<void> {
    return this.submitIfReady(async () => {
      if (this.isViewOnly) return
      const unpreparedIndex = this.lines.findIndex(line => !isLinePrepared(line))
      if (unpreparedIndex >= 0) return showUnpreparedLine(this, unpreparedIndex)

      const isConfirmed = await askToCompleteOrder()
      if (!isConfirmed) return
      const isReported = await reportOrderAsPrepared(this)
      if (!isReported) return

      // makes the order read-only (see `isViewOnly`)
      this.isViewingOnly = true
      // the header shows this text instead of the delivery mode
      this.form.orderTypeText = PREPARED_TEXT
      showOrderPreparedMessage()
    })
  }

  goBack(): void {
    back()
  }
}
