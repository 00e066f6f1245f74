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
 * A check that must pass before the user can continue: a header field that must have a value, or a condition. If it fails, the
 * user sees the message, and the header scrolls to the row of the tested field, or of `field` if that is given.
 */
export type Check = readonly [test: keyof VoucherHeader | (() => boolean), message: string, field?: string]

/** The name of a line's field that can hold a number, such as a quantity, price or amount. */
type Figure = { [Field in keyof GoodsLine]-?: Numeric extends GoodsLine[Field] ? Field : never }[keyof GoodsLine]

/** The changes that follow from a choice in the header. They are applied together, once the user has agreed to `ask`. */
export interface Change {
  ask?: string | false
  header?: Partial<VoucherHeader>
  settings?: Partial<VoucherSettings>
  lines?: readonly GoodsLine[]
  /** Whether to show the question in red, because the user would lose data. Default: true if `lines` is an empty list. */
  danger?: boolean
  /** The header field that holds the id of the chosen record, as the header row declares it. */
  known?: HeaderRow['known']
}

export interface MenuEntry {
  text: string
  run: () => unknown
}

/** A button below the header or below the list of lines. */
export interface BarButton extends MenuEntry {
  main?: boolean
  off?: boolean
  /** Runs when the user taps the disabled button, to explain why it is disabled. */
  waits?: () => void
}

const marks: Record<string, readonly [text: string, colour: string]> = {
  NOAUDIT: ['未审核', 'var(--text-soft)'],
  AUDIT: ['已审核', 'var(--approved)'],
  ZUOFEI: ['已作废', 'var(--danger)'],
  REVIEW: ['审核中', 'var(--busy)'],
}

/**
 * Base class of the document editors, which show a header first and then the lines. The subclass of a feature declares its header
 * rows, checks and line popup, and overrides only what it does differently.
 */
export abstract class DocumentEditMixin extends GoodsEntry {
  abstract override readonly headerRows: readonly HeaderRow[]
  /** The checks before the user can go from the header to the lines, in the order in which they are made. A save repeats them. */
  abstract readonly nextChecks: readonly Check[]
  /** Further checks that only a save makes, before `nextChecks`. */
  abstract readonly saveChecks: readonly Check[]
  get mark(): readonly [text: string | undefined, colour: string] {
    const { state = '', stateText } = this.form
    return marks[state] ?? [stateText, stateText ? 'var(--warning)' : 'var(--text-soft)']
  }
  /** Whether the document can be printed. If so, the title bar shows the printer button. */
  readonly prints: boolean = false
  /** The text of the title bar while the header is shown; by default the document's title. */
  readonly headerTitle: string = ''
  /** The label of the button that leads from the header to the lines. */
  readonly nextLabel: string = '下一步：录入单据明细'
  /** The label of the same button in a read-only document. */
  readonly viewLabel: string = '查看单据明细'
  /** The action for which the user needs a permission to approve the document, as in `otherIn:audit`. */
  readonly approves: string = 'audit'
  /** The labels of the buttons that save and approve. */
  readonly buttons: readonly [string, string] = ['保存单据', '审核单据']

  // ---- header ----

  /**
   * The header fields that name the source documents, such as the orders whose goods a receipt takes in. A choice that clears the
   * lines clears these fields, too. They stay if the user deletes the lines one by one, because the document still belongs to the orders.
   */
  readonly sourceFields: readonly (keyof VoucherHeader)[] = []
  /** Returns the source fields with empty values: an empty list for a list, else an empty text. */
  withoutSources(): Partial<VoucherHeader> {
    return Object.fromEntries(this.sourceFields.map(field => [field, Array.isArray(this.form[field]) ? [] : '']))
  }

  /** Whether editing a saved line can change its price, for example with the batch. Only such lines need the source document's price. */
  protected reprices(line: GoodsLine): boolean {
    return this.batches?.has(line) ?? false
  }
  /**
   * Opens the line popup. Products keep the price of the source document: what was ordered at 6.00 is received at 6.00. The lines of
   * a saved document may no longer contain that price, so the source documents are read once. If that fails, a new line gets the
   * current price only if the user agrees.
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

  /** Lets the user choose the value of a header row. The result is ignored if the user has started another choice since. */
  async selectDkRow(row: HeaderRow): Promise<void> {
    if (this.readonly || !row.pick) return
    const choice = ++this.choices
    const change = await row.pick(this)
    if (change && choice === this.choices) await this.apply({ ...change, known: row.known })
  }

