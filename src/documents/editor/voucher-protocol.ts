import { shallow } from '@/common/behaviour'
import { today } from '@/common/date-helper'
import {
  $http,
  contentOf,
  isDone,
  isRefused,
  type ResponseEnvelope,
  reading,
  sending,
  tellFailure,
} from '@/common/http'
import { sameId } from '@/common/ids'
import type { PriceKind } from '@/common/session'
import {
  type Action,
  type AuditDecision,
  type AuditLogEntry,
  type EditorState,
  type GoodsLine,
  keyOf,
  type TaskProgress,
  type VoucherHeader,
  type VoucherLoadReply,
  type VoucherSaveBody,
  type VoucherSettings,
} from '@/common/voucher'
import AuditLogs from '@/documents/audit/AuditLogs.vue'
import { askToGoOn, Edit } from '@/forms/edit'
import { flattenEnums, parseSettings } from '@/forms/reply-fields'
import { ask, open } from '@/platform/dialogs'
import { back, type Screen } from '@/platform/navigation'
import { toast, toastFailure, toastSuccess } from '@/platform/overlay'
import { costsOf } from '@/rules/costs'
import type { Exceptions } from './exceptions'
import { CHANGED, FIGURES, ServerCopy } from './server-copy'

export type SaveReply = ResponseEnvelope<{
  voucher?: { id?: string; no?: string }
  exceptionDetails?: Record<string, unknown>
  asyncTaskId?: string
}>

/** What every screen of a function knows of its documents; the function's list tells it. */
export interface Family {
  /** "其他入库单" */
  title: string
  voucherType?: string
  /**
   * Whose prices its documents show: from users who may not see them, all prices, amounts and totals are hidden. Null for
   * documents that are about a price themselves, or have none.
   */
  priceKind: PriceKind | null
}

/** What can happen to a document that is open for editing, and the editor's state after it. */
const stateAfter = {
  opened: '1',
  edited: '1',
  saved: '2',
  /** Saved, but its goods are to be put right before anything else. */
  flawed: '1',
  /** An approval that leaves the document open: somebody else decides next. */
  passedOn: '2',
  /** A task that ended without doing its work. */
  saveFailed: '1',
  auditFailed: '2',
  recalled: '1',
} as const
export type Happening = keyof typeof stateAfter

/**
 * The one way in which the app loads, saves, approves and recalls a document, and the state of its editor in between.
 * The state is set by what happened, never by watching the data. A family whose documents are sent in a way of their own
 * replaces a step: `mulitiAudit` asks the user, `post` sends, `accepted` takes over what the server made of it.
 */
export abstract class VoucherProtocol extends Edit {
  readonly httpPrefix: string = 'voucher/vouchers'

  state: EditorState = '1'
  form: VoucherHeader = {}
  tableData: readonly Readonly<GoodsLine>[] = shallow([])
  settingForm: VoucherSettings = {}
  options: Record<string, unknown> = {}
  orderPrefix = ''

  isMultiAudit = false
  isNextAudit = false
  auditLogs: AuditLogEntry[] = []

  readonly serverCopy = new ServerCopy(this, () => this.fetchVoucher())
  abstract readonly headerRows: readonly { readonly field: string; readonly beside?: readonly string[] }[]
  /** What users type or choose in a line, whatever the header says. The rest, such as the stock, changes by itself. */
  readonly lineFields: readonly (keyof GoodsLine)[] = FIGURES
  /** The server knows of no handler: one can still be chosen, whatever else is final. */
  lacksHandler = false

  constructor(
    protected readonly screen: Screen,
    private readonly family: Family,
  ) {
    super(screen)
    if (this.show) this.state = '3'
  }

  get title(): string {
    return this.family.title
  }
  get voucherType(): string {
    return this.family.voucherType ?? ''
  }
  /** The kind of a line's price; without a line, that of the document's totals. */
  priceKind(_line?: GoodsLine): PriceKind | null {
    return this.family.priceKind
  }

  // ---- what a family may add ----

