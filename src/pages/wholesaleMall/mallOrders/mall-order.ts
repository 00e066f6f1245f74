import { $http, isDone, type Parameters, type ResponseEnvelope, sending } from '@/common/http'
import { sameId } from '@/common/ids'
import { money } from '@/common/number-format'
import { valueKey } from '@/common/values'
import type { GoodsLine, LineOperation, VoucherHeader, VoucherLoadReply, VoucherSaveBody } from '@/common/voucher'
import type { BarButton, MenuEntry } from '@/documents/editor/document-edit'
import type { SaveReply } from '@/documents/editor/voucher-protocol'
import { DocumentTask } from '@/documents/tasks/document-task'
import { readAgain } from '@/documents/tasks/handling'
import type { Card, Head } from '@/documents/tasks/task'
import AskReason from '@/forms/AskReason.vue'
import {
  COMPLETE,
  complete,
  endOf,
  fetchMallOrder,
  GoodsCodes,
  headOf,
  idsOf,
  tellComplete,
} from '@/pages/memberMall/mall-order'
import { open } from '@/platform/dialogs'
import { push } from '@/platform/navigation'
import { toast, toastSuccess } from '@/platform/overlay'
import { MallOrderLine } from './controlGood'

const FOLDER = '/pages/wholesaleMall/mallOrders'

/** Whether a line isn't ready for delivery yet. A line without this information counts as ready. */
const isOpen = ({ hasStockUp }: GoodsLine) => hasStockUp != null && !Number(hasStockUp)

/**
 * The screen of a wholesale customer's mall order. It is opened to view the order, to correct its lines, or to return it. While the user
 * views an order, the menu leads to the other two modes, and to the screen that creates the sale.
 */
export class MallOrder extends DocumentTask {
  private readonly viewed: boolean
  private readonly returns: boolean

  constructor(...[screen, family]: ConstructorParameters<typeof DocumentTask>) {
    super(screen, family)
    this.viewed = this.show
    this.returns = Boolean(screen.query.return)
    // while the user returns an order, its lines are read-only
    if (this.returns) this.show = true
    // reload the order when the user comes back from a screen of the menu, which may have changed the order
    if (this.viewed) screen.onShow.add(() => void this.init())
  }

  override get title() {
    return '商城订单处理'
  }
  override get mark() {
    const { billNo, orderStateText } = this.form
    return [billNo ? '已生成销售单' : (endOf(this.form) ?? orderStateText), 'var(--text-soft)'] as const
  }
  protected override isClosed(header: VoucherHeader) {
    return Boolean(endOf(header) || header.billNo)
  }
  /** Whether the lines are read-only. */
  get still(): boolean {
    return this.state === '3'
  }

  // ---- the order on the server ----

  protected override async fetchVoucher(): Promise<ResponseEnvelope<VoucherLoadReply>> {
    const { content, ...reply } = await fetchMallOrder(this.selectId)
    if (!content?.order) return reply
    return { ...reply, content: { voucher: { ...content.order }, details: content.details } }
  }

  override readonly numbers = ['count', 'realAmount', 'avgPrice', 'giftAmount'] as const
  protected override readonly noLines = 'SPU不能为空!'
  protected override post(_: unknown, { details }: Pick<VoucherSaveBody, 'details'>): Promise<SaveReply> {
    return $http.postJSON(`wsmall/wxOrders/${encodeURIComponent(this.selectId)}/update`, { order: this.form, details })
  }

  // ---- reporting the order as ready, and returning it ----

  private get mayComplete(): boolean {
    return !this.viewed && !this.showsKept && !this.isClosed(this.form) && this.form.orderStateText !== COMPLETE
  }
  get head(): Head {
    const label = endOf(this.form) ?? this.form.orderStateText ?? ''
    return headOf(this.form, { label, mayMove: this.mayComplete, choose: () => this.complete() })
  }

  /** Saves unsaved changes, and tells the server that all products are ready for delivery. */
  private complete(): Promise<void> {
    return this.submit(async () => {
      if (!this.mayComplete) return
      if (!(await complete(this, this.tableData.findIndex(isOpen), () => this.saveRest()))) return
      await this.init()
      // the server has accepted the report, so show the new state even if the order couldn't be reloaded
      this.loading = 'done'
      this.form.orderStateText = COMPLETE
      tellComplete()
    })
  }

