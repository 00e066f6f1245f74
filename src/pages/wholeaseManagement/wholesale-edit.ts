import { type Parameters, type ResponseEnvelope, read, reading } from '@/common/http'
import { idKey, sameId } from '@/common/ids'
import { type Numeric, toNumber } from '@/common/number-format'
import type { Action, GoodsLine, LineOperation, TaskProgress, VoucherHeader, VoucherLoadReply } from '@/common/voucher'
import { Agreement } from '@/documents/editor/agreement'
import { type BarButton, type Check, DocumentEditMixin } from '@/documents/editor/document-edit'
import { type HeaderRow, shownOnly } from '@/documents/editor/header-rows'
import { open } from '@/platform/dialogs'
import { countWithGifts, exactPrice, isMissing } from '@/rules/amounts'
import { SelectClientele, SelectSalesmans } from '@/select-model'
import { type CustomerPlan, lookedUp, type PlanReply, planFrom, planPrices } from './plan-prices'
import { printReceipt, type ReceiptWords } from './receipt'
import { withUsualState } from './usual-state'
import { WholesaleLine } from './wholesale-line'

declare module '@/common/voucher' {
  interface VoucherHeader {
    customerId?: string
    customerName?: string
    customerNo?: string
    /** By which the customer pays. */
    planId?: string
    planName?: string
    salesmanId?: string
    salesmanName?: string
    /** Whose salesmen a return can choose from: anybody's where it names none. */
    orgId?: string
    /** Who brings the goods, or fetches them. */
    sender?: string
    /** Who made the document. */
    operatorName?: string
  }
  interface GoodsLine {
    brandId?: string
    /** What the customer's plan asks, before his discount; the discount is what the price is of it, in percent. */
    referPrice?: Numeric
    discount?: Numeric
    /** The rate that a shared goods earns, and the kind that it is of. */
    pointVal?: Numeric
    pointType?: string
    hasJoint?: boolean
  }
}

/** A task names what it has made of the document in its own way here. */
interface WholesaleProgress extends TaskProgress {
  wholesaleOrder?: Record<string, unknown>
}

export const ASK_ORGANISATION = '切换批发机构会清空单据明细，是否确认切换？'

/** The editor of what a wholesale customer orders, buys or brings back, at the prices of his plan. */
export abstract class WholesaleEdit extends DocumentEditMixin {
  override readonly prints: boolean = true
  override readonly titleList: readonly [string, string, string] = ['商品信息/数量/赠送数量', '单价', '金额小计']
  override readonly buttons = ['保存', '审核'] as const
  override readonly showsDate = true
  override readonly leavesToHeader = true
  override readonly numbers = ['count', 'giftCount', 'price', 'amount', 'discount', 'pointVal'] as const

  readonly saveChecks: readonly Check[] = [['warehouseId', '请选择仓库']]
  readonly nextChecks: readonly Check[] = [
    ['customerId', '请选择大客户'],
    ['warehouseId', '请选择仓库'],
    ['purchaseId', '请选择经手人'],
  ]

  // ---- state ----

  protected override async fetchVoucher(): Promise<ResponseEnvelope<VoucherLoadReply>> {
    const { content, ...reply } = await super.fetchVoucher()
    if (!content) return reply
    const { tableData } = this
    // the server doesn't know for whom a line was priced, and a save is followed by a load
    const details = content.details?.map((line, at) => {
      const { goodsItemId, pricedFor } = tableData[at] ?? {}
      return pricedFor && sameId(goodsItemId, line.goodsItemId) ? { ...line, pricedFor } : line
    })
    return { ...reply, content: { ...content, details, voucher: content.voucher && withUsualState(content.voucher) } }
  }
  protected override auditClose(progress: WholesaleProgress | undefined, action: Action, own?: boolean) {
    const order = progress?.wholesaleOrder
    return super.auditClose(order ? { ...progress, order: withUsualState(order) } : progress, action, own)
  }
  protected override extras(): Partial<VoucherHeader> {
    return { state: 'NORMAL' }
  }

