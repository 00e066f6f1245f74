import { DateHelper, getToday } from '@/common/date-helper'
import { type Numeric, toNumber } from '@/common/number-format'
import { hasPermission } from '@/common/session'
import { toComparableString } from '@/common/values'
import {
  APPROVE,
  type DocumentAction,
  type GoodsLine,
  getEnumKey,
  type LineOperation,
  NEW_LINE,
  READ_ONLY,
  SAVE,
  SAVED,
  type VoucherHeader,
  type VoucherSaveBody,
  type VoucherSettings,
} from '@/common/voucher'
import GoodsNoCount from '@/documents/goods/GoodsNoCount.vue'
import { LEAVE_QUESTION, tellDraftIsReadOnly } from '@/forms/edit'
import { findRowForField, isSameOptionChosen, pickFieldsMissingInForm } from '@/forms/form-row'
import { ask, isScreenCoveredByDialog, openDialog } from '@/platform/dialogs'
import { back, getFeatureFolder } from '@/platform/navigation'
import { toast, toastFailure } from '@/platform/overlay'
import { isMissing } from '@/rules/amounts'
import type { Check } from './checks'
import { ProductExceptions } from './exceptions'
import { GoodsEntry } from './goods-entry'
import type { HeaderRow } from './header-rows'
import type { StateLabel } from './voucher-protocol'

/** The name of a line field that can hold a number, such as the quantity, the price or the amount. */
type NumericField = { [Field in keyof GoodsLine]-?: Numeric extends GoodsLine[Field] ? Field : never }[keyof GoodsLine]

/** The changes to apply after the user's choice in the header. If there is a question, they are only applied if the user agrees. */
export interface DocumentChange {
  question?: string | false
  /** The new values of header fields. With an empty `id`, the editor's content becomes a new document. */
  header?: Partial<VoucherHeader>
  settings?: Partial<VoucherSettings>
  lines?: readonly GoodsLine[]
  /** Whether the user would lose data, so that the question's confirm button is red. Default: true if `lines` is an empty list. */
  losesData?: boolean
  /** The header field with the id of the chosen record. Needed to detect that the user has chosen the same record again. */
  idField?: HeaderRow['idField']
}

export interface MenuEntry {
  text: string
  run: () => unknown
}

/** A button below the header or below the list of lines. */
export interface BarButton extends MenuEntry {
  isMain?: boolean
  isDisabled?: boolean
  /** Runs when the user taps the disabled button, to explain why it is disabled. */
  explainDisabled?: () => void
}

const stateLabels: Record<string, StateLabel> = {
  NOAUDIT: { text: '未审核', colour: 'var(--text-soft)' },
  AUDIT: { text: '已审核', colour: 'var(--approved)' },
  ZUOFEI: { text: '已作废', colour: 'var(--danger)' },
  REVIEW: { text: '审核中', colour: 'var(--busy)' },
}

/**
 * Base class of the document editors, which show a header first and then the lines. The subclass of a feature declares its header
 * rows, checks and line popup, and overrides only what it does differently.
 */
export abstract class DocumentEditMixin extends GoodsEntry {
  abstract override readonly headerRows: readonly HeaderRow[]
  /**
   * The checks that must pass before the user can go from the header to the lines, in this order. They run again before a save or an
   * approval.
   */
  abstract readonly headerChecks: readonly Check[]
  /** Additional checks before a save or an approval. They run before the `headerChecks`. */
  abstract readonly saveChecks: readonly Check[]
  get stateLabel(): StateLabel {
    const { state = '', stateText } = this.form
    return stateLabels[state] ?? { text: stateText, colour: stateText ? 'var(--warning)' : 'var(--text-soft)' }
  }
  /** Whether the document can be printed. If so, the title bar shows the button for the printer connection. */
  readonly canPrint: boolean = false
  /** The text of the title bar while the header is shown; by default the document's title. */
  readonly headerTitle: string = ''
  /** The label of the button that leads from the header to the lines. */
  readonly linesButtonLabel: string = '下一步：录入单据明细'
  /** The label of the button that leads from the header to the lines if the document is read-only. */
  readonly readOnlyLinesButtonLabel: string = '查看单据明细'
  /** The end of the permission code that users need to approve the document: "audit" for `otherIn:audit`. */
  readonly approvalPermission: string = 'audit'
  readonly saveAndApproveLabels: readonly [string, string] = ['保存单据', '审核单据']

