import { DateHelper, today } from '@/common/date-helper'
import { $http, getContent, isSuccess, loadWithMask, type ResponseEnvelope } from '@/common/http'
import { money, toNumber } from '@/common/number-format'
import { hasPermission } from '@/common/session'
import {
  type Action,
  type GoodsLine,
  getEnumKey,
  type LineOperation,
  type TaskProgress,
  type VoucherLoadReply,
  type VoucherSaveBody,
} from '@/common/voucher'
import { type Check, DocumentEditMixin } from '@/documents/editor/document-edit'
import { date, type HeaderRow, handlerFields, handlerRow, remark } from '@/documents/editor/header-rows'
import { type OrganisationRole, organisation } from '@/documents/editor/place-rows'
import type { SaveReply } from '@/documents/editor/voucher-protocol'
import { ask, open } from '@/platform/dialogs'
import { toast, toastFailure } from '@/platform/overlay'
import { SelectClientele, SelectPay } from '@/select-model'
import { withUsualState } from '../usual-state'
import { findAmountError, getFullPayment, getTypeName, getUnpaidAmount, isSettled, SettleLine } from './controlGood'

declare module '@/common/voucher' {
  interface VoucherHeader {
    /** The payment method. */
    payNo?: string
    payName?: string
  }
  interface GoodsLine {
    /** The search that found this open document: organisation, customer and dates. Lines of a saved settlement have none. */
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

/** Converts a sale or return into a line. Its number becomes `name`, because the list shows that where other lines have a product. */
const toLine = ({ no, type, ...line }: GoodsLine): GoodsLine => ({ ...line, name: no, type: getEnumKey(type) })

/** Sets the initial amounts of an open document. Everything that is unpaid is settled now, unless the server sends another amount. */
function withInitialAmounts(line: GoodsLine): GoodsLine {
  const [paidAmount, giftAmount] = [toNumber(line.paidAmount), toNumber(line.giftAmount)]
  const known = { ...line, paidAmount, giftAmount, currentGiftAmount: toNumber(line.currentGiftAmount) }
  return { ...known, currentAmount: toNumber(line.currentAmount) || getFullPayment(known) }
}

/** Returns the amounts that the user has typed. These are texts, while the initial amounts are numbers. */
const getTypedAmounts = ({ currentAmount, currentGiftAmount }: GoodsLine): GoodsLine => ({
  ...(typeof currentAmount === 'string' && { currentAmount }),
  ...(typeof currentGiftAmount === 'string' && { currentGiftAmount }),
})

/** The organisation that sold the documents. The picker also offers closed stores, because their sales still have to be settled. */
const seller: OrganisationRole = { id: 'merchantId', name: 'merchantName', getPickerProps: () => ({ errorState: '' }) }

const customerRow: HeaderRow = {
  label: '客户',
  field: 'customerName',
  idField: 'customerId',
  must: true,
  async openPicker({ form, tableData }) {
    const row = await open(SelectClientele, { merchantId: form.merchantId })
    if (!row) return undefined
    const header = { customerId: row.id, customerName: row.name }
    return { ask: tableData.length > 0 && '切换客户会清空单据明细，是否确认切换？', header, lines: [] }
  },
}

const paymentRow: HeaderRow = {
  label: '付款方式',
  field: 'payName',
  must: true,
  async openPicker() {
    const row = await open(SelectPay, {})
    return row && { header: { payNo: row.no, payName: row.name } }
  },
}

/** The editor of a settlement. Its lines are a wholesale customer's open sales and returns, each with a payment and a discount. */
export default class CustomerSettlement extends DocumentEditMixin {
  override readonly httpPrefix = 'ls/wholesale/settleOrders'
  override readonly titleList = ['单据结算信息', '本次优惠金额', '本次结算金额'] as const
  override readonly lineWord = '单据'

