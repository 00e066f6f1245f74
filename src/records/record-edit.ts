import { toRaw } from 'vue'
import {
  $http,
  getContent,
  isFailure,
  isSuccess,
  loadWithSpinner,
  type RequestData,
  type ResponseEnvelope,
  showFailure,
} from '@/common/http'
import { toComparableString } from '@/common/values'
import { TASK_FAILED, TASK_SUCCEEDED } from '@/common/voucher'
import {
  convertFieldsToTexts,
  type FieldTexts,
  findFieldsChangedByColleague,
  RECORD_CHANGED,
} from '@/forms/colleague-changes'
import { askToContinueWithUnsavedChanges, BaseEditor } from '@/forms/edit'
import { type FormRow, isSameOptionChosen, pickFieldsMissingInForm, removeFieldSuffix } from '@/forms/form-row'
import { ask } from '@/platform/dialogs'
import { back, type Screen } from '@/platform/navigation'
import { toast, toastFailure, toastSuccess } from '@/platform/overlay'
import { isEntered } from '@/rules/amounts'

/** The server's response for a record's form: the stored record, or the defaults of a new one. */
export interface RecordReply<Form> {
  formData?: Form
  optionData?: Record<string, unknown>
  settings?: Record<string, unknown>
}

export interface FormSection<Page> {
  title?: string
  /** Text after the title. */
  note?: string
  rows: readonly FormRow<Page>[]
  /** Text below the rows. */
  foot?: string
}

/** One tab of a form. Its content is a list of sections, the slot with the tab's name, or both. */
export interface FormTab<Page> {
  text: string
  sections?: readonly FormSection<Page>[]
  /** Fields that the user fills in on this tab, but outside of its `sections`. */
  fields?: readonly string[]
}

/** Why a record can't be saved. */
export interface ValidationError {
  message: string
  /** Where the user has to correct it: the name of a field, or the title of a tab. */
  field?: string
}

/** Changes that colleagues have made to the record since the user last saw it. */
export interface ColleagueChanges {
  /** Whether the app must tell the user about these changes, and ask whether to save anyway. */
  needsQuestion: boolean
  /** Called if the save continues. Usually adds the colleagues' changes to the form, where the user's own changes stay. */
  merge: () => void
}
export const NO_CHANGES: ColleagueChanges = { needsQuestion: false, merge: () => {} }

/**
 * Base class of the editors for master data, such as products and customers. A save sends the whole record, including fields that the form
 * doesn't show.
 */
export abstract class RecordEdit<Form extends object> extends BaseEditor {
  /** The server's path for records of this kind, such as "goods/goods". */
  protected abstract readonly recordsPath: string

  /** The tabs of the form. If there is only one, no tab bar is shown. */
  abstract readonly tabs: readonly FormTab<never>[]
  tabIndex = 0

  form = {} as Form
  /** Fields that the form has filled in by itself. They are checked when the user first leaves them, even if nothing has changed. */
  readonly prefilledFields = new Set<string>()
  /** Password fields that the user has to fill in again after a draft was restored, because drafts don't contain passwords. */
  missingPasswordFields: readonly string[] = []

  constructor(screen: Pick<Screen, 'query' | 'onLeave'>) {
    super(screen)
    if (screen.query.isEdit) this.isViewingOnly = true
  }

  get isNew(): boolean {
    return this.selectId === ''
  }
  get rows(): readonly FormRow<never>[] {
    return this.tabs.flatMap(({ sections = [] }) => sections.flatMap(({ rows }) => rows))
  }
  protected get requestPath(): string {
    return this.isNew ? `${this.recordsPath}/create` : `${this.recordsPath}/${encodeURIComponent(this.selectId)}/update`
  }

  // ---- loading ----

  protected fetchRecord(): Promise<ResponseEnvelope<RecordReply<Form>>> {
    return $http.get(this.requestPath)
  }

