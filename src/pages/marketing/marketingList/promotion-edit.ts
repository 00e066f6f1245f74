import { DateHelper, getToday } from '@/common/date-helper'
import { $http, getContent, judgeBySuccessField, type RequestData, type ResponseEnvelope } from '@/common/http'
import { isIdSet } from '@/common/ids'
import { hasAccessToAllOrganisations } from '@/common/session'
import {
  type DocumentAction,
  type GoodsLine,
  getEnumKey,
  READ_ONLY,
  SAVE,
  SAVED,
  type TaskProgress,
  type VoucherHeader,
  type VoucherLoadReply,
  type VoucherSaveBody,
} from '@/common/voucher'
import { type Check, requireField } from '@/documents/editor/checks'
import type { BarButton } from '@/documents/editor/document-edit'
import type { HeaderRow } from '@/documents/editor/header-rows'
import { TermsEdit } from '@/documents/editor/terms-edit'
import type { SaveReply, StateLabel } from '@/documents/editor/voucher-protocol'
import { back } from '@/platform/navigation'
import { toastSuccess } from '@/platform/overlay'
import { parseJson } from '@/platform/storage'
import type { OrganisationRow } from '@/select-model'
import {
  createPromotionBody,
  hasInvalidJsonField,
  type PromotionKind,
  type PromotionRules,
  parseLoadedPromotion,
} from './promotion'
import { createPromotionHeaderRows } from './promotion-header'

const stateLabels: Record<string, StateLabel> = {
  NOAUDIT: { text: '未启动', colour: 'var(--text-soft)' },
  ENABLED: { text: '已启动', colour: 'var(--approved)' },
  TERMINATED: { text: '已终止', colour: 'var(--danger)' },
}

/** The server's response when a promotion is loaded. The lines are either inside `formData` or next to it, in `details`. */
interface LoadedPromotion extends VoucherLoadReply {
  formData?: RequestData & { details?: GoodsLine[] }
}

/**
 * Base class of the promotion editors. The header contains the rules of the promotion, and when, where and for whom they apply. The lines
 * are products, or groups of products such as brands. Users start and stop promotions in the list, not here.
 */
export abstract class PromotionEditMixin extends TermsEdit {
  abstract readonly type: PromotionKind
  protected abstract readonly defaultRules: PromotionRules
  protected abstract getPromotionRuleRows(): HeaderRow[]

  override readonly httpPrefix = 'marketing/promotionActivity'
  protected override readonly unknownOutcomeMessage = '未收到保存结果，活动可能已生成，请先到列表中确认'

  /** The id of the promotion that the user is copying. Empty if the editor wasn't opened for a copy. */
  private readonly copiedPromotionId = this.screen.query.copy ? this.selectId : ''
  /**
   * Whether the user is revising a promotion that has already started. In a revision, most header fields are read-only, such as the name,
   * the dates and the customer group.
   */
  readonly isRevision = Boolean(this.screen.query.edit) && !this.copiedPromotionId
  /** Makes sure that the draft of a revision also opens as a revision. */
  override readonly draftAddress = this.isRevision ? `${this.screen.path}?edit=true` : undefined

  constructor(...args: ConstructorParameters<typeof TermsEdit>) {
    super(...args)
    if (this.copiedPromotionId) this.selectId = ''
  }

  /** Whether the promotion is read-only: it has ended, or it has started and wasn't opened as a revision. */
  protected override isClosed(header: VoucherHeader): boolean {
    const state = getEnumKey(header.state)
    // if a colleague has started it just now, they may have changed the stores or dates, so the user must open it again from the list
    if (state === 'ENABLED') return !this.isRevision
    return state === 'TERMINATED' || super.isClosed(header)
  }
  override get stateLabel() {
    return stateLabels[getEnumKey(this.form.state)] ?? { text: '', colour: '' }
  }
  override get displayedDocumentNumber(): string {
    return this.form.no ?? ''
  }

  // ---- loading ----

  /** Loads the promotion. An existing one counts as saved, so the save button is disabled until the user changes something. */
  override init(event = this.selectId ? ('saved' as const) : ('opened' as const)): Promise<boolean> {
    return super.init(event)
  }

  protected override async fetchVoucher(): Promise<ResponseEnvelope<VoucherLoadReply>> {
    if (this.copiedPromotionId) return this.fetchCopy(this.copiedPromotionId)
    const isNew = !this.selectId
    const reply = await (isNew ? this.requestNewPromotion() : this.requestPromotion(this.selectId))
    // a new promotion has no lines yet
    return convertLoadedPromotion(reply, { needsLines: !isNew })
  }

