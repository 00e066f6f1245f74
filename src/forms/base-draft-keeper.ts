import { watch } from 'vue'
import { DateHelper } from '@/common/date-helper'
import { isSameId } from '@/common/ids'
import {
  keptTexts,
  requestPersistentStorage,
  STORE_ID_KEY,
  type StoreCondition,
  type TextEntry,
} from '@/platform/kept-texts'
import type { Screen } from '@/platform/navigation'
import { runWithSpinner, toast, toastFailure } from '@/platform/overlay'
import { parseJson } from '@/platform/storage'
import { type Draft, deleteDraft, getCurrentUserKey, getDraftEntryKey, getEditorDrafts, saveDraft } from './drafts'
import { askToContinueWithUnsavedChanges, type BaseEditor } from './edit'

const createId = (): string => crypto.randomUUID?.() ?? `${Date.now()}-${Math.random()}`
/** Returns the id of the phone's database. An emptied database gets a new id. Databases of older app versions have none. */
const readDatabaseId = async () => (await keptTexts.read(STORE_ID_KEY)).get(STORE_ID_KEY) ?? ''

/** The part of a draft's content that all editors have in common. */
interface CommonContent {
  unconfirmed: boolean
  /** The database keys of the lines, in the order of the document. */
  order?: number[]
}

/** A draft as it was read from the phone. */
interface StoredDraft<Content> {
  id: string
  /** The draft's entry in the list of drafts. */
  entryJson: string | undefined
  content: Content & CommonContent
  /** The lines in the order of the document, each with its database key. Lines that the phone has lost are missing. */
  lineKeys: ReadonlyMap<object, number>
}

/** What has changed in the lines since the last write. */
interface LineChanges {
  /** New and changed lines. */
  linesToWrite: TextEntry[]
  /** The database keys of lines that are no longer in the document. */
  deletedKeys: string[]
  /** The database keys of all current lines, in the order of the document. Undefined for records, which have no lines. */
  order: number[] | undefined
}

/** What one write changes in the database. */
interface DraftUpdate {
  /** The draft's entry in the list of drafts. */
  entry: Draft
  /** The content without the lines, and each new or changed line. */
  changedTexts: TextEntry[]
  /** The database keys of lines that are no longer in the document. */
  deletedKeys: string[]
  /** The whole draft as one text. If nothing has changed, it is the same as in the last write. */
  version: string
}

/** Returns the condition that no other window has changed a draft: its entry in the database must be one of `expectedEntries`. */
const createUnchangedCondition = (id: string, expectedEntries: readonly (string | undefined)[]): StoreCondition => ({
  key: getDraftEntryKey(id),
  expectedTexts: expectedEntries,
})

/**
 * Stores an editor's unsaved changes as a draft on the phone, until the user saves or discards them.
 *
 * While a window sleeps, another window may change the same draft, or the browser may empty the database. When the user next changes
 * something in the first window, it stores all of its content as a new draft, and leaves the other draft as it is.
 */
export abstract class BaseDraftKeeper<Editor extends BaseEditor, Content extends object> {
  private id = createId()
  private readonly owner = getCurrentUserKey()
  /**
   * What the draft's entry in the database can contain if no other window has changed it. This is usually one value. After an error during
   * a write, both the old and the new value are possible, because the new one may have been stored anyway.
   */
  private expectedEntries: (string | undefined)[] = [undefined]
  /** The version of the draft that was written last, as one text. */
  private lastVersion = ''
  /** The id of the database that contains the draft. If the database has another id now, the browser has emptied it. */
  private databaseId: string | undefined
  /**
   * The number under which the database stores each line. A changed line is a new object without a number, so only changed lines are
   * written.
   */
  private readonly lineKeys = new Map<object, number>()
  private nextLineKey = 0
  /** Whether an earlier draft may still be restored. Until this is false, nothing is written. */
  private isRestorePending = true
  private hasDraft = false
  private isWriteScheduled = false
  private hasWarned = false
  private writeQueue: Promise<unknown> = Promise.resolve()
  protected readonly stopWatchers: (() => void)[]
  /** Milliseconds between a change and the write, so that the screen is updated first. */
  protected readonly writeDelay: number = 50

