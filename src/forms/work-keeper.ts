import { watch } from 'vue'
import { DateHelper } from '@/common/date-helper'
import { sameId } from '@/common/ids'
import { askToKeep, keptTexts, MADE, type Still } from '@/platform/kept-texts'
import type { Screen } from '@/platform/navigation'
import { masked, toast, toastFailure } from '@/platform/overlay'
import { parseJson } from '@/platform/storage'
import { currentOwner, type Draft, draftsOf, dropDraft, entryOf, listDraft } from './drafts'
import { askToGoOn, type Edit } from './edit'

const newId = (): string => crypto.randomUUID?.() ?? `${Date.now()}-${Math.random()}`
/** Returns the id of the phone's database, to notice when it was emptied and created anew. Databases of older app versions have none. */
const storeNow = async () => (await keptTexts.read(MADE)).get(MADE) ?? ''

/** What each draft stores besides its own content. `order` lists the keys of its lines. */
interface Kept {
  unconfirmed: boolean
  order?: number[]
}

/**
 * Stores an editor's unsaved changes as a draft on the phone, until they are saved or the user discards them. The feature's list offers
 * the draft again. Each line is stored under a key of its own, and a changed line is a new object, so one change writes one line.
 *
 * While a window sleeps, another window may continue with the same draft, or the database may be emptied. So a window writes only
 * after a change by its own user, and only if the draft is as this window has left it. Otherwise it stores everything as a new draft,
 * beside the other one.
 */
export abstract class WorkKeeper<Page extends Edit, Work extends object> {
  private id = newId()
  private readonly owner = currentOwner()
  /** The draft's entry in the database, as this window has left it. After a failed write, it is one of several texts. */
  private left: (string | undefined)[] = [undefined]
  /** What was written last, and the id of the database in which it was written. */
  private written = ''
  private store: string | undefined
  private readonly serials = new Map<object, number>()
  private next = 0
  /** Whether an earlier draft may still be restored. Until that is clear, nothing is written. */
  private waits = true
  private kept = false
  private due = false
  private warned = false
  private queue: Promise<unknown> = Promise.resolve()
  protected readonly stops: (() => void)[]
  /** Milliseconds between a change and its write, so that the screen is updated first. */
  protected readonly pause: number = 50

  constructor(
    protected readonly page: Page,
    private readonly screen: Screen,
    private readonly path: string,
  ) {
    page.resumes = !page.show && Boolean(this.earlier)
    this.stops = [
      watch(
        () => this.mayCome,
        mayCome => {
          if (mayCome && this.waits) void this.resume()
        },
      ),
      watch([() => this.lines, () => page.unconfirmed, () => page.sentAt], () => this.keep()),
      watch([() => this.entered, () => page.unsaved], () => this.keep(), { deep: true }),
    ]
    screen.onLeave.add(() => {
      for (const stop of this.stops) stop()
      // The list appears immediately, so a saved or discarded draft must not wait for the queue.
      if (this.kept && !page.unsaved) void dropDraft(this.id, this.still)
      this.keep()
    })
  }

  /** Id of the draft to restore: the one that the user opened in the list, or else their draft for the same document or request. */
  private get earlier(): string | undefined {
    const { selectId, handed } = this.page
    const belongs = ({ documentId, path, answers = [], declined }: Draft) =>
      selectId
        ? sameId(documentId, selectId) && path === this.path && !declined
        : !documentId && answers.some(id => sameId(id, handed))
    return this.screen.query.draft || draftsOf(this.screen.path).find(belongs)?.id
  }

  /**
   * Whether the draft can be shown now. While the document is read-only, for example during a review, the user sees the document
   * instead. But a draft that the user has opened from the list is shown even then, and is read-only, too.
   */
  private get mayCome(): boolean {
    const { readonly, task, loading, refused, selectId } = this.page
    const hasArrived = loading === 'done' || (loading === 'failed' && refused && selectId !== '')
    // A running task may still change the loaded document.
    return !readonly || (Boolean(this.screen.query.draft) && hasArrived && !task)
  }

  /** The values that the user can change, besides the lines. Each change is written to the draft. */
  protected abstract get entered(): unknown
  protected get lines(): readonly object[] | undefined {
    return undefined
  }
  /** The name that the list shows for the draft. */
  protected abstract get name(): string | null | undefined
  /** Returns the draft's content without the lines, or undefined if there is nothing worth storing. */
  protected abstract work(): Work | undefined

  /** Shows a draft that can only be viewed, and tells the user why. */
  protected abstract showKept(work: Work, lines: object[]): Promise<unknown>
  /** Returns a message if a colleague has changed the document or record since the draft was begun. */
  protected abstract clash(work: Work): string | undefined
  protected abstract takeUp(work: Work & Kept, lines: object[]): void

  /** Updates the draft after a change. Changes during a running write are written together afterwards. */
  private keep(again = true): void {
    if (this.due || this.waits || (!this.kept && !this.page.unsaved)) return
    this.due = true
    this.queue = this.queue.then(async () => {
      await new Promise(resolve => setTimeout(resolve, this.pause))
      this.due = false
      const work = this.page.unsaved ? this.work() : undefined
      await (work ? this.write(work) : this.drop()).catch(() => {
        // Retry once, because the phone may have interrupted the write by falling asleep. After that, wait for the next change.
        if (again) this.keep(false)
        else this.warn()
      })
    })
  }

