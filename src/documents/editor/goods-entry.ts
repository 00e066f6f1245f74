import { $http, bySuccess, contentOf, isDone, type Judged, type Parameters, reading, settled } from '@/common/http'
import { sameId } from '@/common/ids'
import { amountFormat, countFormat, type Numeric, priceFormat, toNumber } from '@/common/number-format'
import type { GoodsLine, GoodsPlace, LineOperation, LocationSide, VoucherHeader } from '@/common/voucher'
import type { Batches } from '@/documents/goods/batches'
import ControlGood from '@/documents/goods/ControlGood.vue'
import { CodeQueue } from '@/documents/goods/code-queue'
import { confirmLocation } from '@/documents/goods/confirm-location'
import type { LinePopup, Note } from '@/documents/goods/line-popup'
import { ask, open } from '@/platform/dialogs'
import { moved, toast } from '@/platform/overlay'
import { scanCode } from '@/platform/scanner'
import { countOf, lineAmount, runningSum, type Tone } from '@/rules/amounts'
import { bestMatch, isNamed } from '@/rules/best-match'
import { hasMovingLocations, locationField } from '@/rules/locations'
import { SelectGoods } from '@/select-model'
import type { Agreement } from './agreement'
import { type Happening, VoucherProtocol } from './voucher-protocol'

/** Whether a line contains the same product in the same package. */
export const isSameGoods = (line: GoodsLine, { goodsItemId }: GoodsLine): boolean =>
  Boolean(line.goodsId) && sameId(line.goodsItemId, goodsItemId)

/** The part of a document's editor that handles its lines: it finds products, turns them into lines, and formats these for the screen. */
export abstract class GoodsEntry extends VoucherProtocol {
  /** Whether the editor shows the header. Otherwise it shows the lines. */
  hasEntry = true
  /** The word for the lines in their count: 共 3 条商品 (3 products in total). */
  readonly lineWord: string = '商品'
  /** The headings of the three columns above the lines. */
  readonly titleList: readonly [string, string, string] = ['商品/数量', '单价', '小计金额']

  // ---- warehouses, locations and batches ----

  /** Returns the warehouse in which a line's product is stored, or from which it is taken. Without a line: the document's warehouse. */
  placeOf(_line?: GoodsLine): GoodsPlace {
    return this.form
  }

  /** Handles the batches of that warehouse. Undefined if lines of this document have no batch. */
  readonly batches: Batches | undefined = undefined
  override takeHeader(header: VoucherHeader): void {
    super.takeHeader(header)
    Object.assign(this.form, this.batches?.leftOut())
  }
  /** Loads the document. If it can be edited, also finds out whether its warehouse requires a batch in each line. */
  override async init(happening?: Happening): Promise<boolean> {
    const loaded = await super.init(happening)
    if (loaded) this.agreement?.open(this.tableData)
    if (loaded && !this.readonly) await this.batches?.knowsWarehouse()
    return loaded
  }

  /** Returns every warehouse in which a line has a location, and which of the line's fields hold that location. */
  protected sides(line?: GoodsLine): LocationSide[] {
    const { side = '', warehouseId, locationManage } = this.placeOf(line)
    return [{ label: '', title: side, warehouseId, locationManage }]
  }
  /** Whether lines have a location. Products that are only ordered or requested have none yet. */
  readonly hasLocations: boolean = true
  /** Returns the warehouses for which the user must choose the line's location: those with moving locations. */
  locationSides(line?: GoodsLine): LocationSide[] {
    return this.hasLocations ? this.sides(line).filter(side => hasMovingLocations(side.locationManage)) : []
  }

  // ---- products ----

  /** The filters of the product picker and of the lookup by code, in addition to the document's organisation and warehouse. */
  readonly searchForm: Parameters = { hasManageStock: true, noState: 'DISABLED,STOPSALE,STOPBUY', returnStock: true }

  /** The server path for looking up a code. */
  readonly goodsUrl: string = 'goods/goods/selectGoods'
  /** Decides whether the response to a lookup by code is a success. */
  protected readonly judged: Judged = bySuccess
  /** Returns the request parameters for looking up a code. */
  protected lookup(code: string): Parameters {
    return { word: code, keyword: code, 'page.pn': 1, ...this.lookupScope() }
  }
  /** Returns the parameters that limit the lookup: organisation, warehouse and number of results. */
  protected lookupScope(): Parameters {
    return { 'page.size': 10, ...this.place }
  }
  /** Returns the parameters that limit the product picker: organisation and warehouse. */
  pickerScope(): Parameters {
    return this.place
  }
  /** The document's organisation and warehouse. If a distribution centre is involved, also the centre and the store. */
  private get place(): Parameters {
    const { merchantId, centreId } = this.form
    return { orgId: merchantId, warehouseId: this.placeOf().warehouseId, ...(centreId && { merchantId, centreId }) }
  }
  /** The document type that the product picker sends, if the server offers different products for each type. Empty otherwise. */
  readonly pickerType: string = this.voucherType
  /** Returns additional props for the product picker. */
  pickerOptions(): Record<string, unknown> {
    return {}
  }

