import { loadContentOrShowError, loadWithSpinner, type RequestData, type ResponseEnvelope } from '@/common/http'
import { idToString, isSameId } from '@/common/ids'
import { type Numeric, toNumber } from '@/common/number-format'
import {
  type DocumentAction,
  type GoodsLine,
  type LineOperation,
  NEW_LINE,
  type TaskProgress,
  type VoucherHeader,
  type VoucherLoadReply,
} from '@/common/voucher'
import { AgreedPrices } from '@/documents/editor/agreement'
import { type Check, requireField } from '@/documents/editor/checks'
import { type BarButton, type DocumentChange, DocumentEditMixin } from '@/documents/editor/document-edit'
import { createReadOnlyRow, type HeaderRow } from '@/documents/editor/header-rows'
import { openDialog } from '@/platform/dialogs'
import { getExactPrice, getQuantityWithGifts, isMissing } from '@/rules/amounts'
import { type ClienteleRow, SelectClientele, SelectSalesmans } from '@/select-model'
import {
  type CustomerPricePlan,
  calculatePlanPrices,
  calculatePlanPricesForLine,
  createPricePlanFromReply,
  getFallbackPriceFields,
  type PricePlanReply,
} from './plan-prices'
import { printReceipt, type ReceiptTexts } from './receipt'
import { standardiseHeaderState } from './standard-state'
import { WholesaleLinePopup } from './wholesale-line'

declare module '@/common/voucher' {
  interface VoucherHeader {
    customerId?: string
    customerName?: string
    customerNo?: string
    /** The customer's price plan. */
    planId?: string
    planName?: string
    salesmanId?: string
    salesmanName?: string
    /** In a return, the organisation whose salesmen the user can choose. Without it, the user can choose any salesman. */
    orgId?: string
    /** In a sale, the person who delivers the products; in a return, the contact person. */
    sender?: string
    /** The user who created the document. */
    operatorName?: string
  }
  interface GoodsLine {
    brandId?: string
    /** The price before the customer's discount. */
    referPrice?: Numeric
    /** The price as a percentage of `referPrice`. */
    discount?: Numeric
    /**
     * The deduction rate (扣点率): the percentage of the sales that the store keeps. A product has several rates, such as one for each
     * wholesale price. `pointType` says which one applies.
     */
    pointVal?: Numeric
    pointType?: string
    /** Whether the product is sold in a joint venture (联营), in which the store keeps a percentage of the sales. */
    hasJoint?: boolean
  }
}

/** The result of a server task. For wholesale documents, the header is in `wholesaleOrder` instead of `order`. */
interface WholesaleProgress extends TaskProgress {
  wholesaleOrder?: Record<string, unknown>
}

export const ORGANISATION_CHANGE_QUESTION = '切换批发机构会清空单据明细，是否确认切换？'

/** Base class of the editors for wholesale orders, sales and returns. Their prices depend on the customer's price plan. */
export abstract class WholesaleEdit extends DocumentEditMixin {
  override readonly canPrint: boolean = true
  override readonly titleList: readonly [string, string, string] = ['商品信息/数量/赠送数量', '单价', '金额小计']
  override readonly saveAndApproveLabels = ['保存', '审核'] as const
  override readonly showsProductionDate = true
  override readonly shouldReturnToHeader = true
  override readonly numericFields = ['count', 'giftCount', 'price', 'amount', 'discount', 'pointVal'] as const

  readonly saveChecks: readonly Check[] = [requireField('warehouseId', '请选择仓库')]
  readonly headerChecks: readonly Check[] = [
    requireField('customerId', '请选择大客户'),
    requireField('warehouseId', '请选择仓库'),
    requireField('purchaseId', '请选择经手人'),
  ]

  // ---- responses of the server ----

  /** Loads the document, and converts it to the format of the other document types. */
  protected override async fetchVoucher(): Promise<ResponseEnvelope<VoucherLoadReply>> {
    const { content, ...reply } = await super.fetchVoucher()
    if (!content) return reply

    // the server doesn't store for which customer a price was set, but the lines on the screen have this information
    const details = content.details && copyPricedFor(this.tableData, content.details)
    const voucher = content.voucher && standardiseHeaderState(content.voucher)
    return { ...reply, content: { ...content, details, voucher } }
  }
  protected override auditClose(progress: WholesaleProgress | undefined, action: DocumentAction, isOwnTask?: boolean) {
    const order = progress?.wholesaleOrder
    const standardProgress = order ? { ...progress, order: standardiseHeaderState(order) } : progress
    return super.auditClose(standardProgress, action, isOwnTask)
  }
  protected override getExtraHeaderFields(): Partial<VoucherHeader> {
    return { state: 'NORMAL' }
  }