  /** After a load has filled header, lines and settings. */
  protected initFormTable(_content: VoucherLoadReply): void {}
  /** Once this user's approval is seen to have closed the document. */
  protected auditConfirm(): void {}
  /** After a server task that carried the document on. */
  protected taskDone(_action: Action): void {}
  /**
   * What comes of goods that have changed since they were entered. "mend": the user puts them right before anything else.
   * "tell": he hears of them, and goes on.
   */
  readonly exceptionGoods: 'mend' | 'tell' | 'ignore' = 'mend'
  protected abstract readonly exceptions: Exceptions

  /** How the document stands, and the colour for it. */
  abstract get mark(): readonly [text: string | undefined, colour: string]
  /** The same in a message, also where no mark is shown. */
  protected get standing(): string | undefined {
    return this.mark[0] ?? this.form.stateText
  }

  /** Whether nothing more can be done to a document. */
  protected isClosed(header: VoucherHeader): boolean {
    return keyOf(header.state) === 'AUDIT'
  }

  /** Whether a document can't be changed as it stands: it is closed or void, the next decision is due, or it is to be recalled. */
  private isFinal(header: VoucherHeader): boolean {
    return ['REVIEW', 'REJECT', 'ZUOFEI'].includes(keyOf(header.state)) || this.isClosed(header)
  }

  /** Decides the editor's state, from what happened and from whether the document was opened to view. */
  happened(happening: Happening): void {
    this.state = this.show || this.isFinal(this.form) ? '3' : stateAfter[happening]
    this.unsaved = this.state === '1' && (happening === 'edited' || happening === 'saveFailed')
  }

  // ---- the document ----

  /** An approved document can't be changed either. */
  override get readonly(): boolean {
    return this.state === '3' || super.readonly
  }

  /** Whether the user may change the goods now. While a task runs, its dialog tells him why not. */
  protected mayEdit(): boolean {
    this.task?.show()
    return !this.readonly
  }

  /** What didn't load. Who reads of nothing but a failure after his save enters the document again. */
  get missing(): string {
    return this.state === '2' ? '单据已保存，但' : '单据'
  }

  /** The document's number, or how its numbers begin. */
  get number(): string {
    return this.form.no || `${this.orderPrefix}000000000000000`
  }

  /** The user has changed something that the server does not know yet. */
  edited(): void {
    this.happened('edited')
  }

  protected fetchVoucher(): Promise<ResponseEnvelope<VoucherLoadReply>> {
    const path = this.selectId ? `/${this.selectId}/update` : '/create'
    const query = { id: this.selectId, voucherType: this.voucherType }
    return $http.get(this.httpPrefix + path, query)
  }

  /** Loads the document. Whatever was saved before stays saved, unless the load was for something that has happened. */
  async init(happening: Happening = this.state === '2' ? 'saved' : 'opened'): Promise<boolean> {
    const content = await this.arrival(
      () => this.fetchVoucher(),
      // a document without its lines would be saved without them
      ({ details }) => !this.selectId || Array.isArray(details),
    )
    if (!content) return false
    try {
      this.take(content, happening)
    } catch (error) {
      this.loading = 'failed'
      throw error
    }
    return true
  }

  /** This user has approved the document, and hasn't seen yet what came of it: the answer or the next load may be lost. */
  private hasApproved = false

  /** On which of the phone's days the document's own day was told; empty once its user has chosen that. */
  datedOn = ''

  /** Takes over how the server holds the header. */
  takeHeader(header: VoucherHeader): void {
    this.form = header
    this.datedOn = today()
    this.lacksHandler = !header.purchaseId
    // while he could approve it once more, the server hasn't done it yet
    if (!this.hasApproved || !this.isFinal(header) || this.decides) return
    this.hasApproved = false
    if (this.isClosed(header)) this.auditConfirm()
  }

  /** The task that works on the document, as long as its end hasn't been heard of. */
  private taskOn({ taskId, asyncTaskId }: VoucherLoadReply): string | undefined {
    const id = this.selectId && (taskId || asyncTaskId)
    return id && !sameId(id, this.endedTask) ? id : undefined
  }

  /** Whose decision is next, after which others. */
  private takeTurn({ isMultiAudit, isNextAudit, auditLogs }: VoucherLoadReply): void {
    this.isMultiAudit = Boolean(isMultiAudit)
    this.isNextAudit = Boolean(isNextAudit)
    this.auditLogs = auditLogs ?? []
  }