  readonly headerRows = [
    organisation('组织机构', { role: seller, dependentFields: ['customerId', 'customerName', ...handlerFields] }),
    customerRow,
    date('开始时间', 'startTime'),
    date('结束时间', 'endTime'),
    handlerRow({ ownStaffOnly: true }),
    paymentRow,
    remark,
  ]
  readonly nextChecks: readonly Check[] = [
    ['customerId', '请选择客户'],
    ['payNo', '请选择支付方式', 'payName'],
  ]
  readonly saveChecks = []
  protected override readonly noLinesMessage = '当前暂无销售/退货单！'

  override hasPermissionFor(action: string): boolean {
    return hasPermission(action, 'mobile:wholesales:wholesaleSettlement:')
  }

  // ---- requests to the server ----

  protected override async fetchVoucher(): Promise<ResponseEnvelope<VoucherLoadReply>> {
    const path = this.selectId ? `/${this.selectId}/update` : '/create'
    const { content, ...reply } = await $http.get<SettleReply>(this.httpPrefix + path)
    // without its header, a saved settlement counts as not loaded
    if (!content || (this.selectId && !content.order)) return reply
    const { order, details, taskId } = content
    const voucher = withUsualState(order ?? {})
    return { ...reply, content: { voucher, details: details?.map(toLine), orderPrefix: 'PX', taskId } }
  }

  protected override initFormTable(): void {
    if (!this.selectId)
      Object.assign(this.form, { startTime: new DateHelper().subtract(30, 'day').format(), endTime: today() })
  }

  protected override async mulitiAudit(body: VoucherSaveBody, action: Action): Promise<void> {
    if (action === 'NOAUDIT') await this.save(body)
    else await this.sendForm(action, body)
  }

  protected override async post(action: Action, { voucher, details }: VoucherSaveBody): Promise<SaveReply> {
    const path = voucher.id ? `/${voucher.id}/update` : '/create'
    const { content, ...reply } = await $http.postJSON<string>(this.httpPrefix + path, {
      ...voucher,
      details: details.map(({ originOrderId, currentAmount, currentGiftAmount, remark = '' }) => ({
        originOrderId,
        currentAmount,
        currentGiftAmount,
        remark,
      })),
      state: action === 'AUDIT' ? 'CHECKED' : 'NORMAL',
    })
    return { ...reply, content: { asyncTaskId: content } }
  }

  protected override async auditClose(progress: TaskProgress | undefined, action: Action, own?: boolean) {
    const { order, details } = progress ?? {}
    const ended = progress && { ...progress, order: order && withUsualState(order), details: details?.map(toLine) }
    return super.auditClose(ended, action, own)
  }

  /**
   * Reloads the lines instead of saving if one of them has been settled completely in the meantime. That line would fail every
   * validation: any amount is too high for it, and 0 isn't allowed.
   */
  override async saveOrder(action: Action): Promise<void> {
    if (!this.readonly && this.tableData.some(isSettled)) await this.submit(() => this.reloadLines())
    else await super.saveOrder(action)
  }

  /** Reloads the data after the server has rejected a request: a colleague may have settled the same sales, or approved this settlement. */
  protected override async handleRejectedRequest(): Promise<void> {
    if (!this.unsaved) await this.showCurrentVersion()
    if (!this.readonly && (this.unsaved || this.tableData.some(isSettled))) await this.reloadLines()
  }

  // ---- loading the lines, from a search for open documents or from the saved settlement ----

  /** The header's values by which open documents are searched. */
  private get searchValues() {
    const { merchantId, customerId, startTime, endTime } = this.form
    return { merchantId, customerId, startTime, endTime }
  }

  private async fetchOpenDocuments(): Promise<ResponseEnvelope<VoucherLoadReply>> {
    const { searchValues } = this
    const path = 'ls/wholesale/saleOrder/queryNoSettleOrders'
    const { content, ...reply } = await $http.get<GoodsLine[]>(path, searchValues)
    const soughtFor = Object.values(searchValues).join()
    return {
      ...reply,
      content: { details: (content ?? []).map(line => ({ ...withInitialAmounts(toLine(line)), soughtFor })) },
    }
  }