  // ---- the customer's prices ----

  override readonly searchForm: RequestData = { returnNewWholesalePrice: true, returnStock: true }
  protected override getProductLookupFilters() {
    return { ...super.getProductLookupFilters(), customerId: this.form.customerId }
  }
  override getProductPickerFilters() {
    return { ...super.getProductPickerFilters(), customerId: this.form.customerId }
  }

  /** The loaded price plans, by customer id. */
  private readonly pricePlanCache = new Map<string, CustomerPricePlan>()
  protected get currentPricePlan(): CustomerPricePlan | undefined {
    return this.pricePlanCache.get(idToString(this.form.customerId))
  }
  /** Converts the server's response to a price plan. The editor for orders overrides this, because orders apply the rules differently. */
  createPricePlan(reply: PricePlanReply): CustomerPricePlan {
    return createPricePlanFromReply(reply)
  }
  /** Loads a customer's price plan, and caches it for the lines that the user opens later. Shows an error if that fails. */
  async loadPricePlan(customerId: string): Promise<PricePlanReply | undefined> {
    const path = 'wholesale/customers/fetchCustomerPlan'
    const reply = await loadWithSpinner('加载中', () => loadContentOrShowError<PricePlanReply>(path, { customerId }))
    if (reply) this.pricePlanCache.set(idToString(customerId), this.createPricePlan(reply))
    return reply
  }

  /** Opens a line's popup. Before that, loads the customer's price plan if it is missing. */
  override async toControl(operation: LineOperation) {
    const { customerId } = this.form
    if (customerId && !this.currentPricePlan) {
      const plan = await this.loadPricePlan(customerId)
      // without the plan, a new line would have no price; other lines already have theirs
      const isNewLine = operation.index === NEW_LINE
      if (isNewLine && !plan) return
    }
    if (!this.isScreenClosed) await super.toControl(operation)
  }

  /** Creates the line for a product that the user adds. */
  protected override controlGoodBefore({ item: product }: LineOperation): GoodsLine {
    const emptyLine = { count: 0, giftCount: 0, amount: 0, stockCount: 0, remark: '' }
    const goodsId = product.goodsId ?? product.id
    return { ...emptyLine, ...product, goodsId, ...this.getInitialPrices(product) }
  }
  /** Returns the price and deduction rate of a new line. */
  private getInitialPrices(product: GoodsLine): Partial<GoodsLine> {
    const { currentPricePlan } = this
    const cataloguePrices = getFallbackPriceFields(product)
    const planPrices = currentPricePlan && calculatePlanPrices(currentPricePlan, product)
    const deductionRate = getDeductionRateOfProduct(product)
    const agreedPrices = this.agreedPrices.findPrices(product)
    // later ones take precedence: for example, the product's own deduction rate replaces the plan's
    return { ...cataloguePrices, ...planPrices, ...deductionRate, ...agreedPrices }
  }

  /** Returns the price plan's prices for the line's quantity. Undefined if a price was agreed, or if the plan has none for quantities. */
  findTierPrices(line: GoodsLine): Partial<GoodsLine> | undefined {
    const { currentPricePlan } = this
    const hasQuantityTiers = currentPricePlan?.type === 'LADDER'
    if (!hasQuantityTiers) return undefined

    // a price that was agreed in a source document also applies to other lines with the same product
    const isPriceAgreed = this.isFromSourceDocument(line) || this.agreedPrices.findPrices(line) !== undefined
    if (isPriceAgreed) return undefined

    const prices = calculatePlanPricesForLine(currentPricePlan, line)
    const hasPlanPrice = Boolean(prices.referPrice)
    return hasPlanPrice ? prices : undefined
  }

  // ---- prices from source documents ----

