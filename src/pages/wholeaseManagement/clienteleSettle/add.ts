import { DateHelper, today } from '@/common/date-helper'
import { $http, contentOf, isDone, type ResponseEnvelope, reading } from '@/common/http'
import { money, toNumber } from '@/common/number-format'
import { hasPermission } from '@/common/session'
import {
  type Action,
  type GoodsLine,
  keyOf,
  type LineOperation,
  type TaskProgress,
  type VoucherLoadReply,
  type VoucherSaveBody,
} from '@/common/voucher'
import { type Check, DocumentEditMixin } from '@/documents/editor/document-edit'
import { date, type HeaderRow, handler, handlerFields, remark } from '@/documents/editor/header-rows'
import { organisation, type Party } from '@/documents/editor/place-rows'
import type { SaveReply } from '@/documents/editor/voucher-protocol'
import { ask, open } from '@/platform/dialogs'
import { toast, toastFailure } from '@/platform/overlay'
import { SelectClientele, SelectPay } from '@/select-model'
import { withUsualState } from '../usual-state'
import { due, isSettled, refusalOf, SettleLine, typeOf, unpaid } from './controlGood'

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

const idOf = ({ originOrderId }: GoodsLine) => String(originOrderId)

/** Converts a sale or return into a line. Its number becomes `name`, because the list shows that where other lines have a product. */
const taken = ({ no, type, ...line }: GoodsLine): GoodsLine => ({ ...line, name: no, type: keyOf(type) })

/** Sets the initial amounts of an open document. Everything that is unpaid is settled now, unless the server sends another amount. */
function prepared(line: GoodsLine): GoodsLine {
  const [paidAmount, giftAmount] = [toNumber(line.paidAmount), toNumber(line.giftAmount)]
  const known = { ...line, paidAmount, giftAmount, currentGiftAmount: toNumber(line.currentGiftAmount) }
  return { ...known, currentAmount: toNumber(line.currentAmount) || due(known) }
}

/** Returns the amounts that the user has typed. These are texts, while the initial amounts are numbers. */
const typed = ({ currentAmount, currentGiftAmount }: GoodsLine): GoodsLine => ({
  ...(typeof currentAmount === 'string' && { currentAmount }),
  ...(typeof currentGiftAmount === 'string' && { currentGiftAmount }),
})

/** The organisation that sold the documents. The picker also offers closed stores, because their sales still have to be settled. */
const seller: Party = { id: 'merchantId', name: 'merchantName', offered: () => ({ errorState: '' }) }

const customer: HeaderRow = {
  label: '客户',
  field: 'customerName',
  known: 'customerId',
  must: true,
  async pick({ form, tableData }) {
    const row = await open(SelectClientele, { merchantId: form.merchantId })
    if (!row) return undefined
    const header = { customerId: row.id, customerName: row.name }
    return { ask: tableData.length > 0 && '切换客户会清空单据明细，是否确认切换？', header, lines: [] }
  },
}

