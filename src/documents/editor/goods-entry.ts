import {
  $http,
  catchNoResponseError,
  getContent,
  isSuccess,
  judgeBySuccessField,
  loadWithSpinner,
  type RequestData,
  type SuccessRule,
} from '@/common/http'
import { isSameId } from '@/common/ids'
import { countFormat, formatAmount, type Numeric, priceFormat, toNumber } from '@/common/number-format'
import {
  type GoodsLine,
  type LineOperation,
  type LineWarehouse,
  type LocationWarehouse,
  NEW_LINE,
  type VoucherHeader,
} from '@/common/voucher'
import type { Batches } from '@/documents/goods/batches'
import ControlGood from '@/documents/goods/ControlGood.vue'
import { CodeQueue } from '@/documents/goods/code-queue'
import { confirmLocation } from '@/documents/goods/confirm-location'
import type { LabelledText, LinePopup } from '@/documents/goods/line-popup'
import { ask, openDialog } from '@/platform/dialogs'
import { ignoreStaleTaps, toast } from '@/platform/overlay'
import { scanCode } from '@/platform/scanner'
import { createRunningSum, getLineAmount, getLineQuantity, type QuantityStatus } from '@/rules/amounts'
import { findBestMatchIndex, hasCode } from '@/rules/best-match'
import { getLocationFieldName, usesDynamicLocations } from '@/rules/locations'
import { SelectGoods } from '@/select-model'
import type { AgreedPrices } from './agreement'
import { type EditorEvent, VoucherProtocol } from './voucher-protocol'

/** Whether two lines contain the same product in the same package, such as a single bottle or a box of 12. */
export const isSameProduct = (line: GoodsLine, { goodsItemId }: GoodsLine): boolean =>
  Boolean(line.goodsId) && isSameId(line.goodsItemId, goodsItemId)

/** The texts of one row in a line's card. Each is shown below the heading of its column (see `titleList`). */
export interface ColumnTexts {
  left?: string
  middle?: string
  right?: string
}

/** The part of a document editor that handles the lines. It finds products, adds them as lines, and formats the lines for the screen. */
export abstract class GoodsEntry extends VoucherProtocol {
  /** Whether the editor shows the header instead of the lines. */
  hasEntry = true
  get isHeaderShown(): boolean {
    return this.hasEntry
  }
  set isHeaderShown(isHeaderShown: boolean) {
    this.hasEntry = isHeaderShown
  }
  /** The word for the lines in the text that counts them: 共 3 条商品 (3 products in total). */
  readonly lineWord: string = '商品'
  /** The headings of the three columns above the lines. */
  readonly titleList: readonly [string, string, string] = ['商品/数量', '单价', '小计金额']

  // ---- warehouses, locations and batches ----

  /** Returns the warehouse of a line's product. By default, and always without a line, this is the document's warehouse in the header. */
  getWarehouse(_line?: GoodsLine): LineWarehouse {
    return this.form
  }

  /** Handles the batches from which the products are taken. Undefined if this kind of document doesn't use batches. */
  readonly batches: Batches | undefined = undefined
  override setHeader(header: VoucherHeader): void {
    super.setHeader(header)
    Object.assign(this.form, this.batches?.inferMissingBatchSelectionFields())
  }
  /** Loads the document. If it can be edited, the app also needs the warehouse's method for choosing batches. */
  override async init(event?: EditorEvent): Promise<boolean> {
    const isLoaded = await super.init(event)
    if (!isLoaded) return false

    // until the source documents, such as orders, are loaded, their prices are only known from the document's own lines
    this.agreedPrices?.setInitialLines(this.tableData)
    if (!this.readonly) await this.batches?.loadMissingBatchSelectionMethod()
    return true
  }

  /**
   * Returns all warehouses in which a line can have a location. Each has the prefix of the line's fields for this location, such as "in"
   * for `inLocationId`.
   */
  protected getLocationWarehouses(line?: GoodsLine): LocationWarehouse[] {
    const { fieldPrefix = '', warehouseId, locationManage } = this.getWarehouse(line)
    return [{ label: '', fieldPrefix, warehouseId, locationManage }]
  }
  /** Whether lines have a location. Products that are only ordered or requested have none yet. */
  readonly hasLocations: boolean = true
  /** Returns the warehouses in which the user must choose a location for the line, because products have no fixed location there. */
  getWarehousesRequiringLocation(line?: GoodsLine): LocationWarehouse[] {
    if (!this.hasLocations) return []
    return this.getLocationWarehouses(line).filter(({ locationManage }) => usesDynamicLocations(locationManage))
  }

