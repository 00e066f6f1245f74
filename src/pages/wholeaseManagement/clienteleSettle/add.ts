import { DateHelper, today } from '@/common/date-helper'
import { $http, contentOf, isDone, isRefused, type ResponseEnvelope, reading } from '@/common/http'
import { money, toNumber } from '@/common/number-format'
import { hasPermission } from '@/common/session'
import {
  type Action,
  type GoodsLine,
  keyOf,
  type LineOperation,
  type TaskProgress,
  type VoucherHeader,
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
    /** How the customer pays. */
    payNo?: string
    payName?: string
  }
}

interface SettleReply {
  orderPrefix?: string
  order?: Record<string, unknown>
  details?: GoodsLine[]
  taskId?: string
}

/** Which documents are looked up: whose, and of which days. */
type Sought = Pick<VoucherHeader, 'merchantId' | 'customerId' | 'startTime' | 'endTime'>
const isSame = (one: Sought, other: Sought) => JSON.stringify(one) === JSON.stringify(other)

const idOf = ({ originOrderId }: GoodsLine) => String(originOrderId)

/** A settled document stands where others have a goods: its number is its name. */
const taken = ({ no, type, ...line }: GoodsLine): GoodsLine => ({ ...line, name: no, type: keyOf(type) })

/** A document that has just been found open: all of it is to be paid, unless the office says otherwise. */
function prepared(line: GoodsLine): GoodsLine {
  const { paidAmount, giftAmount, currentGiftAmount, currentAmount } = line
  const known = {
    ...line,
    paidAmount: paidAmount || 0,
    giftAmount: giftAmount || 0,
    currentGiftAmount: currentGiftAmount || 0,
  }
  return { ...known, currentAmount: toNumber(currentAmount) ? currentAmount : due(known) }
}

/** The same document as it stands by now. Amounts that the user has typed stay. */
function renewed(line: GoodsLine, before: GoodsLine | undefined): GoodsLine {
  if (!before) return prepared(line)
  const { currentAmount, currentGiftAmount, remark } = before
  const now = { ...prepared(line), currentGiftAmount, remark }
  return { ...now, currentAmount: toNumber(currentAmount) === due(before) ? due(now) : currentAmount }
}

/** What a store sold is also settled once it is closed. */
const seller: Party = { id: 'merchantId', name: 'merchantName', offered: () => ({ errorState: '' }) }

