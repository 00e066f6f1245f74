import { BaseDraftKeeper } from '@/forms/base-draft-keeper'
import { type FieldTexts, hasColleagueChange, RECORD_CHANGED } from '@/forms/colleague-changes'
import { tellDraftIsReadOnly } from '@/forms/edit'
import { removePasswords } from '@/forms/form-row'
import type { Screen } from '@/platform/navigation'
import type { RecordEdit } from './record-edit'

type Fields = Record<string, unknown>

interface DraftContent {
  /** The user's changes in the form. */
  formChanges: Fields
  /** The user's changes outside of the form; see `valuesOutsideForm` in `RecordEdit`. */
  changesOutsideForm: Fields
  /**
   * Several versions of the changed fields: as loaded, as sent by each save, and as the user has left them. If a field has another value on
   * the server when the draft is restored, a colleague has changed it.
   */
  knownVersions: readonly FieldTexts[]
  /** The password fields that the user must fill in again after the draft is restored, because the passwords aren't stored. */
  missingPasswordFields: readonly string[]
  /** The field that the user was typing in. */
  fieldBeingTyped: string
  /** The value of that field before the user started typing. */
  valueBeforeTyping: string
  /** Fields that the form has filled in by itself, and that the user hasn't visited yet. */
  prefilledFields: readonly string[]
}

/**
 * The same content with the field names in the drafts on users' phones, which must stay as they are. Drafts of earlier app versions lack
 * the optional fields.
 */
interface StoredContent {
  form: Fields
  own: Fields
  /** Earlier app versions stored a single object instead of a list. It never matches the record, so the user gets a warning. */
  before: readonly FieldTexts[] | FieldTexts
  forgotten?: readonly string[]
  typing?: string
  typedOver?: string
  given?: readonly string[]
}

/** Gives the fields of a draft the names that are stored on the phone. */
const toStoredContent = (content: DraftContent): StoredContent => ({
  form: content.formChanges,
  own: content.changesOutsideForm,
  before: content.knownVersions,
  forgotten: content.missingPasswordFields,
  typing: content.fieldBeingTyped,
  typedOver: content.valueBeforeTyping,
  given: content.prefilledFields,
})

/** Gives the stored fields of a draft their full names, and adds those that drafts of earlier app versions lack. */
const fromStoredContent = ({
  form,
  own,
  before,
  forgotten = [],
  typing = '',
  typedOver = '',
  given = [],
}: StoredContent): DraftContent => ({
  formChanges: form,
  changesOutsideForm: own,
  knownVersions: [before].flat(),
  missingPasswordFields: forgotten,
  fieldBeingTyped: typing,
  valueBeforeTyping: typedOver,
  prefilledFields: given,
})

/**
 * Stores the draft of a record's form. The draft only contains the user's changes. When the user continues with the draft, the rest of the
 * record comes from the server.
 */
class RecordDraftKeeper extends BaseDraftKeeper<RecordEdit<object>, StoredContent> {
  /** Longer than usual, because each write compares the whole record. */
  protected override readonly writeDelay = 300

  protected get enteredValues() {
    return [this.editor.form, this.editor.valuesOutsideForm, this.editor.fieldBeingTyped]
  }
  protected get draftName() {
    const { name, title, no } = this.editor.form as { name?: string; title?: string; no?: string }
    return name || title || no
  }

  /** Returns the user's changes without the passwords, or undefined if there are none. */
  protected getDraftContent(): StoredContent | undefined {
    const { editor } = this
    const { form, outsideForm: changesOutsideForm } = editor.userChanges
    const formChanges = removePasswords(form, editor.rows)
    const changedFields = Object.keys({ ...formChanges, ...changesOutsideForm })
    // Without changes, for example if the user has only typed a password, nothing is worth storing. But after a first save without a
    // response, the draft must say that the record may already exist.
    if (changedFields.length === 0 && !editor.isCreationUnconfirmed) return undefined

    return toStoredContent({
      formChanges,
      changesOutsideForm,
      knownVersions: this.getKnownVersions([...changedFields, ...editor.rejectionFields]),
      missingPasswordFields: this.getPasswordFieldsToRetype(form),
      fieldBeingTyped: editor.fieldBeingTyped,
      valueBeforeTyping: editor.valueBeforeTyping,
      prefilledFields: [...editor.prefilledFields],
    })
  }

