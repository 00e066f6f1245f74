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

/** Whether a line holds these goods, in the same package. */
export const isSameGoods = (line: GoodsLine, { goodsItemId }: GoodsLine): boolean =>
  Boolean(line.goodsId) && sameId(line.goodsItemId, goodsItemId)

/** The entry of a document's goods: how they are found, become lines, and look on the screen. */
export abstract class GoodsEntry extends VoucherProtocol {
  /** True while the header is shown, false while the goods are entered. */
  hasEntry = true
  /** What a line stands for, when they are counted. */
  readonly lineWord: string = '商品'
  /** The heads over the lines: the goods, and the two figures at their right. */
  readonly titleList: readonly [string, string, string] = ['商品/数量', '单价', '小计金额']

  // ---- where the goods lie ----

  /** The warehouse that a line's goods lie in, or are taken from; without a line, the document's own. */
  placeOf(_line?: GoodsLine): GoodsPlace {
    return this.form
  }

  /** The batches of that warehouse, where lines name one. */
  readonly batches: Batches | undefined = undefined
  override takeHeader(header: VoucherHeader): void {
    super.takeHeader(header)
    Object.assign(this.form, this.batches?.leftOut())
  }
  /** Who edits the document is asked for batches wherever its warehouse wants them. */
  override async init(happening?: Happening): Promise<boolean> {
    const loaded = await super.init(happening)
    if (loaded) this.agreement?.open(this.tableData)
    if (loaded && !this.readonly) await this.batches?.knowsWarehouse()
    return loaded
  }

  /** All warehouses that a line lies in, and the names under which it keeps its location in each. */
  protected sides(line?: GoodsLine): LocationSide[] {
    const { side = '', warehouseId, locationManage } = this.placeOf(line)
    return [{ label: '', title: side, warehouseId, locationManage }]
  }
  /** Whether lines say where their goods lie: what is only ordered or asked for lies nowhere yet. */
  readonly hasLocations: boolean = true
  /** Those in which the line must name its location. */
  locationSides(line?: GoodsLine): LocationSide[] {
    return this.hasLocations ? this.sides(line).filter(side => hasMovingLocations(side.locationManage)) : []
  }

  // ---- goods ----

  /** What the goods picker and the lookup by code ask for, besides the document's own organisation and warehouse. */
  readonly searchForm: Parameters = { hasManageStock: true, noState: 'DISABLED,STOPSALE,STOPBUY', returnStock: true }

  /** Where a code is looked up. */
  readonly goodsUrl: string = 'goods/goods/selectGoods'
  /** How the reply to a lookup by code is judged. */
  protected readonly judged: Judged = bySuccess
  /** What the lookup by code asks for. */
  protected lookup(code: string): Parameters {
    return { word: code, keyword: code, 'page.pn': 1, ...this.lookupScope() }
  }
  /** Where it searches, and how many rows it takes. */
  protected lookupScope(): Parameters {
    return { 'page.size': 10, ...this.place }
  }
  /** Where the goods picker searches. */
  pickerScope(): Parameters {
    return this.place
  }
  /** The document's organisation and warehouse. A store that deals with a centre is named beside it. */
  private get place(): Parameters {
    const { merchantId, centreId } = this.form
    return { orgId: merchantId, warehouseId: this.placeOf().warehouseId, ...(centreId && { merchantId, centreId }) }
  }
  /** The kind of document that the goods picker says it chooses for, where the goods that it offers depend on it. */
  readonly pickerType: string = this.voucherType
  /** Further properties of the goods picker. */
  pickerOptions(): Record<string, unknown> {
    return {}
  }

  /** What goods cost by the documents that this one is made from, where they say it. */
  readonly agreement: Agreement | undefined = undefined

  /** The popup that edits a line. */
  abstract control(operation: LineOperation): LinePopup

  /** What a goods costs before anybody has typed or chosen anything for it. */
  startingPrice(item: GoodsLine): Numeric {
    const popup = this.control({ item, type: 'add', index: -1 })
    popup.start()
    return popup.goodMsg.price
  }

