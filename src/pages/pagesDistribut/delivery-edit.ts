import { judgeBySuccessField, loadContentOrShowError, loadWithSpinner, type RequestData } from '@/common/http'
import { idToString, isIdSet, isSameId } from '@/common/ids'
import { formatAmount, HIDDEN_PRICE, money, toNumber } from '@/common/number-format'
import { isPriceHidden } from '@/common/session'
import { pickFields } from '@/common/values'
import {
  type DocumentRow,
  type GoodsLine,
  type LineOperation,
  NEW_LINE,
  type VoucherHeader,
  type WarehouseFields,
} from '@/common/voucher'
import { type DocumentChange, DocumentEditMixin } from '@/documents/editor/document-edit'
import {
  attachmentsRow,
  batchSelectionMethodRow,
  createEmployeeRow,
  createEmptyFields,
  createTextHeaderRow,
  type HeaderRow,
} from '@/documents/editor/header-rows'
import {
  centreRole,
  centreWarehouseFields,
  createOrganisationRow,
  createStoreRoleInDocument,
  createWarehouseRow,
  warehouseFields as storeWarehouseFields,
} from '@/documents/editor/organisation-rows'
import {
  createSourceDocumentsRow,
  ensureLinesFound,
  formatSourceNumbers,
  getOrganisationSearchValues,
  loadTextsOfUsedSources,
  parseSourceDocuments,
  type SourceRef,
  stringifySourceDocuments,
} from '@/documents/editor/source-documents'
import type { EditorEvent } from '@/documents/editor/voucher-protocol'
import { createAmountField, createPriceField, createQuantityField } from '@/documents/goods/line-popup'
import { PricedPopup } from '@/documents/goods/priced-popup'
import { renameStockFieldsForLine } from '@/documents/goods/warehouses'
import { askToContinueWithUnsavedChanges } from '@/forms/edit'
import { createTextCardRow, creatorRow, type DocumentCardRow, hasDeliveryOrReturn } from '@/lists/card-rows'
import type { SearchField } from '@/lists/search-form'
import { openDialog } from '@/platform/dialogs'
import { parseJson } from '@/platform/storage'
import { formatStock, getAmountOfLoadedLine } from '@/rules/amounts'
import { SelectDocuments } from '@/select-model'
import {
  centreField,
  createDocumentNumberField,
  createStoreField,
  createWarehouseField,
} from '@/select-model/search-fields'

/** A kind of store request: for a delivery from the distribution centre, or for a return to it. */
interface StoreRequestKind {
  /** The label of the header row, for example "要货单". */
  label: string
  voucherType: string
  /** The word for what the store requests: "要货" (a delivery) or "退货" (a return). */
  requestWord: string
  /** Additional lines on a request's card in the picker. */
  extraCardRows?: readonly DocumentCardRow[]
  /** Loads all header fields for the store's warehouse. Without this function, the header gets only the warehouse's id and name. */
  loadStoreWarehouse?: (request: DocumentRow) => Promise<WarehouseFields | undefined>
  /**
   * Additional header fields to copy from the request if the user has opened it in the centre's list of requests. The app doesn't use these
   * fields, but each save sends them to the server.
   */
  extraHeaderFields?: readonly ('goodsManage' | 'hasOpenLocation')[]
  /** Returns fields to add to a requested line. */
  getLineFields: (line: GoodsLine, options: RequestedLineOptions) => Partial<GoodsLine>
}

export interface RequestedLineOptions {
  /** Whether the user can delete requested lines. Only matters in returns: from a delivery, users can delete every line. */
  canDeleteLines: boolean
}

/**
 * Returns the processing status of a request: "已安排分拣" if it has a picking task, "已汇总" if it was combined with other requests, or an empty
 * string.
 */
function getProcessingStatus({ hasPickVoucher, summaryVoucherId }: Partial<DocumentRow>): string {
  if (isIdSet(hasPickVoucher)) return '已安排分拣'
  return isIdSet(summaryVoucherId) ? '已汇总' : ''
}

