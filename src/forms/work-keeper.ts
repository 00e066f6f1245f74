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
/** Which store it is; those that older versions of the app have made don't say. */
const storeNow = async () => (await keptTexts.read(MADE)).get(MADE) ?? ''

/** What is kept beside the work itself: the keys of its lines, in their order. */
interface Kept {
  unconfirmed: boolean
  order?: number[]
}

/**
 * Keeps what the user has entered in an editor and not saved, from the first change until a save has succeeded or he has
 * agreed to drop it, for the function's list to offer again. Each line is a record of its own, and a changed line is a new
 * object: one change writes one line.
 *
 * While a window sleeps, another one may go on with the same work, or the store be emptied. So it writes only what its user has
 * changed, and only onto what it has left there itself: otherwise it keeps all anew, beside what lies there.
 */
export abstract class WorkKeeper<Page extends Edit, Work extends object> {
  private id = newId()
  private readonly owner = currentOwner()
  /** What this window has left as its entry in the list: one of these, where it isn't known what of them has arrived. */
  private left: (string | undefined)[] = [undefined]
  /** All that was written last, and into which store. */
  private written = ''
  private store: string | undefined
  private readonly serials = new Map<object, number>()
  private next = 0
  /** What was kept earlier may still come onto the screen: until then nothing is kept. */
  private waits = true
  private kept = false
  private due = false
  private warned = false
  private queue: Promise<unknown> = Promise.resolve()
  protected readonly stops: (() => void)[]
  /** So many milliseconds later a change is kept: it is drawn first. */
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
      // the list shows again at once
      if (this.kept && !page.unsaved) void dropDraft(this.id, this.still)
      this.keep()
    })
  }

  /** Whoever works on something goes on with what he hasn't saved of it, whichever way he has come. */
  private get earlier(): string | undefined {
    const { selectId, handed } = this.page
    const belongs = ({ documentId, path, answers = [], declined }: Draft) =>
      selectId
        ? sameId(documentId, selectId) && path === this.path && !declined
        : !documentId && answers.some(id => sameId(id, handed))
    return this.screen.query.draft || draftsOf(this.screen.path).find(belongs)?.id
  }

  /**
   * What was kept comes onto the screen as soon as the same can be worked on. Until then that is shown itself, with its steps;
   * but who came for his unsaved work, by its entry in the list, reads it.
   */
  private get mayCome(): boolean {
    const { readonly, task, loading, refused, selectId } = this.page
    const hasArrived = loading === 'done' || (loading === 'failed' && refused && selectId !== '')
    // a task that is still running may change once more what has arrived
    return !readonly || (Boolean(this.screen.query.draft) && hasArrived && !task)
  }

  /** What the user changes, besides the lines. */
  protected abstract get entered(): unknown
  protected get lines(): readonly object[] | undefined {
    return undefined
  }
  /** By what he knows it again in the list. */
  protected abstract get name(): string | null | undefined
  /** What is kept besides the lines; nothing where that leaves nothing to go on with. */
  protected abstract work(): Work | undefined

  /** Shows work that can only be looked at any more, and says why. */
  protected abstract showKept(work: Work, lines: object[]): Promise<unknown>
  /** Why it can't simply be gone on with: somebody has changed the same meanwhile. */
  protected abstract clash(work: Work): string | undefined
  protected abstract takeUp(work: Work & Kept, lines: object[]): void

  /** Brings the kept texts up to what is on the screen. Changes that come while others are written go together. */
  private keep(again = true): void {
    if (this.due || this.waits || (!this.kept && !this.page.unsaved)) return
    this.due = true
    this.queue = this.queue.then(async () => {
      await new Promise(resolve => setTimeout(resolve, this.pause))
      this.due = false
      const work = this.page.unsaved ? this.work() : undefined
      await (work ? this.write(work) : this.drop()).catch(() => {
        // at once, for a phone that falls asleep may have cut this off, else with the next change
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

  /** What is written next lies beside what was written before. */
  private begin(): void {
    this.id = newId()
    this.left = [undefined]
    this.written = ''
    this.store = undefined
    this.serials.clear()
  }

  private async drop(): Promise<void> {
    const { id, still } = this
    // what can't be removed yet isn't written to again: it would be offered as unsaved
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
    // a field that a choice has emptied must not be filled from the server's copy again
    const text = JSON.stringify({ ...work, unconfirmed, order } satisfies Kept, (_, value) => value ?? null)
    // after a save without an answer its time stays: the list of that day shows whether it arrived
    const at = (unconfirmed && page.sentAt) || new DateHelper().format('YYYY-MM-DD HH:mm')
    const draft = { id, owner, path, documentId, made, answers, no: this.name || '', lines: lines?.length, unconfirmed }
    const all = JSON.stringify(draft) + page.sentAt + text
    // whatever has become of it, another window has done: only where the store was emptied, it is written again
    if (all === this.written && (await storeNow()) === this.store) return

    const entry = { ...draft, at, stamp: newId() }
    this.left.push(JSON.stringify(entry))
    const listing = listDraft(entry, [...fresh, [`${id}/`, text]], this.forget(lines), this.still)
    const isListed = await listing.catch(error => {
      // all lines go once more, since some may not have arrived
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
    // it has been saved or given up meanwhile
    if (!page.unsaved) await this.drop()
  }

  /** The keys of lines that are no longer there. */
  private forget(lines: readonly object[] = []): string[] {
    if (this.serials.size === lines.length) return []
    const there = new Set(lines)
    const gone = [...this.serials].filter(([line]) => !there.has(line))
    for (const [line] of gone) this.serials.delete(line)
    return gone.map(([, serial]) => `${this.id}/${serial}`)
  }

  /** Goes on with unsaved work, if there is any, now that what it belongs to has been loaded as it is. */
  private async resume(): Promise<void> {
    const id = this.earlier
    if (!id) {
      this.waits = false
      this.keep()
      return
    }
    // what is typed before it has come would be overwritten
    const reading = masked('加载中', () => keptTexts.read(`${id}/`, entryOf(id)))
    const stored = await reading.catch(() => new Map<string, string>())
    // his session has ended, which says nothing of the work; or a task has ended, and what it has made is loaded first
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
      // who doesn't go on finds it in the list as it was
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

  /** What is saved from now on is newer: a yes to the same question, days later, would write over it. */
  private async decline(id: string, entry: string | undefined): Promise<void> {
    const draft = parseJson<Draft>(entry)
    // where it can't be written, he is asked once more
    if (draft) await listDraft({ ...draft, declined: true }, [], [], [entryOf(id), [entry]]).catch(() => {})
  }
}
