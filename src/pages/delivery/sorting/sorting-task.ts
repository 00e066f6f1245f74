import { Behaviour, shallow } from '@/common/behaviour'
import { $http, contentOf, type ResponseEnvelope, reading, tellFailure } from '@/common/http'
import { countFormat, toNumber } from '@/common/number-format'
import type { GoodsLine, GoodsPlace, VoucherHeader, VoucherSettings } from '@/common/voucher'
import { Batches } from '@/documents/goods/batches'
import { CodeQueue } from '@/documents/goods/code-queue'
import { Handling } from '@/documents/tasks/handling'
import { type Card, containing, type Fact, type Figure, type Head, type Task, tintOf } from '@/documents/tasks/task'
import { flattenEnums, parseSettings } from '@/forms/reply-fields'
import { open } from '@/platform/dialogs'
import { back, type Screen } from '@/platform/navigation'
import { toastFailure } from '@/platform/overlay'
import { isMissing } from '@/rules/amounts'
import { batchList } from '@/rules/batches'
import { isNamed } from '@/rules/best-match'
import { SelectCustomer } from '@/select-model'
import { approved } from '../task-fields'
import { PickList } from './pick-list'
import {
  keyOfLine,
  type PickLine,
  type PickRow,
  receiverFields,
  receiverName,
  receiverNo,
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
const rowsIn = ({ voucher }: TaskReply, method: SummaryMethod) =>
  method === 'BRANCH' ? voucher?.branchDetails : voucher?.goodsDetails

/** Compares the stock of a batch with `totalCount`, because the quantity that the user enters is the number of boxes. */
class PickedBatches extends Batches {
  override refuse(line: GoodsLine): string | undefined {
    return super.refuse({ ...line, count: line.totalCount })
  }
}

/**
 * The screen of a sorting task: the products that a worker picks in the centre's warehouse for its stores. Each row is a product or a
 * store.
 */
export class SortingTask extends Behaviour implements Task<PickRow, PickLine> {
  readonly title = '分拣任务单处理'
  /** The path of the requests for this task. */
  get address(): string {
    return 'voucher/pickVouchers'
  }

  /** Whether the popup of a pick shows how many pieces of the product are in a box. */
  readonly tellsBoxes: boolean = true

  readonly selectId: string
  readonly show: boolean
  loading: 'running' | 'done' | 'failed' = 'running'
  form: VoucherHeader = {}
  settingForm: VoucherSettings = {}
  method: SummaryMethod = 'GOODS'
  tableData: readonly PickRow[] = shallow([])
  search = ''
  opened: PickList | undefined = undefined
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
      steps: ['startPicking', 'finishPicking'],
      closed: 'STORE_OUT',
      marked: 'NO',
    })
    onLeave.add(() => {
      this.left = true
    })
  }

  /** Uses the batch method of the warehouse or, if the server has sent none, that of the task. */
  placeOf(_line?: GoodsLine): GoodsPlace {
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
    const reply = await reading('加载中', () => this.fetchTask(method))
    if (this.left) return undefined
    const content = contentOf(reply)
    // a response without rows is an error, and not a task without products
    if (content && Array.isArray(rowsIn(content, method))) return content
    tellFailure(reply, '加载失败')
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
    Object.assign(this.form, this.batches.chosen(batchOut))
    this.tableData = rowsIn({ voucher }, this.method) ?? []
    void this.handling.begin()
  }

  /** Whether a response was lost, so that the screen may show something else than the server has stored. */
  uncertain = false

  /** Reloads the rows and the state of the work, because colleagues may have picked products or finished the task. */
  private async reload(method = this.method): Promise<boolean> {
    const reply = await this.load(method)
    this.uncertain = !reply
    if (!reply) return false
    const { handleState, handleStateText } = flattenEnums(reply.voucher ?? {})
    if (handleState) Object.assign(this.form, { handleState, handleStateText })
    this.method = method
    this.tableData = rowsIn(reply, method) ?? []
    return true
  }

  /** Returns the current version of a row. Reloads it after a lost response; returns nothing if that fails or the row no longer exists. */
  async current(row: PickRow): Promise<PickRow | undefined> {
    if (!this.uncertain) return row
    if (!(await this.reload())) return undefined
    // rows may have no id, so find the one that contains the same lines
    const keys = new Set(row.details?.map(keyOfLine))
    const found = this.tableData.find(({ details }) => details?.some(line => keys.has(keyOfLine(line))))
    if (!found) toastFailure('单据已被他人修改')
    return found
  }

  // ---- header ----

  get head(): Head {
    return { over: this.form.no ?? '', name: this.form.purchaseName ?? '', facts: this.facts, handling: this.handling }
  }

  protected get choices(): Fact[] {
    const method: Fact = {
      label: '分拣方式',
      text: methods.find(({ key }) => key === this.method)?.text ?? '',
      pick: () => this.chooseMethod(),
    }
    const way: Fact = { label: '出库方式', text: this.batches.choiceText ?? '', pick: () => this.chooseBatches() }
    return this.settingForm.settingBatchOut === 'XZ' ? [method, way] : [method]
  }

  protected get facts(): Fact[] {
    return [...this.choices, ...this.told.map(fact => ({ ...fact, folded: true }))]
  }
  protected get told(): Fact[] {
    return [{ label: '分拣仓库', text: this.form.warehouseName ?? '' }, ...approved(this.form)]
  }

  private async chooseMethod(): Promise<void> {
    const chosen = methods.find(({ key }) => key === this.method)?.text
    const option = await open(SelectCustomer, { title: '分拣方式', valueList: methods, chosen })
    if (option && (await this.reload(option.key as SummaryMethod))) this.search = ''
  }
  private async chooseBatches(): Promise<void> {
    const { choiceText } = this.batches
    const option = await open(SelectCustomer, { title: '出库方式', valueList: batchList, chosen: choiceText })
    if (option) Object.assign(this.form, this.batches.chosen(option.value))
  }

  // ---- the rows ----

  get hint(): string {
    return this.method === 'BRANCH' ? '请输入门店编号/名称' : '请输入商品简码搜索'
  }
  get rows(): readonly PickRow[] {
    return containing(
      this.tableData,
      this.search,
      ...(this.method === 'BRANCH' ? receiverFields : (['spell'] as const)),
    )
  }

  /** Returns the row of the product with exactly this code. */
  named(code: string): PickRow | undefined {
    return this.method === 'GOODS' ? this.tableData.find(goods => isNamed(goods, code)) : undefined
  }
  private readonly scanned = new CodeQueue(async code => {
    const row = this.named(code)
    if (row && !this.left && !this.opened) await this.operate(row)
    // returning false stops the queue if another product is open
    return row !== undefined && this.opened?.row.no === row.no
  })
  find(code: string): boolean {
    const found = this.named(code) !== undefined
    if (found) void this.scanned.add(code)
    return found
  }

  readonly figureLines: number = 1
  protected figures({ count, noPickingCount }: PickRow): Figure[] {
    const colour = toNumber(noPickingCount) > 0 ? 'var(--warning)' : undefined
    return [
      { label: '已拣', text: countFormat(count) },
      { label: '未拣', text: countFormat(noPickingCount), colour },
    ]
  }
  card(row: PickRow): Card {
    const [name = '', note] = this.method === 'BRANCH' ? [receiverName(row), receiverNo(row)] : [row.name, row.no]
    return { name, note, figures: this.figures(row), tint: tintOf(row.count, row.adviceCount) }
  }

  async operate(row: PickRow): Promise<void> {
    const current = await this.current(row)
    if (current && !this.left) this.opened = new PickList(this, current)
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

  /** Leaves without a question, because each pick has been saved at once. */
  async goBack(): Promise<void> {
    if (!this.opened) return back()
    this.opened = undefined
    await this.reload()
  }
}
