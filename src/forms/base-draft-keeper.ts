import { watch } from 'vue'
import { DateHelper } from '@/common/date-helper'
import { isSameId } from '@/common/ids'
import { keptTexts, requestPersistentStorage, STORE_ID_KEY, type StoreCondition } from '@/platform/kept-texts'
import type { Screen } from '@/platform/navigation'
import { runWithSpinner, toast, toastFailure } from '@/platform/overlay'
import { parseJson } from '@/platform/storage'
import { type Draft, deleteDraft, getCurrentUserKey, getDraftEntryKey, getEditorDrafts, saveDraft } from './drafts'
import { askToContinue, type BaseEditor } from './edit'

const createId = (): string => crypto.randomUUID?.() ?? `${Date.now()}-${Math.random()}`
/** Returns the id of the phone's database, which changes if the database is emptied. Databases of older app versions have no id. */
const readDatabaseId = async () => (await keptTexts.read(STORE_ID_KEY)).get(STORE_ID_KEY) ?? ''

/** What the drafts of all kinds of editors contain. */
interface CommonContent {
  unconfirmed: boolean
  /** The keys of the lines, in the order of the lines. */
  order?: number[]
}

/**
 * Stores an editor's unsaved changes as a draft on the phone, until the user saves or discards them. The feature's list offers the draft
 * again. Each line is stored under its own key, and a changed line is a new object, so a change of one line only writes that line.
 *
 * While a window sleeps, another window may continue with the same draft, or the browser may empty the database. So a window only writes
 * after a change by its own user. If the stored draft is no longer as this window has left it, the window stores everything as a new draft,
 * and the other draft stays.
 */
export abstract class BaseDraftKeeper<Page extends BaseEditor, Content extends object> {
  private id = createId()
  private readonly owner = getCurrentUserKey()
  /** The draft's entry in the database, as this window has left it. After a failed write, the entry can be any of these strings. */
  private expectedEntries: (string | undefined)[] = [undefined]
  private lastWritten = ''
  /** Id of the database that contains the draft. */
  private databaseId: string | undefined
  private readonly lineKeys = new Map<object, number>()
  private nextLineKey = 0
  /** Whether an earlier draft may still be restored. Until that is clear, nothing is written. */
  private mayStillRestore = true
  private hasDraft = false
  private isWriteScheduled = false
  private hasWarned = false
  private writeQueue: Promise<unknown> = Promise.resolve()
  protected readonly stopWatchers: (() => void)[]
  /** Milliseconds between a change and the write, so that the screen is updated first. */
  protected readonly writeDelay: number = 50

  constructor(
    protected readonly page: Page,
    private readonly screen: Screen,
    private readonly path: string,
  ) {
    page.hasDraftToRestore = !page.show && Boolean(this.earlierDraftId)
    this.stopWatchers = [
      watch(
        () => this.canRestore,
        canRestore => {
          if (canRestore && this.mayStillRestore) void this.restoreDraft()
        },
      ),
      watch([() => this.lines, () => page.isCreationUnconfirmed, () => page.sentAt], () => this.scheduleWrite()),
      watch([() => this.enteredValues, () => page.hasUnsavedChanges], () => this.scheduleWrite(), { deep: true }),
    ]
    screen.onLeave.add(() => {
      for (const stop of this.stopWatchers) stop()
      // The list appears immediately, so delete the draft now if the changes were saved or discarded. The queue would take too long.
      if (this.hasDraft && !page.hasUnsavedChanges) void deleteDraft(this.id, this.expectedEntry)
      this.scheduleWrite()
    })
  }

  /** Id of the draft to restore: the one that the user opened from the list, or else their draft for the same document or request. */
  private get earlierDraftId(): string | undefined {
    const { selectId, initialSourceId } = this.page
    const isForThisDocument = ({ documentId, path, answers = [], declined }: Draft) =>
      selectId
        ? isSameId(documentId, selectId) && path === this.path && !declined
        : !documentId && answers.some(id => isSameId(id, initialSourceId))
    return this.screen.query.draft || getEditorDrafts(this.screen.path).find(isForThisDocument)?.id
  }

