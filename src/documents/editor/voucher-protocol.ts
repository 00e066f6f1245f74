import { Behaviour, shallow } from '@/common/behaviour'
import { $http, type Parameters, type ResponseEnvelope, settled } from '@/common/http'
import { pollTask } from '@/common/poll-task'
import type {
  Action,
  AuditDecision,
  AuditLogEntry,
  EditorState,
  ExceptionDetails,
  ExceptionKind,
  GoodsLine,
  TaskProgress,
  VoucherHeader,
  VoucherLoadReply,
  VoucherSaveBody,
  VoucherSettings,
} from '@/common/voucher'
import AuditLogs from '@/documents/audit/AuditLogs.vue'
import AuditOrder from '@/documents/audit/AuditOrder.vue'
import { ask, open, openDialog } from '@/platform/dialogs'
import { back, type Screen } from '@/platform/navigation'
import { masked, toast } from '@/platform/overlay'
import { parseJson } from '@/platform/storage'
import { costsOf } from '@/rules/costs'

type SaveReply = ResponseEnvelope<{
  voucher?: { id?: string; no?: string }
  exceptionDetails?: Record<string, unknown>
  asyncTaskId?: string
}>

/** A server task whose outcome is not known yet. Until it is, the document is neither changed nor sent again. */
interface RunningTask {
  progress: { time: number }
  dialog: { close(): void } | undefined
}

/**
 * The one way in which the app loads, saves, approves and recalls a document, and the state of its editor in between.
 * The state is set by what happened (loaded, edited, saved, recalled), never by watching the data.
 */
export abstract class VoucherProtocol extends Behaviour {
  abstract readonly voucherType: string
  readonly httpPrefix: string = 'voucher/vouchers'

  /** The document's id; empty until a new document has been saved. */
  selectId: string
  /** Opened to view only. */
  show: boolean
  state: EditorState = '1'
  /** Whether the document has arrived; nothing can be saved before it has. */
  loading: 'running' | 'done' | 'failed' = 'running'
  submitLoading = false
  task: RunningTask | undefined

  form: VoucherHeader = {}
  tableData: readonly GoodsLine[] = shallow([])
  settingForm: VoucherSettings = {}
  options: Record<string, unknown> = {}
  orderPrefix = ''

  isMultiAudit = false
  isNextAudit = false
  auditLogs: AuditLogEntry[] = []

  /** What became of a new document's first save is not known: the server may hold the document already. */
  private unconfirmed = false
  private endedTask = ''
  private left = false

  constructor(protected readonly screen: Screen) {
    super()
    this.selectId = screen.query.id ?? ''
    this.show = Boolean(screen.query.show)
    if (this.show) this.state = '3'
    screen.onLeave.add(() => {
      this.left = true
    })
  }

  // ---- what a family may add ----

  /** Further parameters of every load. */
  protected setCreateParam(): Parameters {
    return {}
  }
  /** After a load has filled header, lines and settings. */
  protected initFormTable(_content: VoucherLoadReply): void {}
  /** After a load has decided the editor's state: families with state words of their own decide it here. */
  protected setState_(_content: VoucherLoadReply): void {}
  /** After an audit that closed the document. */
  protected auditConfirm(): void {}
  /** After a server task that carried the document on. */
  protected taskDone(_action: Action): void {}
  /** Shows what is wrong with the document's goods. */
  protected abstract showExceptions(details: ExceptionDetails): void

  protected isAudited(header: VoucherHeader): boolean {
    return header.state === 'AUDIT'
  }
  /** The editor's state after an audit task that failed. */
  protected readonly stateAfterFailedAudit: EditorState = '2'

  // ---- the document ----

  /** Nothing can be changed: approved, opened to view, not loaded, or in the hands of a running task. */
  get readonly(): boolean {
    return this.state === '3' || this.loading !== 'done' || this.task !== undefined
  }

  /** Whether the user may change the goods now. While a task runs, its dialog tells him why not. */
  protected mayEdit(): boolean {
    if (this.task) this.showTask(this.task)
    return !this.readonly
  }

  /** The document's number, or how its numbers begin. */
  get number(): string {
    return this.form.no || `${this.orderPrefix}000000000000000`
  }

  /** The user has changed something that the server does not know yet. */
  edited(): void {
    if (this.state === '2') this.state = '1'
  }

  protected fetchVoucher(): Promise<ResponseEnvelope<VoucherLoadReply>> {
    const path = this.selectId ? `/${this.selectId}/update` : '/create'
    const query = { id: this.selectId, voucherType: this.voucherType, ...this.setCreateParam() }
    return $http.get(this.httpPrefix + path, query)
  }