  hasPermissionFor(action: string): boolean {
    return hasPermission(`${getFeatureFolder(this.screen)}:${action}`)
  }

  // ---- header ----

  /** The header row in which the user chooses the source documents, if this kind of document has such a row. */
  get sourceDocumentsRow(): HeaderRow | undefined {
    return this.headerRows.find(row => row.loadSourceLines)
  }

  private choiceCount = 0

  /** Opens the picker of a header row and applies the choice, unless the user has opened another picker in the meantime. */
  async selectDkRow(row: HeaderRow): Promise<void> {
    if (this.readonly || !row.openPicker) return

    const choiceNumber = ++this.choiceCount
    const change = await row.openPicker(this)
    const isLatestChoice = choiceNumber === this.choiceCount
    if (change && isLatestChoice) await this.apply({ ...change, idField: row.idField })
  }

  /** Applies a choice in the header to the document. Returns false if the user is asked to confirm it, and declines. */
  async apply(choice: DocumentChange): Promise<boolean> {
    const change = this.getChangesToApply(choice)
    const startsNewDocument = !this.isNewDocument && change.header?.id === ''

    const { question, isDestructive } = startsNewDocument
      ? this.createQuestionBeforeNewDocument()
      : this.createQuestionBeforeChange(change)
    if (question && !(await ask(question, { isDestructive }))) return false

    this.fillInChange(change)
    if (startsNewDocument) this.startNewDocument()

    // a choice that only changes settings doesn't edit the document
    const hasChangedDocument = change.header || change.lines
    if (hasChangedDocument) this.markAsEdited()
    return true
  }

  private fillInChange({ lines, header, settings }: DocumentChange): void {
    // replace the lines first: this can empty header fields that the choice then fills in again
    if (lines) this.replaceLines(lines, header)
    if (header) Object.assign(this.form, header)
    if (settings) Object.assign(this.settingForm, settings)
    if (header?.orderTime) this.keepChosenDate()
  }

  /** Returns the changes to apply. If the user has chosen the same record again, only fills in empty fields, so that their entries stay. */
  private getChangesToApply(choice: DocumentChange): DocumentChange {
    const { form, settingForm } = this
    const { idField, header, settings } = choice
    if (!isSameOptionChosen({ idField }, form, header)) return choice
    return { header: pickFieldsMissingInForm(form, header), settings: pickFieldsMissingInForm(settingForm, settings) }
  }

  private createQuestionBeforeNewDocument() {
    return {
      question: `单据${this.form.no}会保留上次保存的内容，并另建新单据，是否继续?`,
      isDestructive: this.tableData.length > 0 && this.hasUnsavedChanges,
    }
  }
  /** Returns the question that the change contains, if there is one. It is destructive if the document has lines and would lose data. */
  private createQuestionBeforeChange({ question, lines, losesData = lines?.length === 0 }: DocumentChange) {
    return { question, isDestructive: this.tableData.length > 0 && losesData }
  }

  /** Replaces all lines. If they come from source documents, `newHeaderFields` contains these, and the lines contain the agreed prices. */
  private replaceLines(lines: readonly GoodsLine[], newHeaderFields: Partial<VoucherHeader> = {}): void {
    this.tableData = lines
    if (lines.length === 0) Object.assign(this.form, this.createEmptySourceDocumentFields())

    const comeFromSourceDocuments = this.sourceFields.some(field => hasSourceDocuments(newHeaderFields[field]))
    if (comeFromSourceDocuments) this.agreedPrices?.setSourceLines(lines)
  }