  /** Loads the record, or the defaults of a new one, and fills the form. */
  async getData(): Promise<void> {
    // A new record may have no defaults.
    const isComplete = ({ formData }: RecordReply<Form>) => this.isNew || Boolean(formData)
    const content = await this.loadContent(() => this.fetchRecord(), isComplete)
    if (!content) return

    this.fillForm({ ...content, formData: content.formData ?? ({} as Form) })
    // the user hasn't seen the defaults of a new record yet, so these are checked when the user leaves their fields, even without a change
    if (this.isNew) this.rememberPrefilledFields()
    this.rememberLoadedValues()
  }
  /** Remembers which fields of a new record have defaults. */
  private rememberPrefilledFields(): void {
    for (const [field, value] of Object.entries(this.form)) {
      if (isEntered(value)) this.prefilledFields.add(field)
    }
  }
  /** From now on, differences from the present values are the user's changes. */
  protected rememberLoadedValues(): void {
    this.knownVersions = [this.valuesAsTexts]
    this.fieldGroups = []
    this.loading = 'done'
  }

  /**
   * Fills the form with the loaded record. Before each save of a stored record, this method runs again: on a hidden copy of the editor, to
   * find colleagues' changes, and then on the editor itself if there are any. It must then only assign new values to fields, and have no
   * other effects. The copy shares the old values with the editor.
   */
  protected abstract fillForm(content: RecordReply<Form>): void

  /** Shows the draft of a record that can no longer be opened. The draft is read-only. */
  showReadOnlyDraft(form: Partial<Form>, valuesOutsideForm: Record<string, unknown>): void {
    this.fillForm({ formData: form as Form })
    Object.assign(this.form, form)
    Object.assign(this, valuesOutsideForm, { isViewingOnly: true, loading: 'done' })
  }

  // ---- entering values ----

  /** The field that the user is typing in. Its value isn't checked until the user leaves the field. */
  fieldBeingTyped = ''
  /** The value of that field before the user started typing. */
  valueBeforeTyping = ''
  /** Stores the value that the user has entered in a row. When they start typing there, the old value is remembered. */
  enterValue(row: FormRow<this>, value: unknown): void {
    const hasJustStarted = this.fieldBeingTyped !== row.field
    if (hasJustStarted) this.rememberValueBeforeTyping(row)

    if (row.setValue) row.setValue(this, value)
    else this.setFields({ [row.field]: value } as Partial<Form>)
  }
  private rememberValueBeforeTyping(row: FormRow<this>): void {
    const shownValue = row.getValue ? row.getValue(this) : this.form[row.field as keyof Form]
    // the draft contains this value, but must not contain passwords
    this.valueBeforeTyping = row.type === 'secret' ? '' : toComparableString(shownValue)
    this.fieldBeingTyped = row.field
  }

  /** Lets the user choose a row's value. */
  async selectDkRow(row: FormRow<this>): Promise<void> {
    if (this.readonly) return
    const chosen = (await row.openPicker?.(this)) as Partial<Form> | undefined
    const isSameOption = isSameOptionChosen(row, this.form, chosen)
    const fields = isSameOption ? pickFieldsMissingInForm(this.form, chosen) : chosen
    if (fields) this.setFields(fields)
  }

  /** Sets several fields of the form at once, and marks the record as changed. */
  setFields(fields: Partial<Form>): void {
    Object.assign(this.form, fields)
    const names = Object.keys(fields)
    if (names.length > 1) this.fieldGroups = [...this.fieldGroups, names]
    this.missingPasswordFields = this.missingPasswordFields.filter(field => !(field in fields))
    this.hasUnsavedChanges = true
  }
  /** Groups of fields that were set together: the field that the user chose, and those that depend on it. */
  private fieldGroups: readonly (readonly string[])[] = []

  // ---- the user's changes ----

  /**
   * Values that the user enters outside of `form`. Each key is the name of the property of this object that holds the value. Drafts contain
   * these names, so renaming a property would lose its value in existing drafts.
   */
  get valuesOutsideForm(): Record<string, unknown> {
    return {}
  }
  /** All values that count as changes when they differ from the loaded ones. */
  protected get valuesCheckedForChanges(): object {
    return { ...this.form, ...this.valuesOutsideForm }
  }
  get valuesAsTexts(): FieldTexts {
    return convertFieldsToTexts(this.valuesCheckedForChanges)
  }
  /**
   * The versions of the record that this user has loaded or sent. If the server has any other version, a colleague has changed the record.
   */
  knownVersions: readonly FieldTexts[] = []