  /** Returns what a choice changes. Choosing the same record again only fills in missing values, and keeps what was entered since. */
  private changedBy(choice: Change): Change {
    const { form, settingForm } = this
    const { header, settings } = choice
    if (!isHeld(choice, form, header)) return choice
    return { header: lacking(form, header), settings: lacking(settingForm, settings) }
  }

  /** Applies a choice to the document, after its question. Returns false if the user declines. All choices must go through here. */
  async apply(choice: Change): Promise<boolean> {
    const change = this.changedBy(choice)
    // an empty id starts a new document in the editor; the saved one stays on the server
    const isAnother = this.selectId !== '' && change.header?.id === ''
    const question = isAnother ? `单据${this.form.no}会保留上次保存的内容，并另建新单据，是否继续?` : change.ask
    // without lines there is nothing to lose: the same question is asked, but not in red
    const loses = isAnother ? this.unsaved : (change.danger ?? change.lines?.length === 0)
    const danger = loses && this.tableData.length > 0
    if (question && !(await ask(question, { danger }))) return false
    if (change.lines) this.tableData = change.lines
    if (change.lines?.length === 0) Object.assign(this.form, this.withoutSources())
    if (change.header) Object.assign(this.form, change.header)
    // an empty list also means that there is no source document: String([]) is ''
    const isSourced = this.sourceFields.some(field => String(change.header?.[field] ?? '') !== '')
    if (change.lines && isSourced) this.agreement?.take(change.lines)
    if (change.header?.orderTime) this.datedOn = ''
    if (isAnother) this.beginAnother()
    if (change.settings) Object.assign(this.settingForm, change.settings)
    // settings belong to the screen, not to the document: changing only these isn't an edit
    if (change.header || change.lines) this.edited()
    return true
  }

  /** Starts a new document in the editor, without the id, creation time and date of the saved one. */
  private beginAnother(): void {
    this.selectId = ''
    delete this.form.operatorTime
    this.date()
  }
  /** Sets the date of a new document to today, unless the user has chosen a date. */
  private date(): void {
    if (this.datedOn && this.form.orderTime) this.form.orderTime = today()
  }
  /** Also sets the date of a new document at its first edit, because the screen may have been open since yesterday. */
  override edited(): void {
    if (!this.selectId && !this.unsaved && this.datedOn !== today()) this.date()
    super.edited()
  }

  /** The index of the line that the list is to scroll to and highlight; -1 for none. */
  pointedLine = -1

  protected firstMissing(checks: readonly Check[]): Check | undefined {
    return checks.find(([test]) => !(typeof test === 'function' ? test() : this.form[test]))
  }

  /** Shows the validation error of a line, and scrolls to the line. */
  private refuseAt(index: number): void {
    toastFailure(this.refuseSave(this.tableData[index]!), 3000)
    this.hasEntry = false
    this.pointedLine = index
  }

  /** Shows the message of a failed check, and scrolls to its header row. */
  protected refuse([test, message, field = String(test)]: Check, milliseconds?: number): void {
    toast(message, milliseconds)
    const row = rowFor(this.headerRows, field)
    if (!row) return
    this.hasEntry = true
    this.pointed = row.field
  }

  /** Returns whether the user can go on to the lines, and shows a message if not. */
  protected checkOrder(): boolean {
    // a read-only document shows its lines even if header fields are missing
    const missing = this.readonly ? undefined : this.firstMissing(this.nextChecks)
    if (missing) this.refuse(missing)
    return !missing
  }

  goAdd(): void {
    if (this.loading !== 'done' || !this.checkOrder()) return
    this.hasEntry = false
    this.showSearchBtn = false
  }

  headerBar(): BarButton[] {
    const text = this.state === '3' ? this.viewLabel : this.nextLabel
    return [{ text, main: true, off: this.loading !== 'done', run: () => this.goAdd() }]
  }

  // ---- leaving ----

  protected override leaveQuestion(): string | undefined {
    return this.state === '3' ? undefined : ASK_TO_LEAVE
  }