  /** The prices from the source documents of this document. Undefined if it can't have source documents with prices. */
  readonly agreement: Agreement | undefined = undefined

  /** Creates the popup that adds or edits a line. */
  abstract control(operation: LineOperation): LinePopup

  /** Returns the price of a new line for this product, before the user types or chooses anything. */
  startingPrice(item: GoodsLine): Numeric {
    const popup = this.control({ item, type: 'add', index: -1 })
    popup.start()
    return popup.goodMsg.price
  }

  /** Whether the line popup may open for a picked product or a tapped line. If not, tells the user why. */
  protected async checkGoods(_operation: LineOperation): Promise<boolean> {
    return true
  }
  /** Returns the values with which a new line starts. */
  protected controlGoodBefore(operation: LineOperation): GoodsLine {
    return operation.item
  }
  /** Whether a code is looked up only in the lines that the document already has, not in the catalogue. */
  get inDocument(): boolean {
    return false
  }
  /** Whether the button for the product picker is hidden. */
  get hidesPicker(): boolean {
    return this.inDocument
  }
  /** Whether the set of lines is fixed: the user enters quantities and prices, but can't add or delete lines. */
  readonly hasGivenLines: boolean = false
  /** Whether the scan field and the buttons beside it are hidden. */
  get hidesScanner(): boolean {
    return this.hasGivenLines
  }
  /** The text of the button that adds lines which aren't products, such as brands. Empty if the lines are products. */
  get pickLabel(): string {
    return ''
  }
  lineButton(_line: GoodsLine): { text: string; run: () => unknown } | undefined {
    return undefined
  }
  mayDelete(_line: GoodsLine): boolean {
    return !this.hasGivenLines
  }

  /** Whether the document already has a line for this product in the same package. */
  isReport(goods: GoodsLine): boolean {
    return this.tableData.some(line => isSameGoods(line, goods))
  }

  protected async mayRepeat(goods: GoodsLine, _scanned = false): Promise<boolean> {
    return !this.isReport(goods) || ask('当前商品已存在,您确定要添加吗?')
  }

  /**
   * The word before "quantity" in the question about lines that have none, such as 采购 (purchased). If it's empty, the editor treats
   * lines without a quantity like all others.
   */
  readonly zeroTitle: string = ''
  /** Whether the user still has to enter a line's quantity. */
  protected waits(line: GoodsLine): boolean {
    return !this.counted(line)
  }
  /**
   * Returns the index of the line to open for a scanned or picked product, or -1 for a new line. A line that still needs its quantity,
   * such as one from an order, is opened before the same product gets a second line.
   */
  protected lineOf(goods: GoodsLine): number {
    return this.zeroTitle ? this.tableData.findIndex(line => isSameGoods(line, goods) && this.waits(line)) : -1
  }
  private openingOf(item: GoodsLine): LineOperation {
    const index = this.lineOf(item)
    return index < 0 ? { item, type: 'add', index } : { item: this.tableData[index]!, type: 'edit', index }
  }

  /** Whether the line popup opens for a product in the picker. If not, the picker stays open. */
  async mayAdd(item: GoodsLine): Promise<boolean> {
    if (this.lineOf(item) >= 0) return true
    return (await this.checkGoods({ item, type: 'add', index: -1 })) && this.mayRepeat(item)
  }

  /** Opens the popup of a tapped line, unless the line can't be edited now. */
  async operateGoods(operation: LineOperation): Promise<void> {
    if (this.mayEdit() && (await this.checkGoods(operation))) await this.toControl(operation)
  }

  async toControl(operation: LineOperation): Promise<void> {
    const item = operation.index < 0 ? this.controlGoodBefore(operation) : operation.item
    await open(ControlGood, { popup: this.control({ ...operation, item }) })
  }

