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
    const { form: formChanges, own: otherChanges } = editor.userChanges as { form: Fields; own: Fields }
    const changesWithoutPasswords = removePasswords(formChanges, editor.rows)
    const changedFields = Object.keys({ ...changesWithoutPasswords, ...otherChanges })
    // for example, if the user has only typed a password
    if (!editor.isCreationUnconfirmed && changedFields.length === 0) return undefined

    // `findConflict` needs the old values of the fields that it compares
    const knownVersions = this.getKnownVersions([...changedFields, ...editor.reasonFields])
    const passwordFields = Object.keys(formChanges).filter(field => !(field in changesWithoutPasswords))
    const typedPasswordFields = passwordFields.filter(field => formChanges[field])
    const missingPasswordFields = [...editor.missingPasswordFields, ...typedPasswordFields]
    return {
      form: changesWithoutPasswords,
      own: otherChanges,
      before: knownVersions,
      forgotten: missingPasswordFields,
      typing: editor.fieldBeingTyped,
      typedOver: editor.valueBeforeTyping,
      given: [...editor.prefilledFields],
    }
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
  /** Returns a warning if a colleague has changed one of the draft's fields, or has given a reason, for example for a rejection. */
  protected findConflict({ form: formChanges, own: otherChanges, before }: DraftContent): string | undefined {
    const { isNew, valuesAsTexts: serverVersion } = this.editor
    if (isNew) return undefined

    const changedFields = Object.keys({ ...formChanges, ...otherChanges })
    const filledReasonFields = this.editor.getFilledReasonFields(serverVersion)
    // Earlier app versions stored a single object instead of a list. It never matches the record, so the user gets the warning.
    const knownVersions = [before].flat()
    const hasConflict = hasColleagueChange([...changedFields, ...filledReasonFields], serverVersion, knownVersions)
    return hasConflict ? RECORD_CHANGED : undefined
  }
  /** Shows the draft's content in the editor, and takes the user back to the field in which they were typing. */
  protected restoreContent(content: DraftContent & { unconfirmed: boolean }): void {
    const { editor } = this
    // drafts of earlier app versions lack some of the fields
    const {
      forgotten: missingPasswordFields = [],
      typing: fieldBeingTyped = '',
      typedOver: valueBeforeTyping = '',
      given: prefilledFields = [],
    } = content

    Object.assign(editor, content.own)
    editor.isCreationUnconfirmed = content.unconfirmed
    editor.missingPasswordFields = missingPasswordFields
    editor.fieldBeingTyped = fieldBeingTyped
    editor.valueBeforeTyping = valueBeforeTyping
    editor.prefilledFields.clear()
    for (const field of prefilledFields) editor.prefilledFields.add(field)
    editor.setFields(content.form)

    // the field's value is checked when the user leaves the field
    const canContinueTyping = fieldBeingTyped && !missingPasswordFields.includes(fieldBeingTyped)
    if (canContinueTyping) editor.scrollToField(fieldBeingTyped)
    else editor.askForMissingPassword()
  }
}

/** Stores the unsaved changes of a record's form as a draft. `path` is the address at which the list finds and reopens it. */
export function startStoringRecordDraft(
  editor: RecordEdit<object>,
  screen: Screen,
  path = getDefaultDraftPath(editor, screen),
): void {
  if (editor.isViewingOnly || !path) return
  // from now on, this object watches the editor
  new RecordDraftKeeper(editor, screen, path)
}

/** Returns the editor's `draftAddress`, or else the screen's own path if that ends in "/add". The result is empty if there is neither. */
function getDefaultDraftPath({ draftAddress }: RecordEdit<object>, screen: Screen): string {
  const screenPath = screen.path.endsWith('/add') ? screen.path : ''
  return draftAddress ?? screenPath
}
