import { DateHelper, today } from '@/common/date-helper'
import { type Numeric, toNumber } from '@/common/number-format'
import { hasPermission } from '@/common/session'
import { valueKey } from '@/common/values'
import {
  type Action,
  type GoodsLine,
  keyOf,
  type LineOperation,
  type VoucherHeader,
  type VoucherSaveBody,
  type VoucherSettings,
} from '@/common/voucher'
import GoodsNoCount from '@/documents/goods/GoodsNoCount.vue'
import { ASK_TO_LEAVE, tellKept } from '@/forms/edit'
import { isHeld, lacking, rowFor } from '@/forms/form-row'
import { ask, isOverlaid, open } from '@/platform/dialogs'
import { back, functionOf } from '@/platform/navigation'
import { toast, toastFailure } from '@/platform/overlay'
import { Exceptions } from './exceptions'
import { GoodsEntry } from './goods-entry'
import type { HeaderRow } from './header-rows'

/**
 * A header field that must be filled, or anything else that must hold, and what is said when it doesn't. The user is led to
 * the field, or to the one that is named at the end.
 */
export type Check = readonly [test: keyof VoucherHeader | (() => boolean), message: string, field?: string]

/** A field of a line that says how many or how much. */
type Figure = { [Field in keyof GoodsLine]-?: Numeric extends GoodsLine[Field] ? Field : never }[keyof GoodsLine]

/** What a choice in the header changes, all at once, after a question where one is due. */
export interface Change {
  ask?: string | false
  header?: Partial<VoucherHeader>
  settings?: Partial<VoucherSettings>
  lines?: readonly GoodsLine[]
  /** Whether the document's lines are lost by it: the question is red then. By default they are where `lines` is empty. */
  danger?: boolean
  /** The header's field that knows what was chosen, where the row names it. */
  known?: HeaderRow['known']
}

export interface MenuEntry {
  text: string
  run: () => unknown
}

/** A button at the foot of the header or of the goods' entry. */
export interface BarButton extends MenuEntry {
  main?: boolean
  off?: boolean
  /** Tells whoever taps it while it is off what it waits for. */
  waits?: () => void
}

const marks: Record<string, readonly [text: string, colour: string]> = {
  NOAUDIT: ['未审核', 'var(--text-soft)'],
  AUDIT: ['已审核', 'var(--approved)'],
  ZUOFEI: ['已作废', 'var(--danger)'],
  REVIEW: ['审核中', 'var(--busy)'],
}

/**
 * The editor of a document with goods lines: a header, then the entry of goods. A family names its rows, checks and popup,
 * and overrides what only it does differently.
 */
export abstract class DocumentEditMixin extends GoodsEntry {
  abstract override readonly headerRows: readonly HeaderRow[]
  /** What must be there before the goods are entered, in the order in which it is asked for. A save asks for it, too. */
  abstract readonly nextChecks: readonly Check[]
  /** What a save asks for before that. */
  abstract readonly saveChecks: readonly Check[]
  get mark(): readonly [text: string | undefined, colour: string] {
    const { state = '', stateText } = this.form
    return marks[state] ?? [stateText, stateText ? 'var(--warning)' : 'var(--text-soft)']
  }
  /** Whether it prints: the frame then shows the printer. */
  readonly prints: boolean = false
  /** What the title bar says over the header, where that isn't the title. */
  readonly headerTitle: string = ''
  /** The next button of the header, and of one that is only read. */
  readonly nextLabel: string = '下一步：录入单据明细'
  readonly viewLabel: string = '查看单据明细'
  /** The right to approve. */
  readonly approves: string = 'audit'
  /** The buttons that save and approve. */
  readonly buttons: readonly [string, string] = ['保存单据', '审核单据']

  // ---- header ----

  /**
   * The header fields that name the documents from which the lines were taken. They go with a choice that clears the
   * lines; who takes out even the last line by hand still answers those documents.
   */
  readonly sourceFields: readonly (keyof VoucherHeader)[] = []
  /** The same fields, emptied: a list stays one. */
  withoutSources(): Partial<VoucherHeader> {
    return Object.fromEntries(this.sourceFields.map(field => [field, Array.isArray(this.form[field]) ? [] : '']))
  }