  // ---- the customer's prices ----

  override readonly searchForm: Parameters = { returnNewWholesalePrice: true, returnStock: true }
  protected override lookupScope() {
    return { ...super.lookupScope(), customerId: this.form.customerId }
  }
  override pickerScope() {
    return { ...super.pickerScope(), customerId: this.form.customerId }
  }

  private readonly plans = new Map<string, CustomerPlan>()
  protected get plan(): CustomerPlan | undefined {
    return this.plans.get(idKey(this.form.customerId))
  }
  /** A customer's plan as this document goes by it. */
  planOf(reply: PlanReply): CustomerPlan {
    return planFrom(reply)
  }
  /** Reads by which plan a customer pays; nothing once the user has been told why. */
  async readPlan(customerId: string): Promise<PlanReply | undefined> {
    const path = 'wholesale/customers/fetchCustomerPlan'
    const reply = await reading('加载中', () => read<PlanReply>(path, { customerId }))
    if (reply) this.plans.set(idKey(customerId), this.planOf(reply))
    return reply
  }

  /** No line is priced before the plan is there. One that is priced already opens without it, too. */
  override async toControl(operation: LineOperation) {
    const { customerId } = this.form
    if (customerId && !this.plan && !(await this.readPlan(customerId)) && operation.index < 0) return
    if (!this.left) await super.toControl(operation)
  }

  protected override controlGoodBefore({ item }: LineOperation): GoodsLine {
    const empty = { count: 0, giftCount: 0, amount: 0, stockCount: 0, remark: '' }
    const { pointType, pointVal } = item
    return {
      ...empty,
      ...item,
      goodsId: item.goodsId ?? item.id,
      ...lookedUp(item),
      ...(this.plan && planPrices(this.plan, item)),
      // a goods may come with a point rate of its own; one of 0 was never entered
      ...(!isMissing(pointType) && { pointType }),
      ...(toNumber(pointVal) !== 0 && { pointVal }),
      ...this.agreement.of(item),
    }
  }

  /** What its lines call the quantity in the documents that it can be made from. */
  protected readonly agreedCount: 'purchaseCount' | 'saleCount' | undefined = undefined
  /** Whether it is made from other documents. */
  get isMade(): boolean {
    return this.agreedCount !== undefined && this.sourceFields.some(field => String(this.form[field] ?? '') !== '')
  }
  /** Whether a line keeps its price, whatever its quantity: it was agreed on in the document that the line comes from. */
  private isPriced(line: GoodsLine): boolean {
    return this.agreedCount !== undefined && toNumber(line[this.agreedCount]) > 0
  }
  /** Another customer has agreed on nothing. */
  override readonly agreement = new Agreement(line => {
    const { referPrice, discount, pointType, pointVal } = line
    const points = !isMissing(pointVal) && { pointType, pointVal }
    return this.isMade && this.isPriced(line) && { price: exactPrice(line), referPrice, discount, ...points }
  })
  /** Where the server says of no line that it comes from there, nobody knows which ones do: all of them keep their price. */
  protected override initFormTable(_content: VoucherLoadReply) {
    const { agreedCount, isMade, tableData } = this
    if (!agreedCount || !isMade || tableData.some(line => this.isPriced(line))) return
    this.tableData = tableData.map(line => ({ ...line, [agreedCount]: line.count }))
  }
  /** Whether a line has a price for this customer. */
  isHis({ pricedFor }: GoodsLine): boolean {
    return isMissing(pricedFor) || sameId(pricedFor, this.form.customerId)
  }
  /** The lines once another customer has been chosen, who has a plan of his own: they are no longer those of the first. */
  linesFor(_plan: CustomerPlan): readonly GoodsLine[] {
    const { customerId } = this.form
    return this.tableData.map(line => ({
      ...line,
      pricedFor: line.pricedFor ?? customerId,
      ...(this.agreedCount && this.isPriced(line) && { [this.agreedCount]: 0 }),
    }))
  }
  protected override reprices() {
    return this.plan?.type === 'LADDER'
  }
  /** What a line costs where the plan goes by the quantity. Goods without a price for it keep the one that they have. */
  priceForCount(line: GoodsLine): Partial<GoodsLine> {
    const { plan } = this
    if (plan?.type !== 'LADDER' || this.isPriced(line) || this.agreement.of(line)) return {}
    return planPrices(plan, line, line.count)
  }