  /**
   * The user's changes. `form` contains the changed fields of the form, and `outsideForm` the changed `valuesOutsideForm`. If a field has
   * changed, all fields that were set together with it are included, even if their values are the same as before.
   */
  get userChanges(): { form: Record<string, unknown>; outsideForm: Record<string, unknown> } {
    const { valuesAsTexts, knownVersions } = this
    // A field has changed if it differs from any known version. If the response to a save was lost, the server may have stored either the
    // loaded or the sent value.
    const hasChanged = (field: string) => knownVersions.some(known => valuesAsTexts[field] !== known[field])
    const changedFields = Object.keys(valuesAsTexts).filter(hasChanged)
    const changedGroups = this.fieldGroups.filter(group => group.some(field => changedFields.includes(field)))

    const includedFields = [...changedFields, ...changedGroups.flat()]
    const pickIncludedFields = (values: object) =>
      Object.fromEntries(Object.entries(values).filter(([field]) => includedFields.includes(field)))
    return {
      form: pickIncludedFields(this.form),
      outsideForm: pickIncludedFields(this.valuesOutsideForm),
    }
  }

  // ---- saving ----

  /**
   * Validates the record, and lets `confirmSave` send it. Despite its name, this method saves any kind of record, such as a category or a
   * member card.
   */
  async saveGoods(): Promise<void> {
    if (this.isViewingOnly) return
    await this.submitIfReady(async () => {
      const error = this.findFormError()
      if (error) {
        this.showError(error)
        return
      }

      if (!(await this.askAboutPasswordMissingInDraft())) return
      // further checks, such as a question about an unusual barcode
      if (!(await this.ensureReadyToSave())) return
      await this.confirmSave()
    })
  }

  /** Returns the first validation error that prevents a save, if there is one. */
  protected findFormError(): ValidationError | undefined {
    return undefined
  }
  /** Shows a validation error and takes the user to the field to correct. */
  protected showError({ message, field }: ValidationError): void {
    toast(message, 3000)
    if (field) this.scrollToField(field)
  }
  /** Opens the tab that contains the field, and scrolls to the field. `field` can also be the title of a tab. */
  scrollToField(field: string): void {
    const isInSection = ({ rows }: FormSection<never>) => rows.some(row => row.field === field)
    const index = this.tabs.findIndex(({ text, sections = [] }) => text === field || sections.some(isInSection))
    if (index < 0) return
    this.tabIndex = index
    this.fieldToHighlight = field
  }

  private get rowWithMissingPassword(): FormRow<never> | undefined {
    return this.rows.find(({ field }) => this.missingPasswordFields.includes(field))
  }
  /** Asks the user to type a password again if the restored draft lacks it. */
  askForMissingPassword(): void {
    const row = this.rowWithMissingPassword
    if (row) this.showError({ message: `请重新输入${row.label}`, field: row.field })
  }
  /** Returns whether to continue the save. If the restored draft lacks a password, the user may want to type it first. */
  private async askAboutPasswordMissingInDraft(): Promise<boolean> {
    const row = this.rowWithMissingPassword
    if (!row) return true
    const isConfirmed = await ask(`${row.label}尚未重新输入，是否继续保存?`)
    if (!isConfirmed) this.askForMissingPassword()
    return isConfirmed
  }
  /** Runs further checks of a valid record: those that need a request or the user's answer. Returns false if the save must not continue. */
  protected async ensureReadyToSave(): Promise<boolean> {
    return true
  }

