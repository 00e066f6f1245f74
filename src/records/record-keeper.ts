import { tellKept } from '@/forms/edit'
import { withoutSecrets } from '@/forms/form-row'
import { CHANGED, isOvertaken, type Said } from '@/forms/said'
import { WorkKeeper } from '@/forms/work-keeper'
import type { Screen } from '@/platform/navigation'
import type { RecordEdit } from './record-edit'

type Fields = Record<string, unknown>

interface Work {
  form: Fields
  own: Fields
  /** What the server may say without anybody else's doing where the user has changed the record; last, what he has entered. */
  before: readonly Said[]
  /** The secrets that he has typed, by their fields alone. */
  forgotten: readonly string[]
  /** The row that he was typing into, and what it said before. */
  typing?: string
  typedOver?: string
  /** What the form has filled by itself, and he hasn't seen yet. */
  given?: readonly string[]
}

/**
 * Keeps what is entered in a record's form. Only what the user has changed is kept: the rest of the record comes from the
 * server when he goes on.
 */
class RecordKeeper extends WorkKeeper<RecordEdit<object>, Work> {
  /** All of a record is compared each time, whatever has changed. */
  protected override readonly pause = 300

  protected get entered() {
    return [this.page.form, this.page.own, this.page.typing]
  }
  protected get name() {
    const { name, title, no } = this.page.form as { name?: string; title?: string; no?: string }
    return name || title || no
  }

  protected work(): Work | undefined {
    const { page } = this
    const { rows, forgotten, said } = page
    const { form: all, own } = page.changed as { form: Fields; own: Fields }
    const form = withoutSecrets(all, rows)
    const fields = Object.keys({ ...form, ...own })
    // a password alone leaves nothing that could be gone on with
    if (!page.unconfirmed && fields.length === 0) return undefined
    const typed = Object.keys(all).filter(field => !(field in form) && all[field])
    const compared = [...fields, ...page.reasons]
    const before = [...page.known, said].map(one => Object.fromEntries(compared.map(field => [field, one[field]])))
    const { typing, typedOver, given } = page
    return { form, own, before, forgotten: [...forgotten, ...typed], typing, typedOver, given: [...given] }
  }

  protected showKept({ form, own }: Work): Promise<unknown> {
    this.page.showKept(form, own)
    return tellKept('无法打开')
  }
  protected clash({ form, own, before }: Work): string | undefined {
    const { selectId, said } = this.page
    const fields = [...Object.keys({ ...form, ...own }), ...this.page.reasonsIn(said)]
    // what earlier versions of the app have kept is no list, and asked about
    return selectId && isOvertaken(fields, said, [before].flat()) ? CHANGED : undefined
  }
  protected takeUp(work: Work & { unconfirmed: boolean }): void {
    const { form, own, unconfirmed, forgotten = [], typing = '', typedOver = '', given = [] } = work
    const { page } = this
    Object.assign(page, own, { unconfirmed, forgotten, typing, typedOver })
    page.given.clear()
    for (const field of given) page.given.add(field)
    page.set(form)
    // he may not have typed it to its end: what follows on it comes once he leaves it, as if he had never been away
    if (typing && !forgotten.includes(typing)) page.lead(typing)
    else page.askAgain()
  }
}

/**
 * Keeps unsaved work of a record's form. `path` is the editor's address in the list that offers it: most lists have their
 * editor beside them.
 */
export function keepRecord(
  page: RecordEdit<object>,
  screen: Screen,
  path = page.keptAt ?? (screen.path.endsWith('/add') ? screen.path : ''),
): void {
  if (!page.show && path) new RecordKeeper(page, screen, path)
}
