import { $http, getContent, loadWithSpinner, type ResponseEnvelope, showFailure } from '@/common/http'
import { countFormat, toNumber } from '@/common/number-format'
import { ReactiveObject, shallowField } from '@/common/reactive-object'
import type { GoodsLine, LineWarehouse, VoucherHeader, VoucherSettings } from '@/common/voucher'
import { Batches } from '@/documents/goods/batches'
import { CodeQueue } from '@/documents/goods/code-queue'
import {
  filterRows,
  getProgressTint,
  type HeaderInfo,
  type RowDescription,
  type RowValue,
  type Task,
  type TaskHeader,
} from '@/documents/tasks/task'
import { WorkState } from '@/documents/tasks/work-state'
import { flattenEnums, parseSettings } from '@/forms/reply-fields'
import { back, type Screen } from '@/platform/navigation'
import { toastFailure } from '@/platform/overlay'
import { isMissing } from '@/rules/amounts'
import { batchMethods } from '@/rules/batches'
import { hasCode } from '@/rules/best-match'
import { chooseOption } from '@/select-model'
import { getApprovalInfos } from '../task-fields'
import { PickList } from './pick-list'
import {
  getLineKey,
  getStoreOrCustomerName,
  getStoreOrCustomerNumber,
  type PickLine,
  type PickRow,
  receiverFields,
  type SummaryMethod,
} from './pick-row'

const methods: readonly { key: SummaryMethod; text: string }[] = [
  { key: 'BRANCH', text: '按门店分拣' },
  { key: 'GOODS', text: '按商品分拣' },
]

interface TaskReply {
  settings?: VoucherSettings
  voucher?: Record<string, unknown> & { goodsDetails?: PickRow[]; branchDetails?: PickRow[] }
}
const getRowsFromReply = ({ voucher }: TaskReply, method: SummaryMethod) =>
  method === 'BRANCH' ? voucher?.branchDetails : voucher?.goodsDetails

/** Compares the stock of a batch with `totalCount`. The quantity that the user enters can't be used, because it is a number of boxes. */
class PickedBatches extends Batches {
  override findBatchErrorInPopup(line: GoodsLine): string | undefined {
    return super.findBatchErrorInPopup({ ...line, count: line.totalCount })
  }
}

/**
 * The screen of a sorting task: the products that a worker has to pick in a distribution centre's warehouse for the stores. Each row is a
 * product or, if the user prefers, a store.
 */
export class SortingTask extends ReactiveObject implements Task<PickRow, PickLine> {
  readonly title = '分拣任务单处理'
  /** The path of the requests that load the task or report the state of the work. The task's id is appended to it. */
  get requestPath(): string {
    return 'voucher/pickVouchers'
  }

  /** Whether the popup of a pick shows how many pieces of the product are in a box. */
  readonly showsBoxSize: boolean = true

  readonly selectId: string
  readonly show: boolean
  loading: 'running' | 'done' | 'failed' = 'running'
  form: VoucherHeader = {}
  settingForm: VoucherSettings = {}
  summaryMethod: SummaryMethod = 'GOODS'
  /** Whether each row is a store. Otherwise, each row is a product. */
  get hasStoreRows(): boolean {
    return this.summaryMethod === 'BRANCH'
  }
  tableData: readonly PickRow[] = shallowField([])
  search = ''
  openedList: PickList | undefined = undefined
  isScreenClosed = false

  readonly workState: WorkState
  readonly batches = new PickedBatches(this, {
    stockLimit: { popupError: '分拣数量不能大于批次库存数量', saveError: '' },
  })

  constructor({ query, onLeave }: Pick<Screen, 'query' | 'onLeave'>) {
    super()
    this.selectId = query.id ?? ''
    this.show = Boolean(query.show)
    this.workState = new WorkState(this, {
      workName: '分拣',
      requestPath: this.requestPath,
      requestNames: { start: 'startPicking', finish: 'finishPicking' },
      closedState: 'STORE_OUT',
      highlightedState: 'NO',
    })
    onLeave.add(() => {
      this.isScreenClosed = true
    })
  }