  constructor(
    protected readonly editor: Editor,
    private readonly screen: Screen,
    private readonly path: string,
  ) {
    editor.hasDraftToRestore = !editor.isViewingOnly && Boolean(this.earlierDraftId)
    this.stopWatchers = [
      watch(
        () => this.canRestoreDraft,
        canRestore => {
          if (canRestore && this.isRestorePending) void this.restoreEarlierDraft()
        },
      ),
      watch([() => this.lines, () => editor.isCreationUnconfirmed, () => editor.sentAt], () =>
        this.scheduleDraftUpdate(),
      ),
      watch([() => this.enteredValues, () => editor.hasUnsavedChanges], () => this.scheduleDraftUpdate(), {
        deep: true,
      }),
    ]
    screen.onLeave.add(() => {
      for (const stop of this.stopWatchers) stop()
      // If the changes were saved or discarded, delete the draft now. The list of documents appears immediately, and would still offer the
      // draft if its deletion had to wait in the queue.
      if (this.hasDraft && !editor.hasUnsavedChanges) {
        void deleteDraft(this.id, createUnchangedCondition(this.id, this.expectedEntries))
      }
      this.scheduleDraftUpdate()
    })
  }

  /**
   * Id of the draft to restore: the one that the user opened from the list, or else their draft for the same document. A new document has
   * no id yet, so its draft is found by the source document, such as a store request.
   */
  private get earlierDraftId(): string | undefined {
    const openedDraftId = this.screen.query.draft
    if (openedDraftId) return openedDraftId

    const { selectId, initialSourceDocumentId } = this.editor
    const isForSavedDocument = ({ documentId, path, declined }: Draft) =>
      isSameId(documentId, selectId) && path === this.path && !declined
    const isForNewDocument = ({ documentId, answers = [] }: Draft) =>
      !documentId && answers.some(id => isSameId(id, initialSourceDocumentId))
    return getEditorDrafts(this.screen.path).find(selectId ? isForSavedDocument : isForNewDocument)?.id
  }

