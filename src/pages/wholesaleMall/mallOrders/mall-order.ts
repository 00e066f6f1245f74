import { $http, isSuccess, type RequestData, type ResponseEnvelope, sendWithSpinner } from '@/common/http'
import { isSameId } from '@/common/ids'
import { money } from '@/common/number-format'
import { toComparableString } from '@/common/values'
import {
  type GoodsLine,
  type LineOperation,
  NEW_LINE,
  READ_ONLY,
  type VoucherHeader,
  type VoucherLoadReply,
  type VoucherSaveBody,
} from '@/common/voucher'
import type { BarButton, MenuEntry } from '@/documents/editor/document-edit'
import type { SaveReply } from '@/documents/editor/voucher-protocol'
import { DocumentTask } from '@/documents/tasks/document-task'
import type { RowDescription, TaskHeader } from '@/documents/tasks/task'
import { showErrorAndReload } from '@/documents/tasks/work-state'
import AskReason from '@/forms/AskReason.vue'
import {
  askToCompleteOrder,
  createOrderHeader,
  fetchMallOrder,
  formatProductNumberAndSize,
  getFinalStateText,
  PREPARED_TEXT,
  ProductCodeHandler,
  reportOrderAsPrepared,
  showOrderPreparedMessage,
  showUnpreparedLine,
} from '@/pages/memberMall/mall-order'
import { openDialog } from '@/platform/dialogs'
import { push } from '@/platform/navigation'
import { toast, toastSuccess } from '@/platform/overlay'
import { MallOrderLinePopup } from './controlGood'

const FOLDER = '/pages/wholesaleMall/mallOrders'

const removeTrailingZeros = (count: unknown): string => toComparableString(count)

/** Whether a line isn't prepared for the customer yet. A line without this information counts as prepared. */
const isLineUnprepared = ({ hasStockUp }: GoodsLine) => hasStockUp != null && !Number(hasStockUp)

/** Returns the line for a product that the user adds to the order. It starts with a quantity of 1, at the product's price. */
const createOrderLine = (product: GoodsLine): GoodsLine => ({
  ...product,
  oldPrice: product.price,
  avgPrice: product.price,
  count: 1,
  realAmount: product.price,
  // the server needs these two values in added lines
  hasUpdate: true,
  hasRefund: false,
  // otherwise, the server would mark the line as not prepared, and the user couldn't change that here
  hasStockUp: true,
})

/**
 * The screen of a wholesale customer's order from the online mall. The user can view the order, correct the lines, or return the whole
 * order. The menu of a viewed order leads to the other two modes, and to the screen that creates the sale.
 */
export class MallOrderTask extends DocumentTask {
  private readonly isOpenedToView: boolean
  private readonly isOpenedToReturn: boolean

  constructor(...[screen, family]: ConstructorParameters<typeof DocumentTask>) {
    super(screen, family)
    this.isOpenedToView = this.show
    this.isOpenedToReturn = Boolean(screen.query.return)
    // while the user returns an order, its lines are read-only
    if (this.isOpenedToReturn) this.show = true
    // reload the order when the user comes back from a screen that they opened from the menu: it may have changed the order
    if (this.isOpenedToView) screen.onShow.add(() => void this.init())
  }

  override get title() {
    return '商城订单处理'
  }
  override get stateLabel() {
    const { billNo, orderStateText } = this.form
    const orderText = getFinalStateText(this.form) ?? orderStateText
    return { text: billNo ? '已生成销售单' : orderText, colour: 'var(--text-soft)' }
  }
  protected override isClosed(header: VoucherHeader) {
    return Boolean(getFinalStateText(header) || header.billNo)
  }
  get isViewOnly(): boolean {
    return this.state === READ_ONLY
  }

  // ---- the order on the server ----

  protected override async fetchVoucher(): Promise<ResponseEnvelope<VoucherLoadReply>> {
    const { content, ...reply } = await fetchMallOrder(this.selectId)
    if (!content?.order) return reply
    return { ...reply, content: { voucher: { ...content.order }, details: content.details } }
  }

  override readonly numericFields = ['count', 'realAmount', 'avgPrice', 'giftAmount'] as const
  protected override readonly noLinesMessage = 'SPU不能为空!'
  protected override sendSaveOrApprovalRequest(
    _: unknown,
    { details }: Pick<VoucherSaveBody, 'details'>,
  ): Promise<SaveReply> {
    return $http.postJSON(`wsmall/wxOrders/${encodeURIComponent(this.selectId)}/update`, { order: this.form, details })
  }

  // ---- reporting the order as prepared, and returning it ----

  private get canMarkOrderAsPrepared(): boolean {
    const isReadOnly = this.isOpenedToView || this.showsReadOnlyDraft || this.isClosed(this.form)
    const isPrepared = this.form.orderStateText === PREPARED_TEXT
    return !isReadOnly && !isPrepared
  }
  get header(): TaskHeader {
    const label = getFinalStateText(this.form) ?? this.form.orderStateText ?? ''
    return createOrderHeader(this.form, {
      label,
      canChangeTaskState: this.canMarkOrderAsPrepared,
      chooseTaskState: () => this.markOrderAsPrepared(),
    })
  }

  /** Marks the whole order as prepared, after the user has confirmed that. */
  private markOrderAsPrepared(): Promise<void> {
    return this.submitIfReady(async () => {
      if (!this.canMarkOrderAsPrepared || !this.ensureAllLinesPrepared()) return
      if (!(await askToCompleteOrder())) return
      if (!(await this.saveChangesAndReportAsPrepared())) return

      await this.init()
      // the server has stored that the order is prepared, so show that even if the order couldn't be reloaded
      this.loading = 'done'
      this.form.orderStateText = PREPARED_TEXT
      showOrderPreparedMessage()
    })
  }