/** Base class of the editors for deliveries from a distribution centre to a store, and for returns. Both fulfil requests of the store. */
export abstract class DeliveryEdit extends DocumentEditMixin {
  abstract readonly requestKind: StoreRequestKind
  override readonly titleList = ['商品信息/配送数量', '配送单价', '金额小计'] as const
  override readonly readOnlyLinesButtonLabel = '单据明细'
  override readonly numericFields = ['price', 'amount'] as const

  // ---- the store's requests ----

  override readonly sourceFields = ['applyVouchers'] as const
  private get chosenRequests(): SourceRef[] {
    return parseSourceDocuments(this.form.applyVouchers)
  }
  override get sourceDocumentIds() {
    return this.chosenRequests.map(({ id }) => id)
  }
  /**
   * A new document has no number yet, so its draft is listed under the numbers of its requests. They distinguish it from other drafts for
   * the same store.
   */
  override get draftName() {
    return super.draftName || this.chosenRequests.map(({ no }) => no).join('、')
  }

  /** The request that the user opened in the centre's list of requests to create this document, if any. */
  private readonly openedRequest = parseJson<DocumentRow>(this.screen.query.data)
  override readonly initialSourceDocumentId = this.openedRequest?.id

  /** Loads the document. A new document is filled in from the request that the user has opened, if any. */
  override async init(event?: EditorEvent): Promise<boolean> {
    const loaded = await super.init(event)

    const isEmptyNewDocument = !this.selectId && !this.form.applyVouchers && !this.hasDraftToRestore
    if (loaded && isEmptyNewDocument) await this.fillInFromOpenedRequest()

    return loaded
  }

  /** Fills in a new document from the request that the user has opened in the centre's list of requests. */
  private async fillInFromOpenedRequest(): Promise<void> {
    const { openedRequest } = this
    if (!openedRequest?.centreId || !openedRequest.merchantId) return

    // the user can't delete lines of a request that they have opened in the list
    const lineOptions = { canDeleteLines: false }
    const change = await loadWithSpinner('加载中', () =>
      createChangeFromStoreRequests(this, [openedRequest], lineOptions),
    )
    if (!change) return

    const extraFields = pickFields(openedRequest, this.requestKind.extraHeaderFields ?? [])
    await this.apply({ ...change, header: { ...change.header, ...extraFields } })
  }

  // ---- products and lines ----

  override readonly searchForm: RequestData = {
    returnStock: true,
    hasManageStock: true,
    hasDelivery: true,
    returnDelivery: true,
  }
  private get productSearchScope(): RequestData {
    const { centreWarehouseId, warehouseId, centreId, merchantId } = this.form
    return { centreWarehouseId, warehouseId, centreId, orgId: merchantId, merchantId }
  }
  protected override getProductLookupFilters() {
    return { 'page.size': 10, ...this.productSearchScope }
  }

  override readonly pickerDocumentType = ''
  override getProductPickerFilters() {
    return this.productSearchScope
  }
  override getProductPickerProps() {
    return { goodsType: 'distribut' }
  }

  protected override controlGoodBefore({ item }: LineOperation) {
    return renameStockFieldsForLine(item)
  }

  /** Opens the line popup. A requested product that the user has deleted and adds again starts with the requested quantity. */
  override async toControl(operation: LineOperation): Promise<void> {
    const isAlreadyInDocument = this.isReport(operation.item)
    const isFirstLineOfProduct = operation.index === NEW_LINE && !isAlreadyInDocument
    const completeOperation = isFirstLineOfProduct ? await this.addRequestedQuantity(operation) : operation
    if (!this.isScreenClosed) await super.toControl(completeOperation)
  }
  /** Adds the requested quantity to a new line, if the chosen requests contain its product. */
  private async addRequestedQuantity(operation: LineOperation): Promise<LineOperation> {
    const { item: product } = operation
    const requestedLine = await this.findRequestedLine(product)
    if (!requestedLine) return operation

    const requestedFields = this.requestKind.getLineFields(requestedLine, { canDeleteLines: true })
    return { ...operation, item: { ...product, ...requestedFields } }
  }