  /**
   * The line field that contains the quantity from the source document. Lines with such a quantity keep the price from the source document.
   * Undefined in documents whose lines never keep such a price.
   */
  protected readonly sourceCountField: 'purchaseCount' | 'saleCount' | undefined = undefined
  /** Whether the document was created from source documents, such as a sale from orders, and keeps their prices. */
  get hasSourceDocuments(): boolean {
    return this.sourceCountField !== undefined && this.sourceFields.some(field => String(this.form[field] ?? '') !== '')
  }
  /** Whether a line comes from a source document. The line then keeps the price that was agreed there, whatever its quantity. */
  private isFromSourceDocument(line: GoodsLine): boolean {
    return this.sourceCountField !== undefined && toNumber(line[this.sourceCountField]) > 0
  }
  /** The prices from the source documents. They no longer apply after the user has chosen another customer. */
  override readonly agreedPrices = new AgreedPrices(line => {
    if (!this.hasSourceDocuments || !this.isFromSourceDocument(line)) return undefined

    const { referPrice, discount, pointType, pointVal } = line
    const prices = { price: getExactPrice(line), referPrice, discount }
    return isMissing(pointVal) ? prices : { ...prices, pointType, pointVal }
  })
  protected override canEditingChangePrice() {
    return this.currentPricePlan?.type === 'LADDER'
  }
  /** Makes all lines keep their prices if the server doesn't say which lines come from the source documents. */
  protected override initFormTable(_content: VoucherLoadReply) {
    const { sourceCountField, tableData } = this
    if (!sourceCountField || !this.hasSourceDocuments) return

    const areSourceLinesKnown = tableData.some(line => this.isFromSourceDocument(line))
    if (!areSourceLinesKnown) this.tableData = tableData.map(line => ({ ...line, [sourceCountField]: line.count }))
  }
  /** Whether the price of a line was set for the current customer. True if `pricedFor` is missing. */
  hasPriceForCurrentCustomer({ pricedFor }: GoodsLine): boolean {
    return isMissing(pricedFor) || isSameId(pricedFor, this.form.customerId)
  }
  /** Returns the lines for another customer, with their old prices. Orders override this to apply the new customer's price plan. */
  getLinesAfterCustomerChange(_plan: CustomerPricePlan): readonly GoodsLine[] {
    // the header still contains the previous customer
    const { customerId: previousCustomerId } = this.form
    return this.tableData.map(line => ({
      ...this.unlinkFromSourceDocument(line),
      // remember for which customer the old price was set
      pricedFor: line.pricedFor ?? previousCustomerId,
    }))
  }
  /** Returns the line without its quantity from the source document, so that it no longer counts as a line from there. */
  private unlinkFromSourceDocument(line: GoodsLine): GoodsLine {
    const { sourceCountField } = this
    if (!sourceCountField || !this.isFromSourceDocument(line)) return line
    return { ...line, [sourceCountField]: 0 }
  }

  // ---- lines ----

  control(operation: LineOperation): WholesaleLinePopup {
    return new WholesaleLinePopup(this, operation)
  }
  protected override readonly getLineQuantity = getQuantityWithGifts

  // ---- printing ----

  /** Returns the texts for the printed receipt, or undefined if documents of this kind have no receipt. */
  protected getTextsForPrintedReceipt(): Omit<ReceiptTexts, 'title'> | undefined {
    return undefined
  }

  /** Adds a button that prints the receipt, if documents of this kind have one. Until the first save, a document can't be printed. */
  override getFooterButtons() {
    const { title, form, tableData } = this
    const actionButtons = this.getActionButtons()
    const receiptTexts = this.getTextsForPrintedReceipt()
    if (!form.no || !receiptTexts) return [this.backButton, ...actionButtons]

    const printButton: BarButton = {
      text: '打印',
      // make printing the main button if no other buttons are left after the approval
      isMain: actionButtons.length === 0 && this.isClosed(form),
      run: () => printReceipt({ title, ...receiptTexts }, form, tableData),
    }
    return [this.backButton, printButton, ...actionButtons]
  }
}

/** Copies `pricedFor` from the lines on the screen to the loaded ones. The server returns the lines in the same order. */
const copyPricedFor = (shownLines: readonly GoodsLine[], loadedLines: readonly GoodsLine[]): GoodsLine[] =>
  loadedLines.map((line, index) => {
    const shownLine = shownLines[index]
    const isSameProduct = isSameId(shownLine?.goodsItemId, line.goodsItemId)
    return isSameProduct && shownLine?.pricedFor ? { ...line, pricedFor: shownLine.pricedFor } : line
  })