  private take(content: VoucherLoadReply, happening: Happening): void {
    this.orderPrefix = content.orderPrefix ?? ''
    this.takeTurn(content)
    if (content.optionData) this.options = content.optionData
    if (content.settings) this.settingForm = parseSettings(content.settings)
    this.takeHeader(flattenEnums(content.voucher ?? {}))
    this.tableData = this.selectId ? (content.details ?? []) : []
    this.settingForm.costList = costsOf(this.form, this.settingForm)
    this.initFormTable(content)
    this.serverCopy.take(content)
    this.loading = 'done'
    this.happened(happening)

    const taskId = this.taskOn(content)
    if (taskId) void this.followTask(taskId, 'AUDIT', !this.show)
    const exceptions = this.exceptions.in(content.exceptionDetails)
    if (exceptions && !this.readonly) void this.exceptions.show(exceptions)
  }

  // ---- what others have made of it meanwhile ----

  /** Shows what was entered for a document that can't be changed any more, and says why. */
  abstract showKept(form: VoucherHeader, lines: readonly GoodsLine[]): Promise<void>
  /** Whether what was entered can still go there, as a look-up tells. One that is gone has no header. */
  protected async staysOpen(header?: VoucherHeader): Promise<boolean> {
    if (!this.unsaved || (header && !this.isFinal(header))) return true
    const { form, tableData } = this
    if (header) this.takeHeader(header)
    else this.loading = 'failed'
    await this.showKept(form, tableData)
    return false
  }

  /** Learns how the document lies on the server; nothing comes once the user has been told why not. */
  protected async lookAgain(): Promise<VoucherLoadReply | undefined> {
    const reply = await reading('加载中', () => this.fetchVoucher())
    if (this.left) return undefined
    const now = contentOf(reply)
    const taskId = now && this.taskOn(now)
    if (taskId) {
      // what somebody else has begun changes it once more
      await this.outcome(taskId)
      return this.left ? undefined : this.lookAgain()
    }
    const header = now?.details && now.voucher && flattenEnums(now.voucher)
    // why it can't be opened: it may be for a moment only
    if (!header) tellFailure(reply, '保存失败', 3000)
    if ((header || isRefused(reply)) && !(await this.staysOpen(header))) return undefined
    if (!now || !header) return undefined
    // between two steps a document stays in review, whoever has decided meanwhile
    this.takeTurn(now)
    return now
  }

  /** Looks a stored document up before anything is asked or sent: nobody writes over, or approves, what he hasn't seen. */
  protected async lookFirst(): Promise<boolean> {
    if (!this.selectId) return true
    const now = await this.lookAgain()
    const isSame = !now || this.serverCopy.isSame(now)
    // comparing a long document takes a slow phone its time, too
    this.seenAt = Date.now()
    if (isSame) return now !== undefined
    if (this.unsaved) return this.goesOn(now)
    await this.showNow()
    return false
  }
  /** Looks once more as long as the user takes his time over a question: others go on meanwhile. */
  protected async isAsSeen(): Promise<boolean> {
    while (this.selectId && this.isStale()) if (!(await this.lookFirst())) return false
    return true
  }
  /** Whether the user goes on with what he has entered, although somebody else has changed the document. */
  protected async goesOn(now: VoucherLoadReply): Promise<boolean> {
    const goesOn = await askToGoOn(CHANGED)
    if (goesOn) this.serverCopy.take(now)
    return goesOn
  }
  /** Shows the document as it is now. That somebody else has changed it must be read: the next tap may approve it. */
  protected async showNow(): Promise<void> {
    const { base } = this.serverCopy
    if ((await this.init()) && !this.serverCopy.isLike(base)) await ask(CHANGED, { noCancel: true })
  }

  // ---- saving and approving ----

  protected override readonly unanswered: string = '保存没有收到结果，单据可能已经生成，请先到列表中确认'

  /** Sends a save; or leads an audit through what it needs first. `mayPass` comes after its last question. */
  protected async mulitiAudit(body: VoucherSaveBody, action: Action, mayPass = async () => true): Promise<void> {
    if (action === 'NOAUDIT') await this.save(body)
    else if (this.form.state === 'REJECT') await this.callbackOrder()
    else if (this.isMultiAudit) await this.showAuditLog(body, mayPass)
    else if ((await ask('单据审核后不可编辑，确定审核此单据吗?')) && (await mayPass()))
      await this.sendForm(action, body)
  }