  /**
   * The header fields that refer to the source documents, such as the orders for a receipt. A choice in the header that deletes all lines
   * also empties these fields. If the user deletes the lines one by one, the fields stay, because the receipt still belongs to the orders.
   */
  readonly sourceFields: readonly (keyof VoucherHeader)[] = []
  /** Returns an empty value for each of the `sourceFields`: an empty list if the field holds a list, otherwise an empty string. */
  createEmptySourceDocumentFields(): Partial<VoucherHeader> {
    return Object.fromEntries(this.sourceFields.map(field => [field, Array.isArray(this.form[field]) ? [] : '']))
  }

  /** Turns the editor's content into a new document, dated today unless the user has chosen a date. `form.id` is already empty. */
  private startNewDocument(): void {
    this.selectId = ''
    // the creation time
    delete this.form.operatorTime
    this.setDefaultDateToToday()
  }
  /** Sets the date of a new document to today, unless the user has chosen a date. */
  private setDefaultDateToToday(): void {
    if (this.hasDefaultDate && this.form.orderTime) this.form.orderTime = getToday()
  }
  /** Also updates the date of a new document at its first edit, because the screen may have been open since yesterday. */
  override markAsEdited(): void {
    const isFirstEdit = !this.selectId && !this.hasUnsavedChanges
    if (isFirstEdit && this.defaultDateSetOn !== getToday()) this.setDefaultDateToToday()
    super.markAsEdited()
  }

  // ---- from the header to the lines ----

  getHeaderButtons(): BarButton[] {
    const text = this.state === READ_ONLY ? this.readOnlyLinesButtonLabel : this.linesButtonLabel
    return [{ text, isMain: true, isDisabled: this.loading !== 'done', run: () => this.goAdd() }]
  }

  goAdd(): void {
    if (this.loading !== 'done' || !this.checkOrder()) return
    this.isHeaderShown = false
    this.showSearchBtn = false
  }

  /** Returns whether the user can go on to the lines, and shows a message if not. */
  protected checkOrder(): boolean {
    // a read-only document shows its lines even if header fields are missing
    if (this.readonly) return true

    const failedCheck = this.findFailedCheck(this.headerChecks)
    if (failedCheck) this.showFailedCheck(failedCheck)
    return !failedCheck
  }

  protected findFailedCheck(checks: readonly Check[]): Check | undefined {
    return checks.find(check => !check.isValid(this.form))
  }

  /** Shows the message of a failed check, and the header row that the user has to correct. */
  protected showFailedCheck({ message, field }: Check, milliseconds?: number): void {
    toast(message, milliseconds)

    const row = field ? findRowForField(this.headerRows, field) : undefined
    if (!row) return
    this.isHeaderShown = true
    // the header scrolls to this field
    this.fieldToHighlight = row.field
  }

  // ---- lines ----

  /** The index of the line that the list should scroll to and highlight next. */
  highlightedLine: number | undefined

  /** Opens the line popup. Products keep the price of the source document: a product that was ordered at 6.00 is also received at 6.00. */
  override async toControl(operation: LineOperation): Promise<void> {
    const canOpen = !this.needsAgreedPrices(operation) || (await this.loadAgreedPricesOrAsk(operation))
    if (canOpen) await super.toControl(operation)
  }
  /** Whether the line popup needs the prices that were agreed in the source documents, such as orders. */
  private needsAgreedPrices({ item, index }: LineOperation): boolean {
    const canHaveSourceDocuments = this.sourceDocumentsRow !== undefined
    if (!this.agreedPrices || !canHaveSourceDocuments) return false

    // a new line always does, even if another line of the product has the price: the user may have changed it there
    const isNew = index === NEW_LINE
    if (isNew) return true

    // an existing line keeps its price, unless a choice in the popup, such as another batch, can change it
    return this.canEditingChangePrice(item) && !this.isAgreedPriceKnown(item)
  }
  private isAgreedPriceKnown(item: GoodsLine): boolean {
    return this.agreedPrices?.findPrices(item) !== undefined
  }
  /** Loads the agreed prices. If that fails, asks whether to add a new product with its current price. Returns whether to continue. */
  private async loadAgreedPricesOrAsk({ item, index }: LineOperation): Promise<boolean> {
    const areLoaded = await this.loadAgreedPrices()
    if (this.isScreenClosed) return false

    // an existing line already has a price
    const isNew = index === NEW_LINE
    if (areLoaded || !isNew) return true

    // another line of the product has the agreed price
    if (this.isAgreedPriceKnown(item)) return true
    return ask('未查询到原单据的价格，是否按当前价格录入?')
  }
  /** Loads the agreed prices, unless they are known already. Returns whether they are known now. */
  private loadAgreedPrices(): Promise<boolean> | undefined {
    return this.agreedPrices?.loadSourceLinesOnce(async () => this.sourceDocumentsRow?.loadSourceLines?.(this))
  }
  /**
   * Whether editing a saved line can change its price, for example because the user chooses another batch. The line popup then needs the
   * price from the source document.
   */
  protected canEditingChangePrice(line: GoodsLine): boolean {
    return this.batches?.canUserChooseBatch(line) ?? false
  }

