import { BaseDraftKeeper } from '@/forms/base-draft-keeper'
import { type FieldTexts, hasColleagueChange, RECORD_CHANGED } from '@/forms/colleague-changes'
import { tellDraftIsReadOnly } from '@/forms/edit'
import { removePasswords } from '@/forms/form-row'
import type { Screen } from '@/platform/navigation'
import type { RecordEdit } from './record-edit'

type Fields = Record<string, unknown>

/** The content of a draft. Drafts on users' phones contain the names of these fields, so they must stay as they are. */
interface DraftContent {
  /** The user's changes in the form. */
  form: Fields
  /** The user's changes outside of the form; see `valuesOutsideForm` in `RecordEdit`. */
  own: Fields
  /**
   * Several versions of the changed fields: as loaded, as sent by each save, and as the user has left them. If a field has another value on
   * the server when the draft is restored, a colleague has changed it.
   */
  before: readonly FieldTexts[]
  /**
   * Names of the password fields that the user has filled in. The passwords themselves aren't stored, so these become the
   * `missingPasswordFields` of the restored form.
   */
  forgotten: readonly string[]
  /** The field that the user was typing in: `fieldBeingTyped` in `RecordEdit`. */
  typing?: string
  /** The value of that field before the user started typing: `valueBeforeTyping` in `RecordEdit`. */
  typedOver?: string
  /** Fields that the form has filled in by itself, and that the user hasn't visited yet: `prefilledFields` in `RecordEdit`. */
  given?: readonly string[]
}

/**
 * Stores the draft of a record's form. The draft only contains the user's changes. When the user continues with the draft, the rest of the
 * record comes from the server.
 */
class RecordDraftKeeper extends BaseDraftKeeper<RecordEdit<object>, DraftContent> {
  /** Longer than usual, because each write compares the whole record. */
  protected override readonly writeDelay = 300

  protected get enteredValues() {
    return [this.editor.form, this.editor.valuesOutsideForm, this.editor.fieldBeingTyped]
  }
  protected get draftName() {
    const { name, title, no } = this.editor.form as { name?: string; title?: string; no?: string }
    return name || title || no
  }

  /** Returns the user's changes without the passwords. `DraftContent` explains the names of the stored fields. */
  protected getDraftContent(): DraftContent | undefined {
    const { editor } = this
    const { form: formChanges, own } = editor.userChanges as { form: Fields; own: Fields }
    const form = removePasswords(formChanges, editor.rows)
    const changedFields = Object.keys({ ...form, ...own })
    // Without changes, for example if the user has only typed a password, nothing is worth storing. But after a first save without a
    // response, the draft must say that the record may already exist.
    if (changedFields.length === 0 && !editor.isCreationUnconfirmed) return undefined

    return {
      form,
      own,
      before: this.getKnownVersions([...changedFields, ...editor.rejectionFields]),
      forgotten: this.getPasswordFieldsToRetype(formChanges),
      typing: editor.fieldBeingTyped,
      typedOver: editor.valueBeforeTyping,
      given: [...editor.prefilledFields],
    }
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

  protected showReadOnlyDraft({ form, own }: DraftContent): Promise<unknown> {
    this.editor.showReadOnlyDraft(form, own)
    return tellDraftIsReadOnly('无法打开')
  }

  /** Returns a warning if a colleague has changed one of the draft's fields, or has rejected the record. */
  protected findConflict({ form, own, before }: DraftContent): string | undefined {
    const { editor } = this
    if (editor.isNew) return undefined

    // the editor has just loaded the record
    const serverVersion = editor.valuesAsTexts
    const fieldsToCompare = [...Object.keys({ ...form, ...own }), ...editor.getFilledRejectionFields(serverVersion)]
    // Earlier app versions stored a single object instead of a list. It never matches the record, so the user gets the warning.
    const knownVersions = [before].flat()
    const hasConflict = hasColleagueChange(fieldsToCompare, serverVersion, knownVersions)
    return hasConflict ? RECORD_CHANGED : undefined
  }

  /** Shows the draft's content in the editor, and takes the user back to the field in which they were typing. */
  protected restoreContent(content: DraftContent & { unconfirmed: boolean }): void {
    const { editor } = this
    const { form, own: valuesOutsideForm, unconfirmed } = content
    Object.assign(editor, valuesOutsideForm)
    editor.isCreationUnconfirmed = unconfirmed
    this.restoreTypingState(content)
    editor.setFields(form)
    this.returnToLastField()
  }

  /**
   * Restores which passwords the user must retype, which field they were typing in, and which prefilled fields they haven't visited. Drafts
   * of earlier app versions lack some of this.
   */
  private restoreTypingState({ forgotten = [], typing = '', typedOver = '', given = [] }: DraftContent): void {
    const { editor } = this
    editor.missingPasswordFields = forgotten
    editor.fieldBeingTyped = typing
    editor.valueBeforeTyping = typedOver
    editor.prefilledFields.clear()
    for (const field of given) editor.prefilledFields.add(field)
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
  // the new object watches the editor
  new RecordDraftKeeper(editor, screen, path)
}

/** Returns the editor's `draftAddress`, or else the screen's own path if that ends in "/add". The result is empty if there is neither. */
function getDefaultDraftPath({ draftAddress }: RecordEdit<object>, screen: Screen): string {
  const screenPath = screen.path.endsWith('/add') ? screen.path : ''
  return draftAddress ?? screenPath
}
