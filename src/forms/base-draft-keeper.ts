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
/** Returns the id of the phone's database. An emptied database gets a new id. Databases of older app versions have none. */
const readDatabaseId = async () => (await keptTexts.read(STORE_ID_KEY)).get(STORE_ID_KEY) ?? ''

/** The part of a draft's content that all editors have in common. */
interface CommonContent {
  unconfirmed: boolean
  /** The database keys of the lines, in the order of the document. */
  order?: number[]
}

/**
 * Stores an editor's unsaved changes as a draft on the phone, until the user saves or discards them.
 *
 * While a window sleeps, another window may change the same draft, or the browser may empty the database. When the user next changes
 * something in the first window, it stores all of its content as a new draft, and leaves the other draft as it is.
 */
export abstract class BaseDraftKeeper<Page extends BaseEditor, Content extends object> {
  private id = createId()
  private readonly owner = getCurrentUserKey()
  /**
   * What the draft's entry in the database can contain if no other window has changed it. This is usually one value. After an error during
   * a write, both the old and the new value are possible, because the new one may have been stored anyway.
   */
  private expectedEntries: (string | undefined)[] = [undefined]
  private lastWritten = ''
  private databaseId: string | undefined
  /**
   * The number under which the database stores each line. A changed line is a new object without a number, so only changed lines are
   * written.
   */
  private readonly lineKeys = new Map<object, number>()
  private nextLineKey = 0
  /** Whether an earlier draft may still be restored. Until that is decided, nothing is written. */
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
        () => this.canRestoreDraft,
        canRestore => {
          if (canRestore && this.mayStillRestore) void this.restoreDraft()
        },
      ),
      watch([() => this.lines, () => page.isCreationUnconfirmed, () => page.sentAt], () => this.scheduleDraftUpdate()),
      watch([() => this.enteredValues, () => page.hasUnsavedChanges], () => this.scheduleDraftUpdate(), { deep: true }),
    ]
    screen.onLeave.add(() => {
      for (const stop of this.stopWatchers) stop()
      // If the changes were saved or discarded, delete the draft now. The list of documents appears immediately, and would still offer the
      // draft if its deletion had to wait in the queue.
      if (this.hasDraft && !page.hasUnsavedChanges) void deleteDraft(this.id, this.unchangedDraftCondition)
      this.scheduleDraftUpdate()
    })
  }

  /**
   * Id of the draft to restore: the one that the user opened from the list, or else their draft for the same document. A new document has
   * no id yet, so its draft is found by the source document, such as a store request.
   */
  private get earlierDraftId(): string | undefined {
    const { selectId, initialSourceDocumentId } = this.page
    const isForThisDocument = ({ documentId, path, answers = [], declined }: Draft) =>
      selectId
        ? isSameId(documentId, selectId) && path === this.path && !declined
        : !documentId && answers.some(id => isSameId(id, initialSourceDocumentId))
    return this.screen.query.draft || getEditorDrafts(this.screen.path).find(isForThisDocument)?.id
  }

  /**
   * Whether the draft can be shown now. If the document is read-only, for example during a review, the draft is only shown if the user has
   * opened the draft itself from the list. It is then read-only, too.
   */
  private get canRestoreDraft(): boolean {
    const { readonly, serverTask, loading, isLoadRejected, selectId } = this.page
    const hasArrived = loading === 'done' || (loading === 'failed' && isLoadRejected && selectId !== '')
    // A running task may still change the loaded document.
    return !readonly || (Boolean(this.screen.query.draft) && hasArrived && !serverTask)
  }

  /** The values that the user can change, besides the lines. Each change is written to the draft. */
  protected abstract get enteredValues(): unknown
  protected get lines(): readonly object[] | undefined {
    return undefined
  }
  /** The name that the list shows for the draft. */
  protected abstract get draftName(): string | null | undefined
  /** Returns the draft's content without the lines, or undefined if there is nothing worth storing. */
  protected abstract getDraftContent(): Content | undefined

  /** Shows a draft that can only be viewed, and tells the user why. */
  protected abstract showReadOnlyDraft(content: Content, lines: object[]): Promise<unknown>
  /** Returns a warning if a colleague has changed the document or record since the user last saw it. */
  protected abstract findConflict(content: Content): string | undefined
  protected abstract restoreContent(content: Content & CommonContent, lines: object[]): void

  /** Updates or deletes the stored draft after a change. While a write is running, further changes wait, and are then written together. */
  private scheduleDraftUpdate(mayRetry = true): void {
    if (this.isWriteScheduled || this.mayStillRestore || (!this.hasDraft && !this.page.hasUnsavedChanges)) return
    this.isWriteScheduled = true
    this.writeQueue = this.writeQueue.then(async () => {
      await new Promise(resolve => setTimeout(resolve, this.writeDelay))
      this.isWriteScheduled = false
      const content = this.page.hasUnsavedChanges ? this.getDraftContent() : undefined
      await (content ? this.writeDraft(content) : this.discardDraft()).catch(() => {
        // Retry once, because the phone may have interrupted the write by falling asleep. After that, wait for the next change.
        if (mayRetry) this.scheduleDraftUpdate(false)
        else this.warnOnceAboutFailedWrites()
      })
    })
  }

  private warnOnceAboutFailedWrites(): void {
    if (!this.hasWarned) toastFailure('本机存储不可用，未保存的内容无法保留', 3000)
    this.hasWarned = true
  }

  private get unchangedDraftCondition(): StoreCondition {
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
    const { id, unchangedDraftCondition } = this
    // Use a new id for later changes before deleting the draft. If the deletion fails, the app deletes the draft with the old id again
    // later, and these changes must not be lost with it.
    this.startNewDraft()
    this.hasDraft = false
    await deleteDraft(id, unchangedDraftCondition)
  }

  private async writeDraft(content: Content): Promise<void> {
    if (!this.hasDraft) void requestPersistentStorage().catch(() => {})
    this.hasDraft = true
    const { page, id, lineKeys, lines, owner, path } = this
    const {
      isCreationUnconfirmed: unconfirmed,
      selectId: documentId,
      wasCreatedFromDraft: made,
      sourceDocumentIds: sourceIds,
    } = page
    const newLines: [string, object][] = []
    const order = lines?.map(line => {
      const key = lineKeys.get(line)
      if (key !== undefined) return key
      lineKeys.set(line, this.nextLineKey)
      newLines.push([`${id}/${this.nextLineKey}`, line])
      return this.nextLineKey++
    })
    // Store undefined as null. Without this, a field that the user has emptied would be missing from the draft, and would have the server's
    // value again after the draft is restored.
    const text = JSON.stringify({ ...content, unconfirmed, order } satisfies CommonContent, (_, value) => value ?? null)
    // If the first save got no response, store the time when it was sent. With this time, the user can find out whether the list of that
    // day contains the document.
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
      this.removeKeysOfDeletedLines(lines),
      this.unchangedDraftCondition,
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

  /** Removes deleted lines from `lineKeys`, and returns the keys under which the database stores them. */
  private removeKeysOfDeletedLines(lines: readonly object[] = []): string[] {
    if (this.lineKeys.size === lines.length) return []
    const currentLines = new Set(lines)
    const deletedLines = [...this.lineKeys].filter(([line]) => !currentLines.has(line))
    for (const [line] of deletedLines) this.lineKeys.delete(line)
    return deletedLines.map(([, key]) => `${this.id}/${key}`)
  }

  /** Restores an earlier draft, if there is one. Called after the document or record was loaded, or the server has rejected the load. */
  private async restoreDraft(): Promise<void> {
    const id = this.earlierDraftId
    if (!id) {
      this.mayStillRestore = false
      this.scheduleDraftUpdate()
      return
    }
    // Block the screen, because the restored draft would overwrite anything that the user types in the meantime.
    const reading = runWithSpinner('加载中', () => keptTexts.read(`${id}/`, getDraftEntryKey(id)))
    const stored = await reading.catch(() => new Map<string, string>())
    // Stop if the screen was closed, for example because the session has ended. Also stop if a server task has just ended: its result is
    // loaded first, and then this function is called again.
    if (this.page.isScreenClosed || !this.canRestoreDraft || !this.mayStillRestore) return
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
        const { at = '', made: wasCreatedFromDraft = false } =
          getEditorDrafts(this.screen.path).find(draft => draft.id === id) ?? {}
        Object.assign(this.page, { sentAt: at, wasCreatedFromDraft } satisfies Partial<BaseEditor>)
        order.forEach((key, index) => {
          if (found[index]) this.lineKeys.set(found[index], key)
          this.nextLineKey = Math.max(this.nextLineKey, key + 1)
        })
        toast('已恢复未保存的内容')
        this.restoreContent(content, lines)
      } else if (!this.page.isScreenClosed) await this.stopOfferingDraftInEditor(id, stored.get(getDraftEntryKey(id)))
    }
  }

  /**
   * Remembers that the user didn't want to continue this draft, so that only the list still offers it. If the editor asked again each time,
   * the user could confirm by accident, and overwrite newer changes.
   */
  private async stopOfferingDraftInEditor(id: string, draftJson: string | undefined): Promise<void> {
    const draft = parseJson<Draft>(draftJson)
    // If this write fails, the user is merely asked again next time.
    if (draft)
      await saveDraft({ ...draft, declined: true }, [], [], [getDraftEntryKey(id), [draftJson]]).catch(() => {})
  }
}