  /**
   * Returns the task's warehouse. Its field `warehouseBatchOutWay` says whether the user or the server chooses the batches. If the server
   * hasn't sent this field, it is filled in with the task's `batchOutWay`.
   */
  getWarehouse(_line?: GoodsLine): LineWarehouse {
    const { warehouseBatchOutWay, batchOutWay } = this.form
    return { ...this.form, warehouseBatchOutWay: warehouseBatchOutWay || batchOutWay }
  }

  // ---- loading ----

  protected fetchSortingTask(summaryMethod: SummaryMethod): Promise<ResponseEnvelope<TaskReply>> {
    return $http.get(`${this.requestPath}/${encodeURIComponent(this.selectId)}/update`, {
      voucherType: 'SL_REQUIRE_PICK',
      summaryMethod,
    })
  }

  /** Loads the task. If that fails, the user sees the reason, and the result is undefined. */
  private async loadSortingTask(method: SummaryMethod): Promise<TaskReply | undefined> {
    const reply = await loadWithSpinner('加载中', () => this.fetchSortingTask(method))
    if (this.isScreenClosed) return undefined

    const content = getContent(reply)
    // even a task without products has a list of rows, although an empty one
    const hasRows = content && Array.isArray(getRowsFromReply(content, method))
    if (hasRows) return content

    showFailure(reply, '加载失败')
    return undefined
  }

  /** Loads the task, and tells the server that the user starts to work on it. */
  async init(): Promise<void> {
    this.loading = 'running'
    const reply = await this.loadSortingTask(this.summaryMethod)
    this.loading = reply?.voucher ? 'done' : 'failed'
    if (!reply?.voucher) return

    this.settingForm = parseSettings(reply.settings)
    const { goodsDetails, branchDetails, ...header } = reply.voucher
    this.replaceHeader(header)
    this.tableData = getRowsFromReply(reply, this.summaryMethod) ?? []
    void this.workState.reportWorkStart()
  }
  /** Replaces the header, but keeps the user's choice of who selects the batches (`batchOut`), because the server doesn't store it. */
  private replaceHeader(header: Record<string, unknown>): void {
    const { batchOut } = this.form
    this.form = flattenEnums(header)
    Object.assign(this.form, this.batches.getBatchSelectionFields(batchOut))
  }

  /** Whether the screen may be out of date, because the response to a change was lost. */
  mayBeOutdated = false

  /** Loads the state of the work, and the rows for this method, which then becomes the current one. Returns false if that fails. */
  private async reloadRows(summaryMethod = this.summaryMethod): Promise<boolean> {
    const reply = await this.loadSortingTask(summaryMethod)
    this.mayBeOutdated = !reply
    if (!reply) return false

    // `flattenEnums` splits the state into its key and its text
    const { handleState, handleStateText } = flattenEnums(reply.voucher ?? {})
    if (handleState) Object.assign(this.form, { handleState, handleStateText })

    this.summaryMethod = summaryMethod
    this.tableData = getRowsFromReply(reply, summaryMethod) ?? []
    return true
  }

  /** Reloads all rows, and returns the new version of `row`. Returns undefined if that fails, or if the row no longer exists. */
  async reloadRow(row: PickRow): Promise<PickRow | undefined> {
    const isReloaded = await this.reloadRows()
    if (!isReloaded) return undefined

    // rows may have no id, so find the one that has a line in common with the old row
    const lineKeys = new Set(row.details?.map(getLineKey))
    const currentRow = this.tableData.find(({ details }) => details?.some(line => lineKeys.has(getLineKey(line))))
    if (!currentRow) toastFailure('单据已被他人修改')
    return currentRow
  }

  // ---- header ----

  get header(): TaskHeader {
    return {
      caption: this.form.no ?? '',
      name: this.form.purchaseName ?? '',
      infos: this.headerInfos,
      stateButton: this.workState,
    }
  }