  /** Checks for changes by colleagues, and sends the record. The form stays open until the server has saved it. */
  protected async confirmSave(): Promise<void> {
    if (!(await this.mergeChangesAndAskAboutDuplicate())) return

    const reply = await this.sendChange(this.sendingText, () => this.sendRecord(this.createRequestBody()))
    this.rememberSaveOutcome(reply)
    if (this.isScreenClosed) return

    if (reply && isSuccess(reply)) await this.finishSuccessfulSave(reply)
    else this.showSaveProblem(reply)
  }
  /** Remembers what a response says about the record on the server. Without a clear response, the record may have been saved or not. */
  private rememberSaveOutcome(reply: ResponseEnvelope | undefined): void {
    // a version that the server may have saved mustn't look like a colleague's change later
    if (!isFailure(reply)) this.knownVersions = [...this.knownVersions, this.valuesAsTexts]
    if (isSuccess(reply)) this.isCreationUnconfirmed = false
  }
  /** Merges colleagues' changes, and asks about a possible duplicate. Returns false if the save must not continue. */
  private async mergeChangesAndAskAboutDuplicate(): Promise<boolean> {
    if (!(await this.mergeColleagueChanges())) return false
    if (!(await this.askAboutPossibleDuplicate())) return false
    // The question about a duplicate may have been open for minutes, so look for changes once more.
    return this.isChangeCheckOutdated() ? this.mergeColleagueChanges() : true
  }
  /** Tells the user that the save has failed, or that its outcome is unknown. */
  private showSaveProblem(reply: ResponseEnvelope | undefined): void {
    if (isFailure(reply)) {
      showFailure(reply, '保存失败', 3000)
    } else if (this.isNew) {
      // says that the record may exist, because saving it again could create a duplicate
      toastFailure(this.unknownOutcomeMessage, 3000)
    } else if (reply) {
      // the response doesn't say whether the save has succeeded; without any response, the user has already seen a connection error
      toastFailure('未收到保存结果', 3000)
    }
  }
  /** The text on the screen while the record is being sent. */
  protected readonly sendingText: string = '加载中...'
  protected createRequestBody(): RequestData {
    return { ...(this.form as RequestData) }
  }
  protected sendRecord(body: RequestData): Promise<ResponseEnvelope> {
    return this.isNew ? $http.postJSON(this.requestPath, body) : $http.putJSON(this.requestPath, body)
  }

  protected async finishSuccessfulSave(_reply: ResponseEnvelope): Promise<void> {
    toastSuccess('保存成功', 3000)
    this.closeAndDeleteDraft()
  }

  /** Waits for the task in which the server saves the record. Closes the screen after a success, or if the server asks for it. */
  protected async waitForSaveTask(taskId: unknown, successMessage?: string): Promise<void> {
    // if the app is closed before the task ends, the draft must say that the record may already exist
    this.isCreationUnconfirmed = this.isNew
    const progress = await this.waitForServerTask(String(taskId))
    if (this.isScreenClosed) return

    const hasSucceeded = progress?.code === TASK_SUCCEEDED
    const hasFailed = progress?.code === TASK_FAILED
    if (hasSucceeded || hasFailed) this.isCreationUnconfirmed = false
    if (hasSucceeded) {
      toastSuccess(successMessage ?? (progress.msg || '保存成功'))
      this.closeAndDeleteDraft()
    } else if (progress?.isClose) {
      // the server asks the app to close the form; the user's entries stay on the phone, because they may not have been saved
      this.closeAndKeepDraft()
    }
  }

  // ---- changes by colleagues ----

  /** Adds colleagues' changes to the form before a save, and asks the user first if necessary. Returns whether the save can continue. */
  private async mergeColleagueChanges(): Promise<boolean> {
    do {
      const changes = await this.loadColleagueChanges()
      const hasLoadFailed = !changes
      if (hasLoadFailed || this.isScreenClosed) return false
      this.lastCheckedAt = Date.now()

      const shouldContinue = !changes.needsQuestion || (await this.askToContinueOrClose())
      if (!shouldContinue) return false
      changes.merge()
      // if the question was open for minutes, there may be new changes by now
    } while (this.isChangeCheckOutdated())
    return true
  }
  /** Asks whether to continue although a colleague has changed the record. If not, closes the form and keeps the user's draft. */
  private async askToContinueOrClose(): Promise<boolean> {
    const isConfirmed = await askToContinueWithUnsavedChanges(RECORD_CHANGED)
    // the end of a session closes the question and the screen
    if (!isConfirmed && !this.isScreenClosed) this.closeAndKeepDraft()
    return isConfirmed
  }

