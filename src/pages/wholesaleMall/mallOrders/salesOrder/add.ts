import { $http, type ResponseEnvelope } from '@/common/http'
import { formatWithPriceDecimals, toNumber } from '@/common/number-format'
import { pickFields } from '@/common/values'
import {
  APPROVE,
  type DocumentAction,
  type GoodsLine,
  type LineOperation,
  SAVE,
  type VoucherHeader,
  type VoucherLoadReply,
  type VoucherSaveBody,
} from '@/common/voucher'
import { type Check, requireField } from '@/documents/editor/checks'
import {
  createEmployeeRow,
  createReadOnlyRow,
  createTextHeaderRow,
  type HeaderRow,
  remarkRow,
} from '@/documents/editor/header-rows'
import { createWarehouseRow } from '@/documents/editor/organisation-rows'
import { DOCUMENT_CHANGED } from '@/documents/editor/server-copy'
import type { SaveReply } from '@/documents/editor/voucher-protocol'
import { flattenEnums } from '@/forms/reply-fields'
import { fetchMallOrder, getFinalStateText } from '@/pages/memberMall/mall-order'
import { PLACEHOLDER_NUMBER_PREFIX, standardiseHeaderState } from '@/pages/wholeaseManagement/standard-state'
import { salesmanRow, WholesaleEdit } from '@/pages/wholeaseManagement/wholesale-edit'
import { ask } from '@/platform/dialogs'
import { returnTo } from '@/platform/navigation'
import { toast, toastSuccess } from '@/platform/overlay'
import { MallSaleLinePopup } from './controlGood'

declare module '@/common/voucher' {
  interface VoucherHeader {
    /** "DIVERY" if the products are delivered to the customer. */
    orderType?: unknown
    /** The name of the person who delivers the products. */
    deliverName?: string
    /** The number of the sale that was created from the mall order. */
    billNo?: string
  }
}

/** Converts a line of a mall order to a line of the sale, with the price and amount that the customer was charged. */
const createSaleLine = ({ spuName, spuNo, avgPrice, realAmount, ...line }: GoodsLine): GoodsLine => ({
  ...line,
  name: line.name || spuName,
  no: line.no || spuNo,
  price: avgPrice ?? line.price,
  amount: realAmount ?? line.amount,
})

/** The header fields that the server needs to create the sale. */
const sentHeaderFields = [
  'warehouseId',
  'purchaseId',
  'purchaseName',
  'salesmanId',
  'salesmanName',
  'deliverName',
  'remark',
] as const

const isDeliveryOrder = ({ orderType }: VoucherHeader) => orderType === 'DIVERY'

/**
 * Returns the state that a mall order has on this screen. No sale can be created from an order that was cancelled or returned, or that
 * already has a sale. Such an order gets the state of a void or approved document, which makes the screen read-only.
 */
function getDocumentState(order: VoucherHeader): VoucherHeader['state'] {
  if (getFinalStateText(order)) return 'ZUOFEI'
  return order.billNo ? 'AUDIT' : order.state
}

/** Converts the header of a mall order to that of a sale. */
function createSaleHeader(mallOrder: VoucherHeader) {
  const order = flattenEnums({ ...mallOrder })
  return standardiseHeaderState({ ...order, state: getDocumentState(order) })
}

/**
 * The editor that creates the wholesale sale for a mall order. Each order can have only one sale. Organisation, customer and lines are
 * read-only.
 */
export default class MallSale extends WholesaleEdit {
  override readonly quantityWord = '批发'
  override readonly canPrint = false
  protected override readonly progressTexts = { [SAVE]: '加载中...', [APPROVE]: '加载中...' }

  readonly headerRows: readonly HeaderRow[] = [
    createReadOnlyRow('批发机构', 'merchantName', { must: true }),
    createWarehouseRow('出货仓库', { whenToDeleteLines: 'never' }),
    createReadOnlyRow('大客户', 'customerName', { must: true }),
    createEmployeeRow({ ownStaffOnly: true }),
    salesmanRow,
    createTextHeaderRow('送货人', 'deliverName', { must: true, isShown: ({ form }) => isDeliveryOrder(form) }),
    remarkRow,
  ]
  override readonly headerChecks: readonly Check[] = [
    requireField('merchantId', '请选择批发机构'),
    requireField('customerId', '请选择大客户'),
    requireField('warehouseId', '请选择仓库'),
    requireField('purchaseId', '请选择经手人'),
    {
      isValid: () => !isDeliveryOrder(this.form) || Boolean(this.form.deliverName),
      message: '请选择送货人',
      field: 'deliverName',
    },
  ]
  override readonly saveChecks = []