  /**
   * The lines of the chosen requests, with the ids of these requests. The document's own lines don't show what was requested, because the
   * user may have changed or deleted them.
   */
  private requestedLines: { requestIds: string; lines: readonly GoodsLine[] } = { requestIds: '', lines: [] }
  /** Returns the requested line for a product. The lines of the chosen requests are only loaded once. */
  private async findRequestedLine(product: GoodsLine): Promise<GoodsLine | undefined> {
    const { chosenRequests } = this
    const requestIds = chosenRequests.map(({ id }) => id).join()
    if (requestIds !== this.requestedLines.requestIds) {
      const lines = await loadWithSpinner('加载中', () => loadStoreRequestLines(this.form, chosenRequests))
      if (!lines) return undefined
      this.requestedLines = { requestIds, lines }
    }

    return this.requestedLines.lines.find(({ goodsItemId }) => isSameId(goodsItemId, product.goodsItemId))
  }

  /** Whether the user would lose changes if the lines were loaded from the requests again. */
  get wouldReloadLoseChanges(): boolean {
    return !listsWithoutUserChanges.has(this.tableData)
  }

  override getLineColourClass(line: GoodsLine) {
    return this.form.applyVouchers && toNumber(line.count) === 0 ? 'missing' : ''
  }

  // ---- saving ----

  protected override readonly noLinesMessage = '请添加单据明细！'
  readonly saveChecks = []
  protected override findSaveError(line: GoodsLine) {
    if (!this.hasZeroQuantity(line)) return super.findSaveError(line)
    return `请检查单据第${this.tableData.indexOf(line) + 1}行，直配数量不能为0！`
  }

  /**
   * Returns whether to save. Before the first save, warns the user if colleagues have already processed a request, because its products
   * could be delivered twice.
   */
  protected override async askAboutPossibleDuplicate() {
    const isFirstSave = !this.selectId
    if (!isFirstSave) return super.askAboutPossibleDuplicate()

    const processedRequests = await this.describeProcessedRequests()
    const hasFailed = !processedRequests
    if (hasFailed || this.isScreenClosed) return false
    if (processedRequests.length === 0) return super.askAboutPossibleDuplicate()

    // this question replaces the one of `super`, because both are about duplicates
    const warning = this.requestKind.label + processedRequests.join('、')
    const shouldSaveAnyway = await askToContinueWithUnsavedChanges(warning)
    return shouldSaveAnyway
  }

  /** Returns the number and status of each request that colleagues have processed since the user chose it. Undefined if loading fails. */
  private describeProcessedRequests(): Promise<string[] | undefined> {
    return loadTextsOfUsedSources(this.chosenRequests, this.requestKind.voucherType, (currentHeader, chosenRequest) =>
      this.describeProcessingSinceChoice(chosenRequest, currentHeader),
    )
  }

  /**
   * The processing status that each request had when the user chose it, by request id. The user has accepted this status, so a save only
   * asks about later changes.
   */
  private readonly processingStatusWhenChosen = new Map<string, string>()
  rememberProcessingStatus(requests: readonly DocumentRow[]): void {
    for (const request of requests) {
      this.processingStatusWhenChosen.set(idToString(request.id), getProcessingStatus(request))
    }
  }
  /** Returns what has happened to a request since the user chose it, such as "已汇总" (combined with others), if anything has. */
  private describeProcessingSinceChoice({ id }: SourceRef, currentHeader: Partial<DocumentRow>): string | undefined {
    // this can be the user's own delivery, if the response to an earlier save was lost
    if (hasDeliveryOrReturn(currentHeader)) return `已有${this.title}`

    const statusWhenChosen = this.processingStatusWhenChosen.get(idToString(id))
    const currentStatus = getProcessingStatus(currentHeader)
    const hasChanged = currentStatus !== statusWhenChosen
    return hasChanged ? currentStatus : undefined
  }
}