  /** True when the document lies saved on the server, as it is on the screen. */
  protected async save(body: VoucherSaveBody): Promise<boolean> {
    return (await this.mayGoAgain()) && this.sendForm('NOAUDIT', body)
  }

  /** One request: a save brings the whole document, an audit approves it as it was last saved. */
  protected post(action: Action, body: VoucherSaveBody, decision?: AuditDecision): Promise<SaveReply> {
    if (action === 'NOAUDIT') return $http.postJSON(`${this.httpPrefix}/create`, { ...body })
    return $http.post(`${this.httpPrefix}/${this.selectId}/audit`, {
      id: this.selectId,
      voucherType: this.voucherType,
      status: decision?.state,
      refuseReason: decision?.state === 2 ? decision.refuseReason : '',
    })
  }
  /** What the screen says while it waits for the answer. */
  protected readonly sending: Readonly<Record<Action, string>> = { NOAUDIT: '保存中...', AUDIT: '保存中...' }

  /** Whether a reply names what was made of a save; without that, nobody knows whether anything was. */
  protected isNamed({ content }: SaveReply, action: Action): boolean {
    return action === 'AUDIT' || Boolean(content?.voucher?.id || content?.asyncTaskId)
  }

  /** Sends the document one step further. */
  protected async sendForm(action: Action, body: VoucherSaveBody, decision?: AuditDecision): Promise<boolean> {
    // a refusal goes all the same, so that its typed reason isn't lost
    if (decision?.state !== 2 && !(await this.isAsSeen())) return false
    const reply = await this.sent(this.sending[action], () => this.post(action, body, decision))
    if (this.left) return false
    if (action === 'AUDIT' && decision?.state !== 2 && !isRefused(reply)) this.hasApproved = true
    const done = isDone(reply)
    // what he has saved himself he has seen
    if (done) this.seenAt = Date.now()
    if (reply && done && this.isNamed(reply, action)) {
      const { voucher, asyncTaskId } = reply.content ?? {}
      this.takeIdentity(voucher)
      // a task may still make nothing of a new document
      this.unconfirmed = Boolean(asyncTaskId) && !this.selectId
      return asyncTaskId ? this.followTask(asyncTaskId, action) : this.accepted(reply, action)
    }
    if (isRefused(reply)) await this.tellRefusal(reply)
    else if (action === 'AUDIT') {
      const { base } = this.serverCopy
      await this.lookUp()
      // what somebody else has changed meanwhile is told before it is approved
      if (base && !this.isFinal(this.form)) this.serverCopy.base = base
    } else if (!this.selectId) toastFailure(this.unanswered, 3000)
    else tellFailure(reply, '保存没有收到结果', 3000)
    return false
  }

  /** Follows a refused save or audit: somebody else may have been quicker. */
  protected async afterRefusal(): Promise<void> {
    if (this.selectId) await (this.unsaved ? this.lookAgain() : this.lookFirst())
  }
  /** The reason is said last, and stays to be read. */
  private async tellRefusal(reply: ResponseEnvelope | undefined): Promise<void> {
    await this.afterRefusal()
    tellFailure(reply, '保存失败', 3000)
  }

  /** Takes over what the server made of a save or an audit; true when the document lies there as it is on the screen. */
  protected async accepted({ content }: SaveReply, action: Action): Promise<boolean> {
    const exceptions = this.exceptions.in(content?.exceptionDetails)
    const isFlawed = exceptions !== undefined && this.exceptionGoods !== 'tell'
    this.happened(isFlawed ? 'flawed' : 'saved')
    if (isFlawed) void this.serverCopy.read()
    if (exceptions) void this.exceptions.show(exceptions)
    if (isFlawed) return false
    const loaded = await this.init('saved')
    if (loaded) this.tellDone(action)
    return loaded
  }

  private tellDone(action: Action): void {
    toastSuccess(action === 'AUDIT' ? this.standing : '保存成功')
  }

  /** A saved document keeps its id from the first reply on: no second one is made of it, whatever fails next. */
  protected takeIdentity(voucher: Pick<VoucherHeader, 'id' | 'no'> | undefined): void {
    if (!voucher?.id) return
    this.unconfirmed = false
    this.selectId = String(voucher.id)
    this.form.id = this.selectId
    this.lacksHandler = !this.form.purchaseId
    if (voucher.no) this.form.no = voucher.no
  }

