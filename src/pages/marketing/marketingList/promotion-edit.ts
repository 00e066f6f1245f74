import { DateHelper, today } from '@/common/date-helper'
import { $http, bySuccess, contentOf, type Parameters, type ResponseEnvelope } from '@/common/http'
import { isId } from '@/common/ids'
import { worksForAll } from '@/common/session'
import {
  type Action,
  type GoodsLine,
  keyOf,
  type TaskProgress,
  type VoucherHeader,
  type VoucherLoadReply,
  type VoucherSaveBody,
} from '@/common/voucher'
import type { BarButton, Check } from '@/documents/editor/document-edit'
import type { HeaderRow } from '@/documents/editor/header-rows'
import { TermsEdit } from '@/documents/editor/terms-edit'
import type { SaveReply } from '@/documents/editor/voucher-protocol'
import { back } from '@/platform/navigation'
import { toastSuccess } from '@/platform/overlay'
import { parseJson } from '@/platform/storage'
import type { OrganisationRow } from '@/select-model'
import { isBroken, type PromotionKind, packedUp, type Rules, unpacked } from './promotion'
import { headerOf } from './promotion-header'

const marks: Record<string, readonly [text: string, colour: string]> = {
  NOAUDIT: ['未启动', 'var(--text-soft)'],
  ENABLED: ['已启动', 'var(--approved)'],
  TERMINATED: ['已终止', 'var(--danger)'],
}

/** What the server has of a promotion. Its lines lie in the record, or beside it. */
interface Loaded extends VoucherLoadReply {
  formData?: Parameters & { details?: GoodsLine[] }
}

/**
 * The editor of a promotion: when, where and for whom it holds, its kind's rules, and the goods or groups of goods that it
 * is for. It is only saved here; the list starts and stops it. What was entered in its rules lies in the header, as `rules`.
 */
export abstract class PromotionEditMixin extends TermsEdit {
  abstract readonly type: PromotionKind
  /** What the rules of a new one are. */
  protected abstract readonly newRules: Rules
  /** The rows of its rules. */
  protected abstract ruleRows(): HeaderRow[]

  override readonly httpPrefix = 'marketing/promotionActivity'
  protected override readonly unanswered = '保存没有收到结果，活动可能已经生成，请先到列表中确认'

  /** The promotion that this one is to be a copy of. */
  private readonly source = this.screen.query.copy ? this.selectId : ''
  /** It is opened as one that has been started: when, under which name and for whom it holds is fixed then. */
  readonly revises = Boolean(this.screen.query.edit) && !this.source
  /** Unsaved work on it goes on as that. */
  override readonly keptAt = this.revises ? `${this.screen.path}?edit=true` : undefined

  constructor(...given: ConstructorParameters<typeof TermsEdit>) {
    super(...given)
    if (this.source) this.selectId = ''
  }

  /**
   * One that was started since the list was read has to be opened anew, as that. What was entered before was meant for other
   * stores or days than it has now.
   */
  protected override isClosed({ state }: VoucherHeader): boolean {
    return ['AUDIT', 'TERMINATED'].includes(keyOf(state)) || (keyOf(state) === 'ENABLED' && !this.revises)
  }
  override get mark() {
    return marks[keyOf(this.form.state)] ?? (['', ''] as const)
  }
  override get number(): string {
    return this.form.no ?? ''
  }

  // ---- loading ----

  override init(happening = this.selectId ? ('saved' as const) : ('opened' as const)): Promise<boolean> {
    return super.init(happening)
  }

  protected override async fetchVoucher(): Promise<ResponseEnvelope<VoucherLoadReply>> {
    const id = this.source || this.selectId
    const load = (path: string, query?: Parameters) => $http.get<Loaded>(`${this.httpPrefix}/${path}`, query)
    const [reply, fresh] = await Promise.all([
      id ? load(`${id}/update`, { id }) : load('create'),
      this.source ? load('create') : undefined,
    ])
    const { formData, ...content } = contentOf(reply) ?? {}
    // a copy that isn't known as a new one would be saved over the first
    const identity = fresh && contentOf(fresh)?.formData
    if (!formData || (fresh && !identity)) return { ...(formData ? fresh! : reply), content: undefined }
    if (isBroken(formData)) return { message: '活动规则无法读取' }
    const { details: own = [], ...record } = formData
    const lines = own.length > 0 ? own : content.details
    // only one for the whole store has no lines
    const whole = parseJson<Rules>(record.rules)?.range === 'ALL'
    if (id && !lines && !whole) return { message: '加载失败' }
    return {
      ...reply,
      content: { ...content, voucher: { ...record, ...copied(record, identity) }, details: lines ?? [] },
    }
  }