  // ---- ways to add products ----

  /** Whether the set of lines is fixed: the user enters quantities and prices, but can't add or delete lines. */
  readonly hasFixedLines: boolean = false
  /** Whether a code is only looked up in the lines of the document, not in the catalogue. */
  get isLookupLimitedToLines(): boolean {
    return false
  }
  get isProductPickerHidden(): boolean {
    return this.isLookupLimitedToLines
  }
  /** Whether the scan field is hidden. If so, the buttons for the camera and the product picker are hidden, too. */
  get isScanFieldHidden(): boolean {
    return this.hasFixedLines
  }
  /**
   * The text of the button that opens the picker in documents whose lines aren't products, but brands, for example. Empty if the lines are
   * products.
   */
  get pickerButtonText(): string {
    return ''
  }

  /** The filters of the product picker and of the lookup by code, in addition to the document's organisation and warehouse. */
  readonly searchForm: RequestData = { hasManageStock: true, noState: 'DISABLED,STOPSALE,STOPBUY', returnStock: true }
  /** The document's organisation and warehouse, and the centre and the store if a distribution centre is involved. */
  private get organisationAndWarehouseFilters(): RequestData {
    const { merchantId, centreId } = this.form
    return {
      orgId: merchantId,
      warehouseId: this.getWarehouse().warehouseId,
      ...(centreId && { merchantId, centreId }),
    }
  }

  // ---- choosing a product ----

  /** Lets the user choose a product from the catalogue, and opens the line popup for it. */
  async selectGoods(): Promise<void> {
    if (!this.ensureLinesEditable()) return

    const isCentreWarehouse = this.getWarehouse().fieldPrefix === 'centre'
    const item = await openDialog(SelectGoods, {
      formType: this.pickerDocumentType,
      merchantId: this.form.merchantId,
      tableMap: this.getProductNamesByNumber(),
      searchForm: this.createPickerSearchForm(),
      // if this returns false, the picker stays open
      submitChoice: row => this.confirmAddingFromPicker(row),
      stockField: isCentreWarehouse ? 'centreStockCount' : 'stockCount',
      ...this.getProductPickerProps(),
    })
    if (item) await this.toControl(this.createOperationForChosenProduct(item))
  }
  /** Returns the products that are already in the document, so that the picker can mark them. */
  private getProductNamesByNumber(): Record<string, string | undefined> {
    const linesWithNumber = this.tableData.filter(line => line.no)
    return Object.fromEntries(linesWithNumber.map(line => [line.no, line.name]))
  }
  /** Returns the filters of the product picker. The feature's own filters, in `searchForm`, override the others. */
  private createPickerSearchForm(): RequestData {
    const { supplierId, supplierName } = this.form
    return {
      orderSupplierId: supplierId,
      orderSupplierName: supplierName,
      ...this.getProductPickerFilters(),
      ...this.searchForm,
    }
  }

  /** The document type that the product picker sends. Empty if the server offers the same products for all types. */
  readonly pickerDocumentType: string = this.voucherType
  /** Returns the parameters that limit the products in the picker: organisation and warehouse. */
  getProductPickerFilters(): RequestData {
    return this.organisationAndWarehouseFilters
  }
  getProductPickerProps(): Record<string, unknown> {
    return {}
  }

  /** Returns whether to open the line popup for a product from the picker, after asking if necessary. If not, the picker stays open. */
  async confirmAddingFromPicker(item: GoodsLine): Promise<boolean> {
    const opensExistingLine = this.findExistingLine(item) !== NEW_LINE
    if (opensExistingLine) return true

    const canOpenPopup = await this.checkGoods({ item, type: 'add', index: NEW_LINE })
    return canOpenPopup && this.confirmAddingProductAgain(item)
  }

  /** Returns the operation for a chosen product: adding a new line, or editing a line that still needs its quantity. */
  protected createOperationForChosenProduct(item: GoodsLine): LineOperation {
    return this.createAddOrEditOperation(item)
  }