  /** The name under which the user finds the document in the list of drafts. */
  get known(): string | null | undefined {
    return this.form.no
  }
  /** Returns the header of a draft with the document's current state, which may have changed since the draft was stored. */
  private asItStands(form: VoucherHeader): VoucherHeader {
    const { state = form.state, stateText = form.stateText, confirmState = form.confirmState } = this.form
    return { ...form, state, stateText, confirmState }
  }
  /** The header field with the expiry date, if new documents start with one. */
  readonly endsOn: 'expireAt' | 'validityTime' | 'validTime' | undefined
  /**
   * Restores a draft. If the document isn't on the server yet, its date becomes today unless the user chose it, and an expiry date
   * that has passed is replaced by the default one.
   */
  takeUp(form: VoucherHeader, lines: readonly GoodsLine[], unconfirmed: boolean): void {
    const { endsOn, form: begun, sourceFields } = this
    this.form = { ...begun, ...this.asItStands(form) }
    if (!this.selectId && this.datedOn) this.form.orderTime = begun.orderTime
    const isOver = endsOn && !this.selectId && new DateHelper(form[endsOn]).isBefore(today())
    if (isOver) this.form[endsOn] = begun[endsOn]
    this.tableData = lines
    // if the draft has other source documents than the loaded document, the agreed prices come from the draft's lines
    if (sourceFields.some(field => valueKey(form[field]) !== valueKey(begun[field]))) this.agreement?.take(lines, false)
    this.unconfirmed = unconfirmed
    this.hasEntry = lines.length === 0 || this.firstMissing(this.nextChecks) !== undefined
    this.edited()
  }

  /** Whether the editor shows a draft that can only be read, because its document can no longer be changed. */
  showsKept = false
  /** Shows a draft as read-only because its document can no longer be changed, and tells the user the document's state. */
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

  /** Returns the entries of the title bar's menu while the lines are shown. */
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

  /** Whether the back button below the lines leads to the header. Otherwise it closes the editor. */
  readonly leavesToHeader: boolean = false
  protected get leaveButton(): BarButton {
    return { text: '返回', run: () => (this.leavesToHeader ? this.goBack() : this.toList()) }
  }

  /** Returns the buttons of a read-only document: to approve or reject it, or to recall it after a rejection. */
  private decisionBar(): BarButton[] {
    const { loading, task, form } = this
    if (loading !== 'done' || task) return []
    const leave = this.leaveButton
    // during a multi-step approval, every approver can open the audit log to see the progress
    if ((this.decides || form.state === 'REVIEW') && this.may(this.approves)) {
      return [leave, { text: this.buttons[1], main: this.decides, run: () => this.decide() }]
    }
    const recalls = form.state === 'REJECT' && this.may('update')
    return recalls ? [leave, { text: '召回单据', main: true, run: () => this.callbackOrder() }] : []
  }

  /** Whether the approve button is enabled. By default all changes must have been saved. */
  protected get approvable(): boolean {
    return this.state === '2'
  }

  /** Returns the buttons below the lines. */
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

  /** The state label on the screen. A read-only draft is labelled as not saved, so that nobody takes it for the approved document. */
  get shownMark(): readonly [text: string | undefined, colour: string] {
    return this.showsKept ? ['未保存', 'var(--warning)'] : this.mark
  }
  /** The buttons on the screen. A read-only draft has only the back button: the others would print or approve the server's version. */
  get foot(): BarButton[] {
    const buttons = this.showsKept ? [] : this.bar()
    return buttons.length > 0 ? buttons : [{ text: '返回', run: () => this.toList() }]
  }

  /**
   * Whether the user can find products by typing a code on the keypad. With `ordered`, this is only possible while the document
   * may contain nothing but the products of its order.
   */
  readonly searches: boolean | 'ordered' = false
  /** Whether the menu offers to show the search button. */
  get searchable(): boolean {
    const { purchaseStoreInGoodsAdd } = this.settingForm
    const ordered = Boolean(this.form.orderId) && !purchaseStoreInGoodsAdd
    return !this.readonly && (this.searches === 'ordered' ? ordered : this.searches)
  }
  showSearchBtn = false

  // ---- saving ----

