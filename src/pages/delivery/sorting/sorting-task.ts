import { ReactiveObject, shallowField } from '@/common/behaviour'
import { $http, getContent, loadWithMask, type ResponseEnvelope, showFailure } from '@/common/http'
import { countFormat, toNumber } from '@/common/number-format'
import type { GoodsLine, LineWarehouse, VoucherHeader, VoucherSettings } from '@/common/voucher'
import { Batches } from '@/documents/goods/batches'
import { CodeQueue } from '@/documents/goods/code-queue'
import { Handling } from '@/documents/tasks/handling'
import { type Card, type Fact, type Figure, filterRows, getTint, type Head, type Task } from '@/documents/tasks/task'
import { flattenEnums, parseSettings } from '@/forms/reply-fields'
import { open } from '@/platform/dialogs'
import { back, type Screen } from '@/platform/navigation'
import { toastFailure } from '@/platform/overlay'
import { isMissing } from '@/rules/amounts'
import { batchMethods } from '@/rules/batches'
import { hasCode } from '@/rules/best-match'
import { SelectCustomer } from '@/select-model'
import { getApprovalFacts } from '../task-fields'
import { PickList } from './pick-list'
import {
  getLineKey,
  getReceiverName,
  getReceiverNumber,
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
const getRows = ({ voucher }: TaskReply, method: SummaryMethod) =>
  method === 'BRANCH' ? voucher?.branchDetails : voucher?.goodsDetails

/** Compares the stock of a batch with `totalCount`. The quantity that the user enters can't be used, because it is a number of boxes. */
class PickedBatches extends Batches {
  override getPopupError(line: GoodsLine): string | undefined {
    return super.getPopupError({ ...line, count: line.totalCount })
  }
}

/**
 * The screen of a sorting task, which lists the products that a worker has to pick in the distribution centre's warehouse for its stores.
 * Each row is a product or, if the user prefers, a store.
 */
export class SortingTask extends ReactiveObject implements Task<PickRow, PickLine> {
  readonly title = '分拣任务单处理'
  /** The path of the requests that load the task, or report the state of the work. The task's id follows it. */
  get address(): string {
    return 'voucher/pickVouchers'
  }

  /** Whether the popup of a pick shows how many pieces of the product are in a box. */
  readonly showsBoxSize: boolean = true

  readonly selectId: string
  readonly show: boolean
  loading: 'running' | 'done' | 'failed' = 'running'
  form: VoucherHeader = {}
  settingForm: VoucherSettings = {}
  method: SummaryMethod = 'GOODS'
  tableData: readonly PickRow[] = shallowField([])
  search = ''
  openedRow: PickList | undefined = undefined
  left = false

  readonly handling: Handling
  readonly batches = new PickedBatches(this, {
    limit: { popup: '分拣数量不能大于批次库存数量', save: '' },
  })

  constructor({ query, onLeave }: Pick<Screen, 'query' | 'onLeave'>) {
    super()
    this.selectId = query.id ?? ''
    this.show = Boolean(query.show)
    this.handling = new Handling(this, {
      word: '分拣',
      address: this.address,
      requests: ['startPicking', 'finishPicking'],
      closedState: 'STORE_OUT',
      highlightedState: 'NO',
    })
    onLeave.add(() => {
      this.left = true
    })
  }

  /** Returns the task's warehouse. If the server has sent no batch method for the warehouse, the method of the task applies. */
  placeOf(_line?: GoodsLine): LineWarehouse {
    const { warehouseBatchOutWay, batchOutWay } = this.form
    return { ...this.form, warehouseBatchOutWay: warehouseBatchOutWay || batchOutWay }
  }

  // ---- loading ----

  protected fetchTask(summaryMethod: SummaryMethod): Promise<ResponseEnvelope<TaskReply>> {
    return $http.get(`${this.address}/${encodeURIComponent(this.selectId)}/update`, {
      voucherType: 'SL_REQUIRE_PICK',
      summaryMethod,
    })
  }

  private async load(method: SummaryMethod): Promise<TaskReply | undefined> {
    const reply = await loadWithMask('加载中', () => this.fetchTask(method))
    if (this.left) return undefined
    const content = getContent(reply)
    // a response without a list of rows is an error: even a task without products has an empty list
    if (content && Array.isArray(getRows(content, method))) return content
    showFailure(reply, '加载失败')
    return undefined
  }

  async init(): Promise<void> {
    this.loading = 'running'
    const { settings, voucher } = (await this.load(this.method)) ?? {}
    this.loading = voucher ? 'done' : 'failed'
    if (!voucher) return
    const { goodsDetails, branchDetails, ...header } = voucher
    this.settingForm = parseSettings(settings)
    const { batchOut } = this.form
    this.form = flattenEnums(header)
    // keep the batch method that the user has chosen on this screen
    Object.assign(this.form, this.batches.getMethodFields(batchOut))
    this.tableData = getRows({ voucher }, this.method) ?? []
    void this.handling.startWork()
  }

  /** Whether the screen may be out of date, because the response to a change was lost. */
  mayBeOutdated = false

  /** Reloads the rows and the state of the work, because colleagues may have picked products or finished the task. */
  private async reload(method = this.method): Promise<boolean> {
    const reply = await this.load(method)
    this.mayBeOutdated = !reply
    if (!reply) return false
    const { handleState, handleStateText } = flattenEnums(reply.voucher ?? {})
    if (handleState) Object.assign(this.form, { handleState, handleStateText })
    this.method = method
    this.tableData = getRows(reply, method) ?? []
    return true
  }

  /** Returns the current version of a row. After a lost response, reloads the rows. Returns undefined if that fails or the row is gone. */
  async ensureCurrentRow(row: PickRow): Promise<PickRow | undefined> {
    if (!this.mayBeOutdated) return row
    if (!(await this.reload())) return undefined
    // rows may have no id, so find the one that contains the same lines
    const keys = new Set(row.details?.map(getLineKey))
    const found = this.tableData.find(({ details }) => details?.some(line => keys.has(getLineKey(line))))
    if (!found) toastFailure('单据已被他人修改')
    return found
  }

  // ---- header ----

  get head(): Head {
    return {
      caption: this.form.no ?? '',
      name: this.form.purchaseName ?? '',
      facts: this.facts,
      stateButton: this.handling,
    }
  }

  protected get choiceFacts(): Fact[] {
    const method: Fact = {
      label: '分拣方式',
      text: methods.find(({ key }) => key === this.method)?.text ?? '',
      openPicker: () => this.chooseMethod(),
    }
    const batchMethod: Fact = {
      label: '出库方式',
      text: this.batches.methodName ?? '',
      openPicker: () => this.chooseBatchMethod(),
    }
    return this.settingForm.settingBatchOut === 'XZ' ? [method, batchMethod] : [method]
  }

  protected get facts(): Fact[] {
    return [...this.choiceFacts, ...this.taskFacts.map(fact => ({ ...fact, folded: true }))]
  }
  protected get taskFacts(): Fact[] {
    return [{ label: '分拣仓库', text: this.form.warehouseName ?? '' }, ...getApprovalFacts(this.form)]
  }

  private async chooseMethod(): Promise<void> {
    const chosen = methods.find(({ key }) => key === this.method)?.text
    const option = await open(SelectCustomer, { title: '分拣方式', valueList: methods, chosen })
    if (option && (await this.reload(option.key as SummaryMethod))) this.search = ''
  }
  private async chooseBatchMethod(): Promise<void> {
    const { methodName } = this.batches
    const option = await open(SelectCustomer, { title: '出库方式', valueList: batchMethods, chosen: methodName })
    if (option) Object.assign(this.form, this.batches.getMethodFields(option.value))
  }

  // ---- the rows ----

  get hint(): string {
    return this.method === 'BRANCH' ? '请输入门店编号/名称' : '请输入商品简码搜索'
  }
  get rows(): readonly PickRow[] {
    return filterRows(
      this.tableData,
      this.search,
      ...(this.method === 'BRANCH' ? receiverFields : (['spell'] as const)),
    )
  }

  /** Returns the row of the product with exactly this code. Returns undefined if the rows are stores. */
  findProductRow(code: string): PickRow | undefined {
    return this.method === 'GOODS' ? this.tableData.find(goods => hasCode(goods, code)) : undefined
  }
  private readonly codeQueue = new CodeQueue(async code => {
    const row = this.findProductRow(code)
    if (row && !this.left && !this.openedRow) await this.operate(row)
    // unless this product is open now, return false: the queue then ends, and reports this code and the waiting ones as not entered
    return row !== undefined && this.openedRow?.row.no === row.no
  })
  handleCode(code: string): boolean {
    const isFound = this.findProductRow(code) !== undefined
    if (isFound) void this.codeQueue.add(code)
    return isFound
  }

  readonly valueLines: number = 1
  protected getRowValues({ count, noPickingCount }: PickRow): Figure[] {
    const colour = toNumber(noPickingCount) > 0 ? 'var(--warning)' : undefined
    return [
      { label: '已拣', text: countFormat(count) },
      { label: '未拣', text: countFormat(noPickingCount), colour },
    ]
  }
  describeRow(row: PickRow): Card {
    const [name = '', note] =
      this.method === 'BRANCH' ? [getReceiverName(row), getReceiverNumber(row)] : [row.name, row.no]
    return { name, note, figures: this.getRowValues(row), tint: getTint(row.count, row.adviceCount) }
  }

  async operate(row: PickRow): Promise<void> {
    const current = await this.ensureCurrentRow(row)
    if (current && !this.left) this.openedRow = new PickList(this, current)
  }

  get totals() {
    const { rows } = this
    const done = rows.filter(({ noPickingCount }) => isMissing(noPickingCount) || Number(noPickingCount) === 0).length
    return [
      { label: this.method === 'BRANCH' ? '门店数量' : '商品数量', text: String(rows.length) },
      { label: '完成数量', text: String(done) },
      { label: '未完数量', text: String(rows.length - done) },
    ]
  }

  // ---- leaving ----

  /** Closes the opened row or, if there is none, leaves the screen. Asks no question, because each pick is saved immediately. */
  async goBack(): Promise<void> {
    if (!this.openedRow) return back()
    this.openedRow = undefined
    await this.reload()
  }
}