  // ---- scanning a product ----

  /** Adds a scanned or typed code to the queue. If no code is given, the camera opens to scan one. */
  async scanGoods(typed?: string): Promise<void> {
    if (!this.ensureLinesEditable() && !this.submitLoading) return
    const code = typed ?? (await scanCode())
    if (code) await this.codeQueue.addCode(code)
  }

  /** Looks up the codes one after the other. During a save, codes wait. */
  protected readonly codeQueue = new CodeQueue(
    async code => {
      const canAddLines = !this.isScreenClosed && !this.readonly && !this.isHeaderShown
      if (canAddLines) await this.getScanGoods(code)
      return canAddLines
    },
    () => this.submitLoading && !this.isScreenClosed,
    () => (this.readonly ? '单据已不能修改，' : ''),
  )

  /** Looks up a code, in the catalogue or only in the document's lines, and opens the line popup for the product. */
  getScanGoods(code: string): Promise<void> {
    if (!code) return Promise.resolve()
    return this.isLookupLimitedToLines ? this.openLineForCode(code) : this.openProductFromCatalogue(code)
  }

  private async openLineForCode(code: string): Promise<void> {
    const isFound = await this.openMatchingLine(code)
    if (!isFound) this.codeQueue.reportFailure('未查询到商品', code)
  }

  /** Looks up a code in the catalogue, and opens the line popup for the product. */
  private async openProductFromCatalogue(code: string): Promise<void> {
    const result = await loadWithSpinner('加载中', () => this.lookUpProducts(code))
    const hasUserCancelled = result === undefined
    if (hasUserCancelled || this.isScreenClosed) return

    if (result.hasFailed) await this.reportFailedLookup(code)
    else await this.openFoundProduct(chooseProductForCode(result.products, code), code)
  }
  private async lookUpProducts(code: string): Promise<{ hasFailed: boolean; products: readonly GoodsLine[] }> {
    const query = { ...this.getProductLookupQuery(code), ...this.searchForm }
    const request = this.lookupSuccessRule($http.get<{ content?: GoodsLine[] }>(this.goodsUrl, query))
    const reply = await catchNoResponseError(request)
    return { hasFailed: !isSuccess(reply), products: getContent(reply)?.content ?? [] }
  }

  /** The server path for looking up a code. */
  readonly goodsUrl: string = 'goods/goods/selectGoods'
  protected readonly lookupSuccessRule: SuccessRule = judgeBySuccessField
  protected getProductLookupQuery(code: string): RequestData {
    return { word: code, keyword: code, 'page.pn': 1, ...this.getProductLookupFilters() }
  }
  /** Returns the parameters that limit the search for a code: organisation, warehouse and number of results. */
  protected getProductLookupFilters(): RequestData {
    return { 'page.size': 10, ...this.organisationAndWarehouseFilters }
  }

  /** Runs if the request that looks up a code has failed. If the request succeeds but finds no product, `openFoundProduct` runs instead. */
  protected async reportFailedLookup(code: string): Promise<void> {
    this.codeQueue.reportFailure('查询失败', code)
  }

  /** Opens the line popup for the product that a lookup has found. If there is none, the user sees that the code is unknown. */
  protected async openFoundProduct(item: GoodsLine | undefined, code: string): Promise<void> {
    if (!item) return this.codeQueue.reportFailure('未查询到商品', code)

    const operation = this.createAddOrEditOperation(item)
    if (operation.index === NEW_LINE) await this.openNewLine(operation)
    else await this.openExistingLine(operation)
  }
  /** Opens the line popup for a product that was looked up. Asks first if the document already has another line for the product. */
  private async openNewLine(operation: LineOperation): Promise<void> {
    const isConfirmed = await this.confirmAddingProductAgain(operation.item, { isScanned: true })
    if (isConfirmed) await this.toControl(operation)
  }
  /** Opens the popup for the line of a product that was looked up. */
  private async openExistingLine(operation: LineOperation): Promise<void> {
    // after a rescan, the popup doesn't focus the quantity, so that the user can't replace it unnoticed
    const hasQuantity = !this.isMissingQuantity(operation.item)
    const isRescan = hasQuantity && this.codeQueue.isCurrentCodeScanned
    await this.toControl({ ...operation, isRescan })
  }

