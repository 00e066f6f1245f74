import { $http, type Parameters, settled } from '@/common/http'
import { countFormat, money, priceFormat, toNumber } from '@/common/number-format'
import { hasPermission } from '@/common/session'
import {
  type Action,
  type ExceptionDetails,
  type ExceptionRow,
  type GoodsLine,
  keyOf,
  type LineOperation,
  type LocationSide,
  type Place,
  type VoucherHeader,
  type VoucherSaveBody,
  type VoucherSettings,
} from '@/common/voucher'
import ControlGood from '@/components/ControlGood.vue'
import DkCkOdGoods from '@/components/DkCkOdGoods.vue'
import GoodsNoCount from '@/components/GoodsNoCount.vue'
import { SelectGoods } from '@/components/select-model'
import WarehouseLocation from '@/components/WarehouseLocation.vue'
import { ask, open } from '@/platform/dialogs'
import { back } from '@/platform/navigation'
import { masked, toast } from '@/platform/overlay'
import { scanCode } from '@/platform/scanner'
import { lineAmount, sum } from '@/rules/amounts'
import { hasMovingLocations, locationClash, locationField } from '@/rules/locations'
import type { ControlGoodMixin } from './control-good'
import type { HeaderRow } from './header-rows'
import { VoucherProtocol } from './voucher-protocol'

/** A header field that must be filled, and what is said when it isn't. */
export type Check = readonly [field: keyof VoucherHeader, message: string]

/** What a choice in the header changes, all at once, after a question where one is due. */
export interface Change {
  ask?: string | false
  header?: Partial<VoucherHeader>
  settings?: Partial<VoucherSettings>
  lines?: readonly GoodsLine[]
}

export interface MenuEntry {
  text: string
  run: () => unknown
}

/** A labelled text on a line's card or in the totals strip. */
export interface Note {
  label: string
  text: string
  /** Stands between the two in place of a colon. */
  icon?: string
  colour?: string
}

/**
 * The editor of a document with goods lines: a header, then the entry of goods. A family names its type, rows, checks
 * and lookup, and overrides what only it does differently.
 */
export abstract class DocumentEditMixin extends VoucherProtocol {
  /** "其他入库单" */
  abstract readonly title: string
  /** The family's folder, in front of every action in its permission codes: "otherIn". */
  abstract readonly permission: string
  abstract readonly headerRows: readonly HeaderRow[]
  /** What must be there before the goods are entered, and before a save, in the order in which it is asked for. */
  abstract readonly nextChecks: readonly Check[]
  abstract readonly saveChecks: readonly Check[]
  /** The heads over the lines: the goods, and the two figures at their right. */
  readonly titleList: readonly [string, string, string] = ['商品/数量', '单价', '小计金额']
  /** What the title bar says over the header, where that isn't the title. */
  readonly headerTitle: string = ''
  /** The next button of the header, and of one that is only read. */
  readonly nextLabel: string = '下一步：录入单据明细'
  readonly viewLabel: string = '查看单据明细'
  /** The buttons that save and approve. */
  readonly buttons: readonly [string, string] = ['保存单据', '审核单据']

  /** Whether the header is shown, or the goods. */
  hasEntry = true

  // ---- header ----

  /** Whether a header row's choice may open now; a refusal says why. */
  protected selectRowBefore(_row: HeaderRow): boolean {
    return true
  }

  /** The header fields that name the documents from which the lines were taken: they go when the lines go. */
  readonly sourceFields: readonly (keyof VoucherHeader)[] = []

  private choices = 0

  /** Lets the user choose a header row's value. An answer that a later choice has overtaken changes nothing. */
  async selectDkRow(row: HeaderRow): Promise<void> {
    if (this.readonly || !row.pick || !this.selectRowBefore(row)) return
    const choice = ++this.choices
    const change = await row.pick(this)
    if (change && choice === this.choices) await this.apply(change)
  }