  /** Why the document was rejected last: until it is recalled, its log doesn't open. */
  private get rejection(): string | undefined {
    const time = ({ updateAt }: AuditLogEntry) => String(updateAt ?? '')
    const refused = this.auditLogs.filter(({ auditResult }) => Number(auditResult) !== 1)
    return refused.sort((one, other) => time(one).localeCompare(time(other))).pop()?.refuseReason
  }

  /** Takes a rejected document back, to be edited again. */
  async callbackOrder(): Promise<void> {
    const reason = this.rejection ? `驳回原因：${this.rejection}\n` : ''
    if (!(await ask(`${reason}是否确认召回该单据?`))) return
    const reply = await sending('召回中...', () =>
      $http.post(`voucher/vouchers/${this.selectId}/callback`, { voucherType: this.voucherType }),
    )
    if (this.left) return
    if (isRefused(reply)) {
      // a colleague may have been quicker
      await this.init()
      tellFailure(reply, '召回失败')
      return
    }
    const { show } = this
    this.show = false
    await this.lookUp('recalled')
    // without a word of the server's the document itself tells whether it was recalled
    if (this.form.state !== 'REJECT') return
    this.show = show
    this.happened('saved')
  }

  /** Loads the document again and says how it stands. */
  private async lookUp(happening?: Happening): Promise<void> {
    const { length } = this.auditLogs
    if (!(await this.init(happening))) return
    // between two steps it stands as it did, whether the decision has arrived or not
    const isLost = this.form.state === 'REVIEW' && this.decides && this.auditLogs.length === length
    if (isLost) toastFailure('请求失败')
    else toast(this.standing)
  }

  /** Whether the next decision on the document is this user's. */
  get decides(): boolean {
    return this.isMultiAudit && this.isNextAudit && !this.isClosed(this.form) && this.form.state !== 'REJECT'
  }

  /** The audit log; the user whose turn it is decides there. What an approval needs first is asked once he has chosen it. */
  async showAuditLog(body: VoucherSaveBody, mayPass = async () => true): Promise<void> {
    const decision = await open(AuditLogs, { auditLogs: this.auditLogs, hasAudit: this.isNextAudit })
    if (!decision || (decision.state !== 2 && !(await mayPass()))) return
    await this.sendForm('AUDIT', body, decision)
  }

  // ---- tasks of the server ----

  /** Waits for a task; `own` is false for one that somebody else started and this user only watches. */
  private async followTask(taskId: string, action: Action, own = true): Promise<boolean> {
    // what follows on a task is said by `taskDone`
    this.hasApproved = false
    const progress = await this.outcome(taskId)
    return !this.left && this.auditClose(progress, action, own)
  }

  /** The end of a task; true when it carried the document on. */
  protected async auditClose(progress: TaskProgress | undefined, action: Action, own = true): Promise<boolean> {
    if (progress?.isClose) {
      if (progress.code === 2) this.unsaved = false
      back()
      return false
    }
    const order = flattenEnums(progress?.order ?? {})
    this.takeIdentity(order)
    if (progress?.code === 2 && this.selectId) {
      // what the task leaves out stays as it was
      const told = Object.entries(order).filter(([, value]) => value != null)
      this.takeHeader({ ...this.form, ...Object.fromEntries(told) })
      this.happened('passedOn')
      if (this.isClosed(this.form)) this.tableData = progress.details ?? this.tableData
      // who approves it next comes only with the whole document
      else if (!(await this.init('passedOn'))) return false
      // most tasks bring a message of their own
      if (own && !progress.msg) this.tellDone(action)
      if (own) this.taskDone(action)
      return true
    }
    // a save of which nobody knows the outcome may not have been carried out: what was entered stays, to be saved again
    if (progress?.code === -1 || (action === 'NOAUDIT' && this.selectId)) {
      this.unconfirmed = false
      this.happened(action === 'AUDIT' ? 'auditFailed' : 'saveFailed')
      if (own && progress?.code === -1) await this.tellRefusal({ message: progress.msg })
      return false
    }
    if (this.selectId) await this.init('passedOn')
    else this.unconfirmed = true
    return false
  }
}
