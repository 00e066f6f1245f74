import { tellDraftIsReadOnly } from '@/forms/edit'
import { removePasswords } from '@/forms/form-row'
import { type FieldTexts, hasColleagueChange, RECORD_CHANGED } from '@/forms/said'
import { BaseDraftKeeper } from '@/forms/work-keeper'
import type { Screen } from '@/platform/navigation'
import type { RecordEdit } from './record-edit'

type Fields = Record<string, unknown>

interface Work {
  form: Fields
  own: Fields
  /** The changed fields in all versions that the server can have without a colleague's change. The last version is the user's own. */
  before: readonly FieldTexts[]
  /** Names of the password fields that the user has filled in. The passwords themselves aren't stored. */
  forgotten: readonly string[]
  /** The field that the user was typing in, and its value before that. */
  typing?: string
  typedOver?: string
  /** Fields that the form has filled in by itself, and that the user hasn't visited yet. */
  given?: readonly string[]
}

/**
 * Stores the draft of a record's form. The draft contains only the user's changes. The rest of the record is loaded from the server when
 * the user continues.
 */
class RecordDraftKeeper extends BaseDraftKeeper<RecordEdit<object>, Work> {
  /** Longer than usual, because each write compares the whole record. */
  protected override readonly writeDelay = 300

  protected get enteredValues() {
    return [this.page.form, this.page.extraValues, this.page.typing]
  }
  protected get draftName() {
    const { name, title, no } = this.page.form as { name?: string; title?: string; no?: string }
    return name || title || no
  }

  protected getContent(): Work | undefined {
    const { page } = this
    const { rows, forgotten, fieldTexts } = page
    const { form: all, own } = page.userChanges as { form: Fields; own: Fields }
    const form = removePasswords(all, rows)
    const fields = Object.keys({ ...form, ...own })
    // If the user has only typed a password, there is nothing to store.
    if (!page.unconfirmed && fields.length === 0) return undefined
    const typed = Object.keys(all).filter(field => !(field in form) && all[field])
    const compared = [...fields, ...page.reasonFields]
    const before = [...page.knownVersions, fieldTexts].map(one =>
      Object.fromEntries(compared.map(field => [field, one[field]])),
    )
    const { typing, typedOver, given } = page
    return { form, own, before, forgotten: [...forgotten, ...typed], typing, typedOver, given: [...given] }
  }

  protected showReadOnlyDraft({ form, own }: Work): Promise<unknown> {
    this.page.showReadOnlyDraft(form, own)
    return tellDraftIsReadOnly('无法打开')
  }
  protected findConflict({ form, own, before }: Work): string | undefined {
    const { selectId, fieldTexts } = this.page
    const fields = [...Object.keys({ ...form, ...own }), ...this.page.getFilledReasons(fieldTexts)]
    // Earlier app versions stored an object here, not a list. It doesn't match the record, so the user is asked.
    return selectId && hasColleagueChange(fields, fieldTexts, [before].flat()) ? RECORD_CHANGED : undefined
  }
  protected restoreContent(work: Work & { unconfirmed: boolean }): void {
    const { form, own, unconfirmed, forgotten = [], typing = '', typedOver = '', given = [] } = work
    const { page } = this
    Object.assign(page, own, { unconfirmed, forgotten, typing, typedOver })
    page.given.clear()
    for (const field of given) page.given.add(field)
    page.set(form)
    // The user may not have finished typing, so lead back to the field. Its checks run when the user leaves it.
    if (typing && !forgotten.includes(typing)) page.leadToField(typing)
    else page.askForMissingPassword()
  }
}

/**
 * Stores the unsaved changes of a record's form as a draft. `path` is the address at which the list reopens the draft. By default, only
 * editors with an address that ends in "/add" have drafts, because lists look for them there.
 */
export function keepRecordDraft(
  page: RecordEdit<object>,
  screen: Screen,
  path = page.draftAddress ?? (screen.path.endsWith('/add') ? screen.path : ''),
): void {
  if (!page.show && path) new RecordDraftKeeper(page, screen, path)
}