  /** Whether a line has no quantity. What counts as the quantity depends on the kind of document. */
  isZero(line: GoodsLine): boolean {
    return this.counted(line) <= 0
  }
  /** Returns the lines without a quantity about which the user must be asked. */
  protected zeroLines(lines: readonly GoodsLine[], _action: Action): GoodsLine[] {
    return this.zeroTitle ? lines.filter(line => this.isZero(line)) : []
  }
  /** Asks the user whether to remove the lines without a quantity. */
  protected async agreesToDrop(zero: readonly GoodsLine[]): Promise<boolean> {
    return Boolean(await open(GoodsNoCount, { tableData: zero, title: this.zeroTitle }))
  }
  /** Asks the user whether to continue although these lines have no quantity. The lines stay in the document. */
  protected async goesWithout(tableData: readonly GoodsLine[], title = this.zeroTitle): Promise<boolean> {
    return tableData.length === 0 || Boolean(await open(GoodsNoCount, { tableData, title, keeps: true }))
  }
  protected get needsLines(): boolean {
    return true
  }
  /** The message if there are no lines. */
  protected readonly noLines: string = '请录入商品'

  /** Returns header fields that a save sends in addition to the form, or in place of its values. */
  protected extras(): Partial<VoucherHeader> {
    return {}
  }
  /** The line fields that the server expects as numbers. All others are sent as typed or calculated, often as text. */
  readonly numbers: readonly Figure[] = []
  /** Returns the lines that a save sends. Some features merge equal lines, for example. */
  protected sentLines(): readonly GoodsLine[] {
    return this.tableData
  }
  /** Returns the validation error that keeps a line from being saved, if there is one. */
  protected refuseSave(line: GoodsLine): string | undefined {
    // a line without a quantity needs no batch yet: the user is asked about it, or enters the quantity later
    return this.zeroTitle && this.isZero(line) ? undefined : this.batches?.refuseSave(line)
  }
  /** Asks what a feature must ask before a save or an approval. Returns false if the user declines. */
  protected async confirmSave(_body: VoucherSaveBody, _action: Action): Promise<boolean> {
    return true
  }

  may(action: string): boolean {
    return hasPermission(`${functionOf(this.screen)}:${action}`)
  }

  /** Saves the document, or approves the version that was saved last. */
  async saveOrder(action: Action): Promise<void> {
    await this.submit(async () => {
      // the user may have reached the lines without the header's button, which makes some of these checks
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
      // an approval without the removed lines needs a save first. That runs after the last question, because the user can cancel
      // until then. If the save opens a dialog, for example about changed products, the approval stops so that the user can read it
      await this.mulitiAudit(body, action, async () => zero.length === 0 || ((await this.save(body)) && !isOverlaid()))
    })
  }

  /** Opens the audit log of a read-only document, in which the user can approve or reject it if it is their turn. */
  private decide(): Promise<void> {
    return this.submit(async () => {
      if (!(await this.lookFirst())) return
      const body = this.compose()
      await this.showAuditLog(body, () => this.passesWhole(body))
    })
  }

  /** Asks before an expired document is approved, because its expiry date can't be changed afterwards. Returns whether to continue. */
  private async holdsStill(): Promise<boolean> {
    const day = this.endsOn && new DateHelper(this.form[this.endsOn]).format()
    return !day || day >= today() || ask(`单据已于${day}到期，是否继续审核?`)
  }

  /** Asks the same questions as an approval in the editor, but keeps lines without a quantity: the document is read-only. */
  private async passesWhole(body: VoucherSaveBody): Promise<boolean> {
    if (!(await this.holdsStill()) || !(await this.confirmSave(body, 'AUDIT'))) return false
    return this.goesWithout(this.zeroLines(body.details, 'AUDIT'))
  }

  /** Returns the request body of a save. An approval doesn't send the document, but may need a save first. */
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
      // `ownPrice` and `pricedFor` are for the app only, so they aren't sent
      details: this.sentLines().map(({ ownPrice, pricedFor, ...line }) => {
        const sent: GoodsLine = line
        if (sent.goodsType) sent.goodsType = keyOf(sent.goodsType)
        for (const figure of this.numbers) if (sent[figure]) sent[figure] = toNumber(sent[figure])
        return sent
      }),
      voucherType: this.voucherType,
    }
  }

  /** Removes lines without a quantity from the request if the user agrees, and for a save from the document, too. */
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

  // ---- products that have changed since they were entered ----

  readonly exceptions = new Exceptions(this)
  /** Returns the lines after applying `change` to all products of the document, which may be grouped in collections. */
  withGoods(change: (goods: readonly GoodsLine[]) => readonly GoodsLine[]): readonly GoodsLine[] {
    return change(this.tableData)
  }
}