  /** The only way in which a choice changes the document. */
  async apply(change: Change): Promise<boolean> {
    if (change.ask && !(await ask(change.ask))) return false
    if (change.lines?.length === 0) for (const field of this.sourceFields) Object.assign(this.form, { [field]: '' })
    if (change.header) Object.assign(this.form, change.header)
    if (change.settings) Object.assign(this.settingForm, change.settings)
    if (change.lines) this.tableData = change.lines
    this.edited()
    return true
  }

  private firstMissing(checks: readonly Check[]): string | undefined {
    return checks.find(([field]) => !this.form[field])?.[1]
  }

  /** Whether the goods may be entered; a refusal says why. */
  protected checkOrder(): boolean {
    // a document that is only read shows its lines whatever its header lacks
    const missing = this.readonly ? undefined : this.firstMissing(this.nextChecks)
    if (missing) toast(missing)
    return !missing
  }

  goAdd(): void {
    if (this.loading !== 'done' || !this.checkOrder()) return
    this.hasEntry = false
    this.showSearchBtn = false
  }

  // ---- leaving ----

  private async mayLeave(): Promise<boolean> {
    return this.state === '3' || this.loading !== 'done' || ask('是否确认返回?若没有保存则数据会被清空')
  }

  async goBack(): Promise<void> {
    if (!this.hasEntry) this.hasEntry = true
    else await this.toList()
  }

  async toList(): Promise<void> {
    if (await this.mayLeave()) back()
  }

  /** What the title bar's menu offers while the goods are entered. */
  menu(): MenuEntry[] {
    const entries: MenuEntry[] = []
    if (!this.readonly) entries.push({ text: '保存单据', run: () => this.saveOrder('NOAUDIT') })
    entries.push({ text: '返回单据', run: () => this.goBack() })
    if (this.searchable) {
      const text = this.showSearchBtn ? '关闭搜索' : '打开搜索'
      entries.push({ text, run: () => (this.showSearchBtn = !this.showSearchBtn) })
    }
    return [...entries, ...this.ownMenu(), { text: '返回列表', run: () => this.toList() }]
  }
  protected ownMenu(): MenuEntry[] {
    return []
  }

  /** Whether the menu offers a button with which goods are looked up by a code typed on the keypad. */
  get searchable(): boolean {
    return false
  }
  showSearchBtn = false

  // ---- where the goods lie ----

  /** The warehouse that a line's goods lie in, or are taken from; without a line, the document's own. */
  placeOf(_line?: GoodsLine): Place {
    return this.form
  }

  /** Whether a line has to name the batch that it takes from. */
  checkBatch(_line?: GoodsLine): boolean {
    return false
  }

  /** All warehouses that a line lies in, and the names under which it keeps its location in each. */
  protected sides(line?: GoodsLine): LocationSide[] {
    const { warehouseId, locationManage } = this.placeOf(line)
    return [{ label: '', title: '', warehouseId, locationManage }]
  }
  /** Those in which the line must name its location. */
  locationSides(line?: GoodsLine): LocationSide[] {
    return this.sides(line).filter(side => hasMovingLocations(side.locationManage))
  }

  // ---- goods ----

  /** What the goods picker and the lookup by code ask for, besides the document's own organisation and warehouse. */
  readonly searchForm: Parameters = { hasManageStock: true, noState: 'DISABLED,STOPSALE,STOPBUY', returnStock: true }

  /** What the lookup by code asks for. */
  protected lookup(code: string): Parameters {
    return { word: code, keyword: code, 'page.pn': 1, ...this.lookupScope() }
  }
  /** Where it searches, and how many rows it takes. */
  protected lookupScope(): Parameters {
    return { 'page.size': 10, orgId: this.form.merchantId, warehouseId: this.placeOf().warehouseId }
  }
  /** Where the goods picker searches. */
  pickerScope(): Parameters {
    return { orgId: this.form.merchantId, warehouseId: this.placeOf().warehouseId }
  }
  /** Further properties of the goods picker. */
  pickerOptions(): Record<string, unknown> {
    return {}
  }