/** The lists of lines that the user hasn't changed since they were loaded from requests. */
const listsWithoutUserChanges = new WeakSet<readonly GoodsLine[]>()

/** Creates the document's lines from those of its requests. Until the user changes them, they can be reloaded without a question. */
function createLinesFromRequests(
  requestLines: readonly GoodsLine[],
  { getLineFields }: StoreRequestKind,
  options: RequestedLineOptions,
): readonly GoodsLine[] {
  const lines = requestLines.map(line => ({ ...line, ...getLineFields(line, options) }))
  // when the user changes a line, the document gets a new list, which isn't in this set
  listsWithoutUserChanges.add(lines)
  return lines
}

/** Returns the change that fills in the document from requests, or undefined if loading fails. The first request determines the header. */
async function createChangeFromStoreRequests(
  page: DeliveryEdit,
  requests: readonly [DocumentRow, ...DocumentRow[]],
  lineOptions: RequestedLineOptions,
): Promise<DocumentChange | undefined> {
  const [firstRequest] = requests
  const parties = createHeaderFromStoreRequest(firstRequest, page.form)
  const requestLines = await loadStoreRequestLines({ ...page.form, ...parties }, requests)
  if (!requestLines) return undefined

  const { loadStoreWarehouse } = page.requestKind
  const storeWarehouse = loadStoreWarehouse ? await loadStoreWarehouse(firstRequest) : {}
  if (!storeWarehouse) return undefined

  return {
    header: { ...parties, ...storeWarehouse, applyVouchers: stringifySourceDocuments(requests) },
    lines: createLinesFromRequests(requestLines, page.requestKind, lineOptions),
  }
}

/** The header fields for the centre, the store and the store's warehouse. A delivery takes them over from its requests. */
const partyFields = ['centreId', 'centreName', 'merchantId', 'merchantName', 'warehouseId', 'warehouseName'] as const

/** Returns the header fields for the centre, the store and the store's warehouse of a request. */
function createHeaderFromStoreRequest(request: DocumentRow, oldHeader: VoucherHeader): Partial<VoucherHeader> {
  const parties = pickFields(request, partyFields)
  const isSameCentre = !oldHeader.centreId || isSameId(oldHeader.centreId, request.centreId)
  if (isSameCentre) return parties
  // clear the centre's warehouse, because it belongs to the old centre
  return { ...createEmptyFields(...centreWarehouseFields), ...parties }
}

/** Loads the products that stores have requested, merged to one line each. Requests have no amounts, so calculates them from the prices. */
async function loadStoreRequestLines(
  { centreId, merchantId, centreWarehouseId, warehouseId }: VoucherHeader,
  requests: readonly { id: string }[],
) {
  const lines = await loadContentOrShowError<GoodsLine[]>(
    'voucher/branchApplyVouchers/getSummaryGoodsByRequireIds',
    { centreId, merchantId, centreWarehouseId, warehouseId, voucherIds: requests.map(({ id }) => id).join(',') },
    { successRule: judgeBySuccessField },
  )
  return lines?.map(line => ({ ...line, amount: getAmountOfLoadedLine(line) }))
}

/** Creates the header row for the store's requests. Choosing requests fills in the centre, the store and the lines. */
const createStoreRequestsRow = (page: DeliveryEdit): HeaderRow =>
  createSourceDocumentsRow({
    label: page.requestKind.label,
    field: 'applyVouchers',
    must: true,
    getSources: ({ applyVouchers }) => parseSourceDocuments(applyVouchers),
    async chooseSourceDocuments() {
      const requests = await openStoreRequestPicker(page.form, page.requestKind)
      if (requests) page.rememberProcessingStatus(requests)
      return requests
    },
    loadContentFromSourceDocuments: chosen => createChangeFromStoreRequests(page, chosen, { canDeleteLines: true }),
  })