  private giveBack(): Promise<void> {
    return this.submit(() => open(AskReason, { title: '退货原因', accept: reason => this.refund(reason) }))
  }
  /**
   * Asks the server to take back the whole order. Returns true if the dialog for the reason can close, because the order was returned or
   * can no longer be returned.
   */
  private async refund(reason: string): Promise<boolean> {
    const reply = await sending('加载中...', () =>
      $http.postJSON('wsmall/wxOrders/refundGoodsOrder', { orderId: this.selectId, reason, hasAllRefund: true }),
    )
    if (isDone(reply)) {
      this.form.refundState = 'ALL'
      toastSuccess('退货成功！')
    } else await readAgain(this, reply)
    return this.loading !== 'done' || this.isClosed(this.form)
  }

  // ---- menu and buttons ----

  override menu(): MenuEntry[] {
    if (!this.viewed || !this.form.id || this.isClosed(this.form)) return []
    const id = encodeURIComponent(this.selectId)
    return [
      { text: '处理', run: () => push(`${FOLDER}/add?id=${id}`) },
      { text: '退货', run: () => push(`${FOLDER}/add?id=${id}&return=1`) },
      { text: '生成销售单', run: () => push(`${FOLDER}/salesOrder/add?id=${id}`) },
    ]
  }

  override bar(): BarButton[] {
    if (this.returns) {
      return [{ text: '整单退货', main: true, off: this.isClosed(this.form), run: () => this.giveBack() }]
    }
    return super.bar()
  }

  // ---- products ----

  override readonly searchForm: Parameters = { wxType: 'WS', hasSpec: 0 }
  override readonly pickerType = ''
  override pickerScope() {
    return { orgId: this.form.merchantId }
  }
  override pickerOptions() {
    return { hasUrl: true, goodsUrl: 'wsmall/wxGoods/selectSkuGoods', hiddenSupplier: true }
  }
  protected override async mayRepeat({ goodsUuid }: GoodsLine) {
    const repeated = Boolean(goodsUuid) && this.tableData.some(line => sameId(line.goodsUuid, goodsUuid))
    if (repeated) toast('已有该商品，请重新选择！')
    return !repeated
  }
  /** Adds a chosen product as a line with quantity 1 before its popup opens. The line stays if the user closes the popup. */
  protected override picked(goods: GoodsLine): LineOperation {
    const { price } = goods
    const worth = { oldPrice: price, avgPrice: price, count: 1, realAmount: price }
    // `hasStockUp` marks the line as ready. Without it, the server would store 0 (not ready), and the user couldn't change that here.
    const item = { ...goods, ...worth, hasUpdate: true, hasRefund: false, hasStockUp: true }
    this.editGood(-1, item)
    return { item, type: 'add', index: this.tableData.length - 1 }
  }
  control(operation: LineOperation) {
    return new MallOrderLine(this, operation)
  }
  override async deleteOne(line: GoodsLine) {
    if (this.tableData.length > 1) await super.deleteOne(line)
    else toast(this.noLines)
  }

  // ---- the lines on the screen ----

  get tools() {
    return [{ icon: 'iconxinzeng', label: '添加商品', run: () => this.selectGoods() }]
  }
  readonly figureLines = 3

  card(line: GoodsLine): Card {
    const { count, totalCount, shouldAmount, giftAmount, realAmount, avgPrice, hasStockUp } = line
    return {
      name: line.spuName || line.name || '',
      note: idsOf(line),
      figures: [
        { label: 'SPU数量', text: valueKey(count) },
        { label: '商品数量', text: valueKey(totalCount) || '--' },
        { label: '应收金额', text: money(shouldAmount) },
        { label: '优惠金额', text: money(giftAmount) },
        { label: '实收金额', text: money(realAmount), colour: 'var(--background-deep)' },
        { label: '实际单价', text: money(avgPrice) },
      ],
      tint: Number(hasStockUp) ? 'complete' : '',
      ...(!this.still && { remove: () => this.deleteOne(line) }),
    }
  }

  private readonly codes = new GoodsCodes({
    lines: () => this.tableData,
    open: () => !this.left && !this.readonly,
    busy: () => this.submitLoading,
    act: line => this.operate(line),
  })
  find(code: string): boolean {
    return this.codes.find(code)
  }
}