  /** Whether what is entered can give a stored line another price: only then it matters what was agreed on. */
  protected reprices(line: GoodsLine): boolean {
    return this.batches?.has(line) ?? false
  }
  /**
   * Opens a line's popup. What was ordered at 6.00 is received at 6.00, also in a later visit, when the saved lines don't tell it
   * any more: the documents before are read once. Where they can't be, new goods get today's price only if the user agrees.
   */
  override async toControl(operation: LineOperation): Promise<void> {
    const { agreement } = this
    const { item, index } = operation
    const { brought } = this.headerRows.find(row => row.brought) ?? {}
    const isNew = index < 0
    const isTold = agreement?.of(item) !== undefined
    if (agreement && brought && (isNew || (!isTold && this.reprices(item)))) {
      const isKnown = (await agreement.learn(() => brought(this))) || isTold
      if (this.left) return
      if (isNew && !isKnown && !(await ask('未查询到原单据的价格，是否按当前价格录入?'))) return
    }
    await super.toControl(operation)
  }

  private choices = 0

  /** Lets the user choose a header row's value. An answer that a later choice has overtaken changes nothing. */
  async selectDkRow(row: HeaderRow): Promise<void> {
    if (this.readonly || !row.pick) return
    const choice = ++this.choices
    const change = await row.pick(this)
    if (change && choice === this.choices) await this.apply({ ...change, known: row.known })
  }

  /** What a choice changes: who chooses the same once more keeps what he has entered since. */
  private changedBy(choice: Change): Change {
    const { form, settingForm } = this
    const { header, settings } = choice
    if (!isHeld(choice, form, header)) return choice
    return { header: lacking(form, header), settings: lacking(settingForm, settings) }
  }

  /** The only way in which a choice changes the document. */
  async apply(choice: Change): Promise<boolean> {
    const change = this.changedBy(choice)
    // the saved one stays as it is, beside the new one
    const isAnother = this.selectId !== '' && change.header?.id === ''
    const question = isAnother ? `单据${this.form.no}会保留上次保存的内容，并另建新单据，是否继续?` : change.ask
    // a document without lines has none to lose, though the same question is asked
    const loses = isAnother ? this.unsaved : (change.danger ?? change.lines?.length === 0)
    const danger = loses && this.tableData.length > 0
    if (question && !(await ask(question, { danger }))) return false
    if (change.lines) this.tableData = change.lines
    if (change.lines?.length === 0) Object.assign(this.form, this.withoutSources())
    if (change.header) Object.assign(this.form, change.header)
    // an empty list names no source either
    const isSourced = this.sourceFields.some(field => String(change.header?.[field] ?? '') !== '')
    if (change.lines && isSourced) this.agreement?.take(change.lines)
    if (change.header?.orderTime) this.datedOn = ''
    if (isAnother) this.beginAnother()
    if (change.settings) Object.assign(this.settingForm, change.settings)
    // settings are the screen's own: a save sends none of them
    if (change.header || change.lines) this.edited()
    return true
  }

  /** A new document beside the saved one, which was made earlier, and perhaps by somebody else. */
  private beginAnother(): void {
    this.selectId = ''
    delete this.form.operatorTime
    this.date()
  }
  /** Gives a new document today's day, unless its user has chosen another one. */
  private date(): void {
    if (this.datedOn && this.form.orderTime) this.form.orderTime = today()
  }
  /** What is entered first begins a new document, however long it has stood open. */
  override edited(): void {
    if (!this.selectId && !this.unsaved && this.datedOn !== today()) this.date()
    super.edited()
  }

  /** The line that the user is led to. */
  pointedLine = -1

  protected firstMissing(checks: readonly Check[]): Check | undefined {
    return checks.find(([test]) => !(typeof test === 'function' ? test() : this.form[test]))
  }

  /** Says what is wrong with a line, and shows it. */
  private refuseAt(index: number): void {
    toastFailure(this.refuseSave(this.tableData[index]!), 3000)
    this.hasEntry = false
    this.pointedLine = index
  }