  /** Whether a goods from the picker, or a tapped line, may open; a refusal says why. */
  protected async checkGoods(_operation: LineOperation): Promise<boolean> {
    return true
  }
  /** What a new line starts with. */
  protected controlGoodBefore(operation: LineOperation): GoodsLine {
    return operation.item
  }
  /** Whether goods can only be found among the lines that the document already has. */
  get inDocument(): boolean {
    return false
  }
  /** Whether the goods picker is out of reach. */
  get hidesPicker(): boolean {
    return this.inDocument
  }
  /** Whether the lines are given: none is added or taken out, only their figures are entered. */
  readonly hasGivenLines: boolean = false
  /** Whether no goods can be entered. */
  get hidesScanner(): boolean {
    return this.hasGivenLines
  }
  /** The button by which lines are chosen, where they are no goods. */
  get pickLabel(): string {
    return ''
  }
  /** A further button on a line's card. */
  lineButton(_line: GoodsLine): { text: string; run: () => unknown } | undefined {
    return undefined
  }
  /** Whether a line may be taken out. */
  mayDelete(_line: GoodsLine): boolean {
    return !this.hasGivenLines
  }

  /** Whether the document already holds a goods. */
  isReport(goods: GoodsLine): boolean {
    return this.tableData.some(line => isSameGoods(line, goods))
  }

  protected async mayRepeat(goods: GoodsLine, _scanned = false): Promise<boolean> {
    return !this.isReport(goods) || ask('当前商品已存在,您确定要添加吗?')
  }

  /** The word for a quantity in the question about lines without one; empty where lines don't wait for theirs. */
  readonly zeroTitle: string = ''
  /** Whether a line still waits for its quantity. */
  protected waits(line: GoodsLine): boolean {
    return !this.counted(line)
  }
  /** The line that goods go on with, scanned or picked: what was ordered, fetched or noted down gets its quantity first. */
  protected lineOf(goods: GoodsLine): number {
    return this.zeroTitle ? this.tableData.findIndex(line => isSameGoods(line, goods) && this.waits(line)) : -1
  }
  private openingOf(item: GoodsLine): LineOperation {
    const index = this.lineOf(item)
    return index < 0 ? { item, type: 'add', index } : { item: this.tableData[index]!, type: 'edit', index }
  }

  /** Whether a goods of the picker opens; the picker stays there when it doesn't. */
  async mayAdd(item: GoodsLine): Promise<boolean> {
    if (this.lineOf(item) >= 0) return true
    return (await this.checkGoods({ item, type: 'add', index: -1 })) && this.mayRepeat(item)
  }

  /** Opens a tapped line. */
  async operateGoods(operation: LineOperation): Promise<void> {
    if (this.mayEdit() && (await this.checkGoods(operation))) await this.toControl(operation)
  }

  async toControl(operation: LineOperation): Promise<void> {
    const item = operation.index < 0 ? this.controlGoodBefore(operation) : operation.item
    await open(ControlGood, { popup: this.control({ ...operation, item }) })
  }

  /** Lets the user choose a goods from the catalogue as a new line. */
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

  /** What a goods of the picker opens. */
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

  /** Takes a scanned or typed code, or opens the camera for one. */
  async scanGoods(typed?: string): Promise<void> {
    if (!this.mayEdit() && !this.submitLoading) return
    const code = typed ?? (await scanCode())
    if (code) await this.scanned.add(code)
  }