const customer: HeaderRow = {
  label: '客户',
  field: 'customerName',
  must: true,
  async pick({ form, tableData }) {
    const row = await open(SelectClientele, { merchantId: form.merchantId })
    if (!row) return undefined
    const header = { customerId: row.id, customerName: row.name }
    if (row.id === form.customerId) return { header }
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

/** What a wholesale customer pays of his open sales and returns, and what is granted on them. */
export default class CustomerSettlement extends DocumentEditMixin {
  override readonly httpPrefix = 'ls/wholesale/settleOrders'
  override readonly titleList = ['单据结算信息', '本次优惠金额', '本次结算金额'] as const
  override readonly lineWord = '单据'
  override readonly setsPrices = true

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

  // ---- how this server is spoken to ----

  protected override async fetchVoucher(): Promise<ResponseEnvelope<VoucherLoadReply>> {
    const path = this.selectId ? `/${this.selectId}/update` : '/create'
    const { content, ...reply } = await $http.get<SettleReply>(this.httpPrefix + path)
    // a saved one without its header isn't there
    if (!content || (this.selectId && !content.order)) return reply
    const { order, details, taskId } = content
    const voucher = withUsualState(order ?? {})
    return { ...reply, content: { voucher, details: details?.map(taken), orderPrefix: 'PX', taskId } }
  }

  protected override initFormTable(): void {
    if (this.selectId) this.sought = this.asked
    else Object.assign(this.form, { startTime: new DateHelper().subtract(30, 'day').format(), endTime: today() })
  }

  protected override async mulitiAudit(body: VoucherSaveBody, action: Action): Promise<void> {
    if (action === 'NOAUDIT') await this.save(body)
    else await this.sendForm(action, body)
  }

  protected override async post(action: Action, { voucher, details }: VoucherSaveBody): Promise<SaveReply> {
    const path = voucher.id ? `/${voucher.id}/update` : '/create'
    this.outdated = false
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
    this.outdated = isRefused(reply)
    return { ...reply, content: { asyncTaskId: content } }
  }

  protected override async auditClose(progress: TaskProgress | undefined, action: Action, own?: boolean) {
    const { order, details } = progress ?? {}
    const ended = progress && { ...progress, order: order && withUsualState(order), details: details?.map(taken) }
    this.outdated = progress?.code === -1
    return super.auditClose(ended, action, own)
  }

  /** What the lines themselves show to be settled goes first: with it nothing could be saved. */
  override async saveOrder(action: Action): Promise<void> {
    if (!this.readonly && this.tableData.some(isSettled)) await this.submit(() => this.renewLines())
    if (action === 'NOAUDIT' || this.approvable) await super.saveOrder(action)
  }

  /** The server has refused the document: somebody else may have settled the same sales. */
  private outdated = false
  protected override async sendForm(...step: Parameters<DocumentEditMixin['sendForm']>): Promise<boolean> {
    const carriedOn = await super.sendForm(...step)
    if (this.outdated && !this.readonly) await this.renewLines()
    return carriedOn
  }

  // ---- the customer's open documents ----

  /** For what the lines were looked up. */
  private sought: Sought = {}
  private get asked(): Sought {
    const { merchantId, customerId, startTime, endTime } = this.form
    return { merchantId, customerId, startTime, endTime }
  }

  /** What is open by now. The look-up may leave out what this settlement holds: how that stands it tells itself. */
  private async fetchOpen(sought: Sought): Promise<ResponseEnvelope<GoodsLine[]> | undefined> {
    const path = 'ls/wholesale/saleOrder/queryNoSettleOrders'
    const reply = await reading('加载中', () => $http.get<GoodsLine[]>(path, sought))
    const rows = contentOf(reply)?.map(taken)
    if (!rows) return reply
    const listed = new Set(rows.map(idOf))
    const missing = new Set(this.tableData.map(idOf).filter(id => !listed.has(id)))
    if (!this.selectId || missing.size === 0) return { ...reply, content: rows }
    const own = contentOf(await reading('加载中', () => this.fetchVoucher()))?.details
    // a look-up that lists one of these has left out only what is settled
    const isWhole = own?.some(line => listed.has(idOf(line)))
    const held = own?.filter(line => !isWhole && missing.has(idOf(line)) && !isSettled(line))
    return held && { ...reply, content: [...rows, ...held] }
  }

  /** Looks the open documents up, unless the lines are those already. */
  override async goAdd(): Promise<void> {
    if (this.loading !== 'done' || !this.checkOrder()) return
    const { asked } = this
    if (!this.readonly && (!isSame(asked, this.sought) || this.tableData.length === 0)) {
      const reply = await this.fetchOpen(asked)
      const rows = contentOf(reply) ?? []
      if (this.readonly || !isSame(asked, this.asked)) return
      if (rows.length === 0) {
        if (isDone(reply)) toast('当前时间未查询到单据')
        else if (reply) toastFailure('查询单据失败')
        return
      }
      const before = new Map(this.tableData.map(line => [idOf(line), line]))
      await this.apply({ lines: rows.map(row => renewed(row, before.get(idOf(row)))) })
      this.sought = asked
    }
    super.goAdd()
  }

  /** The days that were kept may be other ones than those of the lines, and something may have been settled since. */
  override takeUp(...kept: Parameters<DocumentEditMixin['takeUp']>): void {
    super.takeUp(...kept)
    if (this.hasEntry) return
    this.hasEntry = true
    void this.goAdd()
  }

  /** Brings the lines up to what is open of their documents by now. Those that somebody else has settled go. */
  private async renewLines(): Promise<void> {
    const rows = contentOf(await this.fetchOpen(this.sought))
    if (!rows || this.readonly) return
    const now = new Map(rows.map(row => [idOf(row), row]))
    const settled = this.tableData.filter(line => !now.has(idOf(line)))
    const open = this.tableData.filter(line => now.has(idOf(line)))
    const lines = open.map(line => renewed(now.get(idOf(line))!, line))
    const changed =
      settled.length > 0 || lines.some(({ currentAmount }, at) => currentAmount !== open[at]?.currentAmount)
    this.tableData = lines
    if (changed) this.edited()
    const names = settled.map(({ name }) => name).join('、')
    if (names) await ask(`${names}已结清，已从明细中移除`, { noCancel: true })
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
  override get totals() {
    return []
  }
}