  /**
   * Whether the user can find products by typing their code on the app's keypad. The value "ordered" allows this only while the document is
   * limited to the products of its order.
   */
  readonly hasKeypadSearch: boolean | 'ordered' = false
  /**
   * Whether the title bar's menu has the entry that shows or hides the search button. The search button opens the keypad for typing a
   * product's code.
   */
  get canShowSearchButton(): boolean {
    if (this.readonly) return false
    if (this.hasKeypadSearch !== 'ordered') return this.hasKeypadSearch
    return Boolean(this.form.orderId) && !this.settingForm.purchaseStoreInGoodsAdd
  }
  showSearchBtn = false

  // ---- menu and buttons of the lines ----

  /** Returns the entries of the title bar's menu while the lines are shown. */
  getMenuEntries(): MenuEntry[] {
    const entries: MenuEntry[] = []
    if (!this.readonly) entries.push({ text: '保存单据', run: () => this.saveOrder(SAVE) })
    entries.push({ text: '返回单据', run: () => this.goBack() })
    if (this.canShowSearchButton) {
      const text = this.showSearchBtn ? '关闭搜索' : '打开搜索'
      entries.push({ text, run: () => (this.showSearchBtn = !this.showSearchBtn) })
    }
    entries.push(...this.getExtraMenuEntries(), { text: '返回列表', run: () => this.toList() })
    return entries
  }
  protected getExtraMenuEntries(): MenuEntry[] {
    return []
  }

  /** The state label on the screen. A read-only draft is labelled as not saved, so that nobody takes it for the approved document. */
  get shownStateLabel(): StateLabel {
    return this.showsReadOnlyDraft ? { text: '未保存', colour: 'var(--warning)' } : this.stateLabel
  }
  /**
   * The buttons below the lines, or a back button if there are none. A read-only draft has only the back button, because the usual buttons
   * would print or approve the server's version.
   */
  get shownButtons(): BarButton[] {
    const buttons = this.showsReadOnlyDraft ? [] : this.getFooterButtons()
    return buttons.length > 0 ? buttons : [{ text: '返回', run: () => this.toList() }]
  }

  /** Returns the buttons below the lines. */
  getFooterButtons(): BarButton[] {
    const actionButtons = this.getActionButtons()
    return actionButtons.length > 0 ? [this.backButton, ...actionButtons] : []
  }

  /** Returns the buttons that save, approve or recall the document. The back button isn't one of them. */
  protected getActionButtons(): BarButton[] {
    if (this.state === READ_ONLY) return this.getReadOnlyDocumentButtons()

    const isSaved = this.state === SAVED
    const [saveLabel, approveLabel] = this.saveAndApproveLabels
    const buttons: BarButton[] = []
    if (this.hasPermissionFor(this.approvalPermission)) {
      buttons.push({
        text: approveLabel,
        isMain: isSaved,
        isDisabled: !this.canApprove,
        explainDisabled: () => this.explainDisabledApproval(),
        run: () => this.saveOrder(APPROVE),
      })
    }
    buttons.push({ text: saveLabel, isMain: !isSaved, isDisabled: isSaved, run: () => this.saveOrder(SAVE) })
    return buttons
  }