  /** Opens the document's line for a code. Returns false if no line matches. */
  protected async openMatchingLine(code: string): Promise<boolean> {
    const index = this.findLineForCode(code)
    const item = this.tableData[index]
    if (!item) return false

    const hasQuantity = !this.isMissingQuantity(item)
    await this.operateGoods({ item, type: 'edit', index, isRescan: hasQuantity })
    return true
  }
  /** Returns the index of the line that matches a code, preferably of one that still needs its quantity. Returns -1 if no line matches. */
  private findLineForCode(code: string): number {
    const bestIndex = findBestMatchIndex(this.tableData, code)
    const bestMatch = this.tableData[bestIndex]
    if (!bestMatch) return -1

    // several products can share a code, and a product can have several lines
    const isCandidate = (line: GoodsLine) => hasCode(line, code) || isSameProduct(line, bestMatch)
    const indexWithoutQuantity = this.tableData.findIndex(line => isCandidate(line) && this.isMissingQuantity(line))
    return indexWithoutQuantity >= 0 ? indexWithoutQuantity : bestIndex
  }

  // ---- adding a line, or editing the one that exists ----

  /** Whether the document already has a line for this product in the same package. */
  isReport(goods: GoodsLine): boolean {
    return this.tableData.some(line => isSameProduct(line, goods))
  }
  /** Returns whether to add a line for the product. If the document already has one, the user is asked. */
  protected async confirmAddingProductAgain(
    goods: GoodsLine,
    _options: { isScanned?: boolean } = {},
  ): Promise<boolean> {
    const isAlreadyInDocument = this.isReport(goods)
    return !isAlreadyInDocument || ask('当前商品已存在,您确定要添加吗?')
  }

  /**
   * The word for the quantity that lines need, such as 采购 (purchased). It appears in the question about lines without a quantity. If the
   * word is empty, the user isn't asked, and lines without a quantity are treated like all others.
   */
  readonly quantityWord: string = ''
  get isQuantityRequired(): boolean {
    return this.quantityWord !== ''
  }
  /** Whether the user still has to enter a line's quantity. */
  protected isMissingQuantity(line: GoodsLine): boolean {
    return !this.getLineQuantity(line)
  }

  private createAddOrEditOperation(item: GoodsLine): LineOperation {
    const index = this.findExistingLine(item)
    if (index === NEW_LINE) return { item, type: 'add', index }
    return { item: this.tableData[index]!, type: 'edit', index }
  }
  /**
   * Returns the index of the line to open for a scanned or chosen product, or `NEW_LINE`. If the product already has a line that
   * still needs its quantity, for example because the line comes from an order, that line is opened.
   */
  protected findExistingLine(goods: GoodsLine): number {
    if (!this.isQuantityRequired) return NEW_LINE
    return this.tableData.findIndex(line => isSameProduct(line, goods) && this.isMissingQuantity(line))
  }

  // ---- the line popup ----

  /** Opens the popup of a tapped line, unless the line can't be edited now. */
  async operateGoods(operation: LineOperation): Promise<void> {
    if (this.ensureLinesEditable() && (await this.checkGoods(operation))) await this.toControl(operation)
  }
  /**
   * Returns whether the line popup may open for a chosen product or a tapped line. May ask the user first. If the popup can't open, a
   * message says why.
   */
  protected async checkGoods(_operation: LineOperation): Promise<boolean> {
    return true
  }

  /** Opens the popup that adds or edits a line, and waits until it is closed. */
  async toControl(operation: LineOperation): Promise<void> {
    const isNew = operation.index === NEW_LINE
    const item = isNew ? this.controlGoodBefore(operation) : operation.item
    await openDialog(ControlGood, { popup: this.control({ ...operation, item }) })
  }
  /** Returns the chosen product with the initial values for its new line. */
  protected controlGoodBefore(operation: LineOperation): GoodsLine {
    return operation.item
  }
  /** Creates the popup that adds or edits a line. */
  abstract control(operation: LineOperation): LinePopup

  /** The prices in the source documents, such as orders. Undefined if this kind of document has no source documents with prices. */
  readonly agreedPrices: AgreedPrices | undefined = undefined
  /** Returns the price of a new line for this product, before the user types or chooses anything. */
  calculateInitialPrice(item: GoodsLine): Numeric {
    const popup = this.control({ item, type: 'add', index: NEW_LINE })
    popup.setInitialValues()
    return popup.goodMsg.price
  }

