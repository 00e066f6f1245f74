import { multiply } from '@/common/calculate'
import { countFormat, formatAmount, priceFormat, toNumber } from '@/common/number-format'
import { type GoodsLine, getEnumKey, type LineOperation, NEW_LINE, type VoucherHeader } from '@/common/voucher'
import { purchaseFilters } from '@/documents/editor/purchase-edit'
import type { EditorEvent } from '@/documents/editor/voucher-protocol'
import { DocumentTask } from '@/documents/tasks/document-task'
import {
  filterRows,
  getProgressTint,
  type RowDescription,
  type TaskHeader,
  type ToolButton,
} from '@/documents/tasks/task'
import { WorkState } from '@/documents/tasks/work-state'
import { toast, toastFailure } from '@/platform/overlay'
import { markAsNotFoundIfScanned } from '@/platform/scans'
import { hasCode } from '@/rules/best-match'
import { isWeighed } from '@/rules/weights'
import { getApprovalInfos } from '../task-fields'
import { PurchaseTaskPopup } from './controlGood'

declare module '@/common/voucher' {
  interface VoucherHeader {
    /** The group of stores for which the products of a task are bought. */
    pickGroupId?: string
  }
}

/**
 * Returns the bought quantity in the product's own unit. If it isn't known how much a container holds, the container counts as one piece,
 * or as 0 if the product is weighed.
 */
function getBoughtQuantity(line: GoodsLine): number {
  const defaultQuantityPerContainer = isWeighed(line) ? 0 : 1
  return multiply(line.unitCount, toNumber(line.purchaseRatio) || defaultQuantityPerContainer)
}

/**
 * The screen of a purchase task, which lists the products that a buyer has to buy. Each save sends the whole list, and the buyer can save
 * repeatedly.
 */
export class PurchaseTask extends DocumentTask {
  override get title() {
    return '采购任务单处理'
  }
  override readonly changedProductsPolicy = 'ignore'

  readonly workState = new WorkState(this, {
    workName: '采购',
    requestPath: 'voucher/purchaseTaskVouchers',
    requestNames: { start: 'startHandle', finish: 'finishHandle' },
    closedState: 'STORE_IN',
    highlightedState: 'PICKING',
  })

  // ---- the state of the work ----

  /** Buyers only get approved tasks, so the state of the work, not that of the document, decides whether a task can be edited. */
  protected override isClosed({ handleState }: VoucherHeader) {
    return handleState !== 'PICKING'
  }
  override get readonly() {
    return super.readonly || !this.workState.canWorkOnTask
  }
  override get stateLabel() {
    return { text: this.form.handleStateText, colour: 'var(--text-soft)' }
  }

  override async init(event?: EditorEvent): Promise<boolean> {
    // with unsaved changes, only check the state on the server: loading the task would replace them
    if (this.hasUnsavedChanges) return Boolean(await this.loadCurrentVersionOrShowError())
    if (!(await super.init(event))) return false
    void this.workState.reportWorkStart()
    return true
  }

  /** Returns whether the user can save or finish the task. If a colleague has finished the work, the user has to resume it first. */
  protected override async ensureUserCanContinue(currentHeader: VoucherHeader): Promise<boolean> {
    const { workState } = this
    workState.updateFromHeader(currentHeader)

    // once the products are in the warehouse, for example, nobody can resume the work: unsaved changes become read-only
    if (!workState.canChangeTaskState) return super.ensureUserCanContinue(currentHeader)

    if (workState.canWorkOnTask) return true
    // a task without changes can be marked as finished even if nobody has started it
    if (workState.isNotStarted && !this.hasUnsavedChanges) return true

    await this.showWorkState(currentHeader.handleStateText)
    return false
  }
  /** Tells the user the state of the work. Unsaved changes stay. Without any, also shows what colleagues have changed. */
  private async showWorkState(stateText: string | undefined): Promise<void> {
    if (!this.hasUnsavedChanges) await super.init()
    toastFailure(`单据${stateText}`, 3000)
  }

  onStateChanged(): void {
    this.updateEditorState(this.hasUnsavedChanges ? 'edited' : 'opened')
  }

  /** Saves unsaved changes before the task is marked as finished. Returns false if it can't be marked as finished yet. */
  async prepareToFinish(): Promise<boolean> {
    const isSaved = await this.submitIfReady(() => this.saveUnsavedChanges())
    return isSaved === true
  }

  // ---- saving ----

  protected override getLeaveQuestion() {
    return this.hasUnsavedChanges ? '单据编辑后未保存，是否确认返回？' : undefined
  }
  protected override get needsLines() {
    return false
  }
  protected override getExtraHeaderFields() {
    return { state: this.form.state }
  }
  override getFooterButtons() {
    return this.workState.canWorkOnTask ? super.getFooterButtons() : []
  }

  // ---- what the screen shows ----

  get header(): TaskHeader {
    const { no, purchaseName = '', warehouseName = '' } = this.form
    return {
      caption: no ?? '',
      name: purchaseName,
      infos: [{ label: '采购仓库', text: warehouseName }, ...getApprovalInfos(this.form)],
      stateButton: this.workState,
    }
  }