const payment: HeaderRow = {
  label: '付款方式',
  field: 'payName',
  must: true,
  async pick() {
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
    organisation('组织机构', { party: seller, clears: ['customerId', 'customerName', ...handlerFields] }),
    customer,
    date('开始时间', 'startTime'),
    date('结束时间', 'endTime'),
    handler({ own: true }),
    payment,
    remark,
  ]
  readonly nextChecks: readonly Check[] = [
    ['customerId', '请选择客户'],
    ['payNo', '请选择支付方式', 'payName'],
  ]
  readonly saveChecks = []
  protected override readonly noLines = '当前暂无销售/退货单！'

  override may(action: string): boolean {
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
    return { ...reply, content: { voucher, details: details?.map(taken), orderPrefix: 'PX', taskId } }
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
    const ended = progress && { ...progress, order: order && withUsualState(order), details: details?.map(taken) }
    return super.auditClose(ended, action, own)
  }

  /**
   * Reloads the lines instead of saving if one of them has been settled completely in the meantime. That line would fail every
   * validation: any amount is too high for it, and 0 isn't allowed.
   */
  override async saveOrder(action: Action): Promise<void> {
    if (!this.readonly && this.tableData.some(isSettled)) await this.submit(() => this.renewLines())
    else await super.saveOrder(action)
  }

  /** Reloads the data after the server has rejected a request: a colleague may have settled the same sales, or approved this settlement. */
  protected override async afterRefusal(): Promise<void> {
    if (!this.unsaved) await this.showNow()
    if (!this.readonly && (this.unsaved || this.tableData.some(isSettled))) await this.renewLines()
  }

  // ---- loading the lines, from a search for open documents or from the saved settlement ----

  /** The header's values by which open documents are searched. */
  private get sought() {
    const { merchantId, customerId, startTime, endTime } = this.form
    return { merchantId, customerId, startTime, endTime }
  }

  private async fetchOpen(): Promise<ResponseEnvelope<VoucherLoadReply>> {
    const { sought } = this
    const path = 'ls/wholesale/saleOrder/queryNoSettleOrders'
    const { content, ...reply } = await $http.get<GoodsLine[]>(path, sought)
    const soughtFor = Object.values(sought).join()
    return { ...reply, content: { details: (content ?? []).map(line => ({ ...prepared(taken(line)), soughtFor })) } }
  }

  /** Whether the lines match the header's search. The lines of a saved settlement always do, because they don't come from a search. */
  private get areSought(): boolean {
    const [line] = this.tableData
    return line !== undefined && (!line.soughtFor || line.soughtFor === Object.values(this.sought).join())
  }

  override async goAdd(): Promise<void> {
    if (this.loading !== 'done' || !this.checkOrder()) return
    if (!this.readonly && !this.areSought) {
      const reply = await reading('加载中', () => this.fetchOpen())
      const rows = contentOf(reply)?.details ?? []
      if (rows.length === 0) {
        if (isDone(reply)) toast('当前时间未查询到单据')
        else if (reply) toastFailure('查询单据失败')
        return
      }
      const before = new Map(this.tableData.map(line => [idOf(line), typed(line)]))
      await this.apply({ lines: rows.map(row => ({ ...row, ...before.get(idOf(row)) })) })
    }
    super.goAdd()
  }

  /** Restores a draft. If its header was changed after the last search, the header is shown first: going on to the lines searches again. */
  override takeUp(...kept: Parameters<DocumentEditMixin['takeUp']>): void {
    super.takeUp(...kept)
    this.hasEntry ||= !this.areSought
  }

  /** Reloads the lines, and keeps the typed amounts. Documents that are no longer open are removed, and a message lists them. */
  private async renewLines(): Promise<void> {
    const stored = this.selectId ? await this.lookAgain() : undefined
    if (this.selectId && !stored) return
    const isSought = this.tableData[0]?.soughtFor
    const rows = (isSought ? contentOf(await reading('加载中', () => this.fetchOpen())) : stored)?.details
    if (!rows || this.left) return
    const open = new Map(rows.filter(row => !isSettled(row)).map(row => [idOf(row), row]))
    const gone = this.tableData.filter(line => !open.has(idOf(line)))
    const others = this.tableData.filter(line => open.has(idOf(line)))
    this.tableData = others.map(line => ({ ...open.get(idOf(line)), ...typed(line) }))
    if (gone.length === 0) return
    this.edited()
    await ask(`${gone.map(({ name }) => name).join('、')}已不在待结算单据中，已从明细中移除`, { noCancel: true })
  }

  // ---- lines ----

  override readonly hasGivenLines = true
  control(operation: LineOperation) {
    return new SettleLine(this, operation)
  }
  protected override refuseSave(line: GoodsLine) {
    const { currentAmount, currentGiftAmount } = line
    if (!toNumber(currentAmount) && !toNumber(currentGiftAmount)) return '单据中存在本次结算和优惠金额都为0的数据'
    return refusalOf(line)
  }

  override lineIds(line: GoodsLine) {
    return [typeOf(line), line.customerName ?? '']
  }
  override lineFigures({ currentAmount, currentGiftAmount }: GoodsLine) {
    return ['', money(currentGiftAmount), money(currentAmount)] as const
  }
  override lineTone({ type }: GoodsLine) {
    return type === 'REFUND' ? 'refund' : ''
  }
  override lineUnit(_line: GoodsLine) {
    return ''
  }
  override get noteLines() {
    return 2
  }
  override lineNotes(line: GoodsLine) {
    const colour = line.type === 'REFUND' ? 'var(--danger)' : 'var(--background-deep)'
    const note = (label: string, amount: unknown) => ({ label, text: money(amount), colour })
    return [
      [note('单据金额', line.totalAmount), note('已结金额', line.paidAmount)],
      [note('已优惠金额', line.giftAmount), note('金额小计', unpaid(line))],
    ]
  }
  override readonly totalLabels = [] as const
}