  /** Returns the buttons of a read-only document: to approve or reject it, or to recall it after a rejection. */
  private getReadOnlyDocumentButtons(): BarButton[] {
    if (this.loading !== 'done' || this.serverTask) return []

    // The approve button opens the audit log. Until it's the user's turn to approve, they can only read the log.
    const isApprovalInProgress = this.isUsersTurnToApprove || this.form.state === 'REVIEW'
    if (isApprovalInProgress && this.hasPermissionFor(this.approvalPermission)) {
      const [, approveLabel] = this.saveAndApproveLabels
      return [{ text: approveLabel, isMain: this.isUsersTurnToApprove, run: () => this.approveOrReject() }]
    }

    const canRecall = this.isRejected && this.hasPermissionFor('update')
    return canRecall ? [{ text: '召回单据', isMain: true, run: () => this.callbackOrder() }] : []
  }

  /** Whether the back button below the lines leads to the header instead of closing the editor. */
  readonly shouldReturnToHeader: boolean = false
  protected get backButton(): BarButton {
    return { text: '返回', run: () => (this.shouldReturnToHeader ? this.goBack() : this.toList()) }
  }

  /** Whether the approve button is enabled. By default all changes must have been saved. */
  protected get canApprove(): boolean {
    return this.state === SAVED
  }
  private explainDisabledApproval(): void {
    if (this.serverTask) this.serverTask.showProgressDialog()
    else toast('请先保存单据')
  }

  // ---- saving ----

  /** Saves the document, or approves the version that was saved last. */
  async saveOrder(action: DocumentAction): Promise<void> {
    await this.submitIfReady(async () => {
      if (!this.validateDocumentOrShowError()) return
      if (!(await this.ensureNoUnseenChangesByColleagues())) return
      if (action === APPROVE && !(await this.askToApproveIfExpired())) return

      const body = this.createSaveBody()
      if (!(await this.confirmSaveOrApproval(body, action))) return

      const zeroLines = this.getZeroQuantityLines(body.details, action)
      // despite its name, `mulitiAudit` also sends saves
      if (zeroLines.length > 0) await this.submitWithoutZeroLines(zeroLines, body, action)
      else await this.mulitiAudit(body, action)
    })
  }

  /** Checks the header and the lines before a save or an approval. If one of them is invalid, shows the error and returns false. */
  private validateDocumentOrShowError(): boolean {
    const failedCheck = this.findFailedCheck([...this.saveChecks, ...this.headerChecks])
    if (failedCheck) {
      this.showFailedCheck(failedCheck, 3000)
      return false
    }

    if (this.needsLines && this.tableData.length === 0) {
      toast(this.noLinesMessage, 3000)
      return false
    }

    const invalidLineIndex = this.tableData.findIndex(line => this.findSaveError(line))
    const hasInvalidLine = invalidLineIndex >= 0
    if (hasInvalidLine) this.showLineError(invalidLineIndex)
    return !hasInvalidLine
  }
  protected get needsLines(): boolean {
    return true
  }
  protected readonly noLinesMessage: string = '请录入商品'

  /** Returns the validation error that keeps the document from being saved with this line, if there is one. */
  protected findSaveError(line: GoodsLine): string | undefined {
    // a line without a quantity needs no batch yet: the user will enter the quantity later, or is asked whether to remove the line
    if (this.isQuantityRequired && this.hasZeroQuantity(line)) return undefined
    return this.batches?.findSaveError(line)
  }
  /** Shows the validation error of a line, and scrolls to the line. */
  private showLineError(index: number): void {
    toastFailure(this.findSaveError(this.tableData[index]!), 3000)
    this.isHeaderShown = false
    this.highlightedLine = index
  }