  /** Loads the promotion that the user is copying. Some values, such as the number, are those of a new promotion. */
  private async fetchCopy(originalId: string): Promise<ResponseEnvelope<VoucherLoadReply>> {
    const [reply, newPromotionReply] = await Promise.all([
      this.requestPromotion(originalId),
      this.requestNewPromotion(),
    ])
    const original = getContent(reply)
    if (!original?.formData) return toErrorReply(reply)
    const newPromotion = getContent(newPromotionReply)
    if (!newPromotion?.formData) return toErrorReply(newPromotionReply)

    const copy = { ...original, formData: copyPromotion(original.formData, newPromotion.formData) }
    return convertLoadedPromotion({ ...reply, content: copy }, { needsLines: true })
  }

  private requestPromotion(id: string) {
    return $http.get<LoadedPromotion>(`${this.httpPrefix}/${id}/update`, { id })
  }
  /** Requests the server's data for a new promotion, such as its number. */
  private requestNewPromotion() {
    return $http.get<LoadedPromotion>(`${this.httpPrefix}/create`)
  }

  protected override initFormTable({ details = [] }: VoucherLoadReply): void {
    const form = parseLoadedPromotion(this.form)
    const isNew = !this.selectId && !this.copiedPromotionId
    if (isNew) form.hasAllMerchant = isForAllOrganisationsByDefault(form)
    form.rules ??= this.defaultRules
    this.form = form
    this.tableData = details
  }

  override get draftName(): string {
    return `${this.title} ${this.form.name || this.displayedDocumentNumber}`
  }
  /** Restores a draft. If the end date of a new promotion has passed, the user must choose new dates. */
  override restoreDraft(form: VoucherHeader, lines: readonly GoodsLine[], isCreationUnconfirmed: boolean): void {
    if (this.isRevision) {
      // the user can only have changed these fields of the header
      const { rules, merchants, vipTypeList } = form
      super.restoreDraft({ rules, merchants, vipTypeList }, lines, isCreationUnconfirmed)
      return
    }

    const isNew = !this.selectId
    const mustChooseNewDates = isNew && new DateHelper(form.endTime).isBefore(getToday())
    const header = mustChooseNewDates ? this.replaceDatesOfDraft(form) : form
    super.restoreDraft(header, lines, isCreationUnconfirmed)
    if (mustChooseNewDates) {
      this.isHeaderShown = true
      this.fieldToHighlight = 'startTime'
    }
  }
  /** Returns a draft's header with the default dates, and without its schedule, which had set the dates. */
  private replaceDatesOfDraft(form: VoucherHeader): VoucherHeader {
    const { startTime, endTime } = this.form
    // without the schedule, only users who work for all organisations can choose "all organisations"
    const hasAllMerchant = form.hasAllMerchant && hasAccessToAllOrganisations()
    return { ...form, startTime, endTime, scheduleId: '', scheduleName: '', hasAllMerchant }
  }

  // ---- header ----

  get rules(): PromotionRules {
    return this.form.rules ?? {}
  }
  getHeaderWithRules(rules: PromotionRules): VoucherHeader {
    return { rules: { ...this.rules, ...rules } }
  }

  override get chosenOrganisations(): readonly OrganisationRow[] {
    const { hasAllMerchant, merchants } = this.form
    return hasAllMerchant ? [] : merchants || []
  }

  get headerRows(): readonly HeaderRow[] {
    return [...createPromotionHeaderRows(this), ...this.getPromotionRuleRows()]
  }

  protected getPromotionRuleChecks(): Check[] {
    return []
  }
  get headerChecks(): readonly Check[] {
    return [
      requireField('name', '请输入活动名称'),
      {
        isValid: () => Boolean(this.form.hasAllMerchant) || this.chosenOrganisations.length > 0,
        message: '请选择参与机构',
        field: 'hasAllMerchant',
      },
      ...this.getPromotionRuleChecks(),
    ]
  }
  readonly saveChecks = []

  // ---- saving ----

  protected createSaveButton(text = this.saveAndApproveLabels[0]): BarButton {
    return { text, isMain: true, isDisabled: this.state === SAVED, run: () => this.saveOrder(SAVE) }
  }
  override getFooterButtons(): BarButton[] {
    return this.state === READ_ONLY ? [] : [this.backButton, this.createSaveButton()]
  }

