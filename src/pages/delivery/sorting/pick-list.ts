import {
  $http,
  isFailure,
  isSuccess,
  type RequestData,
  type ResponseEnvelope,
  sendWithSpinner,
  showFailure,
} from '@/common/http'
import { isSameId } from '@/common/ids'
import { formatTwoToFourDecimals, money, toNumber } from '@/common/number-format'
import { ReactiveObject, shallowField } from '@/common/reactive-object'
import type { VoucherSettings } from '@/common/voucher'
import ControlGood from '@/documents/goods/ControlGood.vue'
import { CodeQueue } from '@/documents/goods/code-queue'
import { confirmLocation } from '@/documents/goods/confirm-location'
import type { LineOwner } from '@/documents/goods/line-popup'
import {
  countTextLines,
  filterRows,
  getProgressTint,
  type RowDescription,
  type RowValue,
  type TaskHeader,
  type TaskView,
} from '@/documents/tasks/task'
import { openDialog } from '@/platform/dialogs'
import { toast, toastFailure } from '@/platform/overlay'
import { scanCode } from '@/platform/scanner'
import { markAsNotFoundIfScanned } from '@/platform/scans'
import { reportUnknownCode } from '@/platform/unknown-codes'
import { removeBatch } from '@/rules/batches'
import { findBestMatchIndex, hasCode } from '@/rules/best-match'
import { usesDynamicLocations } from '@/rules/locations'
import { getQuantityLabel, isWeighed } from '@/rules/weights'
import { PickPopup } from './pick-popup'
import {
  fillInMissingLineFields,
  getLineKey,
  getStoreOrCustomerName,
  isWeighedInCrates,
  type PickLine,
  type PickRow,
  receiverFields,
} from './pick-row'
import type { SortingTask } from './sorting-task'

const wrapInBrackets = (text: unknown) => (text ? `（${text}）` : '')
const describeProduct = ({ name, no }: PickLine) => ({ name: name ?? '', note: wrapInBrackets(no) })
/** Describes the store or customer that needs the product. */
const describeReceiver = (line: PickLine) => ({
  name: getStoreOrCustomerName(line),
  note: wrapInBrackets(line.merchantNo) + wrapInBrackets(line.customerNo),
})

/** The line fields that are sent unchanged when the user saves how much of a product they have picked. */
const unchangedFields = [
  'merchantId',
  'customerId',
  'warehouseId',
  'purchaseUnit',
  'batchStockCount',
  'batchStockCost',
  'batchVoucherId',
  'batchVoucherNo',
  'batchVoucherType',
  'batchNo',
  'batchId',
  'productTime',
  'locationName',
  'locationNo',
  'locationId',
] as const
const numberFields = ['unitCount', 'purchaseRatio', 'grossWeight', 'tareWeight'] as const
const totalFields = ['totalCount', 'totalGrossWeight', 'totalTareWeight'] as const

/**
 * Returns one line of each kind. Lines of the same kind show the same values, so long lists open faster if only these examples are used to
 * find out how tall the rows are.
 */
function getExamplesOfAllKinds(lines: readonly PickLine[]): PickLine[] {
  const examples = new Map<string, PickLine>()
  for (const line of lines) {
    const kind = [isWeighed(line), isWeighedInCrates(line), line.unit === line.purchaseUnit].join()
    examples.set(kind, line)
  }
  return [...examples.values()]
}

const isSamePick = (stored: PickLine, line: PickLine): boolean =>
  stored.purchaseUnit === line.purchaseUnit &&
  isSameId(stored.batchId, line.batchId) &&
  isSameId(stored.locationId, line.locationId) &&
  numberFields.every(field => toNumber(stored[field]) === toNumber(line[field]))

/**
 * The lines of the row that the user has opened: one product for several stores, or several products for one store. Each line is saved as
 * soon as it has been picked.
 */
export class PickList extends ReactiveObject implements TaskView<PickLine>, LineOwner {
  lines: readonly PickLine[] = shallowField([])
  search = ''
  textLinesPerRow = 1

  constructor(
    private readonly task: SortingTask,
    public row: PickRow,
  ) {
    super()
    this.setRowAndLines(row)
  }

  private setRowAndLines(row: PickRow): void {
    this.row = row
    this.lines = (row.details ?? []).map(line => fillInMissingLineFields(line, row))
    this.textLinesPerRow = this.countTextLinesOfTallestRow()
  }
  /** Returns how many lines of text the values of a row take up on the screen. All rows have the height of the tallest one. */
  private countTextLinesOfTallestRow(): number {
    const counts = getExamplesOfAllKinds(this.lines).map(line => countTextLines(this.getLineValues(line)))
    return Math.max(1, ...counts)
  }