  /** Whether the lines match the header's search. The lines of a saved settlement always do, because they don't come from a search. */
  private get hasMatchingLines(): boolean {
    const [line] = this.tableData
    return line !== undefined && (!line.soughtFor || line.soughtFor === Object.values(this.searchValues).join())
  }

  override async goAdd(): Promise<void> {
    if (this.loading !== 'done' || !this.checkOrder()) return
    if (!this.readonly && !this.hasMatchingLines) {
      const reply = await loadWithMask('加载中', () => this.fetchOpenDocuments())
      const rows = getContent(reply)?.details ?? []
      if (rows.length === 0) {
        if (isSuccess(reply)) toast('当前时间未查询到单据')
        else if (reply) toastFailure('查询单据失败')
        return
      }
      const before = new Map(this.tableData.map(line => [getDocumentId(line), getTypedAmounts(line)]))
      await this.apply({ lines: rows.map(row => ({ ...row, ...before.get(getDocumentId(row)) })) })
    }
    super.goAdd()
  }

  /** Restores a draft. If its header was changed after the last search, the header is shown first: going on to the lines searches again. */
  override restoreDraft(...kept: Parameters<DocumentEditMixin['restoreDraft']>): void {
    super.restoreDraft(...kept)
    this.hasEntry ||= !this.hasMatchingLines
  }

  /** Reloads the lines, and keeps the typed amounts. Documents that are no longer open are removed, and a message lists them. */
  private async reloadLines(): Promise<void> {
    const stored = this.selectId ? await this.fetchCurrentVersion() : undefined
    if (this.selectId && !stored) return
    const isFromSearch = this.tableData[0]?.soughtFor
    const rows = (isFromSearch ? getContent(await loadWithMask('加载中', () => this.fetchOpenDocuments())) : stored)
      ?.details
    if (!rows || this.left) return
    const open = new Map(rows.filter(row => !isSettled(row)).map(row => [getDocumentId(row), row]))
    const settledLines = this.tableData.filter(line => !open.has(getDocumentId(line)))
    const remainingLines = this.tableData.filter(line => open.has(getDocumentId(line)))
    this.tableData = remainingLines.map(line => ({ ...open.get(getDocumentId(line)), ...getTypedAmounts(line) }))
    if (settledLines.length === 0) return
    this.markAsEdited()
    await ask(`${settledLines.map(({ name }) => name).join('、')}已不在待结算单据中，已从明细中移除`, {
      noCancel: true,
    })
  }

  // ---- lines ----

  override readonly hasFixedLines = true
  control(operation: LineOperation) {
    return new SettleLine(this, operation)
  }
  protected override findSaveError(line: GoodsLine) {
    const { currentAmount, currentGiftAmount } = line
    if (!toNumber(currentAmount) && !toNumber(currentGiftAmount)) return '单据中存在本次结算和优惠金额都为0的数据'
    return findAmountError(line)
  }

  override getProductIds(line: GoodsLine) {
    return [getTypeName(line), line.customerName ?? '']
  }
  override getLineValues({ currentAmount, currentGiftAmount }: GoodsLine) {
    return ['', money(currentGiftAmount), money(currentAmount)] as const
  }
  override getLineTone({ type }: GoodsLine) {
    return type === 'REFUND' ? 'refund' : ''
  }
  override getUnitText(_line: GoodsLine) {
    return ''
  }
  override get noteRowCount() {
    return 2
  }
  override getLineNotes(line: GoodsLine) {
    const colour = line.type === 'REFUND' ? 'var(--danger)' : 'var(--background-deep)'
    const note = (label: string, amount: unknown) => ({ label, text: money(amount), colour })
    return [
      [note('单据金额', line.totalAmount), note('已结金额', line.paidAmount)],
      [note('已优惠金额', line.giftAmount), note('金额小计', getUnpaidAmount(line))],
    ]
  }
  override readonly totalLabels = [] as const
}
