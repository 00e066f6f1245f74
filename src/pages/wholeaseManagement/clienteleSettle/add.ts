import { DateHelper, getToday } from '@/common/date-helper'
import { $http, getContent, isSuccess, loadWithSpinner, type ResponseEnvelope } from '@/common/http'
import { money, toNumber } from '@/common/number-format'
import { hasPermission } from '@/common/session'
import {
  APPROVE,
  type DocumentAction,
  type GoodsLine,
  getEnumKey,
  type LineOperation,
  SAVE,
  type TaskProgress,
  type VoucherLoadReply,
  type VoucherSaveBody,
} from '@/common/voucher'
import { type Check, requireField } from '@/documents/editor/checks'
import { DocumentEditMixin } from '@/documents/editor/document-edit'
import {
  createDateHeaderRow,
  createEmployeeRow,
  employeeFields,
  type HeaderRow,
  remarkRow,
} from '@/documents/editor/header-rows'
import { createOrganisationRow, type OrganisationRole } from '@/documents/editor/organisation-rows'
import type { SaveReply } from '@/documents/editor/voucher-protocol'
import { ask, openDialog } from '@/platform/dialogs'
import { toast, toastFailure } from '@/platform/overlay'
import { SelectClientele, SelectPay } from '@/select-model'
import { PLACEHOLDER_NUMBER_PREFIX, standardiseHeaderState } from '../standard-state'
import {
  calculateRemainingPayment,
  findAmountError,
  getDocumentTypeName,
  getUnpaidAmountAfterSettlement,
  isFullySettled,
  SettlementLinePopup,
} from './controlGood'

declare module '@/common/voucher' {
  interface VoucherHeader {
    /** The payment method. */
    payNo?: string
    payName?: string
  }
  interface GoodsLine {
    /** The search values that found this sale or return: organisation, customer and dates. Undefined in a saved settlement. */
    soughtFor?: string
  }
}

interface SettleReply {
  orderPrefix?: string
  order?: Record<string, unknown>
  details?: GoodsLine[]
  taskId?: string
}

const getDocumentId = ({ originOrderId }: GoodsLine) => String(originOrderId)

/** Converts a sale or return to a line. Its number becomes `name`, because the screen shows that field as the title of a line. */
const createSettlementLine = ({ no, type, ...line }: GoodsLine): GoodsLine => ({
  ...line,
  name: no,
  type: getEnumKey(type),
})

/** Fills in the initial payment (`currentAmount`), which settles everything that is still unpaid. */
function addInitialPayment(line: GoodsLine): GoodsLine {
  const lineWithNumbers = {
    ...line,
    paidAmount: toNumber(line.paidAmount),
    // the discounts of earlier settlements
    giftAmount: toNumber(line.giftAmount),
    currentGiftAmount: toNumber(line.currentGiftAmount),
  }
  // a payment of 0 counts as missing
  const currentAmount = toNumber(line.currentAmount) || calculateRemainingPayment(lineWithNumbers)
  return { ...lineWithNumbers, currentAmount }
}

/** Returns the amounts that the user has typed. These are strings, while the initial amounts are numbers. */
function getAmountsTypedByUser({ currentAmount, currentGiftAmount }: GoodsLine): GoodsLine {
  const typedAmounts: GoodsLine = {}
  if (typeof currentAmount === 'string') typedAmounts.currentAmount = currentAmount
  if (typeof currentGiftAmount === 'string') typedAmounts.currentGiftAmount = currentGiftAmount
  return typedAmounts
}

/** Replaces the lines with their current versions, and keeps the typed amounts. Lines that have been fully paid by now are removed. */
function updateUnpaidLines(lines: readonly GoodsLine[], currentLines: readonly GoodsLine[]) {
  const unpaidLines = currentLines.filter(line => !isFullySettled(line))
  const unpaidLinesById = new Map(unpaidLines.map(line => [getDocumentId(line), line]))

  const remainingLines: GoodsLine[] = []
  const removedLines: GoodsLine[] = []
  for (const line of lines) {
    const unpaidLine = unpaidLinesById.get(getDocumentId(line))
    if (unpaidLine) remainingLines.push({ ...unpaidLine, ...getAmountsTypedByUser(line) })
    else removedLines.push(line)
  }
  return { remainingLines, removedLines }
}