  /** Whether the lines are the products for one store. Otherwise, they are the stores that need one product. */
  private get isForOneStore(): boolean {
    return this.task.hasStoreRows
  }

  // ---- what the screen shows ----

  get header(): TaskHeader {
    return this.isForOneStore ? this.storeHeader : this.productHeader
  }
  private get storeHeader(): TaskHeader {
    const { row } = this
    return {
      caption: wrapInBrackets(row.merchantNo),
      name: getStoreOrCustomerName(row),
      infos: [
        { label: '联系人', text: row.merchantLinker || '暂无联系人' },
        { label: '电话', text: row.merchantPhone || '--' },
      ],
    }
  }
  private get productHeader(): TaskHeader {
    const { row } = this
    return {
      caption: `${wrapInBrackets(row.no)}${isWeighed(row) ? '称重商品' : '非称重商品'}`,
      name: row.name ?? '',
      infos: [
        { label: '条码', text: row.code || '暂无条码' },
        { label: '单位', text: row.unit ?? '' },
      ],
    }
  }

  get searchHint(): string {
    return this.isForOneStore ? '请扫描或输入商品条码/编号' : '请输入门店编号/名称'
  }
  get toolButtons() {
    return this.isForOneStore ? [{ icon: 'iconsaoma', label: '摄像头扫码', run: () => this.scanWithCamera() }] : []
  }
  get rows(): readonly PickLine[] {
    const searchedFields = this.isForOneStore ? (['no', 'code'] as const) : receiverFields
    return filterRows(this.lines, this.search, ...searchedFields)
  }
  readonly totals = []

  describeRow(line: PickLine): RowDescription {
    return {
      ...(this.isForOneStore ? describeProduct(line) : describeReceiver(line)),
      values: this.getLineValues(line),
      tint: getProgressTint(line.totalCount, line.adviceCount),
    }
  }

  private getLineValues(line: PickLine): RowValue[] {
    const batchAndLocation: RowValue[] = []
    if (this.batches.canUserChooseBatch(line)) {
      batchAndLocation.push({ label: '批次', text: line.batchNo || '--' })
    }
    if (this.requiredLocations.length > 0) {
      batchAndLocation.push({ label: '库位', text: line.locationName || '--' })
    }

    return isWeighed(line) ? getWeighedLineValues(line, batchAndLocation) : getCountedLineValues(line, batchAndLocation)
  }

  // ---- finding a line ----

  /** Opens a line that the user has tapped or scanned, and waits until its popup is closed. */
  async openOrCompleteRow(line: PickLine, isScanned = false): Promise<void> {
    if (!this.task.workState.canWorkOnTask) return this.showWorkState()

    const isUpToDate = await this.reloadLinesIfOutdated()
    if (!isUpToDate) return

    const index = this.findLineIndex(line)
    const currentLine = this.lines[index]
    if (!currentLine) return

    const isRescan = isScanned && toNumber(currentLine.unitCount) > 0
    await this.openPopup(currentLine, index, isRescan)
    await this.showWhetherPickWasSaved()
  }
  /** If the response to a pick was lost, reloads the lines, unless the user has left the list. */
  private async showWhetherPickWasSaved(): Promise<void> {
    const isListOpen = this.task.openedList === this
    if (isListOpen) await this.reloadLinesIfOutdated()
  }
  /** Shows the user that the work has to be started or resumed first. */
  private showWorkState(): void {
    const { show: isViewingOnly, form } = this.task
    if (!isViewingOnly) toast(form.handleStateText)
  }
  private async openPopup(line: PickLine, index: number, isRescan: boolean): Promise<void> {
    this.chosenLocation = {}
    // the popup shows how many pieces are in a box, unless `boxedNum` is empty
    const item = this.task.showsBoxSize ? line : { ...line, boxedNum: '' }
    await openDialog(ControlGood, { popup: new PickPopup(this, { item, type: 'edit', index, isRescan }) })
  }

  /** Returns the current index of a line, or -1. Tries the previous index first, but a reload may have moved the line. */
  private findLineIndex(line: PickLine, previousIndex = this.lines.indexOf(line)): number {
    const key = getLineKey(line)
    const lineAtPreviousIndex = this.lines[previousIndex]
    if (lineAtPreviousIndex && getLineKey(lineAtPreviousIndex) === key) return previousIndex
    return this.lines.findIndex(other => getLineKey(other) === key)
  }

