import { watch } from 'vue'
import { DateHelper } from '@/common/date-helper'
import { currentOwner, dropDraft, listDraft } from '@/forms/drafts'
import { withoutSecrets } from '@/forms/form-row'
import { ask } from '@/platform/dialogs'
import { keptTexts } from '@/platform/kept-texts'
import type { Screen } from '@/platform/navigation'
import { toast } from '@/platform/overlay'
import { parseJson } from '@/platform/storage'
import type { RecordEdit } from './record-edit'

const PAUSE = 300

type Fields = Record<string, unknown>
/** What fields held, as texts. */
type Texts = Record<string, string | undefined>
const copy = (fields: Fields): Texts =>
  Object.fromEntries(Object.entries(fields).map(([field, value]) => [field, JSON.stringify(value)]))

interface Work {
  form: Fields
  own: Fields
  /** What the record held where the user has changed it. */
  before: { form: Texts; own: Texts }
  unconfirmed: boolean
}

const changed = (fields: Fields, before: Texts): Fields =>
  Object.fromEntries(Object.entries(fields).filter(([field, value]) => JSON.stringify(value) !== before[field]))
const only = (texts: Texts, fields: Fields): Texts =>
  Object.fromEntries(Object.keys(fields).map(field => [field, texts[field]]))
/** Whether somebody else has meanwhile changed what the user has changed, and to something else. */
const clashes = (fields: Fields, before: Texts, now: Texts): boolean =>
  Object.keys(changed(fields, now)).some(field => now[field] !== before[field])

/**
 * Keeps what the user has entered in a record's form and not saved, for the function's list to offer again. Only what he
 * has changed is kept: the rest of the record comes from the server when he goes on. `path` is the editor's address in the
 * list that offers it: most lists have their editor beside them.
 */
export function keepRecord(
  page: RecordEdit<object>,
  screen: Screen,
  path = page.keptAt ?? (screen.path.endsWith('/add') ? screen.path : ''),
): void {
  if (page.show || !path) return
  const owner = currentOwner()
  const newId = () => crypto.randomUUID?.() ?? `${Date.now()}-${Math.random()}`
  let id = screen.query.draft || newId()
  let loaded = { form: copy({}), own: copy({}) }
  /** What was kept earlier is not on the screen yet. */
  let waits = Boolean(screen.query.draft)
  let kept = waits
  let due: ReturnType<typeof setTimeout> | undefined

  async function keep(): Promise<void> {
    clearTimeout(due)
    due = undefined
    if (waits) return
    const rows = page.tabs.flatMap(({ sections = [] }) => sections.flatMap(section => section.rows))
    const [form, own] = [
      changed(withoutSecrets({ ...page.form }, rows), loaded.form),
      changed(withoutSecrets(page.own, rows), loaded.own),
    ]
    const { selectId: documentId, unconfirmed } = page
    // a password alone leaves nothing that could be gone on with
    const holds = unconfirmed || Object.keys({ ...form, ...own }).length > 0
    if (!page.unsaved || !holds) {
      if (!kept) return
      kept = false
      await dropDraft(id)
      return
    }
    kept = true
    const { name, title, no } = page.form as { name?: string; title?: string; no?: string }
    const before = { form: only(loaded.form, form), own: only(loaded.own, own) }
    await keptTexts.write([[`${id}/`, JSON.stringify({ form, own, before, unconfirmed } satisfies Work)]])
    // saved or given up in the meantime
    if (!kept) {
      await dropDraft(id)
      return
    }
    const at = new DateHelper().format('YYYY-MM-DD HH:mm')
    listDraft({ id, owner, path, documentId, no: name || title || no || '', at, unconfirmed })
  }
  const keepSoon = () => {
    due ??= setTimeout(() => void keep().catch(() => toast('本机存储不可用，未保存的内容无法保留', 3000)), PAUSE)
  }

  async function resume(): Promise<void> {
    const stored = await keptTexts.read(`${id}/`).catch(() => new Map<string, string>())
    const work = parseJson<Work>(stored.get(`${id}/`))
    if (!work) {
      waits = false
      toast('未保存的内容已不在本机')
      return
    }
    const { form, own, before, unconfirmed } = work
    if (page.loading === 'failed') {
      page.showKept(form, own)
      await ask('无法打开，未保存的内容仅供查看', { noCancel: true })
      return
    }
    const overtaken = clashes(form, before.form, loaded.form) || clashes(own, before.own, loaded.own)
    if (page.selectId && overtaken && !(await ask('内容已被他人修改，是否以未保存的内容继续?'))) {
      // what was kept stays in the list
      id = newId()
      kept = false
    } else {
      Object.assign(page, own, { unconfirmed })
      page.set(form)
    }
    waits = false
  }

  const stops = [
    watch(
      () => page.loading,
      loading => {
        const gone = loading === 'failed' && page.refused && page.selectId !== ''
        if (page.show || (loading !== 'done' && !gone)) return
        loaded = { form: copy({ ...page.form }), own: copy(page.own) }
        if (waits) void resume()
      },
    ),
    // a form that stays open after its save goes on from what it has sent
    watch(
      () => page.unsaved,
      unsaved => {
        if (!unsaved && !waits) loaded = { form: copy({ ...page.form }), own: copy(page.own) }
      },
      { flush: 'sync' },
    ),
    watch([() => page.form, () => page.own, () => page.unsaved, () => page.unconfirmed], keepSoon, { deep: true }),
  ]
  screen.onLeave.add(() => {
    for (const stop of stops) stop()
    void keep().catch(() => {})
  })
}
