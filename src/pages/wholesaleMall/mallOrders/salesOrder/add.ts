import { $http, type ResponseEnvelope } from '@/common/http'
import { priceFormat, toNumber } from '@/common/number-format'
import type {
  Action,
  GoodsLine,
  LineOperation,
  VoucherHeader,
  VoucherLoadReply,
  VoucherSaveBody,
} from '@/common/voucher'
import type { Check } from '@/documents/editor/document-edit'
import { type HeaderRow, handler, remark, shownOnly, text } from '@/documents/editor/header-rows'
import { warehouse } from '@/documents/editor/place-rows'
import { CHANGED } from '@/documents/editor/server-copy'
import type { SaveReply } from '@/documents/editor/voucher-protocol'
import { flattenEnums } from '@/forms/reply-fields'
import { endOf, fetchMallOrder } from '@/pages/memberMall/mall-order'
import { withUsualState } from '@/pages/wholeaseManagement/usual-state'
import { salesman, WholesaleEdit } from '@/pages/wholeaseManagement/wholesale-edit'
import { ask } from '@/platform/dialogs'
import { returnTo } from '@/platform/navigation'
import { toast, toastSuccess } from '@/platform/overlay'
import { MallSaleLine } from './controlGood'

declare module '@/common/voucher' {
  interface VoucherHeader {
    /** "DIVERY": the goods are brought to the customer, by whom `deliverName` says. */
    orderType?: unknown
    deliverName?: string
    /** The number of the sale that was made from a mall order. */
    billNo?: string
  }
}

/** A line of the mall may call its goods by names of its own. What was charged for it isn't what the goods cost there. */
const taken = ({ spuName, spuNo, avgPrice, realAmount, ...line }: GoodsLine): GoodsLine => ({
  ...line,
  name: line.name || spuName,
  no: line.no || spuNo,
  price: avgPrice ?? line.price,
  amount: realAmount ?? line.amount,
})

const isDelivered = ({ orderType }: VoucherHeader) => orderType === 'DIVERY'

/** A mall order becomes a wholesale sale, once. Whose it is and what was ordered can't be changed any more. */
export default class MallSale extends WholesaleEdit {
  override readonly zeroTitle = '批发'
  override readonly prints = false
  protected override readonly sending = { NOAUDIT: '加载中...', AUDIT: '加载中...' }

  readonly headerRows: readonly HeaderRow[] = [
    shownOnly('批发机构', 'merchantName', { must: true }),
    warehouse('出货仓库', { clearsLines: 'never' }),
    shownOnly('大客户', 'customerName', { must: true }),
    handler({ own: true }),
    salesman,
    text('送货人', 'deliverName', { must: true, shown: ({ form }) => isDelivered(form) }),
    remark,
  ]
  override readonly nextChecks: readonly Check[] = [
    ['merchantId', '请选择批发机构'],
    ['customerId', '请选择大客户'],
    ['warehouseId', '请选择仓库'],
    ['purchaseId', '请选择经手人'],
    [() => !isDelivered(this.form) || Boolean(this.form.deliverName), '请选择送货人', 'deliverName'],
  ]
  override readonly saveChecks = []

  /** Nothing is approved here. */
  override may() {
    return false
  }
  override get mark(): readonly [string, string] {
    const end = endOf(this.form)
    return end ? [end, 'var(--danger)'] : [this.isClosed(this.form) ? '已审核' : '', 'var(--good)']
  }

  // ---- the order and its sale ----

  protected override async fetchVoucher(): Promise<ResponseEnvelope<VoucherLoadReply>> {
    const { content, ...reply } = await fetchMallOrder(this.selectId)
    if (!content?.order) return reply
    const order = flattenEnums({ ...content.order })
    // for its sale an order is as final as a document, once it was cancelled, returned or sold
    const state = endOf(order) ? 'ZUOFEI' : order.billNo ? 'AUDIT' : order.state
    const voucher = withUsualState({ ...order, state })
    return { ...reply, content: { voucher, details: content.details?.map(taken), orderPrefix: 'PX' } }
  }

  protected override async post(_: Action, { voucher }: VoucherSaveBody): Promise<SaveReply> {
    // without an answer the sale may have been made
    this.unconfirmed = true
    const { warehouseId, purchaseId, purchaseName, salesmanId, salesmanName, deliverName, remark } = voucher
    const chosen = { warehouseId, purchaseId, purchaseName, salesmanId, salesmanName, deliverName, remark }
    const { content, ...reply } = await $http.postJSON<{ voucher?: { no?: string } }>(
      'wsmall/wxOrders/saveWholesaleVoucher',
      { orderId: this.selectId, ...chosen },
    )
    // the sale is another document than the order
    return { ...reply, content: { voucher: { no: content?.voucher?.no } } }
  }
  protected override isNamed({ content }: SaveReply) {
    return Boolean(content?.voucher?.no)
  }

  protected override async accepted({ content }: SaveReply): Promise<boolean> {
    this.sold(content?.voucher?.no)
    toastSuccess(`销售单号：${this.form.billNo}生成成功`, 3000)
    await returnTo('/pages/wholesaleMall/mallOrders/index')
    return true
  }
  /** No second sale is made of the order, even if its screen stays. */
  private sold(billNo: string | undefined): void {
    Object.assign(this.form, { billNo, state: 'AUDIT' })
    this.happened('saved')
  }

  /** The order itself tells whether its sale was made after all. */
  protected override async staysOpen(order?: VoucherHeader): Promise<boolean> {
    if (!this.unconfirmed || !order?.billNo) return super.staysOpen(order)
    this.unconfirmed = false
    this.sold(order.billNo)
    toast(`销售单号：${order.billNo}生成成功`, 3000)
    return false
  }

  /** The sale is made of what is ordered by now: that is read first. What was chosen for the sale stays. */
  protected override async goesOn(now: VoucherLoadReply) {
    this.tableData = now.details ?? []
    this.serverCopy.take(now)
    await ask(CHANGED, { noCancel: true })
    return false
  }
  override takeUp(form: VoucherHeader, _: readonly GoodsLine[], unconfirmed: boolean) {
    super.takeUp(form, this.tableData, unconfirmed)
  }

  // ---- lines ----

  protected override get needsLines() {
    return false
  }
  protected override zeroLines() {
    return []
  }
  override readonly hasGivenLines = true
  /** From where the goods are taken is said in the sale itself. */
  override readonly hasLocations = false
  /** The sale is made of what was ordered. */
  override async operateGoods(_line: LineOperation) {}
  override control(operation: LineOperation) {
    return new MallSaleLine(this, operation)
  }
  protected override refuseLine({ count }: GoodsLine) {
    return toNumber(count) <= 0 ? '批发数量需要大于0！' : undefined
  }

  override lineUnit({ unit = '', spec, giftCount }: GoodsLine) {
    return super.lineUnit({ unit: spec ? `${unit}[${spec}]` : unit, giftCount })
  }
  override lineFigures(line: GoodsLine) {
    const [, ...worth] = super.lineFigures(line)
    return [priceFormat(line.count, null), ...worth] as const
  }
  override get totals() {
    const [, ...worth] = super.totals
    return [{ label: '数量', text: priceFormat(this.totalCount, null) }, ...worth]
  }
}