  /** The popup that edits a line. */
  abstract control(operation: LineOperation): ControlGoodMixin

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
  /** Whether a line may be taken out. */
  mayDelete(_line: GoodsLine): boolean {
    return true
  }

  /** Whether the document already holds a goods. */
  isReport(goods: GoodsLine): boolean {
    return this.tableData.some(line => line.goodsId && line.goodsItemId === goods.goodsItemId)
  }

  protected async mayRepeat(goods: GoodsLine, _scanned = false): Promise<boolean> {
    return !this.isReport(goods) || ask('当前商品已存在,您确定要添加吗?')
  }

  /** Whether a goods of the picker becomes a line; the picker stays open when it doesn't. */
  async mayAdd(item: GoodsLine): Promise<boolean> {
    return (await this.checkGoods({ item, type: 'add', index: -1 })) && this.mayRepeat(item)
  }

  /** Opens a tapped line. */
  async operateGoods(operation: LineOperation): Promise<void> {
    if (!this.readonly && (await this.checkGoods(operation))) await this.toControl(operation)
  }

  async toControl(operation: LineOperation): Promise<void> {
    const item = operation.index < 0 ? this.controlGoodBefore(operation) : operation.item
    await open(ControlGood, { popup: this.control({ ...operation, item }) })
  }

  /** Lets the user choose a goods from the catalogue as a new line. */
  async selectGoods(): Promise<void> {
    const { supplierId: orderSupplierId, supplierName: orderSupplierName } = this.form
    const item = await open(SelectGoods, {
      formType: this.voucherType,
      merchantId: this.form.merchantId,
      tableMap: Object.fromEntries(this.tableData.filter(line => line.no).map(line => [line.no, line.name])),
      searchForm: { orderSupplierId, orderSupplierName, ...this.pickerScope(), ...this.searchForm },
      accept: row => this.mayAdd(row),
      ...this.pickerOptions(),
    })
    if (item) await this.toControl({ item, type: 'add', index: -1 })
  }

  private scanned: string[] = []
  private scanning = false

  /** Takes a scanned or typed code, or opens the camera for one. Codes that follow quickly wait for their turn. */
  async scanGoods(typed?: string): Promise<void> {
    if (this.readonly) return
    const code = typed ?? (await scanCode().catch(() => toast('扫描失败')))
    if (!code) return
    this.scanned.push(code.trim())
    if (this.scanning) return
    this.scanning = true
    try {
      while (this.scanned.length > 0) await this.getScanGoods(this.scanned.shift() ?? '')
    } finally {
      this.scanning = false
      this.scanned = []
    }
  }

  /** Looks a code up and opens the goods as a new line. */
  async getScanGoods(code: string): Promise<void> {
    if (!code) return
    if (this.inDocument) {
      const index = bestMatch(this.tableData, code)
      const item = this.tableData[index]
      if (item) await this.operateGoods({ item, type: 'edit', index })
      else toast('未查询到商品')
      return
    }
    const query = { ...this.lookup(code), ...this.searchForm }
    const reply = await settled(
      masked('加载中', () => $http.get<{ content?: GoodsLine[] }>('goods/goods/selectGoods', query)),
    )
    if (this.hasEntry) return
    if (!reply?.success) {
      toast('查询失败')
      return
    }
    const rows = reply.content?.content ?? []
    const item = rows[Math.max(0, bestMatch(rows, code))]
    if (!item) toast('未查询到商品')
    else if (await this.mayRepeat(item, true)) await this.toControl({ item, type: 'add', index: -1 })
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
    const placed = await this.confirmLocation(line, index)
    if (placed) this.editGood(index, placed)
    return placed !== undefined
  }

