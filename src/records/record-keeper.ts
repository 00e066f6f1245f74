import { watch } from 'vue'
import { DateHelper } from '@/common/date-helper'
import { currentOwner, dropDraft, listDraft } from '@/documents/drafts/drafts'
import type { Screen } from '@/platform/navigation'
import { toast } from '@/platform/overlay'
import { records } from '@/platform/records'
import { parseJson } from '@/platform/storage'
import type { RecordEdit } from './record-edit'

const PAUSE = 300

type Fields = Record<string, unknown>
const copy = (fields: Fields): Record<string, string | undefined> =>
  Object.fromEntries(Object.entries(fields).map(([field, value]) => [field, JSON.stringify(value)]))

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
  const id = screen.query.draft || crypto.randomUUID?.() || `${Date.now()}-${Math.random()}`
  let loaded = { form: copy({}), own: copy({}) }
  /** What was kept earlier is not on the screen yet. */
  let waits = Boolean(screen.query.draft)
  let kept = waits
  let due: ReturnType<typeof setTimeout> | undefined

  const changed = (fields: Fields, before: Record<string, string | undefined>) =>
    Object.fromEntries(Object.entries(fields).filter(([field, value]) => JSON.stringify(value) !== before[field]))

  async function keep(): Promise<void> {
    clearTimeout(due)
    due = undefined
    if (waits) return
    if (!page.unsaved) {
      if (kept) await dropDraft(id)
      kept = false
      return
    }
    kept = true
    const { name, title, no } = page.form as { name?: string; title?: string; no?: string }
    const work = { form: changed({ ...page.form }, loaded.form), own: changed(page.own, loaded.own) }
    await records.write([[`${id}/`, JSON.stringify(work)]])
    const at = new DateHelper().format('YYYY-MM-DD HH:mm')
    const { selectId: documentId, unconfirmed } = page
    listDraft({ id, owner, path, documentId, no: name || title || no || '', at, unconfirmed })
  }
  const keepSoon = () => {
    due ??= setTimeout(() => void keep().catch(() => toast('本机存储不可用，未保存的内容无法保留', 3000)), PAUSE)
  }

  async function resume(): Promise<void> {
    const stored = await records.read(`${id}/`).catch(() => new Map<string, string>())
    const work = parseJson<{ form: Fields; own: Fields }>(stored.get(`${id}/`))
    if (!work) {
      waits = false
      toast('未保存的内容已不在本机')
      return
    }
    Object.assign(page, work.own)
    page.set(work.form)
    waits = false
  }

  const stops = [
    watch(
      () => page.loading,
      loading => {
        if (loading !== 'done') return
        loaded = { form: copy({ ...page.form }), own: copy(page.own) }
        if (waits) void resume()
      },
    ),
    watch([() => page.form, () => page.own, () => page.unsaved], keepSoon, { deep: true }),
  ]
  screen.onLeave.add(() => {
    for (const stop of stops) stop()
    void keep().catch(() => {})
  })
}