/** Returns the deduction rate that the server has sent with a product. A rate of 0 means that nobody has entered one. */
function getDeductionRateOfProduct({ pointType, pointVal }: GoodsLine): Partial<GoodsLine> {
  const fields: Partial<GoodsLine> = {}
  if (!isMissing(pointType)) fields.pointType = pointType
  if (toNumber(pointVal) !== 0) fields.pointVal = pointVal
  return fields
}

/** Returns the header fields for the salesman who looks after the customer. */
export const getSalesmanFields = ({ customer }: PricePlanReply): Partial<VoucherHeader> => ({
  salesmanId: customer?.employeeId ?? '',
  salesmanName: customer?.employeeName ?? '',
})

/** Creates the header row for the customer. Choosing a customer also sets the price plan and the salesman. */
export const createCustomerRow = (page: WholesaleEdit, searchForm: RequestData = { state: 'NORMAL' }): HeaderRow => ({
  label: '大客户',
  field: 'customerName',
  must: true,
  openPicker: () => chooseCustomer(page, searchForm),
})

/** Lets the user choose a customer, and returns the resulting change to the document. */
async function chooseCustomer(page: WholesaleEdit, searchForm: RequestData): Promise<DocumentChange | undefined> {
  const { merchantId } = page.form
  const customer = await openDialog(SelectClientele, { merchantId, searchForm })
  if (!customer) return undefined

  const planReply = await page.loadPricePlan(customer.id)
  if (!planReply) return undefined

  // if the user has chosen the same customer again, only the price plan changes, and `loadPricePlan` has already updated it
  const isSameCustomer = isSameId(customer.id, page.form.customerId)
  if (isSameCustomer) return undefined

  const lines = page.getLinesAfterCustomerChange(page.createPricePlan(planReply))
  return {
    question: getCustomerChangeQuestion(page, customer, lines),
    header: { ...page.createEmptySourceDocumentFields(), ...getCustomerFields(customer, planReply) },
    lines,
  }
}

/** Returns the question to ask before another customer is chosen, if the document would lose source documents or prices. */
function getCustomerChangeQuestion(
  page: WholesaleEdit,
  { name }: ClienteleRow,
  newLines: readonly GoodsLine[],
): string | undefined {
  // the name shows the user whether they have tapped the wrong customer
  const createQuestion = (loss: string) => `切换大客户为【${name}】会${loss}，是否确认切换？`

  if (page.hasSourceDocuments) return createQuestion('清空所选择的单据')
  // the user may have typed the old prices
  return hasOtherPrices(page.tableData, newLines) ? createQuestion('重新计算商品价格') : undefined
}
/** Whether the price of a line has changed. Both lists contain the same lines, in the same order. */
const hasOtherPrices = (oldLines: readonly GoodsLine[], newLines: readonly GoodsLine[]): boolean =>
  newLines.some(({ price }, index) => toNumber(price) !== toNumber(oldLines[index]?.price))

/** Returns the header fields for a customer, including the price plan and the salesman. */
const getCustomerFields = (customer: ClienteleRow, reply: PricePlanReply): Partial<VoucherHeader> => ({
  customerId: customer.id,
  customerName: customer.name,
  customerNo: customer.no,
  planId: reply.plan?.id ?? '',
  planName: reply.plan?.name ?? '',
  ...getSalesmanFields(reply),
})

export const pricePlanRow = createReadOnlyRow('价格方案', 'planName')

/** Creates the header row for the salesman. The user can choose from the salesmen of the organisation in `organisationField`. */
export const createSalesmanRow = (organisationField: 'merchantId' | 'orgId'): HeaderRow => ({
  label: '业务员',
  field: 'salesmanName',
  must: true,
  async openPicker({ form }) {
    const row = await openDialog(SelectSalesmans, {
      merchantId: form[organisationField],
      queryForm: { state: 'NORMAL' },
    })
    return row && { header: { salesmanId: row.id, salesmanName: row.name } }
  },
})
export const salesmanRow = createSalesmanRow('merchantId')