  /** Lets the user pick a product from the catalogue, and opens the line popup for it. */
  async selectGoods(): Promise<void> {
    if (!this.mayEdit()) return
    const { supplierId: orderSupplierId, supplierName: orderSupplierName } = this.form
    const item = await open(SelectGoods, {
      formType: this.pickerType,
      merchantId: this.form.merchantId,
      tableMap: Object.fromEntries(this.tableData.filter(line => line.no).map(line => [line.no, line.name])),
      searchForm: { orderSupplierId, orderSupplierName, ...this.pickerScope(), ...this.searchForm },
      accept: row => this.mayAdd(row),
      stock: this.placeOf().side === 'centre' ? 'centreStockCount' : 'stockCount',
      ...this.pickerOptions(),
    })
    if (item) await this.toControl(this.picked(item))
  }

  /** Returns the line to open for a picked product. */
  protected picked(item: GoodsLine): LineOperation {
    return this.openingOf(item)
  }

  protected readonly scanned = new CodeQueue(
    async code => {
      if (this.left || this.readonly || this.hasEntry) return false
      await this.getScanGoods(code)
      return true
    },
    () => this.submitLoading && !this.left,
    () => (this.readonly ? '单据已不能修改，' : ''),
  )

  /** Adds a scanned or typed code to the queue. Without a code, opens the camera to scan one. */
  async scanGoods(typed?: string): Promise<void> {
    if (!this.mayEdit() && !this.submitLoading) return
    const code = typed ?? (await scanCode())
    if (code) await this.scanned.add(code)
  }

  /**
   * Opens the line that a code belongs to. Returns false if there is none. If several lines have that product or code, opens the first
   * one that still needs its quantity.
   */
  protected async openListed(code: string): Promise<boolean> {
    const named = bestMatch(this.tableData, code)
    const goods = this.tableData[named]
    if (!goods) return false
    const isMeant = (line: GoodsLine) => isNamed(line, code) || isSameGoods(line, goods)
    const waiting = this.tableData.findIndex(line => this.waits(line) && isMeant(line))
    const index = waiting < 0 ? named : waiting
    const item = this.tableData[index]!
    await this.operateGoods({ item, type: 'edit', index, again: !this.waits(item) })
    return true
  }

  /** Looks up a code, in the document's lines or in the catalogue, and opens the line popup for the product. */
  async getScanGoods(code: string): Promise<void> {
    if (!code) return
    if (this.inDocument) {
      if (!(await this.openListed(code))) this.scanned.miss('未查询到商品', code)
      return
    }
    const query = { ...this.lookup(code), ...this.searchForm }
    const request = () => this.judged($http.get<{ content?: GoodsLine[] }>(this.goodsUrl, query))
    // A lost response counts as a failed lookup. `reply` is undefined only if the user has cancelled.
    const reply = await reading('加载中', async () => (await settled(request())) ?? {})
    if (!reply || this.left) return
    if (!isDone(reply)) return this.takeUnknown(code)
    const rows = contentOf(reply)?.content ?? []
    // One or two digits are probably a quantity, typed after an unknown code. Many codes contain them, so accept only an exact match.
    const isShort = /^\d{1,2}$/.test(code)
    const found = isShort ? rows.find(row => isNamed(row, code)) : rows[Math.max(0, bestMatch(rows, code))]
    await this.takeFound(found, code)
  }

  /** Handles a code whose lookup has failed. */
  protected async takeUnknown(code: string): Promise<void> {
    this.scanned.miss('查询失败', code)
  }

  /** Opens the line popup for the product that a lookup has found, or reports that there is none. */
  protected async takeFound(item: GoodsLine | undefined, code: string): Promise<void> {
    if (!item) return this.scanned.miss('未查询到商品', code)
    const opening = this.openingOf(item)
    const again = this.scanned.isScanned && opening.index >= 0 && !this.waits(opening.item)
    if (opening.index >= 0 || (await this.mayRepeat(item, true))) await this.toControl({ ...opening, again })
  }

  /** Returns the reason why a finished line can't be stored, if there is one. */
  protected refuseLine(_line: GoodsLine): string | undefined {
    return undefined
  }

  /** Stores the finished line of a popup. Returns false if that isn't possible: the popup then stays open with the typed values. */
  async confirmEdit(line: GoodsLine, index: number): Promise<boolean> {
    const refusal = this.refuseLine(line)
    if (refusal) {
      toast(refusal)
      return false
    }
    // Lines without a quantity don't occupy a location yet.
    const there = this.tableData.filter(other => this.counted(other))
    const scanned = this.hidesScanner ? undefined : this.scanned
    const placed = await confirmLocation(there, line, this.locationSides(line), scanned)
    if (placed) this.editGood(index, placed)
    return placed !== undefined
  }