function showWhyNoLinesWereFound(reply: ResponseEnvelope): void {
  if (isSuccess(reply)) toast('当前时间未查询到单据')
  else toastFailure('查询单据失败')
}

/** The organisation whose sales are settled. The picker also offers closed stores, because their sales still have to be settled. */
const sellerRole: OrganisationRole = {
  idField: 'merchantId',
  nameField: 'merchantName',
  getPickerProps: () => ({ errorState: '' }),
}

const customerRow: HeaderRow = {
  label: '客户',
  field: 'customerName',
  idField: 'customerId',
  must: true,
  async openPicker({ form, tableData }) {
    const row = await openDialog(SelectClientele, { merchantId: form.merchantId })
    if (!row) return undefined
    return {
      question: tableData.length > 0 && '切换客户会清空单据明细，是否确认切换？',
      header: { customerId: row.id, customerName: row.name },
      lines: [],
    }
  },
}

const paymentRow: HeaderRow = {
  label: '付款方式',
  field: 'payName',
  must: true,
  async openPicker() {
    const row = await openDialog(SelectPay, {})
    return row && { header: { payNo: row.no, payName: row.name } }
  },
}

/**
 * The editor for settlements, in which wholesale customers pay for sales and returns. Each line is a sale or return that isn't fully paid
 * yet, with the payment and discount that the user enters for it.
 */
export default class CustomerSettlement extends DocumentEditMixin {
  override readonly httpPrefix = 'ls/wholesale/settleOrders'
  override readonly titleList = ['单据结算信息', '本次优惠金额', '本次结算金额'] as const
  override readonly lineWord = '单据'

  readonly headerRows = [
    createOrganisationRow('组织机构', {
      role: sellerRole,
      fieldsToClear: ['customerId', 'customerName', ...employeeFields],
    }),
    customerRow,
    createDateHeaderRow('开始时间', 'startTime'),
    createDateHeaderRow('结束时间', 'endTime'),
    createEmployeeRow({ ownStaffOnly: true }),
    paymentRow,
    remarkRow,
  ]
  readonly headerChecks: readonly Check[] = [
    requireField('customerId', '请选择客户'),
    { isValid: header => Boolean(header.payNo), message: '请选择支付方式', field: 'payName' },
  ]
  readonly saveChecks = []
  protected override readonly noLinesMessage = '当前暂无销售/退货单！'

  override hasPermissionFor(action: string): boolean {
    return hasPermission(action, 'mobile:wholesales:wholesaleSettlement:')
  }

  // ---- requests to the server ----

  /** Loads the settlement, and converts the response to the format of the other document types. */
  protected override async fetchVoucher(): Promise<ResponseEnvelope<VoucherLoadReply>> {
    // a GET request to these addresses only loads the content of the editor
    const path = this.selectId ? `/${this.selectId}/update` : '/create'
    const { content, ...reply } = await $http.get<SettleReply>(this.httpPrefix + path)
    if (!content) return reply
    // a saved settlement without a header counts as a failed load
    if (this.selectId && !content.order) return reply

    const voucher = standardiseHeaderState(content.order ?? {})
    const details = content.details?.map(createSettlementLine)
    // the editor shows this prefix and zeros until the server assigns a number
    const orderPrefix = PLACEHOLDER_NUMBER_PREFIX
    return { ...reply, content: { voucher, details, orderPrefix, taskId: content.taskId } }
  }

  protected override initFormTable(): void {
    if (!this.selectId)
      Object.assign(this.form, { startTime: new DateHelper().subtract(30, 'day').format(), endTime: getToday() })
  }

  protected override async mulitiAudit(body: VoucherSaveBody, action: DocumentAction): Promise<void> {
    if (action === SAVE) await this.saveDocument(body)
    else await this.sendForm(action, body)
  }