  /** Puts the line from a popup into the document. Returns false if the line is invalid or the user cancels: the popup then stays open. */
  async confirmEdit(line: GoodsLine, index: number): Promise<boolean> {
    const error = this.validateLine(line)
    if (error) {
      toast(error)
      return false
    }

    const lineWithLocation = await this.askForLocation(line)
    if (!lineWithLocation) return false

    this.editGood(index, lineWithLocation)
    return true
  }
  /** Asks where the product is stored, if the warehouse requires a location. Returns undefined if the user cancels. */
  private askForLocation(line: GoodsLine): Promise<GoodsLine | undefined> {
    const warehouses = this.getWarehousesRequiringLocation(line)
    // two products can't have the same location, but lines without a quantity don't occupy theirs yet
    const linesWithQuantity = this.tableData.filter(other => this.getLineQuantity(other))
    // a scanned location may already be waiting in the queue, but without a scan field, there is nothing to wait for
    const codeQueue = this.isScanFieldHidden ? undefined : this.codeQueue
    return confirmLocation(linesWithQuantity, line, warehouses, codeQueue)
  }
  /** Returns the validation error of a line that the user has confirmed in its popup, if there is one. */
  protected validateLine(_line: GoodsLine): string | undefined {
    return undefined
  }
  /** Puts a line into the document: a new line at the end, an edited one in its old place. */
  editGood(index: number, line: GoodsLine): void {
    const lines = [...this.tableData]
    if (index === NEW_LINE) lines.push(line)
    else lines[index] = line
    this.tableData = lines
    this.markAsEdited()
  }

  // ---- deleting a line ----

  canDeleteLine(_line: GoodsLine): boolean {
    return !this.hasFixedLines
  }

  /** Deletes a line. The user may have to confirm this first. */
  async deleteOne(line: GoodsLine): Promise<void> {
    if (this.readonly) return
    const question = this.getDeleteQuestion(line)
    const isConfirmed = !question || (await ask(question, { isDestructive: true }))
    if (!isConfirmed) return

    this.tableData = this.tableData.filter(other => other !== line)
    // the next line moves to where the user has just tapped
    ignoreStaleTaps()
    this.markAsEdited()
  }

  /** Returns the question to ask before a line is deleted, if there is one. A setting can turn it off for lines that can be added again. */
  protected getDeleteQuestion(line: GoodsLine): string | undefined {
    const canFindProductAgain = !this.isLookupLimitedToLines || !this.isProductPickerHidden
    const canAddLineAgain = !this.hasFixedLines && canFindProductAgain
    const shouldAsk = !canAddLineAgain || this.settingForm.orderDelGoodsTip
    return shouldAsk ? `${line.name}：是否确定要删除此商品吗?` : undefined
  }

  // ---- lines and totals on the screen ----

  /** Returns a line's texts for the three columns, by default its quantity, price and amount. */
  getColumnTexts(line: GoodsLine): ColumnTexts {
    const kind = this.priceKind(line)
    return {
      left: countFormat(line.count),
      middle: priceFormat(line.price, kind),
      right: formatAmount(this.getLineAmount(line), kind),
    }
  }
  /** Returns the text after the quantity: "箱(12)[2]" for boxes of 12 pieces, and 2 free boxes, which appear nowhere else in the list. */
  getUnitText({ unit = '', ratio, giftCount }: GoodsLine): string {
    const packageSize = toNumber(ratio) ? `(${toNumber(ratio)})` : ''
    const freeItems = toNumber(giftCount) ? `[${countFormat(giftCount)}]` : ''
    return unit + packageSize + freeItems
  }
  /** Returns additional rows of texts for the three columns. They make each line higher, by as many rows as an empty line has. */
  getExtraColumnTexts(_line: GoodsLine): readonly ColumnTexts[] {
    return []
  }
  /** Returns the texts below the product's name: its number, barcode and specification. */
  getProductDetails({ no, code, goodsSpec }: GoodsLine): string[] {
    return [no ?? '', code || '无条码', goodsSpec ?? ''].filter(Boolean)
  }
  /** Returns the CSS class that colours a line, for example because its quantity differs from the ordered one. */
  getLineColourClass(_line: GoodsLine): QuantityStatus | 'refund' | '' {
    return ''
  }
  getLineButton(_line: GoodsLine): { text: string; run: () => unknown } | undefined {
    return undefined
  }