  /**
   * Whether the draft can be shown now. While the document is read-only, for example during a review, the user sees the document
   * instead. But if the user has opened the draft from the list, the draft is shown, and is also read-only.
   */
  private get canRestore(): boolean {
    const { readonly, serverTask: task, loading, isLoadRejected, selectId } = this.page
    const hasArrived = loading === 'done' || (loading === 'failed' && isLoadRejected && selectId !== '')
    // A running task may still change the loaded document.
    return !readonly || (Boolean(this.screen.query.draft) && hasArrived && !task)
  }

  /** The values that the user can change, besides the lines. Each change is written to the draft. */
  protected abstract get enteredValues(): unknown
  protected get lines(): readonly object[] | undefined {
    return undefined
  }
  /** The name that the list shows for the draft. */
  protected abstract get draftName(): string | null | undefined
  /** Returns the draft's content without the lines, or undefined if there is nothing worth storing. */
  protected abstract getContent(): Content | undefined

  /** Shows a draft that can only be viewed, and tells the user why. */
  protected abstract showReadOnlyDraft(content: Content, lines: object[]): Promise<unknown>
  /** If a colleague has changed the document or record since the user last saw it, returns a message about that. */
  protected abstract findConflict(content: Content): string | undefined
  protected abstract restoreContent(content: Content & CommonContent, lines: object[]): void

  /** Updates or deletes the draft after a change. Changes during a running write are written together afterwards. */
  private scheduleWrite(mayRetry = true): void {
    if (this.isWriteScheduled || this.mayStillRestore || (!this.hasDraft && !this.page.hasUnsavedChanges)) return
    this.isWriteScheduled = true
    this.writeQueue = this.writeQueue.then(async () => {
      await new Promise(resolve => setTimeout(resolve, this.writeDelay))
      this.isWriteScheduled = false
      const content = this.page.hasUnsavedChanges ? this.getContent() : undefined
      await (content ? this.writeDraft(content) : this.discardDraft()).catch(() => {
        // Retry once, because the phone may have interrupted the write by falling asleep. After that, wait for the next change.
        if (mayRetry) this.scheduleWrite(false)
        else this.warnOnce()
      })
    })
  }

  private warnOnce(): void {
    if (!this.hasWarned) toastFailure('本机存储不可用，未保存的内容无法保留', 3000)
    this.hasWarned = true
  }

  private get expectedEntry(): StoreCondition {
    return [getDraftEntryKey(this.id), this.expectedEntries]
  }

  /** Begins a new draft. The old one stays in the database as it is. */
  private startNewDraft(): void {
    this.id = createId()
    this.expectedEntries = [undefined]
    this.lastWritten = ''
    this.databaseId = undefined
    this.lineKeys.clear()
  }

  private async discardDraft(): Promise<void> {
    const { id, expectedEntry } = this
    // Begin a new draft first. If the deletion fails, the app repeats it later, and this must not delete newer changes.
    this.startNewDraft()
    this.hasDraft = false
    await deleteDraft(id, expectedEntry)
  }

  private async writeDraft(content: Content): Promise<void> {
    if (!this.hasDraft) void requestPersistentStorage().catch(() => {})
    this.hasDraft = true
    const { page, id, lineKeys, lines, owner, path } = this
    const { isCreationUnconfirmed: unconfirmed, selectId: documentId, wasCreatedFromDraft: made, sourceIds } = page
    const newLines: [string, object][] = []
    const order = lines?.map(line => {
      const key = lineKeys.get(line)
      if (key !== undefined) return key
      lineKeys.set(line, this.nextLineKey)
      newLines.push([`${id}/${this.nextLineKey}`, line])
      return this.nextLineKey++
    })
    // Store undefined as null. Otherwise, a field that the user has emptied would be missing in the draft and get the server's value.
    const text = JSON.stringify({ ...content, unconfirmed, order } satisfies CommonContent, (_, value) => value ?? null)
    // After a save without a response, show the time of that save. The user can then check the documents of that day for the saved one.
    const at = (unconfirmed && page.sentAt) || new DateHelper().format('YYYY-MM-DD HH:mm')
    const draft = {
      id,
      owner,
      path,
      documentId,
      made,
      answers: sourceIds,
      no: this.draftName || '',
      lines: lines?.length,
      unconfirmed,
    }
    const written = JSON.stringify(draft) + page.sentAt + text
    // Don't write if nothing has changed in this window: another window may have changed or deleted the draft. But if the database was
    // emptied, write the draft again.
    if (written === this.lastWritten && (await readDatabaseId()) === this.databaseId) return

    const entry = { ...draft, at, stamp: createId() }
    this.expectedEntries.push(JSON.stringify(entry))
    const listing = saveDraft(
      entry,
      [...newLines, [`${id}/`, text]],
      this.forgetDeletedLines(lines),
      this.expectedEntry,
    )
    const isListed = await listing.catch(error => {
      // Some lines may not have been stored, so write all of them next time.
      lineKeys.clear()
      this.lastWritten = ''
      throw error
    })
    if (!isListed) {
      this.startNewDraft()
      return this.writeDraft(content)
    }
    this.expectedEntries.splice(0, this.expectedEntries.length - 1)
    this.lastWritten = written
    this.databaseId ??= await readDatabaseId()
    this.hasWarned = false
    // The user may have saved or discarded the changes during the write.
    if (!page.hasUnsavedChanges) await this.discardDraft()
  }