  /** Says what is missing, and shows the header's row for it. */
  protected refuse([test, message, field = String(test)]: Check, milliseconds?: number): void {
    toast(message, milliseconds)
    const row = rowFor(this.headerRows, field)
    if (!row) return
    this.hasEntry = true
    this.pointed = row.field
  }

  /** Whether the goods may be entered; a refusal says why. */
  protected checkOrder(): boolean {
    // a document that is only read shows its lines whatever its header lacks
    const missing = this.readonly ? undefined : this.firstMissing(this.nextChecks)
    if (missing) this.refuse(missing)
    return !missing
  }

  goAdd(): void {
    if (this.loading !== 'done' || !this.checkOrder()) return
    this.hasEntry = false
    this.showSearchBtn = false
  }

  /** The buttons at the foot of the header. */
  headerBar(): BarButton[] {
    const text = this.state === '3' ? this.viewLabel : this.nextLabel
    return [{ text, main: true, off: this.loading !== 'done', run: () => this.goAdd() }]
  }

  // ---- leaving ----

  protected override leaveQuestion(): string | undefined {
    return this.state === '3' ? undefined : ASK_TO_LEAVE
  }

  /** By what the user knows it again among his unsaved work. */
  get known(): string | null | undefined {
    return this.form.no
  }
  /** What was kept, but for how the document stands: that is what the server has said last. */
  private asItStands(form: VoucherHeader): VoucherHeader {
    const { state = form.state, stateText = form.stateText, confirmState = form.confirmState } = this.form
    return { ...form, state, stateText, confirmState }
  }
  /** The header's last day, where a new document begins with one. */
  readonly endsOn: 'expireAt' | 'validityTime' | 'validTime' | undefined
  /**
   * Goes on with what was entered in an earlier visit. A last day that has gone by since is that of a new document, and so is the
   * document's own, unless its user has chosen it.
   */
  takeUp(form: VoucherHeader, lines: readonly GoodsLine[], unconfirmed: boolean): void {
    const { endsOn, form: begun, sourceFields } = this
    this.form = { ...begun, ...this.asItStands(form) }
    if (!this.selectId && this.datedOn) this.form.orderTime = begun.orderTime
    const isOver = endsOn && !this.selectId && new DateHelper(form[endsOn]).isBefore(today())
    if (isOver) this.form[endsOn] = begun[endsOn]
    this.tableData = lines
    // where he had chosen another source, what was agreed on lies with its lines, and not with those that were loaded
    if (sourceFields.some(field => valueKey(form[field]) !== valueKey(begun[field]))) this.agreement?.take(lines, false)
    this.unconfirmed = unconfirmed
    this.hasEntry = lines.length === 0 || this.firstMissing(this.nextChecks) !== undefined
    this.edited()
  }

  /** It shows work that could only be kept, to be read. */
  showsKept = false
  /** Shows what was entered for a document that can't be changed any more, and how that stands by now. */
  async showKept(form: VoucherHeader, lines: readonly GoodsLine[]): Promise<void> {
    const fate = this.loading === 'failed' ? '无法打开' : this.standing
    this.form = this.asItStands(form)
    this.tableData = lines
    this.loading = 'done'
    this.show = true
    this.hasEntry = lines.length === 0
    this.showsKept = true
    this.state = '3'
    await tellKept(`单据${fate}`)
  }