  protected override sendSaveOrApprovalRequest(
    _action: DocumentAction,
    { voucher, details }: VoucherSaveBody,
  ): Promise<SaveReply> {
    const body = { ...createPromotionBody(voucher), type: this.type, details }
    return judgeBySuccessField($http.postJSON(`${this.httpPrefix}/create`, body))
  }
  /** Accepts every successful response to a save, because these responses don't contain the promotion. */
  protected override isSaveConfirmedByServer(): boolean {
    return true
  }
  protected override async finishSaveOrApproval({ message }: SaveReply): Promise<boolean> {
    this.updateEditorState('saved')
    toastSuccess(message || '保存成功')
    back()
    return true
  }

  /** Shows the result of a server task, but not the document's header that it contains (`order`), because that header is incomplete. */
  protected override auditClose(
    progress: TaskProgress | undefined,
    action: DocumentAction,
    isOwnTask?: boolean,
  ): Promise<boolean> {
    const progressWithoutHeader = progress && { ...progress, order: undefined }
    return super.auditClose(progressWithoutHeader, action, isOwnTask)
  }

  protected override getDeleteQuestion(): string | undefined {
    return this.settingForm.orderDelGoodsTip ? '是否确定要删除当前商品?' : undefined
  }
}

/** Whether a new promotion applies to all organisations by default: the server proposes it, and the user works for all of them. */
const isForAllOrganisationsByDefault = ({ orgRange }: { orgRange?: unknown }): boolean =>
  Number(orgRange) === 2 && hasAccessToAllOrganisations()

/** Removes the content from a response that lacks the promotion, so that the response counts as an error. Its message remains. */
const toErrorReply = (reply: ResponseEnvelope<LoadedPromotion>) => ({ ...reply, content: undefined })

/** Whether the promotion applies to all products of a store. Such a promotion has no lines. */
const isForWholeStore = ({ rules }: RequestData): boolean => parseJson<PromotionRules>(rules)?.range === 'ALL'

/**
 * Converts a loaded promotion to the format of other documents. Returns an error if its rules or lines are missing, because a save would
 * delete them on the server. With `needsLines`, the server must send a list of lines, which can be empty.
 */
function convertLoadedPromotion(
  reply: ResponseEnvelope<LoadedPromotion>,
  { needsLines }: { needsLines: boolean },
): ResponseEnvelope<VoucherLoadReply> {
  const { formData, ...otherContent } = getContent(reply) ?? {}
  if (!formData) return toErrorReply(reply)
  if (hasInvalidJsonField(formData)) return { message: '活动规则无法读取' }

  const { details: linesInFormData, ...voucher } = formData
  const lines = linesInFormData?.length ? linesInFormData : otherContent.details
  const mustHaveLines = needsLines && !isForWholeStore(voucher)
  if (mustHaveLines && !lines) return { message: '加载失败' }

  return { ...reply, content: { ...otherContent, voucher, details: lines ?? [] } }
}

type PromotionRecord = NonNullable<LoadedPromotion['formData']>

/** Returns a copy of a promotion. `newPromotion` is the server's data for a new one, such as its number. */
function copyPromotion(original: PromotionRecord, newPromotion: RequestData): PromotionRecord {
  const copy = { ...original, ...getFieldsNotCopied(newPromotion) }

  // "2024-02-20 00:00:00" becomes "2024-02-20"; a missing date becomes an empty text, which counts as earlier than today
  const endDate = String(original.endTime ?? '').slice(0, 10)
  const endsTodayOrEarlier = endDate <= getToday()
  if (endsTodayOrEarlier) {
    // The user must choose new dates. The copy also leaves the schedule, which determines the dates of its promotions.
    Object.assign(copy, { startTime: '', endTime: '', scheduleId: '', scheduleName: '' })
  }

  // outside of a schedule, a copy can only be for all organisations if a new promotion is, too
  const canBeForAllOrganisations = isIdSet(copy.scheduleId) || isForAllOrganisationsByDefault(newPromotion)
  if (!canBeForAllOrganisations) copy.hasAllMerchant = false
  return copy
}

/** Returns the fields that a copy doesn't take from the original: those of the new promotion, and those that start empty. */
const getFieldsNotCopied = (newPromotion: RequestData): RequestData => ({
  operatorName: newPromotion.operatorName,
  createAt: newPromotion.createAt,
  no: newPromotion.timeNo,
  state: newPromotion.state,
  id: '',
  name: '',
  checkName: '',
  checkTime: '',
  issueTime: '',
  terminateTime: '',
})