  control(operation: LineOperation): WholesaleLine {
    return new WholesaleLine(this, operation)
  }

  // ---- lines ----

  protected override readonly counted = countWithGifts

  /** What its receipt says that others don't, where it has one. */
  protected receipt(): Omit<ReceiptWords, 'title'> | undefined {
    return undefined
  }

  override bar() {
    const { title, form, tableData } = this
    const bar: BarButton[] = [this.leaveButton]
    const others = super.bar().slice(1)
    const receipt = this.receipt()
    if (form.no && receipt) {
      // once the document is approved, its receipt is what comes next
      const main = others.length === 0 && this.isClosed(form)
      bar.push({ text: '打印', main, run: () => printReceipt({ title, ...receipt }, form, tableData) })
    }
    return [...bar, ...others]
  }
}

/** Who looks after a customer. */
export const salesmanOf = ({ customer }: PlanReply): Partial<VoucherHeader> => ({
  salesmanId: customer?.employeeId ?? '',
  salesmanName: customer?.employeeName ?? '',
})

/**
 * What another customer takes from the document, where he does: the documents that it is made from, which have nothing to do
 * with him, or prices, of which some may have been typed.
 */
function lossTo(page: WholesaleEdit, lines: readonly GoodsLine[]): string {
  if (page.isMade) return '清空所选择的单据'
  const isRepriced = lines.some(({ price }, at) => toNumber(price) !== toNumber(page.tableData[at]?.price))
  return isRepriced ? '重新计算商品价格' : ''
}

/** The customer, who brings his plan and his salesman. Nothing goes for another one before the user has agreed. */
export const customer = (searchForm: Parameters = { state: 'NORMAL' }): HeaderRow => ({
  label: '大客户',
  field: 'customerName',
  must: true,
  async pick(page) {
    if (!(page instanceof WholesaleEdit)) return undefined
    const { merchantId } = page.form
    const row = await open(SelectClientele, { merchantId, searchForm })
    const reply = row && (await page.readPlan(row.id))
    if (!row || !reply || sameId(row.id, page.form.customerId)) return undefined
    const { plan } = reply
    const lines = page.linesFor(page.planOf(reply))
    const loss = lossTo(page, lines)
    return {
      // his name tells who has only touched the wrong one
      ask: loss !== '' && `切换大客户为【${row.name}】会${loss}，是否确认切换？`,
      ...(lines.length > 0 && { lines }),
      header: {
        ...page.withoutSources(),
        customerId: row.id,
        customerName: row.name,
        customerNo: row.no,
        planId: plan?.id ?? '',
        planName: plan?.name ?? '',
        ...salesmanOf(reply),
      },
    }
  },
})

export const plan = shownOnly('价格方案', 'planName')

/** Who looks after the customer; `owner` is the header's field for the organisation that he works for. */
export const salesmanIn = (owner: 'merchantId' | 'orgId'): HeaderRow => ({
  label: '业务员',
  field: 'salesmanName',
  must: true,
  async pick({ form }) {
    const row = await open(SelectSalesmans, { merchantId: form[owner], queryForm: { state: 'NORMAL' } })
    return row && { header: { salesmanId: row.id, salesmanName: row.name } }
  },
})
export const salesman = salesmanIn('merchantId')