  private warn(): void {
    if (!this.warned) toastFailure('本机存储不可用，未保存的内容无法保留', 3000)
    this.warned = true
  }

  private get still(): Still {
    return [entryOf(this.id), this.left]
  }

  /** Begins a new draft. The next write leaves the old one as it is. */
  private begin(): void {
    this.id = newId()
    this.left = [undefined]
    this.written = ''
    this.store = undefined
    this.serials.clear()
  }

  private async drop(): Promise<void> {
    const { id, still } = this
    // Begin a new draft first. If the deletion fails, a write to the old draft would offer it to the user again.
    this.begin()
    this.kept = false
    await dropDraft(id, still)
  }

  private async write(work: Work): Promise<void> {
    if (!this.kept) void askToKeep().catch(() => {})
    this.kept = true
    const { page, id, serials, lines, owner, path } = this
    const { unconfirmed, selectId: documentId, made, answers } = page
    const fresh: [string, object][] = []
    const order = lines?.map(line => {
      const known = serials.get(line)
      if (known !== undefined) return known
      serials.set(line, this.next)
      fresh.push([`${id}/${this.next}`, line])
      return this.next++
    })
    // Store undefined as null. Otherwise, a field that the user has emptied would be missing in the draft and get the server's value.
    const text = JSON.stringify({ ...work, unconfirmed, order } satisfies Kept, (_, value) => value ?? null)
    // After a save without a response, show the time of that save: the list of that day tells whether it succeeded.
    const at = (unconfirmed && page.sentAt) || new DateHelper().format('YYYY-MM-DD HH:mm')
    const draft = { id, owner, path, documentId, made, answers, no: this.name || '', lines: lines?.length, unconfirmed }
    const all = JSON.stringify(draft) + page.sentAt + text
    // Don't write if nothing has changed in this window: another window may have changed or deleted the draft. But if the database was
    // emptied, write the draft again.
    if (all === this.written && (await storeNow()) === this.store) return

    const entry = { ...draft, at, stamp: newId() }
    this.left.push(JSON.stringify(entry))
    const listing = listDraft(entry, [...fresh, [`${id}/`, text]], this.forget(lines), this.still)
    const isListed = await listing.catch(error => {
      // Some lines may not have been stored, so write all of them next time.
      serials.clear()
      this.written = ''
      throw error
    })
    if (!isListed) {
      this.begin()
      return this.write(work)
    }
    this.left.splice(0, this.left.length - 1)
    this.written = all
    this.store ??= await storeNow()
    this.warned = false
    // The user has saved or discarded the changes during the write.
    if (!page.unsaved) await this.drop()
  }

  /** Forgets the lines that were deleted from the document, and returns their keys. */
  private forget(lines: readonly object[] = []): string[] {
    if (this.serials.size === lines.length) return []
    const there = new Set(lines)
    const gone = [...this.serials].filter(([line]) => !there.has(line))
    for (const [line] of gone) this.serials.delete(line)
    return gone.map(([, serial]) => `${this.id}/${serial}`)
  }

  /** Restores an earlier draft, if there is one. By now, the server's version is loaded. */
  private async resume(): Promise<void> {
    const id = this.earlier
    if (!id) {
      this.waits = false
      this.keep()
      return
    }
    // Block the screen: the draft would overwrite anything that the user types before it is read.
    const reading = masked('加载中', () => keptTexts.read(`${id}/`, entryOf(id)))
    const stored = await reading.catch(() => new Map<string, string>())
    // The screen was closed, for example because the session has ended. Or a task has just ended: its result is loaded first, and then
    // this function is called again.
    if (this.page.left || !this.mayCome || !this.waits) return
    this.waits = false
    const work = parseJson<Work & Kept>(stored.get(`${id}/`))
    const order = work?.order ?? []
    const found = order.map(serial => parseJson<object>(stored.get(`${id}/${serial}`)))
    const lines = found.filter(line => line !== undefined)
    if (!work) toastFailure('未保存的内容已不在本机')
    else if (this.page.readonly) await this.showKept(work, lines)
    else {
      const clash = this.clash(work)
      // If the user declines, the draft stays in the list.
      if (!clash || (await askToGoOn(clash))) {
        this.id = id
        this.left = [stored.get(entryOf(id))]
        this.kept = true
        const { at = '', made = false } = draftsOf(this.screen.path).find(draft => draft.id === id) ?? {}
        Object.assign(this.page, { sentAt: at, made })
        order.forEach((serial, at) => {
          if (found[at]) this.serials.set(found[at], serial)
          this.next = Math.max(this.next, serial + 1)
        })
        toast('已恢复未保存的内容')
        this.takeUp(work, lines)
      } else if (!this.page.left) await this.decline(id, stored.get(entryOf(id)))
    }
  }

  /** Marks a draft as declined, so that it only opens from the list. If the user agreed days later, it would overwrite newer changes. */
  private async decline(id: string, entry: string | undefined): Promise<void> {
    const draft = parseJson<Draft>(entry)
    // If this write fails, the user is merely asked again next time.
    if (draft) await listDraft({ ...draft, declined: true }, [], [], [entryOf(id), [entry]]).catch(() => {})
  }
}