  private readonly codeQueue = new CodeQueue(async code => {
    if (this.task.openedList !== this || !this.task.workState.canWorkOnTask) return false
    const line = this.lines[findBestMatchIndex(this.lines, code)]
    if (line) await this.openOrCompleteRow(line, this.codeQueue.isCurrentCodeScanned)
    else this.codeQueue.reportFailure('未查询到商品', code)
    return true
  })

  /** Handles a scanned or typed code. Returns false if the code must become the search text instead. */
  handleCode(code: string): boolean {
    if (!this.isForOneStore) return this.handleCodeInStoreList(code)
    if (!this.task.workState.canWorkOnTask) return false
    void this.codeQueue.addCode(code)
    return true
  }
  /** Handles a code while the list shows the stores that need one product. Returns false if the code must become the search text. */
  private handleCodeInStoreList(code: string): boolean {
    const isStoreNumber = filterRows(this.lines, code, ...receiverFields).length > 0
    if (isStoreNumber) return false
    const isProductOfTask = this.task.findProductRow(code) !== undefined
    if (!isProductOfTask) return false

    // the list of this product is already open
    if (hasCode(this.row, code)) return true
    // to pick another product, the user has to leave the list first
    this.reportCodeAsNotEntered(code)
    return true
  }
  private reportCodeAsNotEntered(code: string): void {
    const isTyped = !markAsNotFoundIfScanned(code)
    reportUnknownCode({ reason: '未录入', code, isTyped })
  }

  /** Opens the product with the code that the camera scans. If that isn't possible, the code becomes the search text. */
  private async scanWithCamera(): Promise<void> {
    const code = await scanCode()
    if (!code) return

    // without a product that has exactly this code, `handleCode` would open one whose code only contains it
    const hasExactMatch = this.lines.some(line => hasCode(line, code))
    const isHandled = hasExactMatch && this.handleCode(code)
    this.search = isHandled ? '' : code
  }

  // ---- picking ----

  get settingForm(): VoucherSettings {
    return this.task.settingForm
  }
  get batches() {
    return this.task.batches
  }
  priceKind() {
    return null
  }

  private get requiredLocations() {
    const { warehouseId, locationManage } = this.task.form
    return usesDynamicLocations(locationManage)
      ? [{ label: '', fieldPrefix: '' as const, warehouseId, locationManage }]
      : []
  }

  /** Reloads the lines after a lost response, because they may be outdated. Returns false if they can't be reloaded. */
  private async reloadLinesIfOutdated(): Promise<boolean> {
    if (!this.task.mayBeOutdated) return true

    const row = await this.task.reloadRow(this.row)
    if (!row) return false
    this.setRowAndLines(row)
    return true
  }

  /** Saves how much of a product the user has picked. Returns false if that fails: the popup then stays open. */
  async confirmEdit(entered: PickLine, previousIndex: number): Promise<boolean> {
    // if an earlier attempt to save this line has failed, the user has already chosen its location
    const picked = { ...this.removeBatchIfServerChooses(entered), ...this.chosenLocation }

    // the reload resets this flag
    const wasResponseLost = this.task.mayBeOutdated
    const isUpToDate = await this.reloadLinesIfOutdated()
    if (!isUpToDate) return false

    const index = this.findLineIndex(picked, previousIndex)
    const savedLine = this.lines[index]
    if (!savedLine) {
      toastFailure('单据已被他人修改')
      return false
    }

    const isAlreadySaved = wasResponseLost && isSamePick(savedLine, picked)
    return isAlreadySaved || this.askForLocationAndSave(picked, index)
  }

  /** Removes a batch that the user chose before leaving the choice to the server. The popup hides it, but the server would use it. */
  private removeBatchIfServerChooses(line: PickLine): PickLine {
    return this.batches.canUserChooseBatch(line) ? line : removeBatch(line)
  }

  /** The location that the user has chosen for the open line. If the line can't be saved, the next attempt starts with this location. */
  private chosenLocation: Pick<PickLine, 'locationId' | 'locationName' | 'locationNo'> = {}