  /** Forgets the lines that were deleted from the document, and returns their keys. */
  private forgetDeletedLines(lines: readonly object[] = []): string[] {
    if (this.lineKeys.size === lines.length) return []
    const currentLines = new Set(lines)
    const deletedLines = [...this.lineKeys].filter(([line]) => !currentLines.has(line))
    for (const [line] of deletedLines) this.lineKeys.delete(line)
    return deletedLines.map(([, key]) => `${this.id}/${key}`)
  }

  /** Restores an earlier draft, if there is one. By now, the server's version is loaded. */
  private async restoreDraft(): Promise<void> {
    const id = this.earlierDraftId
    if (!id) {
      this.mayStillRestore = false
      this.scheduleWrite()
      return
    }
    // Block the screen, because the restored draft would overwrite anything that the user types before.
    const reading = runWithSpinner('加载中', () => keptTexts.read(`${id}/`, getDraftEntryKey(id)))
    const stored = await reading.catch(() => new Map<string, string>())
    // Stop if the screen was closed, for example because the session has ended. Also stop if a server task has just ended: its result is
    // loaded first, and then this function is called again.
    if (this.page.isScreenClosed || !this.canRestore || !this.mayStillRestore) return
    this.mayStillRestore = false
    const content = parseJson<Content & CommonContent>(stored.get(`${id}/`))
    const order = content?.order ?? []
    const found = order.map(key => parseJson<object>(stored.get(`${id}/${key}`)))
    const lines = found.filter(line => line !== undefined)
    if (!content) toastFailure('未保存的内容已不在本机')
    else if (this.page.readonly) await this.showReadOnlyDraft(content, lines)
    else {
      const conflict = this.findConflict(content)
      // If the user declines, the draft stays in the list.
      if (!conflict || (await askToContinue(conflict))) {
        this.id = id
        this.expectedEntries = [stored.get(getDraftEntryKey(id))]
        this.hasDraft = true
        const { at = '', made = false } = getEditorDrafts(this.screen.path).find(draft => draft.id === id) ?? {}
        Object.assign(this.page, { sentAt: at, wasCreatedFromDraft: made } satisfies Partial<BaseEditor>)
        order.forEach((key, index) => {
          if (found[index]) this.lineKeys.set(found[index], key)
          this.nextLineKey = Math.max(this.nextLineKey, key + 1)
        })
        toast('已恢复未保存的内容')
        this.restoreContent(content, lines)
      } else if (!this.page.isScreenClosed) await this.markAsDeclined(id, stored.get(getDraftEntryKey(id)))
    }
  }

  /** Marks a declined draft, so that it only opens from the list. If the app asked again, a yes could overwrite newer changes. */
  private async markAsDeclined(id: string, entry: string | undefined): Promise<void> {
    const draft = parseJson<Draft>(entry)
    // If this write fails, the user is merely asked again next time.
    if (draft) await saveDraft({ ...draft, declined: true }, [], [], [getDraftEntryKey(id), [entry]]).catch(() => {})
  }
}