  /** Returns whether all lines are prepared. If not, highlights the first one that isn't. */
  private ensureAllLinesPrepared(): boolean {
    const unpreparedIndex = this.tableData.findIndex(isLineUnprepared)
    const areAllPrepared = unpreparedIndex < 0
    if (!areAllPrepared) showUnpreparedLine(this, unpreparedIndex)
    return areAllPrepared
  }
  private async saveChangesAndReportAsPrepared(): Promise<boolean> {
    const isSaved = await this.saveUnsavedChanges()
    return isSaved && reportOrderAsPrepared(this)
  }

  private async askReasonAndReturnProducts(): Promise<void> {
    await this.submitIfReady(() =>
      openDialog(AskReason, { title: '退货原因', submitReason: reason => this.returnAllProducts(reason) }),
    )
  }
  /** Tells the server that the customer returns the whole order. Returns whether the dialog should close: not if the user can try again. */
  private async returnAllProducts(reason: string): Promise<boolean> {
    const reply = await sendWithSpinner('加载中...', () =>
      $http.postJSON('wsmall/wxOrders/refundGoodsOrder', { orderId: this.selectId, reason, hasAllRefund: true }),
    )
    if (isSuccess(reply)) {
      this.form.refundState = 'ALL'
      toastSuccess('退货成功！')
      return true
    }

    await showErrorAndReload(this, reply)
    const isReloaded = this.loading === 'done'
    const canTryAgain = isReloaded && !this.isClosed(this.form)
    return !canTryAgain
  }

  // ---- menu and buttons ----

  override getMenuEntries(): MenuEntry[] {
    const canChangeOrder = this.form.id && !this.isClosed(this.form)
    if (!this.isOpenedToView || !canChangeOrder) return []
    const id = encodeURIComponent(this.selectId)
    return [
      { text: '处理', run: () => push(`${FOLDER}/add?id=${id}`) },
      { text: '退货', run: () => push(`${FOLDER}/add?id=${id}&return=1`) },
      { text: '生成销售单', run: () => push(`${FOLDER}/salesOrder/add?id=${id}`) },
    ]
  }

  override getFooterButtons(): BarButton[] {
    if (!this.isOpenedToReturn) return super.getFooterButtons()
    return [
      {
        text: '整单退货',
        isMain: true,
        isDisabled: this.isClosed(this.form),
        run: () => this.askReasonAndReturnProducts(),
      },
    ]
  }

  // ---- products ----

  override readonly searchForm: RequestData = { wxType: 'WS', hasSpec: 0 }
  override readonly pickerDocumentType = ''
  override getProductPickerFilters() {
    return { orgId: this.form.merchantId }
  }
  override getProductPickerProps() {
    return { hasUrl: true, goodsUrl: 'wsmall/wxGoods/selectSkuGoods', hiddenSupplier: true }
  }
  protected override async confirmAddingProductAgain({ goodsUuid }: GoodsLine) {
    const isRepeated = Boolean(goodsUuid) && this.tableData.some(line => isSameId(line.goodsUuid, goodsUuid))
    if (isRepeated) toast('已有该商品，请重新选择！')
    return !isRepeated
  }
  /** Adds a line with quantity 1 for the chosen product before the popup opens. The line stays if the user closes the popup. */
  protected override createOperationForChosenProduct(product: GoodsLine): LineOperation {
    const item = createOrderLine(product)
    this.editGood(NEW_LINE, item)
    return { item, type: 'add', index: this.tableData.length - 1 }
  }
  control(operation: LineOperation) {
    return new MallOrderLinePopup(this, operation)
  }
  override async deleteOne(line: GoodsLine) {
    if (this.tableData.length > 1) await super.deleteOne(line)
    else toast(this.noLinesMessage)
  }

  // ---- the lines on the screen ----

  get toolButtons() {
    return [{ icon: 'iconxinzeng', label: '添加商品', run: () => this.selectGoods() }]
  }
  readonly textLinesPerRow = 3

  describeRow(line: GoodsLine): RowDescription {
    const { count, totalCount, avgPrice, hasStockUp: isPrepared } = line
    const { shouldAmount: fullAmount, giftAmount: discount, realAmount: chargedAmount } = line
    return {
      name: line.spuName || line.name || '',
      note: formatProductNumberAndSize(line),
      values: [
        { label: 'SPU数量', text: removeTrailingZeros(count) },
        { label: '商品数量', text: removeTrailingZeros(totalCount) || '--' },
        { label: '应收金额', text: money(fullAmount) },
        { label: '优惠金额', text: money(discount) },
        { label: '实收金额', text: money(chargedAmount), colour: 'var(--background-deep)' },
        { label: '实际单价', text: money(avgPrice) },
      ],
      tint: Number(isPrepared) ? 'complete' : '',
      deleteOrReset: this.isViewOnly ? undefined : () => this.deleteOne(line),
    }
  }

  private readonly productCodes = new ProductCodeHandler({
    getLines: () => this.tableData,
    canEditLines: () => !this.isScreenClosed && !this.readonly,
    isBusy: () => this.submitLoading,
    handleLine: line => this.openOrCompleteRow(line),
  })
  handleCode(code: string): boolean {
    return this.productCodes.handleCode(code)
  }
}
