import { DateHelper, today } from '@/common/date-helper'
import { $http, getContent, type RequestData, type ResponseEnvelope, successByFlag } from '@/common/http'
import { isIdSet } from '@/common/ids'
import { worksForAllOrganisations } from '@/common/session'
import {
  type Action,
  type GoodsLine,
  getEnumKey,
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
import { hasInvalidJson, type PromotionKind, type Rules, toPromotionForm, toSaveBody } from './promotion'
import { createHeaderRows } from './promotion-header'

const stateLabels: Record<string, readonly [text: string, colour: string]> = {
  NOAUDIT: ['未启动', 'var(--text-soft)'],
  ENABLED: ['已启动', 'var(--approved)'],
  TERMINATED: ['已终止', 'var(--danger)'],
}

/** The response with a promotion. Its lines are either in `formData` or beside it. */
interface LoadedPromotion extends VoucherLoadReply {
  formData?: RequestData & { details?: GoodsLine[] }
}

/**
 * Base class of the promotion editors. The header defines when, where and for whom the promotion applies. It also contains the rules, which
 * depend on the kind of promotion. The lines are the products or groups of products. Promotions are only saved here; the list starts and
 * stops them.
 */
export abstract class PromotionEditMixin extends TermsEdit {
  abstract readonly type: PromotionKind
  /** The rules of a new promotion. */
  protected abstract readonly defaultRules: Rules
  /** Returns the header rows for the rules. */
  protected abstract getRuleRows(): HeaderRow[]

  override readonly httpPrefix = 'marketing/promotionActivity'
  protected override readonly unknownOutcomeMessage = '保存没有收到结果，活动可能已经生成，请先到列表中确认'

  /** The id of the promotion to copy; empty if the editor was opened for something else. */
  private readonly source = this.screen.query.copy ? this.selectId : ''
  /** Whether the user revises a promotion that has already started. Its name, dates and customers are fixed then. */
  readonly isRevision = Boolean(this.screen.query.edit) && !this.source
  /** A draft of a started promotion must open as a revision again. */
  override readonly draftAddress = this.isRevision ? `${this.screen.path}?edit=true` : undefined

  constructor(...given: ConstructorParameters<typeof TermsEdit>) {
    super(...given)
    if (this.source) this.selectId = ''
  }

  /**
   * Whether the promotion is read-only. This includes one that a colleague has started while this user was editing it: the changes may have
   * been meant for other stores or dates. The user can then revise it from the list.
   */
  protected override isClosed({ state }: VoucherHeader): boolean {
    return ['AUDIT', 'TERMINATED'].includes(getEnumKey(state)) || (getEnumKey(state) === 'ENABLED' && !this.isRevision)
  }
  override get stateLabel() {
    return stateLabels[getEnumKey(this.form.state)] ?? (['', ''] as const)
  }
  override get displayedNumber(): string {
    return this.form.no ?? ''
  }

  // ---- loading ----

  override init(event = this.selectId ? ('saved' as const) : ('opened' as const)): Promise<boolean> {
    return super.init(event)
  }

  protected override async fetchVoucher(): Promise<ResponseEnvelope<VoucherLoadReply>> {
    const id = this.source || this.selectId
    const load = (path: string, query?: RequestData) => $http.get<LoadedPromotion>(`${this.httpPrefix}/${path}`, query)
    const [reply, fresh] = await Promise.all([
      id ? load(`${id}/update`, { id }) : load('create'),
      this.source ? load('create') : undefined,
    ])
    const { formData, ...content } = getContent(reply) ?? {}
    // without the data of a new promotion, the copy would keep the original's id, and a save would overwrite the original
    const identity = fresh && getContent(fresh)?.formData
    if (!formData || (fresh && !identity)) return { ...(formData ? fresh! : reply), content: undefined }
    if (hasInvalidJson(formData)) return { message: '活动规则无法读取' }
    const { details: own = [], ...record } = formData
    const lines = own.length > 0 ? own : content.details
    // only a promotion for the whole store has no lines
    const whole = parseJson<Rules>(record.rules)?.range === 'ALL'
    if (id && !lines && !whole) return { message: '加载失败' }
    return {
      ...reply,
      content: { ...content, voucher: { ...record, ...getCopyChanges(record, identity) }, details: lines ?? [] },
    }
  }

  protected override initFormTable({ details = [] }: VoucherLoadReply): void {
    const form = toPromotionForm(this.form)
    const isNew = !this.selectId && !this.source
    if (isNew) form.hasAllMerchant = isForAllByDefault(form)
    form.rules ??= this.defaultRules
    this.form = form
    this.tableData = details
  }

  override get draftName(): string {
    return `${this.title} ${this.form.name || this.displayedNumber}`
  }
  /**
   * Restores a draft. For a started promotion, only the header fields that can still be changed are restored. If a new promotion has ended
   * by now, it gets new dates, which the screen scrolls to, and leaves its schedule. If the schedule was for all organisations, the
   * promotion only remains so for users who may choose all of them.
   */
  override restoreDraft(form: VoucherHeader, lines: readonly GoodsLine[], unconfirmed: boolean): void {
    const { rules, merchants, vipTypeList } = form
    const { startTime, endTime } = this.form
    const isOver = !this.selectId && new DateHelper(form.endTime).isBefore(today())
    const hasAllMerchant = form.hasAllMerchant && worksForAllOrganisations()
    const fresh = isOver && { startTime, endTime, scheduleId: '', scheduleName: '', hasAllMerchant }
    super.restoreDraft(this.isRevision ? { rules, merchants, vipTypeList } : { ...form, ...fresh }, lines, unconfirmed)
    if (isOver) Object.assign(this, { hasEntry: true, pointed: 'startTime' })
  }

  // ---- header ----

  get rules(): Rules {
    return this.form.rules ?? {}
  }
  withRules(rules: Rules): VoucherHeader {
    return { rules: { ...this.rules, ...rules } }
  }

  override get chosenOrganisations(): readonly OrganisationRow[] {
    return (!this.form.hasAllMerchant && this.form.merchants) || []
  }

  get headerRows(): readonly HeaderRow[] {
    return [...createHeaderRows(this), ...this.getRuleRows()]
  }

  protected getRuleChecks(): Check[] {
    return []
  }
  get nextChecks(): readonly Check[] {
    return [
      ['name', '请输入活动名称'],
      [
        () => Boolean(this.form.hasAllMerchant) || this.chosenOrganisations.length > 0,
        '请选择参与机构',
        'hasAllMerchant',
      ],
      ...this.getRuleChecks(),
    ]
  }
  readonly saveChecks = []

  // ---- saving ----

  protected createSaveButton(text = this.buttonLabels[0]): BarButton {
    return { text, main: true, off: this.state === '2', run: () => this.saveOrder('NOAUDIT') }
  }
  override getBarButtons(): BarButton[] {
    return this.state === '3' ? [] : [this.backButton, this.createSaveButton()]
  }

  protected override post(_action: Action, { voucher, details }: VoucherSaveBody): Promise<SaveReply> {
    const body = { ...toSaveBody(voucher), type: this.type, details }
    return successByFlag($http.postJSON(`${this.httpPrefix}/create`, body))
  }
  /** Accepts every successful response to a save, because these responses don't contain the promotion. */
  protected override confirmsSave(): boolean {
    return true
  }
  protected override async handleSuccess({ message }: SaveReply): Promise<boolean> {
    this.updateState('saved')
    toastSuccess(message || '保存成功')
    back()
    return true
  }

  /** Ignores the promotion in a server task's result, so that it is loaded again. Only a load returns it completely. */
  protected override auditClose(progress: TaskProgress | undefined, action: Action, own?: boolean): Promise<boolean> {
    return super.auditClose(progress && { ...progress, order: undefined }, action, own)
  }

  protected override getDeleteQuestion(): string | undefined {
    return this.settingForm.orderDelGoodsTip ? '是否确定要删除当前商品?' : undefined
  }
}

/** Whether a new promotion starts with all organisations. It only does if the user may choose all of them. */
const isForAllByDefault = ({ orgRange }: { orgRange?: unknown }): boolean =>
  Number(orgRange) === 2 && worksForAllOrganisations()

/** Returns the fields in which a copy differs from the original: its identity, its history and, if they have passed, its dates. */
function getCopyChanges(record: RequestData, identity: RequestData | undefined): RequestData | undefined {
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
    // also leave the schedule, because the dates of a promotion in a schedule can't be changed
    ...(over && { startTime: '', endTime: '', scheduleId: '', scheduleName: '' }),
    // users who may not choose all organisations can't copy them either, unless a schedule has set them
    ...(!isForAllByDefault(identity) && (over || !isIdSet(record.scheduleId)) && { hasAllMerchant: false }),
  }
}