  /** Runs the feature's own checks and questions before a save or an approval. Returns whether to continue. */
  protected async confirmSaveOrApproval(_body: VoucherSaveBody, _action: DocumentAction): Promise<boolean> {
    return true
  }

  /** Asks before an expired document is approved, because nobody can change its expiry date afterwards. Returns whether to continue. */
  private async askToApproveIfExpired(): Promise<boolean> {
    if (!this.expiryField) return true
    const lastDay = new DateHelper(this.form[this.expiryField]).format()
    return !lastDay || lastDay >= getToday() || ask(`单据已于${lastDay}到期，是否继续审核?`)
  }

  /** Opens the audit log of a read-only document. If it is the user's turn, they can approve or reject the document there. */
  private approveOrReject(): Promise<void> {
    return this.submitIfReady(async () => {
      if (!(await this.ensureNoUnseenChangesByColleagues())) return
      const body = this.createSaveBody()
      await this.showAuditLog(body, () => this.askQuestionsBeforeApproval(body))
    })
  }
  /** Asks the questions that precede the approval of a read-only document, which keeps its lines without a quantity. */
  private async askQuestionsBeforeApproval(body: VoucherSaveBody): Promise<boolean> {
    if (!(await this.askToApproveIfExpired())) return false
    if (!(await this.confirmSaveOrApproval(body, APPROVE))) return false
    return this.askToKeepZeroLines(this.getZeroQuantityLines(body.details, APPROVE))
  }

  // ---- lines without a quantity ----

  /** Whether a line counts as one without a quantity. An ordered product in a receipt, for example, never does. */
  hasZeroQuantity(line: GoodsLine): boolean {
    return this.getLineQuantity(line) <= 0
  }
  /** Whether a save keeps lines without a quantity. The user is then only asked about them before an approval. */
  protected readonly canSaveZeroLines: boolean = false
  /** Returns the lines that have no quantity, if the user must be asked about them before this save or approval. */
  protected getZeroQuantityLines(lines: readonly GoodsLine[], action: DocumentAction): GoodsLine[] {
    const canKeepThem = action === SAVE && this.canSaveZeroLines
    if (!this.isQuantityRequired || canKeepThem) return []
    return lines.filter(line => this.hasZeroQuantity(line))
  }
  /** Asks whether to continue although these lines have no quantity. The lines stay in the document. */
  protected async askToKeepZeroLines(tableData: readonly GoodsLine[], title = this.quantityWord): Promise<boolean> {
    if (tableData.length === 0) return true
    return Boolean(await openDialog(GoodsNoCount, { tableData, title, keeps: true }))
  }
  /** Asks whether to continue without these lines, which have no quantity. */
  protected async askToRemoveZeroLines(zero: readonly GoodsLine[]): Promise<boolean> {
    return Boolean(await openDialog(GoodsNoCount, { tableData: zero, title: this.quantityWord }))
  }
  /** Asks whether to approve the document without these lines. If no others would be left, shows a message and returns false. */
  protected async askToApproveWithoutZeroLines(
    zeroLines: readonly GoodsLine[],
    quantityWord: string,
    messageIfNoneLeft: string,
  ): Promise<boolean> {
    const isConfirmed = await ask(`当前存在${quantityWord}数量为0的商品,是否确认过滤后审核`)
    if (!isConfirmed) return false

    const hasRemainingLines = zeroLines.length < this.tableData.length
    if (!hasRemainingLines) toast(messageIfNoneLeft)
    return hasRemainingLines
  }