  /** Loads the document; `next` is its state when it can be edited. */
  async init(next: '1' | '2' = this.state === '2' ? '2' : '1'): Promise<boolean> {
    this.loading = 'running'
    const reply = await settled(masked('加载中', () => this.fetchVoucher()))
    if (this.left) return false
    if (reply?.status !== 2000 || !reply.content) {
      this.loading = 'failed'
      if (reply) toast(reply.message || '加载失败')
      return false
    }
    this.take(reply.content, next)
    return true
  }

  private take(content: VoucherLoadReply, next: '1' | '2'): void {
    this.orderPrefix = content.orderPrefix ?? ''
    this.isMultiAudit = Boolean(content.isMultiAudit)
    this.isNextAudit = Boolean(content.isNextAudit)
    this.auditLogs = content.auditLogs ?? []
    if (content.optionData) this.options = content.optionData
    this.form = flattenEnums(content.voucher ?? {})
    this.tableData = this.selectId ? (content.details ?? []) : []
    if (content.settings) this.settingForm = parseSettings(content.settings)
    const hasCosts = this.settingForm.costList || this.form.costDetails?.length
    if (hasCosts) this.settingForm.costList = costsOf(this.form, this.settingForm)
    this.loading = 'done'
    this.initFormTable(content)
    this.state = this.show || this.isAudited(this.form) ? '3' : next
    this.setState_(content)

    const taskId = content.taskId || content.asyncTaskId
    if (this.selectId && taskId && taskId !== this.endedTask) void this.followTask(taskId, 'AUDIT')
    const exceptions = exceptionsIn(content.exceptionDetails)
    if (exceptions && !this.readonly) this.showExceptions(exceptions)
  }

  // ---- saving and approving ----

  /** Whether a save or audit may start now. A running task shows its dialog again instead. */
  protected maySubmit(): boolean {
    if (this.task) this.showTask(this.task)
    return !this.submitLoading && !this.task && this.loading === 'done'
  }

  /** Sends a save; or leads an audit through what it needs first. */
  protected async mulitiAudit(body: VoucherSaveBody, action: Action): Promise<void> {
    if (action === 'NOAUDIT') await this.save(body)
    else if (this.form.state === 'REJECT') await this.callbackOrder()
    else if (this.isMultiAudit) await this.showAuditLog(this.isNextAudit)
    else if (await ask('单据审核后不可编辑，确定审核此单据吗?')) await this.sendForm(action)
  }

  /** True when the document lies saved on the server, as it is on the screen. */
  protected async save(body: VoucherSaveBody): Promise<boolean> {
    if (this.unconfirmed && !(await ask('上次保存没有收到结果，单据可能已经生成，请先到列表中确认。是否再次保存?'))) {
      return false
    }
    return this.sendForm('NOAUDIT', body)
  }

  protected postVoucher(body: VoucherSaveBody): Promise<SaveReply> {
    return $http.postJSON(`${this.httpPrefix}/create`, { ...body })
  }
  /** The server approves the document as it was last saved. */
  protected postAudit(decision?: AuditDecision): Promise<SaveReply> {
    return $http.post(`${this.httpPrefix}/${this.selectId}/audit`, {
      id: this.selectId,
      voucherType: this.voucherType,
      status: decision?.state,
      refuseReason: decision?.state === 2 ? decision.refuseReason : '',
    })
  }

  private async sendForm(action: Action, body?: VoucherSaveBody, decision?: AuditDecision): Promise<boolean> {
    const reply = await settled(masked('保存中...', () => (body ? this.postVoucher(body) : this.postAudit(decision))))
    if (this.left) return false
    if (reply?.status === 2000) return this.accept(reply.content ?? {}, action)
    if (reply) toast(reply.message || '保存失败', 3000)
    if (reply?.status === undefined) {
      // what came was no word of the server's, if anything came: it may have done its work all the same
      if (action === 'AUDIT') await this.lookUp()
      else this.unconfirmed = !this.selectId
    }
    return false
  }

  /** Takes over what the server made of a save or an audit. */
  private async accept(content: NonNullable<SaveReply['content']>, action: Action): Promise<boolean> {
    this.unconfirmed = false
    this.takeIdentity(content.voucher)
    if (content.asyncTaskId) return this.followTask(content.asyncTaskId, action)
    const exceptions = this.voucherType === 'SL_SALE_TAKE_VOUCHER' ? undefined : exceptionsIn(content.exceptionDetails)
    this.state = exceptions ? '1' : '2'
    if (exceptions) {
      this.showExceptions(exceptions)
      return false
    }
    const loaded = await this.init()
    if (loaded) toast(action === 'AUDIT' ? this.form.stateText : '保存成功')
    if (loaded && action === 'AUDIT' && this.isAudited(this.form)) this.auditConfirm()
    return loaded
  }