/**
 * Lets the user choose requests that have no delivery or return yet. If the header already has a centre, a store or a warehouse, the user
 * can't search for another one.
 */
function openStoreRequestPicker(form: VoucherHeader, requestKind: StoreRequestKind) {
  const { voucherType, requestWord, extraCardRows = [] } = requestKind
  const { centreId = '', centreName = '', merchantId, warehouseId } = form

  const storeField: SearchField = {
    ...createStoreField(`${requestWord}机构`),
    isHiddenWhenCollapsed: false,
    isEnabled: values => Boolean(values.centreId) && !merchantId,
  }

  // the picker may no longer list the chosen requests, so fill in their missing fields from the header
  const parties = pickFields(form, partyFields)
  const chosen = parseSourceDocuments(form.applyVouchers).map(request => ({ ...parties, ...request }))

  return openDialog(SelectDocuments, {
    voucherType,
    priceKind: 'DELIVERY_PRICE',
    query: { hasNoDelivery: true },
    noDates: true,
    fields: [
      createDocumentNumberField('keyword'),
      { ...centreField, isEnabled: () => !centreId },
      storeField,
      createWarehouseField(`${requestWord}仓库`, { isEnabled: () => !warehouseId }),
    ],
    values: { centreId, centreName, ...getOrganisationSearchValues(form, 'org') },
    rows: [
      createTextCardRow('配送中心', 'centreName'),
      createTextCardRow(`${requestWord}机构`, 'merchantName'),
      createTextCardRow(`${requestWord}仓库`, 'warehouseName'),
      { label: '单据', text: (row, kind) => `${money(row.count)}（${formatAmount(row.amount, kind)}）` },
      ...extraCardRows,
      creatorRow,
    ],
    chosen,
    // deselects requests that another delivery has used in the meantime: the picker no longer lists them, so the user couldn't untick them
    listsAllChoices: true,
    // the user must choose between one and five requests
    allowsMultiple: true,
    maxDocuments: 5,
    emptyMessage: `请选择${requestWord}单据`,
    // all of them must be for the same centre, store and warehouse
    fieldsToMatch: ['centreId', 'merchantId', 'warehouseId'],
    mismatchMessage: `请选择相同配送中心、机构、仓库的${requestWord}单据`,
  })
}

/** Creates the first rows of the header: the requests, centre and store with their warehouses, and the employee in charge. */
export function createDeliveryHeaderRows(page: DeliveryEdit, labelPrefix: string, storeWarehouseRow: HeaderRow) {
  const getResetQuestion = (label: string) => `切换${label}后会重新初始化单据，是否确认切换？`
  return [
    createStoreRequestsRow(page),
    createOrganisationRow('配送中心', {
      role: centreRole,
      // another centre supplies other stores
      fieldsToClear: [...centreWarehouseFields, 'merchantId', 'merchantName', ...storeWarehouseFields],
      question: getResetQuestion('配送中心'),
    }),
    createCentreWarehouseRow(page),
    batchSelectionMethodRow,
    createOrganisationRow(`${labelPrefix}门店`, {
      role: createStoreRoleInDocument('配送门店'),
      fieldsToClear: storeWarehouseFields,
      question: getResetQuestion(`${labelPrefix}门店`),
    }),
    storeWarehouseRow,
    createEmployeeRow({ type: 'DELIVERY' }),
  ]
}

export const deliveryInfoRows = [
  createTextHeaderRow('送货信息', 'deliverer'),
  createTextHeaderRow('配送费', 'freightAmountYuan'),
  attachmentsRow,
]