  protected override initFormTable({ details = [] }: VoucherLoadReply): void {
    const form = unpacked(this.form)
    const isNew = !this.selectId && !this.source
    if (isNew) form.hasAllMerchant = isForAll(form)
    form.rules ??= this.newRules
    this.form = form
    this.tableData = details
  }

  override get known(): string {
    return `${this.title} ${this.form.name || this.number}`
  }
  /**
   * Of the header of one that has been started, only what can still be changed is taken up. A new one that is over by now gets
   * new days, and shows them; it leaves its schedule, which may have been for more stores than its user may choose.
   */
  override takeUp(form: VoucherHeader, lines: readonly GoodsLine[], unconfirmed: boolean): void {
    const { rules, merchants, vipTypeList } = form
    const { startTime, endTime } = this.form
    const isOver = !this.selectId && new DateHelper(form.endTime).isBefore(today())
    const hasAllMerchant = form.hasAllMerchant && worksForAll()
    const fresh = isOver && { startTime, endTime, scheduleId: '', scheduleName: '', hasAllMerchant }
    super.takeUp(this.revises ? { rules, merchants, vipTypeList } : { ...form, ...fresh }, lines, unconfirmed)
    if (isOver) Object.assign(this, { hasEntry: true, pointed: 'startTime' })
  }

  // ---- header ----

  get rules(): Rules {
    return this.form.rules ?? {}
  }
  withRules(rules: Rules): VoucherHeader {
    return { rules: { ...this.rules, ...rules } }
  }

  override get chosen(): readonly OrganisationRow[] {
    return (!this.form.hasAllMerchant && this.form.merchants) || []
  }

  get headerRows(): readonly HeaderRow[] {
    return [...headerOf(this), ...this.ruleRows()]
  }

  protected ruleChecks(): Check[] {
    return []
  }
  get nextChecks(): readonly Check[] {
    return [
      ['name', '请输入活动名称'],
      [() => Boolean(this.form.hasAllMerchant) || this.chosen.length > 0, '请选择参与机构', 'hasAllMerchant'],
      ...this.ruleChecks(),
    ]
  }
  readonly saveChecks = []

  // ---- saving ----

  protected saveButton(text = this.buttons[0]): BarButton {
    return { text, main: true, off: this.state === '2', run: () => this.saveOrder('NOAUDIT') }
  }
  override bar(): BarButton[] {
    return this.state === '3' ? [] : [this.leaveButton, this.saveButton()]
  }

  protected override post(_action: Action, { voucher, details }: VoucherSaveBody): Promise<SaveReply> {
    const body = { ...packedUp(voucher), type: this.type, details }
    return bySuccess($http.postJSON(`${this.httpPrefix}/create`, body))
  }
  /** The reply to a save tells nothing of the promotion. */
  protected override isNamed(): boolean {
    return true
  }
  protected override async accepted({ message }: SaveReply): Promise<boolean> {
    this.happened('saved')
    toastSuccess(message || '保存成功')
    back()
    return true
  }

  /** What a task of the server has made of it comes with the whole record. */
  protected override auditClose(progress: TaskProgress | undefined, action: Action, own?: boolean): Promise<boolean> {
    return super.auditClose(progress && { ...progress, order: undefined }, action, own)
  }

  protected override deleteQuestion(): string | undefined {
    return this.settingForm.orderDelGoodsTip ? '是否确定要删除当前商品?' : undefined
  }
}

/** Whether a new one begins with all organisations: only for who may choose them. */
const isForAll = ({ orgRange }: { orgRange?: unknown }): boolean => Number(orgRange) === 2 && worksForAll()

/** What a copy doesn't take from the first: its identity, what became of it, and days that have gone by. */
function copied(record: Parameters, identity: Parameters | undefined): Parameters | undefined {
  if (!identity) return undefined
  const { operatorName, createAt, timeNo: no, state } = identity
  const over = String(record.endTime ?? '').slice(0, 10) <= today()
  return {
    operatorName,
    createAt,
    no,
    state,
    id: '',
    name: '',
    checkName: '',
    checkTime: '',
    issueTime: '',
    terminateTime: '',
    // the days of a schedule that is over can't be changed
    ...(over && { startTime: '', endTime: '', scheduleId: '', scheduleName: '' }),
    // who may not choose all organisations doesn't copy them, but for those of a schedule
    ...(!isForAll(identity) && (over || !isId(record.scheduleId)) && { hasAllMerchant: false }),
  }
}