  /** Sends the settlement. Each line only contains the id of the paid document, the payment, the discount and the remark. */
  protected override async sendSaveOrApprovalRequest(
    action: DocumentAction,
    { voucher, details }: VoucherSaveBody,
  ): Promise<SaveReply> {
    const path = voucher.id ? `/${voucher.id}/update` : '/create'
    const { content: asyncTaskId, ...reply } = await $http.postJSON<string>(this.httpPrefix + path, {
      ...voucher,
      details: details.map(({ originOrderId, currentAmount, currentGiftAmount, remark = '' }) => ({
        originOrderId,
        currentAmount,
        currentGiftAmount,
        remark,
      })),
      state: action === APPROVE ? 'CHECKED' : 'NORMAL',
    })
    return { ...reply, content: { asyncTaskId } }
  }

  protected override async auditClose(progress: TaskProgress | undefined, action: DocumentAction, isOwnTask?: boolean) {
    const standardProgress = progress && {
      ...progress,
      order: progress.order && standardiseHeaderState(progress.order),
      details: progress.details?.map(createSettlementLine),
    }
    return super.auditClose(standardProgress, action, isOwnTask)
  }

  /**
   * Whether a line has been fully paid in another settlement. That line fails every validation, because any amount is too high for it, and
   * 0 isn't allowed. `reloadLines` removes it.
   */
  private get hasFullyPaidLine(): boolean {
    return this.tableData.some(isFullySettled)
  }
  override async saveOrder(action: DocumentAction): Promise<void> {
    if (!this.readonly && this.hasFullyPaidLine) await this.submitIfReady(() => this.reloadLines())
    else await super.saveOrder(action)
  }

  /** Shows what colleagues have changed: they may have approved the settlement, or settled the same sales in another one. */
  protected override async showChangesAfterServerError(): Promise<void> {
    if (this.hasUnsavedChanges) {
      // only reload the lines, because the typed amounts then stay
      if (!this.readonly) await this.reloadLines()
      return
    }

    await this.reloadAndReportChanges()
    // remove documents that have been fully paid in another settlement
    if (this.hasFullyPaidLine && !this.readonly) await this.reloadLines()
  }

  // ---- loading the lines, from a search for unpaid documents or from the saved settlement ----

  /** The header values that are used to search for unpaid documents. */
  private get searchValues() {
    const { merchantId, customerId, startTime, endTime } = this.form
    return { merchantId, customerId, startTime, endTime }
  }
  /** The search values as they are stored in `soughtFor` of each found line. */
  private get joinedSearchValues(): string {
    return Object.values(this.searchValues).join()
  }
  /** Whether the lines were found by a search. Those of a saved settlement come from the server without `soughtFor`. */
  private get areLinesFromSearch(): boolean {
    return Boolean(this.tableData[0]?.soughtFor)
  }

  /** Searches for the customer's sales and returns that aren't fully paid, and converts them to lines. */
  private async fetchUnpaidDocuments(): Promise<ResponseEnvelope<VoucherLoadReply>> {
    const { searchValues, joinedSearchValues } = this
    const path = 'ls/wholesale/saleOrder/queryNoSettleOrders'
    const { content, ...reply } = await $http.get<GoodsLine[]>(path, searchValues)

    const details = (content ?? []).map(document => {
      const line = addInitialPayment(createSettlementLine(document))
      // `soughtFor` shows later whether the user has changed the search values
      return { ...line, soughtFor: joinedSearchValues }
    })
    return { ...reply, content: { details } }
  }

  /** Whether there are lines that match the search values in the header. Lines of a saved settlement always count as matching. */
  private get hasLinesMatchingSearch(): boolean {
    const [firstLine] = this.tableData
    if (!firstLine) return false
    return !this.areLinesFromSearch || firstLine.soughtFor === this.joinedSearchValues
  }

  /** Shows the lines. Searches for unpaid documents first if the lines don't match the search values in the header. */
  override async goAdd(): Promise<void> {
    const isHeaderComplete = this.loading === 'done' && this.checkOrder()
    if (!isHeaderComplete) return

    const mustSearch = !this.readonly && !this.hasLinesMatchingSearch
    if (mustSearch) {
      const isFound = await this.searchAndReplaceLines()
      if (!isFound) return
    }

    super.goAdd()
  }
  /** Replaces the lines with the unpaid documents, and keeps the typed amounts. Returns false if there are none, or if the search fails. */
  private async searchAndReplaceLines(): Promise<boolean> {
    const reply = await loadWithSpinner('加载中', () => this.fetchUnpaidDocuments())
    const foundLines = getContent(reply)?.details ?? []
    if (foundLines.length === 0) {
      // without a response, the user has already seen a message
      if (reply) showWhyNoLinesWereFound(reply)
      return false
    }

    const typedAmounts = new Map(this.tableData.map(line => [getDocumentId(line), getAmountsTypedByUser(line)]))
    await this.apply({ lines: foundLines.map(line => ({ ...line, ...typedAmounts.get(getDocumentId(line)) })) })
    return true
  }