  /** Asks for the line's location if the warehouse requires one, and saves the line. Returns false if the user cancels or the save fails. */
  private async askForLocationAndSave(line: PickLine, index: number): Promise<boolean> {
    const lineWithLocation = await confirmLocation(
      this.lines,
      line,
      this.requiredLocations,
      this.queueOfScannedLocations,
    )
    if (!lineWithLocation) return false

    const { locationId, locationName, locationNo } = lineWithLocation
    this.chosenLocation = { locationId, locationName, locationNo }
    return this.savePick(lineWithLocation, index)
  }
  /** The queue that may contain the code of a location. Undefined in a list of stores, which puts no codes into the queue. */
  private get queueOfScannedLocations(): CodeQueue | undefined {
    return this.isForOneStore ? this.codeQueue : undefined
  }

  private sendPick(line: PickLine): Promise<ResponseEnvelope> {
    const taskId = this.task.selectId
    const body: RequestData = { goodsId: line.goodsItemId, voucherId: taskId }
    // the totals aren't sent, because they are calculated from the values that are
    for (const field of [...numberFields, ...unchangedFields]) body[field] = line[field]
    return $http.postJSON(`voucher/pickVouchers/${encodeURIComponent(taskId)}/pickingGoods`, body)
  }

  /** Sends a picked line to the server, and updates it in the list. Returns whether the server has saved it. */
  private async savePick(line: PickLine, index: number): Promise<boolean> {
    // typed values are strings
    const pickedLine: PickLine = { ...line }
    for (const field of [...numberFields, ...totalFields]) pickedLine[field] = toNumber(line[field])

    const reply = await sendWithSpinner('拣货中', () => this.sendPick(pickedLine))
    if (isSuccess(reply)) {
      this.replaceLine(index, pickedLine)
      return true
    }

    // without a clear response, the server may have saved the pick
    const isRejected = isFailure(reply)
    if (!isRejected) this.task.mayBeOutdated = true
    showFailure(reply, isRejected ? '拣货失败' : '未收到拣货结果', 3000)
    return false
  }
  private replaceLine(index: number, newLine: PickLine): void {
    this.lines = this.lines.map((line, lineIndex) => (lineIndex === index ? newLine : line))
    // picked in another unit, a product can have more values, which make all rows taller
    this.textLinesPerRow = Math.max(this.textLinesPerRow, countTextLines(this.getLineValues(newLine)))
  }
}

/** Returns the values that are shown for a weighed product. */
function getWeighedLineValues(line: PickLine, batchAndLocation: readonly RowValue[]): RowValue[] {
  const { unit = '', purchaseUnit = '' } = line
  return [
    { label: `分拣${getQuantityLabel(purchaseUnit)}`, text: `${toNumber(line.unitCount)}${purchaseUnit}` },
    createQuantityValue(`要货${getQuantityLabel(unit)}`, line.adviceCount, unit),
    ...(isWeighedInCrates(line) ? getCrateWeights(line) : []),
    createQuantityValue('净重合计', line.totalCount, unit),
    ...batchAndLocation,
  ]
}
/** Returns the weights of one crate, and the total gross weight and tare of all crates. */
function getCrateWeights(line: PickLine): RowValue[] {
  const { unit = '', purchaseRatio: netWeight } = line
  return [
    createQuantityValue('毛重', line.grossWeight, unit),
    createQuantityValue('皮重', line.tareWeight, unit),
    createQuantityValue('净重', netWeight, unit),
    createQuantityValue('毛重合计', line.totalGrossWeight, unit),
    createQuantityValue('皮重合计', line.totalTareWeight, unit),
  ]
}

const formatWithTwoDecimals = (quantity: unknown): string => money(quantity)

/** Returns the values that are shown for a product that isn't weighed. */
function getCountedLineValues(line: PickLine, batchAndLocation: readonly RowValue[]): RowValue[] {
  const { unit = '', purchaseUnit = '' } = line
  const values: RowValue[] = [
    { label: '分拣数量', text: `${formatWithTwoDecimals(line.unitCount)}${purchaseUnit}` },
    createQuantityValue('要货数量', line.adviceCount, unit),
    ...batchAndLocation,
  ]
  if (purchaseUnit !== unit) {
    const label = `每(${purchaseUnit})含(${unit})的数量`
    values.push({ ...createQuantityValue(label, line.purchaseRatio, `${unit}/${purchaseUnit}`), wide: true })
  }
  values.push({ ...createQuantityValue('本次分拣数量合计', line.totalCount, unit), wide: true })
  return values
}

const createQuantityValue = (label: string, quantity: unknown, unit: string): RowValue => ({
  label,
  text: `${formatTwoToFourDecimals(quantity)}${unit}`,
})