  /** Returns the password fields that the user has to fill in again after the draft was restored. */
  private getPasswordFieldsToRetype(formChanges: Fields): string[] {
    const { rows, missingPasswordFields } = this.editor
    const isPassword = (field: string) => rows.some(row => row.field === field && row.type === 'secret')
    const typedPasswordFields = Object.keys(formChanges).filter(field => isPassword(field) && formChanges[field])
    return [...missingPasswordFields, ...typedPasswordFields]
  }

  /**
   * Returns the given fields of each version of the record that this user has loaded, sent or entered. If the server has any of these
   * values when the draft is restored, there is no conflict.
   */
  private getKnownVersions(fields: readonly string[]): FieldTexts[] {
    const versions = [...this.editor.knownVersions, this.editor.valuesAsTexts]
    return versions.map(version => Object.fromEntries(fields.map(field => [field, version[field]])))
  }

  protected showReadOnlyDraft(stored: StoredContent): Promise<unknown> {
    const { formChanges, changesOutsideForm } = fromStoredContent(stored)
    this.editor.showReadOnlyDraft(formChanges, changesOutsideForm)
    return tellDraftIsReadOnly('无法打开')
  }

  /** Returns a warning if a colleague has changed one of the draft's fields, or has rejected the record. */
  protected findConflict(stored: StoredContent): string | undefined {
    const { editor } = this
    if (editor.isNew) return undefined

    const { formChanges, changesOutsideForm, knownVersions } = fromStoredContent(stored)
    const changedFields = Object.keys({ ...formChanges, ...changesOutsideForm })
    // the editor has just loaded the record
    const serverVersion = editor.valuesAsTexts
    const fieldsToCompare = [...changedFields, ...editor.getFilledRejectionFields(serverVersion)]
    const hasConflict = hasColleagueChange(fieldsToCompare, serverVersion, knownVersions)
    return hasConflict ? RECORD_CHANGED : undefined
  }

  /** Shows the draft's content in the editor, and takes the user back to the field in which they were typing. */
  protected restoreContent(stored: StoredContent & { unconfirmed: boolean }): void {
    const { editor } = this
    const content = fromStoredContent(stored)
    Object.assign(editor, content.changesOutsideForm)
    editor.isCreationUnconfirmed = stored.unconfirmed

    editor.missingPasswordFields = content.missingPasswordFields
    editor.fieldBeingTyped = content.fieldBeingTyped
    editor.valueBeforeTyping = content.valueBeforeTyping
    editor.prefilledFields.clear()
    for (const field of content.prefilledFields) editor.prefilledFields.add(field)

    editor.setFields(content.formChanges)
    this.returnToLastField()
  }

  /** Takes the user back to the field in which they were typing, because its value is only checked when they leave it. */
  private returnToLastField(): void {
    const { editor } = this
    const { fieldBeingTyped, missingPasswordFields } = editor
    const canContinueTyping = fieldBeingTyped && !missingPasswordFields.includes(fieldBeingTyped)
    if (canContinueTyping) editor.scrollToField(fieldBeingTyped)
    else editor.askForMissingPassword()
  }
}

/** From now on, stores the unsaved changes of a record's form as a draft. The list of drafts reopens the form at `path`. */
export function startStoringRecordDraft(
  editor: RecordEdit<object>,
  screen: Screen,
  path = getDefaultDraftPath(editor, screen),
): void {
  if (editor.isViewingOnly || !path) return
  // the new object watches the editor until the screen is closed
  new RecordDraftKeeper(editor, screen, path)
}

/** Returns the editor's `draftAddress`, or else the screen's own path if that ends in "/add". The result is empty if there is neither. */
function getDefaultDraftPath({ draftAddress }: RecordEdit<object>, screen: Screen): string {
  const screenPath = screen.path.endsWith('/add') ? screen.path : ''
  return draftAddress ?? screenPath
}