  /** A saved document keeps its id from the first reply on: no second one is made of it, whatever fails next. */
  private takeIdentity(voucher: Pick<VoucherHeader, 'id' | 'no'> | undefined): void {
    if (!voucher?.id) return
    this.selectId = String(voucher.id)
    this.form.id = this.selectId
    if (voucher.no) this.form.no = voucher.no
  }

  async callbackOrder(): Promise<void> {
    if (!(await ask('是否确认召回该单据?'))) return
    const reply = await settled(
      masked('召回中...', () =>
        $http.post(`voucher/vouchers/${this.selectId}/callback`, { voucherType: this.voucherType }),
      ),
    )
    if (this.left) return
    if (reply && reply.status !== 2000) toast(reply.message || '召回失败')
    else await this.lookUp(reply && '1')
  }

  /** Loads the document again and says how it stands. */
  private async lookUp(next?: '1' | '2'): Promise<void> {
    if (await this.init(next)) toast(this.form.stateText)
  }

  /** The audit log; the user whose turn it is decides there. */
  async showAuditLog(hasAudit = false): Promise<void> {
    const decision = await open(AuditLogs, { auditLogs: this.auditLogs, hasAudit })
    if (decision) await this.sendForm('AUDIT', undefined, decision)
  }

  // ---- tasks of the server ----

  private async followTask(taskId: string, action: Action): Promise<boolean> {
    this.task = { progress: { time: 1 }, dialog: undefined }
    const task = this.task
    this.showTask(task)
    const progress = await pollTask<TaskProgress>({
      tick: () => {
        task.progress.time++
        return !this.left
      },
      ask: async () => {
        const reply = await settled($http.get<TaskProgress>('system/redisTask/fetchTaskProcess', { taskId }))
        return reply?.status === 2000 ? reply.content : undefined
      },
      ended: progress => progress.code !== 1,
    })
    if (this.left) return false
    task.dialog?.close()
    this.task = undefined
    this.endedTask = taskId
    if (progress?.msg) toast(progress.msg)
    return this.auditClose(progress, action)
  }

  private showTask(task: RunningTask): void {
    if (task.dialog) return
    const { answer, close } = openDialog(AuditOrder, { progress: task.progress })
    task.dialog = { close }
    void answer.then(() => {
      task.dialog = undefined
    })
  }

  /** The end of a task; true when it carried the document on. */
  protected async auditClose(progress: TaskProgress | undefined, action: Action): Promise<boolean> {
    if (progress?.isClose) {
      back()
      return false
    }
    const order = flattenEnums(progress?.order ?? progress?.wholesaleOrder ?? {})
    this.takeIdentity(order)
    if (progress?.code === 2 && this.selectId) {
      this.form = { ...this.form, ...order }
      if (progress.details) this.tableData = progress.details
      this.state = this.isAudited(this.form) ? '3' : '2'
      // who approves it next comes only with the whole document
      if (this.state === '2' && !(await this.init())) return false
      this.taskDone(action)
      return true
    }
    if (progress?.code === -1) {
      this.state = action === 'AUDIT' ? this.stateAfterFailedAudit : '1'
      return false
    }
    if (this.selectId) await this.init('2')
    else this.unconfirmed = true
    return false
  }
}

/** Turns a header's {key, text} fields into the plain key, with the text beside it. */
export function flattenEnums(voucher: Record<string, unknown>): VoucherHeader {
  const flat: Record<string, unknown> = {}
  for (const [field, value] of Object.entries(voucher)) {
    if (value && typeof value === 'object' && 'key' in value && 'text' in value) {
      flat[field] = value.key
      flat[`${field}Text`] = value.text
    } else if (!(field in flat)) flat[field] = value
  }
  return flat
}

const NUMBER = /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i

/** Settings arrive as texts: those that read as numbers or as yes and no become that. */
export function parseSettings(settings: Record<string, unknown>): VoucherSettings {
  const read = (value: unknown) => {
    if (typeof value !== 'string') return value
    if (value === 'true') return true
    if (value === 'false') return false
    if (NUMBER.test(value)) return Number(value)
    return value.startsWith('[') ? (parseJson(value) ?? value) : value
  }
  return Object.fromEntries(Object.entries(settings).map(([key, value]) => [key, read(value)]))
}

const kinds: readonly ExceptionKind[] = [
  'dels',
  'logicDels',
  'ladderGoods',
  'bigRatios',
  'bindBig',
  'unBindBig',
  'bigChange',
  'disabledStates',
  'stopbuyStates',
  'mDels',
  'baseInfo',
  'ladderGroups',
]

/** The kinds of exception that have goods; nothing when there are none. */
export function exceptionsIn(details: Record<string, unknown> | undefined): ExceptionDetails | undefined {
  const found = kinds.filter(kind => Array.isArray(details?.[kind]) && (details[kind] as unknown[]).length > 0)
  return found.length > 0 ? Object.fromEntries(found.map(kind => [kind, details?.[kind]])) : undefined
}