  /** Asks for a line's storage locations where its warehouses need them. One location serves one goods only. */
  private async confirmLocation(line: GoodsLine, index: number): Promise<GoodsLine | undefined> {
    const sides = this.locationSides(line)
    if (sides.length === 0) return line
    let placed: GoodsLine | undefined = line
    for (;;) {
      placed = await open(WarehouseLocation, { line: placed, sides })
      if (!placed) return undefined
      const taken = sides
        .map(({ title, saveTitle = title }) => ({
          name: placed?.[locationField(saveTitle, 'locationName')],
          by: locationClash(this.tableData, placed as GoodsLine, index, saveTitle),
        }))
        .find(side => side.by)
      if (!taken) return placed
      toast(`库位【${taken.name}】已被商品【${taken.by?.name}】选择，请重新选择`, 3000)
    }
  }

  /** Stores a line: a new one at the end, an edited one in its place. */
  editGood(index: number, line: GoodsLine): void {
    const lines = [...this.tableData]
    lines[index < 0 ? lines.length : index] = line
    this.tableData = lines
    this.edited()
  }

  async deleteOne(line: GoodsLine): Promise<void> {
    if (this.readonly) return
    if (this.settingForm.orderDelGoodsTip && !(await ask(`${line.name}：是否确定要删除此商品吗?`))) return
    this.tableData = this.tableData.filter(other => other !== line)
    this.edited()
  }

  // ---- lines and totals on the screen ----

  /** How many lines of notes each line's card has room for. */
  get noteLines(): number {
    return this.locationSides().length > 0 ? 1 : 0
  }
  /** The height of a line's card, in design units. */
  get rowHeight(): number {
    return 160 + 38 * this.noteLines
  }
  /** A line's three figures, under the heads. */
  lineFigures(line: GoodsLine): readonly [string, string, string] {
    return [countFormat(line.count), priceFormat(line.price), money(lineAmount(line))]
  }
  /** What stands small beside the first figure. */
  lineUnit({ unit = '', ratio }: GoodsLine): string {
    return toNumber(ratio) ? `${unit}(${countFormat(ratio)})` : unit
  }
  /** Two more figures beneath the last two, where their heads stand for more than one. */
  moreFigures(_line: GoodsLine): readonly [string, string] | undefined {
    return undefined
  }
  /** What a line's card says beneath the goods, line by line. */
  lineNotes(line: GoodsLine): Note[][] {
    const locations = this.locationSides(line).map(({ label, title }) => ({
      label: label || '库位',
      text: line[locationField(title, 'locationName')] || '--',
    }))
    return locations.length > 0 ? [locations] : []
  }
  /** Marks a line whose quantity is off its source document's. */
  lineTone(_line: GoodsLine): 'missing' | 'differs' | '' {
    return ''
  }
  get totalCount(): number {
    return sum(this.tableData, line => toNumber(line.count))
  }
  get totalAmount(): number {
    return sum(this.tableData, lineAmount)
  }
  get totals(): Note[] {
    return [
      { label: '数量', text: countFormat(this.totalCount) },
      { label: '金额', text: money(this.totalAmount) },
    ]
  }

  // ---- saving ----

  /** The word for a quantity in the question about lines without one; empty when such lines are simply sent. */
  readonly zeroTitle: string = ''
  protected isZero(line: GoodsLine): boolean {
    return toNumber(line.count) <= 0
  }
  /** The lines without a quantity that the user is asked about. */
  protected zeroLines(lines: readonly GoodsLine[], _action: Action): GoodsLine[] {
    return this.zeroTitle ? lines.filter(line => this.isZero(line)) : []
  }
  /** What is said of a document without lines. */
  protected readonly noLines: string = '请录入商品'

  /** What the family's save sends in its header beyond the header itself. */
  protected extras(): Partial<VoucherHeader> {
    return {}
  }
  /** The lines as they are sent. */
  protected sentLines(): readonly GoodsLine[] {
    return this.tableData
  }
  /** What is wrong with a line that is to be saved. */
  protected refuseSave(_line: GoodsLine): string | undefined {
    return undefined
  }
  /** Questions of the family about a document that is ready to go. */
  protected async confirmSave(_body: VoucherSaveBody, _action: Action): Promise<boolean> {
    return true
  }

