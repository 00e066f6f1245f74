import { $http, isFailure, isSuccess, sendWithSpinner, showFailure } from '@/common/http'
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
  hasGrossWeightAndTare,
  type PickLine,
  type PickRow,
  receiverFields,
} from './pick-row'
import type { SortingTask } from './sorting-task'

const wrapInBrackets = (text: unknown) => (text ? `（${text}）` : '')

/** The line fields that are sent unchanged when the user saves how much of a product they have picked. */
const unchangedFields = [
  ...(['merchantId', 'customerId', 'warehouseId', 'purchaseUnit'] as const),
  ...(['batchStockCount', 'batchStockCost', 'batchVoucherId', 'batchVoucherNo', 'batchVoucherType'] as const),
  ...(['batchNo', 'batchId', 'productTime', 'locationName', 'locationNo', 'locationId'] as const),
]
const numberFields = ['unitCount', 'purchaseRatio', 'grossWeight', 'tareWeight'] as const
const totalFields = ['totalCount', 'totalGrossWeight', 'totalTareWeight'] as const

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
  valueLineCount = 1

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
    // the number of values in a line depends only on the three properties below, so count the values once for each combination
    const kinds = new Map(
      this.lines.map(line => [
        [isWeighed(line), hasGrossWeightAndTare(line), line.unit === line.purchaseUnit].join(),
        line,
      ]),
    )
    this.valueLineCount = Math.max(1, ...[...kinds.values()].map(line => countTextLines(this.getLineValues(line))))
  }

  private get isForOneStore(): boolean {
    return this.task.summaryMethod === 'BRANCH'
  }

  // ---- what the screen shows ----

  get header(): TaskHeader {
    const { row } = this
    if (this.isForOneStore) {
      const facts = [
        { label: '联系人', text: row.merchantLinker || '暂无联系人' },
        { label: '电话', text: row.merchantPhone || '--' },
      ]
      return { caption: wrapInBrackets(row.merchantNo), name: getStoreOrCustomerName(row), facts }
    }
    const facts = [
      { label: '条码', text: row.code || '暂无条码' },
      { label: '单位', text: row.unit ?? '' },
    ]
    return {
      caption: `${wrapInBrackets(row.no)}${isWeighed(row) ? '称重商品' : '非称重商品'}`,
      name: row.name ?? '',
      facts,
    }
  }

  get searchHint(): string {
    return this.isForOneStore ? '请扫描或输入商品条码/编号' : '请输入门店编号/名称'
  }
  get tools() {
    return this.isForOneStore ? [{ icon: 'iconsaoma', label: '摄像头扫码', run: () => this.scanWithCamera() }] : []
  }
  get rows(): readonly PickLine[] {
    return filterRows(this.lines, this.search, ...(this.isForOneStore ? (['no', 'code'] as const) : receiverFields))
  }
  readonly totals = []

  private getLineValues(line: PickLine): RowValue[] {
    const { unit = '', purchaseUnit = '' } = line
    const createRowValue = (label: string, value: unknown): RowValue => ({
      label,
      text: `${formatTwoToFourDecimals(value)}${unit}`,
    })
    const places = [
      ...(this.batches.canUserChooseBatch(line) ? [{ label: '批次', text: line.batchNo || '--' }] : []),
      ...(this.requiredLocations.length > 0 ? [{ label: '库位', text: line.locationName || '--' }] : []),
    ]
    if (isWeighed(line)) {
      const weights = hasGrossWeightAndTare(line)
      return [
        { label: `分拣${getQuantityLabel(purchaseUnit)}`, text: `${toNumber(line.unitCount)}${purchaseUnit}` },
        createRowValue(`要货${getQuantityLabel(unit)}`, line.adviceCount),
        ...(weights ? [createRowValue('毛重', line.grossWeight), createRowValue('皮重', line.tareWeight)] : []),
        ...(weights ? [createRowValue('净重', line.purchaseRatio)] : []),
        ...(weights
          ? [createRowValue('毛重合计', line.totalGrossWeight), createRowValue('皮重合计', line.totalTareWeight)]
          : []),
        createRowValue('净重合计', line.totalCount),
        ...places,
      ]
    }
    const ratio = { ...createRowValue(`每(${purchaseUnit})含(${unit})的数量`, line.purchaseRatio), wide: true }
    return [
      { label: '分拣数量', text: `${money(line.unitCount)}${purchaseUnit}` },
      createRowValue('要货数量', line.adviceCount),
      ...places,
      ...(purchaseUnit === unit ? [] : [{ ...ratio, text: `${ratio.text}/${purchaseUnit}` }]),
      { ...createRowValue('本次分拣数量合计', line.totalCount), wide: true },
    ]
  }

  describeRow(line: PickLine): RowDescription {
    const { merchantNo, customerNo } = line
    return {
      name: this.isForOneStore ? (line.name ?? '') : getStoreOrCustomerName(line),
      note: this.isForOneStore ? wrapInBrackets(line.no) : wrapInBrackets(merchantNo) + wrapInBrackets(customerNo),
      values: this.getLineValues(line),
      tint: getProgressTint(line.totalCount, line.adviceCount),
    }
  }

  // ---- finding a line ----

  /** Opens a line that the user has tapped or scanned. */
  async openOrCompleteRow(line: PickLine, isScanned = false): Promise<void> {
    const { handling, show, form } = this.task
    // the user may not know that the work has to be started or resumed first: show its state
    if (!handling.canWorkOnTask && !show) toast(form.handleStateText)
    if (!handling.canWorkOnTask || !(await this.reloadLinesIfOutdated())) return
    const index = this.findLineIndex(line)
    const item = this.lines[index]
    if (!item) return
    this.chosenLocation = {}
    const shownItem = this.task.showsBoxSize ? item : { ...item, boxedNum: '' }
    const isRescan = isScanned && toNumber(item.unitCount) > 0
    await openDialog(ControlGood, { popup: new PickPopup(this, { item: shownItem, type: 'edit', index, isRescan }) })
    // if the response to the last pick was lost and the user has closed the popup, show whether the pick was saved
    if (this.task.openedRow === this) await this.reloadLinesIfOutdated()
  }

  /** Returns the current index of a line, or -1. Tries the previous index first, but a reload may have moved the line. */
  private findLineIndex(line: PickLine, previousIndex = this.lines.indexOf(line)): number {
    const candidate = this.lines[previousIndex]
    const key = getLineKey(line)
    return candidate && getLineKey(candidate) === key
      ? previousIndex
      : this.lines.findIndex(other => getLineKey(other) === key)
  }

  private readonly codeQueue = new CodeQueue(async code => {
    if (this.task.openedRow !== this || !this.task.handling.canWorkOnTask) return false
    const line = this.lines[findBestMatchIndex(this.lines, code)]
    if (line) await this.openOrCompleteRow(line, this.codeQueue.isCurrentCodeScanned)
    else this.codeQueue.reportFailure('未查询到商品', code)
    return true
  })

  openRowByCode(code: string): boolean {
    if (this.isForOneStore) {
      if (!this.task.handling.canWorkOnTask) return false
      void this.codeQueue.addCode(code)
      return true
    }
    // the lines are stores. If the code matches a store, or if the task has no product with this code, the code becomes the search text
    if (filterRows(this.lines, code, ...receiverFields).length > 0 || !this.task.findProductRow(code)) return false
    // the code belongs to the product whose stores are listed, so there is nothing to open
    if (hasCode(this.row, code)) return true
    // the code belongs to another product: report it as not entered, because a search would find no store
    const isScanned = markAsNotFoundIfScanned(code)
    reportUnknownCode('未录入', code, '', !isScanned)
    return true
  }

  /** Scans a code with the camera, and opens the product that has exactly this code. If there is none, the code becomes the search text. */
  private async scanWithCamera(): Promise<void> {
    const code = await scanCode()
    if (code) this.search = this.lines.some(line => hasCode(line, code)) && this.openRowByCode(code) ? '' : code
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
    return usesDynamicLocations(locationManage) ? [{ label: '', title: '' as const, warehouseId, locationManage }] : []
  }

  /** Reloads the lines after a lost response, because they may be outdated. The result is false if the reload fails. */
  private async reloadLinesIfOutdated(): Promise<boolean> {
    if (!this.task.mayBeOutdated) return true
    const row = await this.task.reloadRowIfOutdated(this.row)
    if (row) this.setRowAndLines(row)
    return row !== undefined
  }

  async confirmEdit(entered: PickLine, previousIndex: number): Promise<boolean> {
    const isRetry = this.task.mayBeOutdated
    // if the user chose a batch and then left the choice to the server, the line still contains the old batch. The popup hides it, but the
    // server would use it, so remove it
    const picked = {
      ...(this.batches.canUserChooseBatch(entered) ? entered : removeBatch(entered)),
      ...this.chosenLocation,
    }
    if (!(await this.reloadLinesIfOutdated())) return false
    const index = this.findLineIndex(picked, previousIndex)
    const line = this.lines[index]
    if (!line) {
      toastFailure('单据已被他人修改')
      return false
    }
    // the earlier attempt was saved, and only its response was lost: don't send the pick again
    if (isRetry && isSamePick(line, picked)) return true
    const placed = await confirmLocation(
      this.lines,
      picked,
      this.requiredLocations,
      this.isForOneStore ? this.codeQueue : undefined,
    )
    if (!placed) return false
    const { locationId, locationName, locationNo } = placed
    this.chosenLocation = { locationId, locationName, locationNo }
    return this.savePick(placed, index)
  }

  /** The location that the user has chosen for the open line. If the line can't be saved, the next attempt starts with this location. */
  private chosenLocation: Pick<PickLine, 'locationId' | 'locationName' | 'locationNo'> = {}

  private async savePick(line: PickLine, index: number): Promise<boolean> {
    const figures = Object.fromEntries([...numberFields, ...totalFields].map(field => [field, toNumber(line[field])]))
    const stored: PickLine = { ...line, ...figures }
    const { selectId } = this.task
    const reply = await sendWithSpinner('拣货中', () =>
      $http.postJSON(`voucher/pickVouchers/${encodeURIComponent(selectId)}/pickingGoods`, {
        goodsId: stored.goodsItemId,
        voucherId: selectId,
        ...Object.fromEntries([...numberFields, ...unchangedFields].map(field => [field, stored[field]])),
      }),
    )
    if (isSuccess(reply)) {
      this.lines = this.lines.map((other, at) => (at === index ? stored : other))
      this.valueLineCount = Math.max(this.valueLineCount, countTextLines(this.getLineValues(stored)))
      return true
    }
    const isRejected = isFailure(reply)
    if (!isRejected) this.task.mayBeOutdated = true
    showFailure(reply, isRejected ? '拣货失败' : '拣货没有收到结果', 3000)
    return false
  }
}