  /** Saves or approves the document without these lines, which have no quantity, if the user agrees. */
  private async submitWithoutZeroLines(
    zeroLines: readonly GoodsLine[],
    body: VoucherSaveBody,
    action: DocumentAction,
  ): Promise<void> {
    const isConfirmed = await this.askToRemoveZeroLines(zeroLines)
    const canContinue = isConfirmed && (await this.ensureNoNewChangesAfterQuestion())
    if (!canContinue) return

    // A save deletes the lines at once, even if no others remain. Before an approval, they stay, because the user can still cancel.
    if (action === SAVE) this.deleteZeroLines()

    const remainingBody = removeLines(body, zeroLines)
    if (remainingBody.details.length === 0) {
      toast('清除后商品明细为空')
      return
    }

    if (action === SAVE) await this.mulitiAudit(remainingBody, SAVE)
    else await this.saveAndApprove(remainingBody)
  }
  /** Approves this version of the document. The server approves the version that was saved last, so the app saves this one first. */
  private async saveAndApprove(body: VoucherSaveBody): Promise<void> {
    await this.mulitiAudit(body, APPROVE, async () => {
      const isSaved = await this.saveDocument(body)
      // the save may have opened a dialog, for example about changed products, which the user should read before the approval
      return isSaved && !isScreenCoveredByDialog()
    })
  }
  /** Deletes the lines without a quantity from the document. */
  private deleteZeroLines(): void {
    const zeroLines = new Set(this.getZeroQuantityLines(this.tableData, SAVE))
    this.tableData = this.tableData.filter(line => !zeroLines.has(line))
    this.markAsEdited()
  }

  // ---- request body ----

  /** Returns the request body for a save. */
  protected createSaveBody(): VoucherSaveBody {
    const { costList } = this.settingForm
    const voucher: VoucherHeader = {
      ...this.form,
      ...(costList && { costDetails: costList }),
      ...this.batches?.getBatchSelectionForSave(),
      state: 'NOAUDIT',
      // a feature can override all other fields
      ...this.getExtraHeaderFields(),
    }
    const details = this.getLinesToSend().map(line => this.convertLineForSave(line))
    return { voucher, details, voucherType: this.voucherType }
  }
  /** Returns additional header fields to send with a save. They override the form's fields with the same names. */
  protected getExtraHeaderFields(): Partial<VoucherHeader> {
    return {}
  }
  /** Returns the lines to send with a save. Some features merge equal lines first. */
  protected getLinesToSend(): readonly GoodsLine[] {
    return this.tableData
  }

  /** The line fields that the server expects as numbers. All other fields are sent as typed or calculated, often as strings. */
  readonly numericFields: readonly NumericField[] = []
  /** Returns a copy of the line in the format that the server expects. Removes `ownPrice` and `pricedFor`, which only the app needs. */
  private convertLineForSave(line: GoodsLine): GoodsLine {
    const copy = { ...line }
    delete copy.ownPrice
    delete copy.pricedFor

    if (copy.goodsType) copy.goodsType = getEnumKey(copy.goodsType)
    for (const field of this.numericFields) {
      if (copy[field]) copy[field] = toNumber(copy[field])
    }
    return copy
  }

  // ---- drafts ----

  /** The name under which the user finds the document in the list of drafts. Empty if a new document has no such name yet. */
  get draftName(): string | null | undefined {
    return this.form.no
  }

  /** The header field with the expiry date, if new documents start with one. */
  readonly expiryField: 'expireAt' | 'validityTime' | 'validTime' | undefined
  /** Restores a draft. `unconfirmed` says whether the server may already have saved it as a new document. */
  restoreDraft(draft: VoucherHeader, lines: readonly GoodsLine[], unconfirmed: boolean): void {
    const hasOtherSources = this.hasOtherSourceDocuments(draft)
    this.form = this.createFormFromDraft(draft)
    this.tableData = lines
    this.isCreationUnconfirmed = unconfirmed

    // the draft's lines contain the prices from its source documents, but the user may have deleted some of the lines
    if (hasOtherSources) this.agreedPrices?.setSourceLines(lines, { hasAllLines: false })
    this.showHeaderIfIncomplete()
    this.markAsEdited()
  }
  /** Whether a draft refers to other source documents than the loaded document. */
  private hasOtherSourceDocuments(draft: VoucherHeader): boolean {
    return this.sourceFields.some(field => toComparableString(draft[field]) !== toComparableString(this.form[field]))
  }
  /** Returns the loaded header with the user's entries from the draft. In a new document, outdated dates are replaced. */
  private createFormFromDraft(draft: VoucherHeader): VoucherHeader {
    const { form: loadedForm, expiryField } = this
    const restoredForm = { ...loadedForm, ...this.addDocumentStateToDraft(draft) }
    if (!this.isNewDocument) return restoredForm

    // a draft from yesterday has yesterday's date, unless the user has chosen one
    if (this.hasDefaultDate) restoredForm.orderTime = loadedForm.orderTime
    const hasExpired = expiryField && new DateHelper(restoredForm[expiryField]).isBefore(getToday())
    if (hasExpired) restoredForm[expiryField] = loadedForm[expiryField]
    return restoredForm
  }
  /** Shows the header if the user has to continue there. Otherwise, shows the lines. */
  private showHeaderIfIncomplete(): void {
    const isHeaderIncomplete = this.findFailedCheck(this.headerChecks) !== undefined
    this.isHeaderShown = this.tableData.length === 0 || isHeaderIncomplete
  }
  /** Returns the header of a draft with the current state of the document, which may have changed since the draft was created. */
  private addDocumentStateToDraft(draft: VoucherHeader): VoucherHeader {
    const { state = draft.state, stateText = draft.stateText, confirmState = draft.confirmState } = this.form
    return { ...draft, state, stateText, confirmState }
  }