  /**
   * Whether the draft can be shown now. If the document is read-only, for example during a review, the draft is only shown if the user has
   * opened the draft itself from the list. It is then read-only, too.
   */
  private get canRestoreDraft(): boolean {
    const { readonly, serverTask, loading, isLoadRejected, selectId } = this.editor
    if (!readonly) return true
    if (!this.screen.query.draft) return false
    // A running task may still change the loaded document.
    if (serverTask) return false

    const hasServerRejectedLoad = loading === 'failed' && isLoadRejected && selectId !== ''
    return loading === 'done' || hasServerRejectedLoad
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

  /** Schedules an update or the deletion of the stored draft after a change. If `mayRetry` is true, a failed write is repeated once. */
  private scheduleDraftUpdate({ mayRetry = true } = {}): void {
    if (this.isWriteScheduled || this.isRestorePending) return
    const hasNothingToWriteOrDelete = !this.editor.hasUnsavedChanges && !this.hasDraft
    if (hasNothingToWriteOrDelete) return

    // until the write begins, it also includes further changes
    this.isWriteScheduled = true
    this.writeQueue = this.writeQueue.then(() => this.updateDraftAfterDelay(mayRetry))
  }

  /** Writes the unsaved changes. If there are none any more, deletes the draft. */
  private async updateDraftAfterDelay(mayRetry: boolean): Promise<void> {
    await new Promise(resolve => setTimeout(resolve, this.writeDelay))
    this.isWriteScheduled = false

    const content = this.editor.hasUnsavedChanges ? this.getDraftContent() : undefined
    try {
      if (content) await this.writeDraft(content)
      else await this.discardDraft()
    } catch {
      // Retry once, because the phone may have interrupted the write by falling asleep. After that, wait for the next change.
      if (mayRetry) this.scheduleDraftUpdate({ mayRetry: false })
      else this.warnOnceAboutFailedWrites()
    }
  }

  private warnOnceAboutFailedWrites(): void {
    if (!this.hasWarned) toastFailure('本机无法存储数据，未保存的内容无法保留', 3000)
    this.hasWarned = true
  }

  /** Begins a new draft. The old one stays in the database as it is. */
  private startNewDraft(): void {
    this.id = createId()
    this.expectedEntries = [undefined]
    this.lastVersion = ''
    this.databaseId = undefined
    this.lineKeys.clear()
  }

  private async discardDraft(): Promise<void> {
    const { id, expectedEntries } = this
    // Use a new id for later changes before deleting the draft. If the deletion fails, the app deletes the draft with the old id again
    // later, and these changes must not be lost with it.
    this.startNewDraft()
    this.hasDraft = false
    await deleteDraft(id, createUnchangedCondition(id, expectedEntries))
  }

  /** Writes the draft to the database, unless it already contains the same version. */
  private async writeDraft(content: Content): Promise<void> {
    if (!this.hasDraft) void requestPersistentStorage().catch(() => {})
    this.hasDraft = true

    const update = this.createUpdate(content, this.updateLineKeys())
    // writing the same version again could bring back a draft that another window has deleted
    const isUnchanged = update.version === this.lastVersion
    if (isUnchanged && !(await this.wasDatabaseEmptied())) return

    const isSaved = await this.saveUnlessChangedElsewhere(update)
    if (!isSaved) await this.saveAsNewDraft(content)
    this.databaseId ??= await readDatabaseId()
    this.hasWarned = false

    // the user may have saved or discarded the changes during the write
    if (!this.editor.hasUnsavedChanges) await this.discardDraft()
  }

  /** Stores everything as a new draft, because another window has changed the old one, or the browser has deleted it. */
  private async saveAsNewDraft(content: Content): Promise<void> {
    this.startNewDraft()
    await this.saveUnlessChangedElsewhere(this.createUpdate(content, this.updateLineKeys()))
  }

  /** Whether the browser has emptied the database since the last write, so that everything must be written again. */
  private async wasDatabaseEmptied(): Promise<boolean> {
    return (await readDatabaseId()) !== this.databaseId
  }

  /** Returns what the next write has to change in the database. */
  private createUpdate(content: Content, { linesToWrite, deletedKeys, order }: LineChanges): DraftUpdate {
    const contentJson = this.convertContentToJson(content, order)
    const description = this.describeDraft()

    return {
      entry: { ...description, at: this.getDraftTime(), stamp: createId() },
      changedTexts: [...linesToWrite, { key: `${this.id}/`, value: contentJson }],
      deletedKeys,
      // `contentJson` differs if a line has changed, because the line has a new key. `at` and `stamp` would differ even without a change.
      version: JSON.stringify(description) + this.editor.sentAt + contentJson,
    }
  }

  /** Gives each new line a database key, and forgets the keys of deleted lines. */
  private updateLineKeys(): LineChanges {
    const { lines, lineKeys } = this
    const linesToWrite = this.addKeysForNewLines(lines)
    // Each current line has a key by now, so any further keys belong to deleted lines. Only search for them if there are any, because that
    // is slow in a document with 10,000 lines.
    const hasDeletedLines = lineKeys.size !== (lines?.length ?? 0)
    const deletedKeys = hasDeletedLines ? this.removeKeysOfDeletedLines(lines) : []
    return { linesToWrite, deletedKeys, order: lines?.map(line => lineKeys.get(line)!) }
  }

  /** Gives each new line a database key, and returns what to store. A changed line is a new object, so it counts as a new line. */
  private addKeysForNewLines(lines: readonly object[] = []): TextEntry[] {
    const newLines: TextEntry[] = []
    for (const line of lines) {
      if (this.lineKeys.has(line)) continue
      const key = this.nextLineKey++
      this.lineKeys.set(line, key)
      newLines.push({ key: `${this.id}/${key}`, value: line })
    }
    return newLines
  }

  /** Forgets the lines that are no longer in the document. Returns their database keys. */
  private removeKeysOfDeletedLines(lines: readonly object[] = []): string[] {
    const currentLines = new Set(lines)
    const deletedEntries = [...this.lineKeys].filter(([line]) => !currentLines.has(line))
    for (const [line] of deletedEntries) this.lineKeys.delete(line)
    return deletedEntries.map(([, key]) => `${this.id}/${key}`)
  }

  private convertContentToJson(content: Content, order: CommonContent['order']): string {
    const commonContent: CommonContent = { unconfirmed: this.editor.isCreationUnconfirmed, order }
    // Store undefined as null. Without this, a field that the user has emptied would be missing from the draft, and would have the server's
    // value again after the draft is restored.
    return JSON.stringify({ ...content, ...commonContent }, (_, value) => value ?? null)
  }

  /**
   * Returns the time to store with the draft, usually the current time. If the first save got no response, this is the time when it was
   * sent. With this time, the user can find out whether the list of that day contains the document.
   */
  private getDraftTime(): string {
    const { isCreationUnconfirmed, sentAt } = this.editor
    return (isCreationUnconfirmed && sentAt) || new DateHelper().format('YYYY-MM-DD HH:mm')
  }

  /**
   * Returns the draft's entry in the list of drafts, without `at` and `stamp`, which differ in each write. Entries on users' phones contain
   * the names of these fields, so they must stay as they are.
   */
  private describeDraft(): Omit<Draft, 'at' | 'stamp'> {
    const { editor, id, owner, path } = this
    return {
      id,
      owner,
      path,
      documentId: editor.selectId,
      made: editor.wasCreatedInEditor,
      answers: editor.sourceDocumentIds,
      no: this.draftName || '',
      lines: this.lines?.length,
      unconfirmed: editor.isCreationUnconfirmed,
    }
  }

  /** Saves an update of the draft. Returns false without saving if the stored entry is no longer one of the `expectedEntries`. */
  private async saveUnlessChangedElsewhere({ entry, version, ...changes }: DraftUpdate): Promise<boolean> {
    // if this write fails, the new entry may have been stored anyway, so the next write must accept it, too
    this.expectedEntries.push(JSON.stringify(entry))
    const condition = createUnchangedCondition(this.id, this.expectedEntries)
    try {
      const isSaved = await saveDraft(entry, { ...changes, condition })
      if (isSaved) {
        // the new entry has replaced the earlier ones; remove them in place, because a pending deletion may use this list in its condition
        this.expectedEntries.splice(0, this.expectedEntries.length - 1)
        this.lastVersion = version
      }
      return isSaved
    } catch (error) {
      this.writeEverythingNextTime()
      throw error
    }
  }

  /** After a failed write, the database may lack some of the lines. */
  private writeEverythingNextTime(): void {
    this.lineKeys.clear()
    this.lastVersion = ''
  }

  /** Restores an earlier draft, if there is one. Otherwise, a new draft begins with what the user has changed until now. */
  private async restoreEarlierDraft(): Promise<void> {
    if (this.earlierDraftId) {
      await this.restoreDraft(this.earlierDraftId)
    } else {
      this.isRestorePending = false
      this.scheduleDraftUpdate()
    }
  }

  /** Reads a draft from the database, and shows it in the editor. */
  private async restoreDraft(id: string): Promise<void> {
    const texts = await this.readStoredTexts(id)
    // In the meantime, the screen may have closed, or another call may have restored the draft. Or the document is being loaded again after a
    // server task: then this method is called again when that is done.
    const canStillRestore = !this.editor.isScreenClosed && this.isRestorePending && this.canRestoreDraft
    if (!canStillRestore) return
    this.isRestorePending = false

    const draft = this.parseStoredDraft(id, texts)
    if (!draft) toastFailure('本机上已没有未保存的内容')
    else if (this.editor.readonly) await this.showReadOnlyDraft(draft.content, [...draft.lineKeys.keys()])
    else await this.askAboutConflictAndRestore(draft)
  }

  /**
   * Reads a draft's texts from the database. The result is empty if that fails. The screen is blocked in the meantime, because the restored
   * draft would overwrite anything that the user types.
   */
  private readStoredTexts(id: string): Promise<Map<string, string>> {
    const reading = runWithSpinner('加载中', () => keptTexts.read(`${id}/`, getDraftEntryKey(id)))
    return reading.catch(() => new Map<string, string>())
  }

  /**
   * Returns a draft from its texts in the database, or undefined if its content is missing. The key of the content is "<id>/", that of a
   * line is "<id>/7".
   */
  private parseStoredDraft(id: string, texts: ReadonlyMap<string, string>): StoredDraft<Content> | undefined {
    const content = parseJson<Content & CommonContent>(texts.get(`${id}/`))
    if (!content) return undefined

    const lineKeys = new Map<object, number>()
    for (const key of content.order ?? []) {
      const line = parseJson<object>(texts.get(`${id}/${key}`))
      // if the phone has lost some of the lines, restore the others
      if (line) lineKeys.set(line, key)
    }
    return { id, entryJson: texts.get(getDraftEntryKey(id)), content, lineKeys }
  }

  /** Restores a draft in the editor. If a colleague has changed the document or record in the meantime, the user decides. */
  private async askAboutConflictAndRestore(draft: StoredDraft<Content>): Promise<void> {
    const conflict = this.findConflict(draft.content)
    const shouldRestore = !conflict || (await askToContinueWithUnsavedChanges(conflict))
    if (!shouldRestore) {
      // when the session ends, the question and the screen close without an answer from the user
      const hasUserDeclined = !this.editor.isScreenClosed
      if (hasUserDeclined) await this.stopOfferingDraftInEditor(draft.id, draft.entryJson)
      return
    }

    this.writeFurtherChangesTo(draft)
    toast('已恢复未保存的内容')
    this.restoreContent(draft.content, [...draft.lineKeys.keys()])
  }

  /** Makes sure that further changes are written to the stored draft, and not to a new one. */
  private writeFurtherChangesTo({ id, entryJson, content, lineKeys }: StoredDraft<Content>): void {
    this.id = id
    this.expectedEntries = [entryJson]
    this.hasDraft = true
    // unchanged lines aren't written again, and new lines get other keys than the stored ones
    for (const [line, key] of lineKeys) this.lineKeys.set(line, key)
    for (const key of content.order ?? []) this.nextLineKey = Math.max(this.nextLineKey, key + 1)
    this.restoreSaveState(id)
  }

  /** Restores what the editor knew about the first save, from the draft's entry in the list of drafts. */
  private restoreSaveState(id: string): void {
    const entry = getEditorDrafts(this.screen.path).find(draft => draft.id === id)
    this.editor.wasCreatedInEditor = entry?.made ?? false
    // if the first save got no response, `at` is the time when it was sent; otherwise, `sentAt` isn't used
    this.editor.sentAt = entry?.at ?? ''
  }

  /**
   * Remembers that the user didn't want to continue this draft, so that only the list still offers it. If the editor asked again each time,
   * the user could confirm by accident, and overwrite newer changes.
   */
  private async stopOfferingDraftInEditor(id: string, entryJson: string | undefined): Promise<void> {
    const entry = parseJson<Draft>(entryJson)
    if (!entry) return

    const condition = createUnchangedCondition(id, [entryJson])
    // if this fails, the user is merely asked again next time
    await saveDraft({ ...entry, declined: true }, { condition }).catch(() => {})
  }
}