  /**
   * Returns colleagues' changes since the user last saw the record: whether to ask the user about them, and how to add them to the form. If
   * the record can't be loaded, shows a message and returns undefined.
   */
  protected async loadColleagueChanges(): Promise<ColleagueChanges | undefined> {
    if (this.isNew) return NO_CHANGES

    const current = await this.loadCurrentRecordOrShowError()
    if (!current) return undefined
    const { content, serverVersion } = current

    // what the user has entered isn't a colleague's change, even if a colleague has entered the same
    const knownVersions = [...this.knownVersions, this.valuesAsTexts]
    const allFields = Object.keys({ ...this.valuesAsTexts, ...serverVersion })
    const changedFields = findFieldsChangedByColleague(allFields, serverVersion, knownVersions)
    if (changedFields.length === 0) return NO_CHANGES

    // changes of other fields, such as the stock, are merged without a question
    const fieldsToAskAbout = [...this.getEditableFields(allFields), ...this.getFilledRejectionFields(serverVersion)]
    return {
      needsQuestion: changedFields.some(field => fieldsToAskAbout.includes(field)),
      merge: () => this.mergeChangesIntoRecord(content, serverVersion),
    }
  }
  /** Loads the record again without changing the form. If that fails, tells the user that the save has failed. */
  private async loadCurrentRecordOrShowError(): Promise<
    { content: RecordReply<Form>; serverVersion: FieldTexts } | undefined
  > {
    // The form adds and converts some values. So fill a copy of the editor, and compare that, or these would look like colleagues' changes.
    const hiddenEditor = this.createHiddenCopy()
    const reply = await loadWithSpinner('加载中', () => hiddenEditor.fetchRecord())
    const content = getContent(reply)
    if (!content?.formData) {
      if (!this.isScreenClosed) showFailure(reply, '保存失败', 3000)
      return undefined
    }

    hiddenEditor.fillForm(content)
    return { content, serverVersion: hiddenEditor.valuesAsTexts }
  }
  /** Returns an object that inherits everything from this one. Values that are assigned to it don't change this object. */
  private createHiddenCopy(): this {
    return Object.create(toRaw(this))
  }
  /** Fills the form with the server's record, and then adds the user's changes to it. */
  private mergeChangesIntoRecord(content: RecordReply<Form>, serverVersion: FieldTexts): void {
    const { form, outsideForm } = this.userChanges
    this.fillForm(content)
    Object.assign(this.form, form)
    Object.assign(this, outsideForm)
    this.knownVersions = [serverVersion]
  }

  /** Returns those `fields` that users can fill in at the moment. Others, such as the stock, change by themselves or through documents. */
  protected getEditableFields(fields: readonly string[]): string[] {
    const enabledRows = this.rows.filter(({ isEnabled }) => isEnabled?.(this as never) ?? true)
    // "attachRemark.x" is a part of the field "attachRemark"
    const fieldsOfRows = enabledRows.map(({ field }) => field.split('.')[0]!)

    // a user who chooses a `supplierName` also changes the `supplierId`, so compare the names without such suffixes
    const editableFields = new Set([...fieldsOfRows, ...this.editableFieldsOutsideRows].map(removeFieldSuffix))
    return fields.filter(field => editableFields.has(removeFieldSuffix(field)))
  }
  /** Fields that users fill in elsewhere on the screen, such as the barcodes of a product. */
  private get editableFieldsOutsideRows(): string[] {
    return [...this.tabs.flatMap(tab => tab.fields ?? []), ...Object.keys(this.valuesOutsideForm)]
  }
  /**
   * Fields in which a colleague says why they have rejected the record. Saving the record clears these fields. So if a colleague has
   * rejected the record since it was loaded, the app asks the user before it saves.
   */
  readonly rejectionFields: readonly string[] = []
  /** Returns the `rejectionFields` that are filled in in the given version of the record. */
  getFilledRejectionFields(recordVersion: FieldTexts): string[] {
    return this.rejectionFields.filter(field => recordVersion[field])
  }

  // ---- leaving ----

  async goBack(): Promise<void> {
    if (!(await this.askToDiscardChanges())) return
    if (this.hasUnsavedChanges) this.closeAndKeepDraft()
    else this.closeAndDeleteDraft()
  }

  protected closeAndDeleteDraft(): void {
    this.hasUnsavedChanges = false
    back()
  }
  protected closeAndKeepDraft(): void {
    back()
  }
}