  may(action: string): boolean {
    return hasPermission(`${this.permission}:${action}`)
  }

  /** Saves the document, or approves it as it was last saved. */
  async saveOrder(action: Action): Promise<void> {
    if (!this.maySubmit()) return
    const refusal =
      this.firstMissing(this.saveChecks) ??
      (this.tableData.length === 0 ? this.noLines : undefined) ??
      firstOf(this.tableData, line => this.refuseSave(line))
    if (refusal) {
      toast(refusal, 3000)
      return
    }
    this.submitLoading = true
    try {
      const body = this.compose(action)
      if (!(await this.confirmSave(body, action))) return
      const zero = this.zeroLines(body.details, action)
      if (zero.length > 0 && !(await this.dropZeroLines(body, zero, action))) return
      await this.mulitiAudit(body, action)
    } finally {
      this.submitLoading = false
    }
  }

  private compose(action: Action): VoucherSaveBody {
    const { costList } = this.settingForm
    return {
      voucher: { ...this.form, ...(costList && { costDetails: costList }), state: action, ...this.extras() },
      details: this.sentLines().map(line =>
        line.goodsType && typeof line.goodsType === 'object' ? { ...line, goodsType: keyOf(line.goodsType) } : line,
      ),
      voucherType: this.voucherType,
    }
  }

  /** Takes lines without a quantity out, if the user agrees. On the way to an audit the rest is saved first. */
  private async dropZeroLines(body: VoucherSaveBody, zero: GoodsLine[], action: Action): Promise<boolean> {
    if (!(await open(GoodsNoCount, { tableData: zero, title: this.zeroTitle }))) return false
    const dropped = new Set(zero)
    body.details = body.details.filter(line => !dropped.has(line))
    this.tableData = this.tableData.filter(line => !this.isZero(line))
    this.edited()
    if (body.details.length === 0) {
      toast('清除后商品明细为空')
      return false
    }
    return action === 'NOAUDIT' || this.save({ ...body, voucher: { ...body.voucher, state: 'NOAUDIT' } })
  }

  // ---- goods that have changed since they were entered ----

  /** Whether the user may put exceptional goods right, or only look at them. */
  readonly authorityClean: boolean = true

  protected async showExceptions(changeData: ExceptionDetails): Promise<void> {
    const { authorityClean } = this
    const invalid = await open(DkCkOdGoods, { changeData, authorityClean, apply: rows => this.application(rows) })
    if (invalid) this.deleteError(invalid.goods)
    else if (!authorityClean) {
      this.show = true
      this.state = '3'
    }
  }

  /** Gives every line of a goods its new master data. */
  private application(rows: readonly ExceptionRow[]): void {
    const current = new Map(rows.map(row => [String(row.id), row]))
    this.tableData = this.tableData.map(line => {
      const row = current.get(String(line.goodsId))
      if (!row) return line
      const { no, code, name, goodsSpec, unit } = row
      return { ...line, no, code, name, goodsSpec, unit }
    })
    this.edited()
    toast('应用成功')
  }

  private deleteError(ids: readonly string[]): void {
    const invalid = new Set(ids.map(String))
    this.tableData = this.tableData.filter(line => !invalid.has(String(line.goodsId)))
    this.hasEntry = false
    this.edited()
    toast('清除成功')
  }
}

/** The row that a code names exactly, else the first that contains it. */
export function bestMatch(rows: readonly GoodsLine[], code: string): number {
  const exact = rows.findIndex(row => row.code === code || row.no === code)
  return exact >= 0 ? exact : rows.findIndex(row => row.code?.includes(code) || row.no?.includes(code))
}

function firstOf<T, R>(items: readonly T[], find: (item: T) => R | undefined): R | undefined {
  for (const item of items) {
    const found = find(item)
    if (found !== undefined) return found
  }
  return undefined
}