  /**
   * Restores a draft. If the user changed the search values without searching again, the header appears first. The search starts when the
   * user goes on to the lines.
   */
  override restoreDraft(...draft: Parameters<DocumentEditMixin['restoreDraft']>): void {
    super.restoreDraft(...draft)
    this.isHeaderShown ||= !this.hasLinesMatchingSearch
  }

  /** Reloads the lines and keeps the typed amounts. Removes documents that have been fully paid by now, and tells the user which ones. */
  private async reloadLines(): Promise<void> {
    const currentLines = await this.fetchCurrentLines()
    if (!currentLines || this.isScreenClosed) return

    const { remainingLines, removedLines } = updateUnpaidLines(this.tableData, currentLines)
    this.tableData = remainingLines
    if (removedLines.length === 0) return

    this.markAsEdited()
    // in a settlement, `name` is the document's number
    const removedNumbers = removedLines.map(({ name }) => name).join('、')
    await ask(`${removedNumbers}已不在待结算单据中，已从明细中移除`, { noCancel: true })
  }
  /**
   * Loads the lines again, from the search or the saved settlement that they come from. Returns undefined if loading fails, or if a
   * colleague has approved the settlement.
   */
  private async fetchCurrentLines(): Promise<readonly GoodsLine[] | undefined> {
    const isSaved = this.selectId !== ''
    if (!isSaved) return this.areLinesFromSearch ? this.repeatSearch() : undefined

    // also needed for lines from a search: it shows a message if a colleague has approved the settlement
    const savedVersion = await this.loadCurrentVersionOrShowError()
    if (!savedVersion) return undefined
    return this.areLinesFromSearch ? this.repeatSearch() : savedVersion.details
  }
  /** Returns the unpaid documents that a search finds now, or undefined if it fails. */
  private async repeatSearch(): Promise<readonly GoodsLine[] | undefined> {
    const reply = await loadWithSpinner('加载中', () => this.fetchUnpaidDocuments())
    return getContent(reply)?.details
  }

  // ---- lines ----

  override readonly hasFixedLines = true
  control(operation: LineOperation) {
    return new SettlementLinePopup(this, operation)
  }
  protected override findSaveError(line: GoodsLine) {
    const { currentAmount, currentGiftAmount } = line
    if (!toNumber(currentAmount) && !toNumber(currentGiftAmount)) return '单据中存在本次结算和优惠金额都为0的数据'
    return findAmountError(line)
  }

  override getProductDetails(line: GoodsLine) {
    return [getDocumentTypeName(line), line.customerName ?? '']
  }
  override getColumnTexts({ currentAmount, currentGiftAmount }: GoodsLine) {
    return { middle: money(currentGiftAmount), right: money(currentAmount) }
  }
  override getLineColourClass({ type }: GoodsLine) {
    return type === 'REFUND' ? 'refund' : ''
  }
  override getUnitText(_line: GoodsLine) {
    return ''
  }
  override get noteRowsPerLine() {
    return 2
  }
  override getLineNotes(line: GoodsLine) {
    const colour = line.type === 'REFUND' ? 'var(--danger)' : 'var(--background-deep)'
    const createAmountNote = (label: string, amount: unknown) => ({ label, text: money(amount), colour })
    return [
      [createAmountNote('单据金额', line.totalAmount), createAmountNote('已结金额', line.paidAmount)],
      [
        createAmountNote('已优惠金额', line.giftAmount),
        createAmountNote('金额小计', getUnpaidAmountAfterSettlement(line)),
      ],
    ]
  }
  override readonly totalLabels = [] as const
}