  /** Hides the approve button, because this screen only creates the sale. */
  override hasPermissionFor() {
    return false
  }
  override get stateLabel() {
    const finalStateText = getFinalStateText(this.form)
    if (finalStateText) return { text: finalStateText, colour: 'var(--danger)' }
    return { text: this.isClosed(this.form) ? '已审核' : '', colour: 'var(--good)' }
  }

  // ---- the order and its sale ----

  /** The id of the mall order. Other editors have the id of their own document in `selectId`, but the sale doesn't exist yet. */
  private get mallOrderId(): string {
    return this.selectId
  }

  /** Loads the mall order, and converts it to a wholesale sale. */
  protected override async fetchVoucher(): Promise<ResponseEnvelope<VoucherLoadReply>> {
    const { content, ...reply } = await fetchMallOrder(this.mallOrderId)
    if (!content?.order) return reply
    const voucher = createSaleHeader(content.order)
    const details = content.details?.map(createSaleLine)
    return { ...reply, content: { voucher, details, orderPrefix: PLACEHOLDER_NUMBER_PREFIX } }
  }

  /** Asks the server to create the sale. The request has no lines, because the server takes them from the order. */
  protected override async sendSaveOrApprovalRequest(
    _action: DocumentAction,
    { voucher }: VoucherSaveBody,
  ): Promise<SaveReply> {
    // Until there is a clear response, the server may have created the sale. If the response gets lost, the next save checks that.
    this.isCreationUnconfirmed = true

    const path = 'wsmall/wxOrders/saveWholesaleVoucher'
    const body = { orderId: this.mallOrderId, ...pickFields(voucher, sentHeaderFields) }
    const reply = await $http.postJSON<{ voucher?: { no?: string } }>(path, body)

    // only return the sale's number, because the editor would store the sale's id in `selectId`
    const saleNumber = reply.content?.voucher?.no
    return { ...reply, content: { voucher: { no: saleNumber } } }
  }
  protected override isSaveConfirmedByServer({ content }: SaveReply) {
    return Boolean(content?.voucher?.no)
  }

  protected override async finishSaveOrApproval({ content }: SaveReply): Promise<boolean> {
    this.markOrderAsSold(content?.voucher?.no)
    toastSuccess(`销售单号：${this.form.billNo}生成成功`, 3000)
    await returnTo('/pages/wholesaleMall/mallOrders/index')
    return true
  }
  /** Makes the screen read-only, so that the user can't create a second sale if the screen stays open. */
  private markOrderAsSold(saleNumber: string | undefined): void {
    Object.assign(this.form, { billNo: saleNumber, state: 'AUDIT' })
    this.updateEditorState('saved')
  }

  /** Makes the screen read-only if an earlier save has created the sale, but its response was lost. There is nothing left to save then. */
  protected override async ensureUserCanContinue(order: VoucherHeader): Promise<boolean> {
    if (!this.isCreationUnconfirmed || !order.billNo) return super.ensureUserCanContinue(order)
    this.isCreationUnconfirmed = false
    this.markOrderAsSold(order.billNo)
    toast(`销售单号：${order.billNo}生成成功`, 3000)
    return false
  }

  /** Shows the changed lines instead of saving, so that the user sees from what the server creates the sale. The header stays. */
  protected override async askToOverwriteColleagueChanges(currentVersion: VoucherLoadReply) {
    this.tableData = currentVersion.details ?? []
    this.serverCopy.rememberVersion(currentVersion)
    await ask(DOCUMENT_CHANGED, { noCancel: true })
    // don't save yet
    return false
  }
  override restoreDraft(form: VoucherHeader, _: readonly GoodsLine[], unconfirmed: boolean) {
    super.restoreDraft(form, this.tableData, unconfirmed)
  }

  // ---- lines ----

  protected override get needsLines() {
    return false
  }
  protected override getZeroQuantityLines() {
    return []
  }
  override readonly hasFixedLines = true
  /** The user enters the locations later, in the created sale. */
  override readonly hasLocations = false
  /** A tap on a line does nothing, because the ordered lines are read-only. */
  override async operateGoods(_line: LineOperation) {}
  override control(operation: LineOperation) {
    return new MallSaleLinePopup(this, operation)
  }
  protected override validateLine({ count }: GoodsLine) {
    return toNumber(count) <= 0 ? '批发数量需要大于0！' : undefined
  }

  override getUnitText({ unit = '', spec, giftCount }: GoodsLine) {
    return super.getUnitText({ unit: spec ? `${unit}[${spec}]` : unit, giftCount })
  }
  override getColumnTexts(line: GoodsLine) {
    return { ...super.getColumnTexts(line), left: formatWithPriceDecimals(line.count) }
  }
  override get totals() {
    const [, ...otherTotals] = super.totals
    return [{ label: '数量', text: formatWithPriceDecimals(this.totalCount) }, ...otherTotals]
  }
}
