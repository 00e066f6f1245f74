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

/** A line that doesn't say whether it lies ready, such as a new one, counts as ready. */
const isOpen = ({ hasStockUp }: GoodsLine) => hasStockUp != null && !Number(hasStockUp)

/**
 * What a wholesale customer has ordered in the mall. It is opened to view, to put its lines right, or to be returned; the
 * menu of a viewed order leads to the other two, and to its sale.
 */
export class MallOrder extends DocumentTask {
  private readonly viewed: boolean
  private readonly returns: boolean

  constructor(...[screen, family]: ConstructorParameters<typeof DocumentTask>) {
    super(screen, family)
    this.viewed = this.show
    this.returns = Boolean(screen.query.return)
    // the lines of an order that goes back stay as they are
    if (this.returns) this.show = true
    // what was opened from here may have changed it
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
  /** Its lines are only to be read. */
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

  // ---- ready, and back ----

  private get mayComplete(): boolean {
    return !this.viewed && !this.showsKept && !this.isClosed(this.form) && this.form.orderStateText !== COMPLETE
  }
  get head(): Head {
    const label = endOf(this.form) ?? this.form.orderStateText ?? ''
    return headOf(this.form, { label, mayMove: this.mayComplete, choose: () => this.complete() })
  }

  /** Says that all goods lie ready, once the order is saved as it is on the screen. */
  private complete(): Promise<void> {
    return this.submit(async () => {
      if (!this.mayComplete) return
      if (!(await complete(this, this.tableData.findIndex(isOpen), () => this.saveRest()))) return
      await this.init()
      // what was reported stays, also where the order doesn't come back
      this.loading = 'done'
      this.form.orderStateText = COMPLETE
      tellComplete()
    })
  }

  private giveBack(): Promise<void> {
    return this.submit(() => open(AskReason, { title: '退货原因', accept: reason => this.refund(reason) }))
  }
  /** True when there is nothing more to ask: the order is returned, or can't be any more. */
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

  // ---- what can be done ----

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

  // ---- goods ----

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
  /** A chosen goods is a line at once, of one piece: the popup only changes it. */
  protected override picked(goods: GoodsLine): LineOperation {
    const { price } = goods
    const worth = { oldPrice: price, avgPrice: price, count: 1, realAmount: price }
    // what is added here lies ready, and says so: nobody could put a 0 right that the server has for it after a save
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