  protected get headerInfos(): HeaderInfo[] {
    const readOnlyInfos = [this.warehouseInfo, ...getApprovalInfos(this.form)]
    return [...this.editableHeaderInfos, ...readOnlyInfos.map(info => ({ ...info, isHiddenWhenCollapsed: true }))]
  }
  protected get warehouseInfo(): HeaderInfo {
    return { label: '分拣仓库', text: this.form.warehouseName ?? '' }
  }
  protected get editableHeaderInfos(): HeaderInfo[] {
    const sortingMethod: HeaderInfo = {
      label: '分拣方式',
      text: this.sortingMethodName ?? '',
      openPicker: () => this.chooseSortingMethod(),
    }
    const canChooseBatchSelectionMethod = this.settingForm.settingBatchOut === 'XZ'
    if (!canChooseBatchSelectionMethod) return [sortingMethod]

    const batchSelectionMethod: HeaderInfo = {
      label: '出库方式',
      text: this.batches.batchSelectionMethodName ?? '',
      openPicker: () => this.chooseBatchSelectionMethod(),
    }
    return [sortingMethod, batchSelectionMethod]
  }

  private get sortingMethodName(): string | undefined {
    return methods.find(({ key }) => key === this.summaryMethod)?.text
  }
  private async chooseSortingMethod(): Promise<void> {
    const chosen = this.sortingMethodName
    const option = await chooseOption({ title: '分拣方式', valueList: methods, chosen })
    if (!option) return
    const isReloaded = await this.reloadRows(option.key as SummaryMethod)
    if (isReloaded) this.search = ''
  }
  private async chooseBatchSelectionMethod(): Promise<void> {
    const { batchSelectionMethodName: methodName } = this.batches
    const option = await chooseOption({ title: '出库方式', valueList: batchMethods, chosen: methodName })
    if (option) Object.assign(this.form, this.batches.getBatchSelectionFields(option.value))
  }

  // ---- the rows ----

  get searchHint(): string {
    return this.hasStoreRows ? '请输入门店编号/名称' : '请输入商品简码搜索'
  }
  get rows(): readonly PickRow[] {
    const searchedFields = this.hasStoreRows ? receiverFields : (['spell'] as const)
    return filterRows(this.tableData, this.search, ...searchedFields)
  }

  /** Returns the row of the product with exactly this code. Returns undefined if the rows are stores. */
  findProductRow(code: string): PickRow | undefined {
    return this.hasStoreRows ? undefined : this.tableData.find(product => hasCode(product, code))
  }
  private readonly codeQueue = new CodeQueue(async code => {
    const row = this.findProductRow(code)
    if (row && !this.isScreenClosed && !this.openedList) await this.openOrCompleteRow(row)
    // return false if this product isn't open now: the queue then stops, and reports this code and the waiting ones as not entered
    return row !== undefined && this.openedList?.row.no === row.no
  })
  handleCode(code: string): boolean {
    if (!this.findProductRow(code)) return false
    void this.codeQueue.addCode(code)
    return true
  }

  readonly textLinesPerRow: number = 1
  protected getPickedAndRemainingQuantities({ count, noPickingCount }: PickRow): RowValue[] {
    const colour = toNumber(noPickingCount) > 0 ? 'var(--warning)' : undefined
    return [
      { label: '已拣', text: countFormat(count) },
      { label: '未拣', text: countFormat(noPickingCount), colour },
    ]
  }
  describeRow(row: PickRow): RowDescription {
    const { name = '', no } = row
    return {
      name: this.hasStoreRows ? getStoreOrCustomerName(row) : name,
      note: this.hasStoreRows ? getStoreOrCustomerNumber(row) : no,
      values: this.getPickedAndRemainingQuantities(row),
      tint: getProgressTint(row.count, row.adviceCount),
    }
  }

  async openOrCompleteRow(row: PickRow): Promise<void> {
    const currentRow = this.mayBeOutdated ? await this.reloadRow(row) : row
    if (currentRow && !this.isScreenClosed) this.openedList = new PickList(this, currentRow)
  }

  get totals() {
    const { rows } = this
    const isCompleted = ({ noPickingCount }: PickRow) => isMissing(noPickingCount) || Number(noPickingCount) === 0
    const completedCount = rows.filter(isCompleted).length
    return [
      { label: this.hasStoreRows ? '门店数量' : '商品数量', text: String(rows.length) },
      { label: '完成数量', text: String(completedCount) },
      { label: '未完数量', text: String(rows.length - completedCount) },
    ]
  }

  // ---- leaving ----

  /** Closes the open row or, if there is none, leaves the screen. Doesn't ask for confirmation, because each pick is saved immediately. */
  async goBack(): Promise<void> {
    if (!this.openedList) return back()
    this.openedList = undefined
    await this.reloadRows()
  }
}