  /**
   * Opens the goods that a code names; false when the document has none. Where several lines hold them, or bear that number, the
   * first that still waits for its quantity comes before those that have one.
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

  /** Looks a code up and opens the goods as a new line. */
  async getScanGoods(code: string): Promise<void> {
    if (!code) return
    if (this.inDocument) {
      if (!(await this.openListed(code))) this.scanned.miss('未查询到商品', code)
      return
    }
    const query = { ...this.lookup(code), ...this.searchForm }
    const request = () => this.judged($http.get<{ content?: GoodsLine[] }>(this.goodsUrl, query))
    // a lost reply is a failed one; there is none only where the user has given it up
    const reply = await reading('加载中', async () => (await settled(request())) ?? {})
    if (!reply || this.left) return
    if (!isDone(reply)) return this.takeUnknown(code)
    const rows = contentOf(reply)?.content ?? []
    // one or two digits are a quantity that was typed after an unknown code, and stand in many others
    const isShort = /^\d{1,2}$/.test(code)
    const found = isShort ? rows.find(row => isNamed(row, code)) : rows[Math.max(0, bestMatch(rows, code))]
    await this.takeFound(found, code)
  }

  /** What the catalogue has for a code couldn't be learned. */
  protected async takeUnknown(code: string): Promise<void> {
    this.scanned.miss('查询失败', code)
  }

  /** Opens what the catalogue has for a code. */
  protected async takeFound(item: GoodsLine | undefined, code: string): Promise<void> {
    if (!item) return this.scanned.miss('未查询到商品', code)
    const opening = this.openingOf(item)
    const again = this.scanned.isScanned && opening.index >= 0 && !this.waits(opening.item)
    if (opening.index >= 0 || (await this.mayRepeat(item, true))) await this.toControl({ ...opening, again })
  }

  /** What keeps a finished line from being stored. */
  protected refuseLine(_line: GoodsLine): string | undefined {
    return undefined
  }

  /** Takes a finished line back from its popup; false leaves the popup open with what was typed. */
  async confirmEdit(line: GoodsLine, index: number): Promise<boolean> {
    const refusal = this.refuseLine(line)
    if (refusal) {
      toast(refusal)
      return false
    }
    // what hasn't come lies nowhere yet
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

  /** What is asked before a line is taken out: always, where neither a code nor the picker brings it back. */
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

  /** How many lines of notes each line's card has room for. */
  get noteLines(): number {
    return (this.locationSides().length > 0 ? 1 : 0) + (this.batches?.tells() ? 1 : 0)
  }
  /** The height of a line's card, in design units. */
  get rowHeight(): number {
    return 160 + 38 * this.noteLines
  }
  /** How many a line counts for, and what it costs. */
  protected readonly counted = countOf
  protected readonly worth = lineAmount
  /** A line's three figures, under the heads. */
  lineFigures(line: GoodsLine): readonly [string, string, string] {
    const kind = this.priceKind(line)
    return [countFormat(line.count), priceFormat(line.price, kind), amountFormat(this.worth(line), kind)]
  }
  /** What stands small beside the first figure; how many are given stands nowhere else. */
  lineUnit({ unit = '', ratio, giftCount }: GoodsLine): string {
    const held = toNumber(ratio) ? `(${toNumber(ratio)})` : ''
    const given = toNumber(giftCount) ? `[${countFormat(giftCount)}]` : ''
    return unit + held + given
  }
  /** Whether the two figures at the right are long ones. */
  readonly hasLongFigures: boolean = false
  /** More rows of figures beneath, where the heads stand for more than one. */
  moreFigures(_line: GoodsLine): readonly (readonly [string, string, string])[] {
    return []
  }
  /** By what a goods is told from others. */
  lineIds({ no, code, goodsSpec }: GoodsLine): string[] {
    return [no ?? '', code || '无条码', goodsSpec ?? ''].filter(Boolean)
  }
  /** Whether goods with a shelf life say beside their location when they were made. */
  readonly showsDate: boolean = false
  /** What a line's card says beneath the goods, line by line. */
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
  /** Marks a line by how far its source document's quantity has been met, or as money that goes back. */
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
  /** What the totals call the quantity and the amount, as far as they tell them. */
  readonly totalLabels: readonly [count?: string, amount?: string] = ['数量', '金额']
  get totals(): Note[] {
    const [count, amount] = this.totalLabels
    return [
      ...(count ? [{ label: count, text: countFormat(this.totalCount) }] : []),
      ...(amount ? [{ label: amount, text: amountFormat(this.totalAmount, this.priceKind()) }] : []),
    ]
  }
}