  /** Stores a line: a new one at the end, an edited one in its place. */
  editGood(index: number, line: GoodsLine): void {
    const lines = [...this.tableData]
    lines[index < 0 ? lines.length : index] = line
    this.tableData = lines
    this.edited()
  }

  /**
   * Returns the question before a line is deleted. A setting decides whether to ask, but the user is always asked if they couldn't add
   * the line again by a scan or with the picker.
   */
  protected deleteQuestion(line: GoodsLine): string | undefined {
    const isFinal = this.hasGivenLines || (this.inDocument && this.hidesPicker)
    return isFinal || this.settingForm.orderDelGoodsTip ? `${line.name}：是否确定要删除此商品吗?` : undefined
  }

  async deleteOne(line: GoodsLine): Promise<void> {
    if (this.readonly) return
    const question = this.deleteQuestion(line)
    if (question && !(await ask(question, { danger: true }))) return
    this.tableData = this.tableData.filter(other => other !== line)
    moved()
    this.edited()
  }

  // ---- lines and totals on the screen ----

  /** The number of rows that each line reserves for its notes. */
  get noteLines(): number {
    return (this.locationSides().length > 0 ? 1 : 0) + (this.batches?.tells() ? 1 : 0)
  }
  /** The height of each line on the screen, in design units. */
  get rowHeight(): number {
    return 160 + 38 * this.noteLines
  }
  /** Returns the quantity of a line, as totals and checks use it. */
  protected readonly counted = countOf
  /** Returns the amount of a line, as the list and the totals show it. */
  protected readonly worth = lineAmount
  /** Returns a line's values for the three columns. */
  lineFigures(line: GoodsLine): readonly [string, string, string] {
    const kind = this.priceKind(line)
    return [countFormat(line.count), priceFormat(line.price, kind), amountFormat(this.worth(line), kind)]
  }
  /** Returns the small text beside the quantity: the unit, the package size, and the number of free items, which is shown only here. */
  lineUnit({ unit = '', ratio, giftCount }: GoodsLine): string {
    const held = toNumber(ratio) ? `(${toNumber(ratio)})` : ''
    const given = toNumber(giftCount) ? `[${countFormat(giftCount)}]` : ''
    return unit + held + given
  }
  /** Whether the second and third column need more width. */
  readonly hasLongFigures: boolean = false
  /** Returns further rows of values for the three columns. */
  moreFigures(_line: GoodsLine): readonly (readonly [string, string, string])[] {
    return []
  }
  /** Returns what identifies the product: its number, barcode and specification. */
  lineIds({ no, code, goodsSpec }: GoodsLine): string[] {
    return [no ?? '', code || '无条码', goodsSpec ?? ''].filter(Boolean)
  }
  /** Whether products with a shelf life show their production date beside the location. */
  readonly showsDate: boolean = false
  /** Returns the notes below a line's values, row by row: location and production date, then the batch. */
  lineNotes(line: GoodsLine): Note[][] {
    const notes = this.locationSides(line).map(({ label, title, saveTitle = title }) => ({
      label: label || '库位',
      text: line[locationField(saveTitle, 'locationName')] || line[locationField(title, 'locationName')] || '--',
    }))
    if (notes.length > 0 && this.showsDate && toNumber(line.qualityPeriod) > 0) {
      notes.push({ label: '生产日期', text: line.productTime || '--' })
    }
    return [notes, this.batches?.tells(line) ? this.batches.notes(line) : []].filter(row => row.length > 0)
  }
  /** Returns the CSS class for a line's colour: it shows whether the quantity matches the source document's, or marks a refund. */
  lineTone(_line: GoodsLine): Tone | 'refund' | '' {
    return ''
  }
  private readonly counts = runningSum<GoodsLine>(line => this.counted(line))
  private readonly amounts = runningSum<GoodsLine>(line => this.worth(line))
  get totalCount(): number {
    return this.counts(this.tableData)
  }
  get totalAmount(): number {
    return this.amounts(this.tableData)
  }
  /** The labels of the total quantity and the total amount. A total without a label isn't shown. */
  readonly totalLabels: readonly [count?: string, amount?: string] = ['数量', '金额']
  get totals(): Note[] {
    const [count, amount] = this.totalLabels
    return [
      ...(count ? [{ label: count, text: countFormat(this.totalCount) }] : []),
      ...(amount ? [{ label: amount, text: amountFormat(this.totalAmount, this.priceKind()) }] : []),
    ]
  }
}