  /** Whether the editor shows a read-only draft, because its document can no longer be changed. */
  showsReadOnlyDraft = false
  /** Shows a draft as read-only because its document can no longer be changed, and tells the user the `reason`. */
  async showDraftAsReadOnly(
    draft: VoucherHeader,
    lines: readonly GoodsLine[],
    reason = this.reasonForReadOnlyDraft,
  ): Promise<void> {
    this.form = this.addDocumentStateToDraft(draft)
    this.tableData = lines
    // without lines, there is only the header to show
    this.isHeaderShown = lines.length === 0
    // even if loading the document has failed, the draft can now be shown
    this.loading = 'done'
    this.lockReadOnlyDraft()

    await tellDraftIsReadOnly(`单据${reason}`)
  }
  /** The document's state, such as 已审核, or that it can't be opened, for example because a colleague has deleted it. */
  private get reasonForReadOnlyDraft(): string | undefined {
    return this.loading === 'failed' ? '无法打开' : this.documentStateText
  }
  private lockReadOnlyDraft(): void {
    this.state = READ_ONLY
    // without this, a later event could make the state editable again
    this.isViewingOnly = true
    // hides the usual buttons, which would print or approve the server's version
    this.showsReadOnlyDraft = true
  }

  // ---- leaving ----

  /** Returns from the lines to the header, or from the header to the list. */
  async goBack(): Promise<void> {
    if (!this.isHeaderShown && this.loading !== 'failed') this.isHeaderShown = true
    else await this.toList()
  }

  async toList(): Promise<void> {
    if (await this.askToDiscardChanges()) back()
  }
  protected override getLeaveQuestion(): string | undefined {
    return this.state === READ_ONLY ? undefined : LEAVE_QUESTION
  }

  // ---- products that have changed since they were entered ----

  readonly exceptions = new ProductExceptions(this)
  /** Returns the products of the document: normally one list of all lines. If each line is a collection, returns one list for each. */
  getProductLists(): readonly (readonly GoodsLine[])[] {
    return [this.tableData]
  }
  /**
   * Applies `change` to the document's products, and returns the new lines. Normally, each line is a product. If each line is a collection
   * of products, `change` is called once for each collection.
   */
  transformProducts(change: (goods: readonly GoodsLine[]) => readonly GoodsLine[]): readonly GoodsLine[] {
    return change(this.tableData)
  }
}

function removeLines(body: VoucherSaveBody, removedLines: readonly GoodsLine[]): VoucherSaveBody {
  const removed = new Set(removedLines)
  return { ...body, details: body.details.filter(line => !removed.has(line)) }
}

/** Whether a header field refers to source documents. Depending on the field, it contains a text or a list. */
const hasSourceDocuments = (value: unknown): boolean => (Array.isArray(value) ? value.length > 0 : !isMissing(value))