/** Creates the header row for the centre's warehouse. */
function createCentreWarehouseRow(page: DeliveryEdit): HeaderRow {
  const warehouseRow = createWarehouseRow('配送仓库', {
    ownerIdField: 'centreId',
    fields: centreWarehouseFields,
    whenToDeleteLines: 'never',
  })
  return {
    ...warehouseRow,
    async openPicker() {
      const change = await warehouseRow.openPicker?.(page)
      if (!change) return undefined

      // the requested lines contain the warehouse's stock, so load them again
      const hasRequests = parseSourceDocuments(page.form.applyVouchers).length > 0
      return hasRequests ? addLinesForNewWarehouse(page, change) : change
    },
  }
}

/** Adds the requested lines, with the stock of the chosen warehouse, to the change. Returns undefined if loading fails. */
async function addLinesForNewWarehouse(
  page: DeliveryEdit,
  change: DocumentChange,
): Promise<DocumentChange | undefined> {
  const lines = await loadLinesForNewWarehouse({ ...page.form, ...change.header }, page)
  if (!lines) return undefined

  const question = page.wouldReloadLoseChanges ? '切换仓库会重新获取获取,并清除已选择库位,是否确认切换？' : undefined
  // `losesData` makes the question's confirm button red
  return { ...change, lines, question, losesData: true }
}

/** Returns the requested lines with the stock of the warehouse in `newHeader`, or undefined if loading fails. */
async function loadLinesForNewWarehouse(
  newHeader: VoucherHeader,
  page: DeliveryEdit,
): Promise<readonly GoodsLine[] | undefined> {
  const requests = parseSourceDocuments(newHeader.applyVouchers)
  const requestLines = await loadWithSpinner('加载中', () => loadStoreRequestLines(newHeader, requests))
  if (!requestLines) return undefined

  // an empty response must not delete the document's lines
  const hasLines = page.tableData.length > 0
  if (hasLines && !ensureLinesFound(requestLines, formatSourceNumbers(requests))) return undefined

  return createLinesFromRequests(requestLines, page.requestKind, { canDeleteLines: canDeleteRequestedLines(page) })
}

/** Whether the user can delete the requested lines of a return. If not, `getLineFields` has set their `applyCount`. */
const canDeleteRequestedLines = ({ tableData }: DeliveryEdit): boolean =>
  !tableData.some(line => toNumber(line.applyCount) > 0)

/** Base class of the line popups for deliveries and returns. */
export abstract class DeliveryLinePopup<Page extends DeliveryEdit = DeliveryEdit> extends PricedPopup<Page> {
  readonly title = '设定配送数量'
  override readonly canClearToZero = false
  override readonly hasCalculatePriceButton = false

  /** The first word of the labels: "配送" (delivery) or "退货" (return). */
  abstract readonly labelPrefix: string

  override setInitialValues() {
    const { deliveryPrice, price } = this.goodMsg
    if (this.isAddingLine) this.setInitialPrice(toNumber(deliveryPrice) ? deliveryPrice : price)
  }

  getNumberFields() {
    const { deliveryOrderUpdatePrice, deliveryOrderUpdateAmount } = this.page.settingForm
    return [
      createQuantityField(`${this.labelPrefix}数量`),
      createPriceField(`${this.labelPrefix}单价`, 'price', { isEditable: Boolean(deliveryOrderUpdatePrice) }),
      createAmountField('金额小计', 'amount', { isEditable: Boolean(deliveryOrderUpdateAmount) }),
    ]
  }

  protected get distributionCentreStockField() {
    const formatCentreStock = (count: unknown) => formatStock(count, this.goodMsg.ratio)
    return createAmountField('配送中心库存数量', 'stockCount', { priceKind: null, format: formatCentreStock })
  }

  override getLineTexts() {
    // hide the markup if purchase or cost prices are hidden: together with the delivery price, it would reveal what the centre has paid
    const isMarkupHidden = this.isPriceHidden || isPriceHidden('PURCHASE_PRICE') || isPriceHidden('COST_PRICE')
    const markup = isMarkupHidden ? HIDDEN_PRICE : `${toNumber(this.goodMsg.markupRate)}%`
    return [{ label: '加价率', text: markup }, ...super.getLineTexts()]
  }
}