  override get rows() {
    // in a read-only task, a scanned code becomes the search text. If a line has exactly this code, show only that line
    if (this.isViewingOnly && this.search) {
      const exactMatches = this.tableData.filter(line => hasCode(line, this.search.trim()))
      if (exactMatches.length > 0) return exactMatches
    }
    return filterRows(this.tableData, this.search, 'spell')
  }

  readonly textLinesPerRow = 2
  describeRow(line: GoodsLine): RowDescription {
    const kind = this.priceKind()
    const weighed = isWeighed(line)
    const boughtQuantity = getBoughtQuantity(line)
    const canDelete = !this.readonly && this.settingForm.purchaseTaskDelGoods
    return {
      name: line.name ?? '',
      note: line.no,
      values: [
        { label: weighed ? '建议重量' : '建议数量', text: countFormat(line.adviceCount) },
        { label: weighed ? '采购净重' : '采购数量', text: countFormat(boughtQuantity) },
        { label: '采购单价', text: priceFormat(line.price, kind) },
        { label: '采购金额', text: formatAmount(line.amount, kind) },
      ],
      tint: getProgressTint(boughtQuantity, line.adviceCount),
      deleteOrReset: canDelete ? () => this.deleteOne(line) : undefined,
    }
  }
  protected override getDeleteQuestion() {
    return '是否确定要删除当前商品?'
  }

  // ---- products ----

  override async openOrCompleteRow(line: GoodsLine, isScanned = false) {
    // the user may not know that the work has to be started or resumed first: show its state
    if (!this.workState.canWorkOnTask && !this.isViewingOnly) toast(this.form.handleStateText)
    await super.openOrCompleteRow(line, isScanned)
  }

  /** Opens the line with this code, or shows that the work isn't in progress. Returns false if the code must become the search text. */
  handleCode(code: string): boolean {
    if (this.isViewingOnly) return false
    const lineWithCode = this.tableData.find(line => hasCode(line, code))
    if (!lineWithCode) return false

    const { isChanging, canWorkOnTask } = this.workState
    if (isChanging) {
      // the code waits until the server has responded to the start or the end of the work
      void this.codeQueue.addCode(code)
    } else if (canWorkOnTask) {
      void this.scanGoods(code)
    } else {
      this.showWorkStateAfterScan(lineWithCode, code)
    }
    return true
  }
  /**
   * Handles the code of a line while the work hasn't started or is already finished: `openOrCompleteRow` then shows this state. Marks the
   * code as not found, so that a quantity that the user types next isn't taken for a search text.
   */
  private showWorkStateAfterScan(line: GoodsLine, code: string): void {
    markAsNotFoundIfScanned(code)
    void this.openOrCompleteRow(line)
  }

  private get canAddProducts(): boolean {
    return !this.readonly && Boolean(this.settingForm.purchaseTaskAddGoods)
  }
  get toolButtons(): ToolButton[] {
    if (!this.canAddProducts) return []
    return [
      { icon: 'iconsaoma', label: '摄像头扫码', run: () => this.scanGoods() },
      { icon: 'iconshangpin', label: '选择商品', run: () => this.selectGoods() },
    ]
  }

  override readonly searchForm = purchaseFilters
  override readonly pickerDocumentType = ''
  override getProductPickerFilters() {
    return { ...super.getProductPickerFilters(), deliveryGroupId: this.form.pickGroupId }
  }
  protected override getProductLookupFilters() {
    return { ...super.getProductLookupFilters(), deliveryGroupId: this.form.pickGroupId }
  }

  /** Returns the index of the line with this product, or `NEW_LINE`. Each product has only one line. */
  protected override findExistingLine({ no }: GoodsLine) {
    return this.tableData.findIndex(line => line.no === no)
  }
  /** Returns true if the task has no line for the product yet. Otherwise, that line opens on top of the picker, which stays open. */
  override async confirmAddingFromPicker(item: GoodsLine) {
    const operation = this.createOperationForChosenProduct(item)
    if (operation.index === NEW_LINE) return true

    await this.toControl(operation)
    return false
  }
  override async getScanGoods(code: string) {
    const existingLine = this.tableData.find(line => hasCode(line, code))
    if (existingLine) await this.openOrCompleteRow(existingLine, this.codeQueue.isCurrentCodeScanned)
    else if (this.canAddProducts) await super.getScanGoods(code)
  }

  /** Converts a product that the buyer adds to a line. */
  protected override controlGoodBefore({ item: product }: LineOperation): GoodsLine {
    const goodsType = getEnumKey(product.goodsType)
    const isWeighedType = goodsType === 'WEIGH'
    return {
      ...product,
      goodsType,
      state: getEnumKey(product.state),
      sellWay: getEnumKey(product.sellWay),
      // the product is bought by its own unit until the buyer chooses a container
      purchaseUnit: product.unit,
      hasWeigh: product.hasWeigh ?? Number(isWeighedType),
    }
  }
  control(operation: LineOperation) {
    return new PurchaseTaskPopup(this, operation)
  }
  /** Products get their storage location later, when the warehouse accepts them. */
  override readonly hasLocations = false
  override editGood(index: number, line: GoodsLine) {
    // clear the search text, because it might hide the new line
    if (index === NEW_LINE) this.search = ''
    super.editGood(index, line)
  }
}