  async goBack(): Promise<void> {
    if (!this.hasEntry && this.loading !== 'failed') this.hasEntry = true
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

  /** Whether who leaves the goods comes to the header first. */
  readonly leavesToHeader: boolean = false
  protected get leaveButton(): BarButton {
    return { text: '返回', run: () => (this.leavesToHeader ? this.goBack() : this.toList()) }
  }

  /** The buttons of a document that is only read: for the decision on it, or to take it back. */
  private decisionBar(): BarButton[] {
    const { loading, task, form } = this
    if (loading !== 'done' || task) return []
    const leave = this.leaveButton
    // between two steps the log tells everybody who approves how far it has come
    if ((this.decides || form.state === 'REVIEW') && this.may(this.approves)) {
      return [leave, { text: this.buttons[1], main: this.decides, run: () => this.decide() }]
    }
    const recalls = form.state === 'REJECT' && this.may('update')
    return recalls ? [leave, { text: '召回单据', main: true, run: () => this.callbackOrder() }] : []
  }

  /** Whether the document can be approved as it stands on the screen. */
  protected get approvable(): boolean {
    return this.state === '2'
  }

  /** The buttons at the foot of the goods' entry. */
  bar(): BarButton[] {
    if (this.state === '3') return this.decisionBar()
    const saved = this.state === '2'
    const [save, audit] = this.buttons
    const bar: BarButton[] = [this.leaveButton]
    if (this.may(this.approves)) {
      const waits = () => (this.task ? this.task.show() : toast('请先保存单据'))
      bar.push({ text: audit, main: saved, off: !this.approvable, waits, run: () => this.saveOrder('AUDIT') })
    }
    return [...bar, { text: save, main: !saved, off: saved, run: () => this.saveOrder('NOAUDIT') }]
  }

  /** The mark shown. Whoever reads kept work must not take it for what was approved. */
  get shownMark(): readonly [text: string | undefined, colour: string] {
    return this.showsKept ? ['未保存', 'var(--warning)'] : this.mark
  }
  /** The buttons shown. Kept work has only the way back: a receipt or a decision would be about what the server has. */
  get foot(): BarButton[] {
    const buttons = this.showsKept ? [] : this.bar()
    return buttons.length > 0 ? buttons : [{ text: '返回', run: () => this.toList() }]
  }

  /** Whether codes may also be typed on the keypad: always, or while only the goods of another document are entered. */
  readonly searches: boolean | 'ordered' = false
  /** Whether the menu offers the button for it. */
  get searchable(): boolean {
    const { purchaseStoreInGoodsAdd } = this.settingForm
    const ordered = Boolean(this.form.orderId) && !purchaseStoreInGoodsAdd
    return !this.readonly && (this.searches === 'ordered' ? ordered : this.searches)
  }
  showSearchBtn = false

  // ---- saving ----

  /** Whether a line has no quantity, or whatever takes its place. */
  isZero(line: GoodsLine): boolean {
    return this.counted(line) <= 0
  }
  /** The lines without a quantity that the user is asked about. */
  protected zeroLines(lines: readonly GoodsLine[], _action: Action): GoodsLine[] {
    return this.zeroTitle ? lines.filter(line => this.isZero(line)) : []
  }
  /** Whether the user agrees to leave lines without a quantity out. */
  protected async agreesToDrop(zero: readonly GoodsLine[]): Promise<boolean> {
    return Boolean(await open(GoodsNoCount, { tableData: zero, title: this.zeroTitle }))
  }
  /** Whether the user goes on although nothing has come of these lines. They stay. */
  protected async goesWithout(tableData: readonly GoodsLine[], title = this.zeroTitle): Promise<boolean> {
    return tableData.length === 0 || Boolean(await open(GoodsNoCount, { tableData, title, keeps: true }))
  }
  /** Whether a save needs lines, and what is said when there are none. */
  protected get needsLines(): boolean {
    return true
  }
  protected readonly noLines: string = '请录入商品'

  /** What the family's save sends in its header beyond the header itself. */
  protected extras(): Partial<VoucherHeader> {
    return {}
  }
  /** Figures that the server takes as numbers. Others go as they were typed, or worked out to their decimals. */
  readonly numbers: readonly Figure[] = []
  /** The lines as they are sent. */
  protected sentLines(): readonly GoodsLine[] {
    return this.tableData
  }
  /** What is wrong with a line that is to be saved. */
  protected refuseSave(line: GoodsLine): string | undefined {
    // one without a quantity is asked about, or still waits for it: it needs no batch yet
    return this.zeroTitle && this.isZero(line) ? undefined : this.batches?.refuseSave(line)
  }
  /** Questions of the family about a document that is ready to go. */
  protected async confirmSave(_body: VoucherSaveBody, _action: Action): Promise<boolean> {
    return true
  }

  may(action: string): boolean {
    return hasPermission(`${functionOf(this.screen)}:${action}`)
  }

  /** Saves the document, or approves it as it was last saved. */
  async saveOrder(action: Action): Promise<void> {
    await this.submit(async () => {
      // whoever came to the goods by another way than the header's button may lack what they needed
      const missing = this.firstMissing([...this.saveChecks, ...this.nextChecks])
      if (missing) return this.refuse(missing, 3000)
      if (this.needsLines && this.tableData.length === 0) return toast(this.noLines, 3000)
      const wrong = this.tableData.findIndex(line => this.refuseSave(line))
      if (wrong >= 0) return this.refuseAt(wrong)
      if (!(await this.lookFirst())) return
      if (action === 'AUDIT' && !(await this.holdsStill())) return
      const body = this.compose()
      if (!(await this.confirmSave(body, action))) return
      const zero = this.zeroLines(body.details, action)
      if (zero.length > 0 && !(await this.leavesOut(zero, body, action))) return
      // the rest is saved only once nothing is left to ask: until then an approval can be cancelled. What is told after the
      // save, such as goods that have changed, is read before anything is approved
      await this.mulitiAudit(body, action, async () => zero.length === 0 || ((await this.save(body)) && !isOverlaid()))
    })
  }

  /** The audit log of a document that is only read: this user decides on it next. */
  private decide(): Promise<void> {
    return this.submit(async () => {
      if (!(await this.lookFirst())) return
      const body = this.compose()
      await this.showAuditLog(body, () => this.passesWhole(body))
    })
  }

  /** Whether its last day hasn't gone by, or it is approved all the same: nobody can give it another one afterwards. */
  private async holdsStill(): Promise<boolean> {
    const day = this.endsOn && new DateHelper(this.form[this.endsOn]).format()
    return !day || day >= today() || ask(`单据已于${day}到期，是否继续审核?`)
  }

  /** Asks what an approval asks while the document is edited; but who only reads it leaves no line out. */
  private async passesWhole(body: VoucherSaveBody): Promise<boolean> {
    if (!(await this.holdsStill()) || !(await this.confirmSave(body, 'AUDIT'))) return false
    return this.goesWithout(this.zeroLines(body.details, 'AUDIT'))
  }

  /** What a save sends. An audit sends nothing of the document, but may need a save first. */
  protected compose(): VoucherSaveBody {
    const { costList } = this.settingForm
    return {
      voucher: {
        ...this.form,
        ...(costList && { costDetails: costList }),
        ...this.batches?.sent(),
        state: 'NOAUDIT',
        ...this.extras(),
      },
      // what a line cost before it had its batch, and for whom, is the app's own business
      details: this.sentLines().map(({ ownPrice, pricedFor, ...line }) => {
        const sent: GoodsLine = line
        if (sent.goodsType) sent.goodsType = keyOf(sent.goodsType)
        for (const figure of this.numbers) if (sent[figure]) sent[figure] = toNumber(sent[figure])
        return sent
      }),
      voucherType: this.voucherType,
    }
  }

  /** Takes lines without a quantity out of what is sent, if the user agrees; for a save, also out of the document. */
  private async leavesOut(zero: readonly GoodsLine[], body: VoucherSaveBody, action: Action): Promise<boolean> {
    if (!(await this.agreesToDrop(zero)) || !(await this.isAsSeen())) return false
    const dropped = new Set(zero)
    body.details = body.details.filter(line => !dropped.has(line))
    if (action === 'NOAUDIT') {
      const listed = new Set(this.zeroLines(this.tableData, action))
      this.tableData = this.tableData.filter(line => !listed.has(line))
      this.edited()
    }
    if (body.details.length === 0) toast('清除后商品明细为空')
    return body.details.length > 0
  }

  // ---- goods that have changed since they were entered ----

  readonly exceptions = new Exceptions(this)
  /** The lines, with all goods of the document put through a change. */
  withGoods(change: (goods: readonly GoodsLine[]) => readonly GoodsLine[]): readonly GoodsLine[] {
    return change(this.tableData)
  }
}