  /** Whether products with a shelf life show their production date beside the location. */
  readonly showsProductionDate: boolean = false
  /** Returns the notes below a line's values: one row for the location and production date, and one for the batch. */
  getLineNotes(line: GoodsLine): LabelledText[][] {
    const rows = [this.getLocationNotes(line)]
    if (this.batches?.isBatchShown(line)) rows.push(this.batches.getBatchNotes(line))
    return rows.filter(row => row.length > 0)
  }
  /** Returns the line's locations, followed by its production date. Without a location, the date isn't shown either. */
  private getLocationNotes(line: GoodsLine): LabelledText[] {
    const notes = this.getWarehousesRequiringLocation(line).map(warehouse => ({
      label: warehouse.label || '库位',
      text: getLocationName(line, warehouse) || '--',
    }))

    const hasShelfLife = toNumber(line.qualityPeriod) > 0
    if (notes.length > 0 && this.showsProductionDate && hasShelfLife) {
      notes.push({ label: '生产日期', text: line.productTime || '--' })
    }
    return notes
  }

  /** Whether the second and the third column need more width. */
  readonly hasWideColumns: boolean = false
  /** The number of rows that each line reserves for `getExtraColumnTexts`. */
  protected get extraRowsPerLine(): number {
    return this.getExtraColumnTexts({}).length
  }
  /** The number of rows that each line reserves for `getLineNotes`. */
  get noteRowsPerLine(): number {
    const locationRows = this.getWarehousesRequiringLocation().length > 0 ? 1 : 0
    const batchRows = this.batches?.isBatchShown() ? 1 : 0
    return locationRows + batchRows
  }
  /** The height of each line on the screen, in design units (see base.css). */
  get rowHeight(): number {
    return 160 + 38 * (this.extraRowsPerLine + this.noteRowsPerLine)
  }

  /** Returns the quantity of a line for the totals and checks. */
  protected readonly getLineQuantity = getLineQuantity
  /** Returns the amount of a line for the list and the totals. */
  protected readonly getLineAmount = getLineAmount
  private readonly sumQuantities = createRunningSum<GoodsLine>(line => this.getLineQuantity(line))
  private readonly sumAmounts = createRunningSum<GoodsLine>(line => this.getLineAmount(line))
  get totalCount(): number {
    return this.sumQuantities(this.tableData)
  }
  get totalAmount(): number {
    return this.sumAmounts(this.tableData)
  }
  /** The labels of the total quantity and the total amount. A total without a label isn't shown. */
  readonly totalLabels: readonly [count?: string, amount?: string] = ['数量', '金额']
  get totals(): LabelledText[] {
    const [countLabel, amountLabel] = this.totalLabels
    const totals: LabelledText[] = []
    if (countLabel) totals.push({ label: countLabel, text: countFormat(this.totalCount) })
    if (amountLabel) totals.push({ label: amountLabel, text: formatAmount(this.totalAmount, this.priceKind()) })
    return totals
  }
}

/** Returns the name of the location that the user has chosen for a line, or else of the suggested one. */
function getLocationName(line: GoodsLine, { fieldPrefix, suggestedFieldPrefix = fieldPrefix }: LocationWarehouse) {
  const chosenLocation = line[getLocationFieldName(fieldPrefix, 'locationName')]
  return chosenLocation || line[getLocationFieldName(suggestedFieldPrefix, 'locationName')]
}

/** Returns the product that a scanned or typed code stands for: the best match, or else the server's first result. */
function chooseProductForCode(products: readonly GoodsLine[], code: string): GoodsLine | undefined {
  // A number such as 12 is probably a quantity that the user has typed after an unknown code. So only accept it if it is a complete code.
  const isShort = /^\d{1,2}$/.test(code)
  if (isShort) return products.find(product => hasCode(product, code))

  const bestMatch = findBestMatchIndex(products, code)
  return bestMatch >= 0 ? products[bestMatch] : products[0]
}
