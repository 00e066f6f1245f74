import { watch } from 'vue'
import { tellKept } from '@/forms/edit'
import { withoutSecrets } from '@/forms/form-row'
import { WorkKeeper } from '@/forms/work-keeper'
import type { Screen } from '@/platform/navigation'
import type { RecordEdit } from './record-edit'

type Fields = Record<string, unknown>
/** What the server has said of fields, as texts. */
type Texts = Record<string, string | undefined>
const textOf = (value: unknown): string | undefined =>
  typeof value === 'object' ? JSON.stringify(value) : String(value ?? '') || undefined
const copy = (fields: Fields): Texts =>
  Object.fromEntries(Object.entries(fields).map(([field, value]) => [field, textOf(value)]))

interface Work {
  form: Fields
  own: Fields
  /** What the record held where the user has changed it. */
  before: { form: Texts; own: Texts }
  /** The secrets that he has typed, by their fields alone. */
  forgotten: readonly string[]
}

const changed = (fields: Fields, before: Texts): Fields =>
  Object.fromEntries(Object.entries(fields).filter(([field, value]) => textOf(value) !== before[field]))
const only = (texts: Texts, fields: Fields): Texts =>
  Object.fromEntries(Object.keys(fields).map(field => [field, texts[field]]))
/** Whether the server says something else by now of what the user has changed. */
const clashes = (fields: Fields, before: Texts, now: Texts): boolean =>
  Object.keys(fields).some(field => now[field] !== before[field])

/**
 * Keeps what is entered in a record's form. Only what the user has changed is kept: the rest of the record comes from the
 * server when he goes on.
 */
class RecordKeeper extends WorkKeeper<RecordEdit<object>, Work> {
  /** All of a record is compared each time, whatever has changed. */
  protected override readonly pause = 300
  /** The record as it was last loaded. */
  private loaded = { form: copy({}), own: copy({}) }

  constructor(page: RecordEdit<object>, screen: Screen, path: string) {
    super(page, screen, path)
    this.stops.push(
      watch(
        () => page.loading,
        loading => {
          if (loading === 'done') this.loaded = { form: copy({ ...page.form }), own: copy(page.own) }
        },
      ),
    )
  }

  protected get entered() {
    return [this.page.form, this.page.own]
  }
  protected get name() {
    const { name, title, no } = this.page.form as { name?: string; title?: string; no?: string }
    return name || title || no
  }

  protected work(): Work | undefined {
    const { page, loaded } = this
    const { rows, forgotten } = page
    const all = changed({ ...page.form }, loaded.form)
    const form = withoutSecrets(all, rows)
    const own = changed(withoutSecrets(page.own, rows), loaded.own)
    // a password alone leaves nothing that could be gone on with
    if (!page.unconfirmed && Object.keys({ ...form, ...own }).length === 0) return undefined
    const typed = Object.keys(all).filter(field => !(field in form) && all[field])
    const before = { form: only(loaded.form, form), own: only(loaded.own, own) }
    return { form, own, before, forgotten: [...forgotten, ...typed] }
  }

  protected showKept({ form, own }: Work): Promise<unknown> {
    this.page.showKept(form, own)
    return tellKept('无法打开')
  }
  protected clash({ form, own, before }: Work): string | undefined {
    const { page, loaded } = this
    const overtaken = clashes(form, before.form, loaded.form) || clashes(own, before.own, loaded.own)
    return page.selectId && overtaken ? '内容在上次保存后有变动' : undefined
  }
  protected takeUp({ form, own, unconfirmed, forgotten = [] }: Work & { unconfirmed: boolean }): void {
    Object.assign(this.page, own, { unconfirmed, forgotten })
    // what was kept has been seen already
    this.page.given.clear()
    this.page.set(form)
    this.page.askAgain()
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
