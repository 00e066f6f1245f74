import { shallowRef } from 'vue'
import { isIdSet } from '@/common/ids'
import { getUserInfo } from '@/common/session'
import { keptTexts, type StoreCondition, type TextEntry } from '@/platform/kept-texts'
import { parseJson, storage } from '@/platform/storage'

/** A draft's entry in the list of drafts. The draft's content is stored separately, in the same database. */
export interface Draft {
  id: string
  /** Ids of the merchant and the user who entered the draft. Only this user sees it. */
  owner: string
  /** Address of the editor in which the draft opens. */
  path: string
  /** Id of the document or record on the server; empty if it is new. */
  documentId: string
  /**
   * Whether the document was created from this draft. If so, the user may continue the draft even without the permission to edit documents.
   */
  made?: boolean
  /** Ids of the source documents of a new document, such as the store requests that a delivery answers. */
  answers?: readonly string[]
  /** Number or name that the list shows for the draft. */
  no: string
  /** When the draft was last changed. If the outcome of the first save is unknown, when that save was sent. */
  at: string
  /** Number of lines, if the draft is for a document. */
  lines?: number
  /** Whether the outcome of the first save is unknown. The document may already exist on the server. */
  unconfirmed: boolean
  /**
   * Whether the user declined to continue the draft, because a colleague had changed the document. If so, only the list still offers the
   * draft, not the document's editor.
   */
  declined?: boolean
  /** A new random string for each write, so that a window notices when another window has written the draft. */
  stamp?: string
}

/** The drafts on this phone. They aren't stored in `localStorage`, which can lose the changes of the last minute when the app is killed. */
const allDrafts = shallowRef<readonly Draft[]>([])
const DRAFT_ENTRY_PREFIX = 'drafts/'
export const getDraftEntryKey = (id: string) => DRAFT_ENTRY_PREFIX + id
const getDraftsExcept = (id: string) => allDrafts.value.filter(draft => draft.id !== id)
/**
 * Returns the ids of drafts that couldn't be deleted, for example because the disk was full. They are stored in `localStorage`, which
 * usually still has room for a few bytes.
 */
const getDraftIdsToDelete = (): readonly string[] => storage.getJson<string[]>('leftovers') ?? []
const setDraftIdsToDelete = (ids: readonly string[]) => storage.setJson('leftovers', ids)

export const getCurrentUserKey = (): string => {
  const { merchantId, id, username, employeeId } = getUserInfo()
  const userId = [id, username, employeeId].find(isIdSet)
  return [merchantId, userId].join('/')
}

/** Whether a draft belongs to the editor with this path. The draft's own `path` may also contain query parameters. */
export const isDraftOfEditor = ({ path }: Draft, editorPath: string): boolean =>
  path === editorPath || path.startsWith(`${editorPath}?`)

/** Returns the signed-in user's drafts in these editors, newest first. */
export function getEditorDrafts(...editorPaths: readonly string[]): Draft[] {
  const userKey = getCurrentUserKey()
  const ownDrafts = allDrafts.value.filter(draft => draft.owner === userKey)
  return ownDrafts.filter(draft => editorPaths.some(editorPath => isDraftOfEditor(draft, editorPath)))
}

/** Moves the old list of drafts from `localStorage` to the database, which already contains the drafts' contents. */
async function migrateDraftsFromLocalStorage(): Promise<void> {
  const oldList = storage.getJson<Draft[]>('drafts')
  if (!Array.isArray(oldList)) return

  for (const draft of oldList) {
    // if the app is killed, an old list can reappear in `localStorage` after it was removed
    if (!(await wasMovedOrDeleted(draft.id))) await saveDraft(draft)
  }
  storage.remove('drafts')
}
/** Whether the database already contains a draft's entry, or no longer its content, because the draft was deleted. */
async function wasMovedOrDeleted(id: string): Promise<boolean> {
  const [entries, contentTexts] = await Promise.all([keptTexts.read(getDraftEntryKey(id)), keptTexts.read(`${id}/`)])
  return entries.size > 0 || contentTexts.size === 0
}

/** Reads the list of drafts again. Earlier sessions and other windows may have added some. */
export async function reloadDrafts(): Promise<void> {
  await migrateDraftsFromLocalStorage().catch(() => {})
  // repeat the deletions that have failed earlier
  await Promise.all(getDraftIdsToDelete().map(id => deleteDraft(id)))

  const storedDrafts = await readDraftList()
  if (!storedDrafts) return

  // some deletions may have failed again
  const idsToDelete = getDraftIdsToDelete()
  const visibleDrafts = storedDrafts.filter(({ id }) => !idsToDelete.includes(id))
  allDrafts.value = visibleDrafts.sort((one, other) => other.at.localeCompare(one.at))
}
/** Reads the list of drafts from the database. Returns undefined if the database isn't available. */
async function readDraftList(): Promise<Draft[] | undefined> {
  const readEntries = () => keptTexts.read(DRAFT_ENTRY_PREFIX)
  // try twice, because a database that failed to open may open now
  const entries = await readEntries()
    .catch(readEntries)
    .catch(() => undefined)
  return entries && [...entries.values()].map(json => parseJson<Draft>(json)).filter(draft => draft !== undefined)
}

interface DraftChanges {
  changedTexts?: readonly TextEntry[]
  deletedKeys?: readonly string[]
  condition?: StoreCondition
}

/** Stores a draft's entry in the list of drafts, and the changes of its content. Returns false without saving if `condition` isn't met. */
export async function saveDraft(
  draft: Draft,
  { changedTexts = [], deletedKeys, condition }: DraftChanges = {},
): Promise<boolean> {
  const entry = { key: getDraftEntryKey(draft.id), value: JSON.stringify(draft) }
  const isSaved = await keptTexts.write([...changedTexts, entry], deletedKeys, condition)
  if (isSaved) allDrafts.value = [draft, ...getDraftsExcept(draft.id)]
  return isSaved
}

/** Deletes a draft. If `condition` isn't met, it only disappears from the list until the next `reloadDrafts`. */
export async function deleteDraft(id: string, condition?: StoreCondition): Promise<void> {
  // a list that appears during the deletion mustn't offer the draft
  hideDraft(id)
  const outcome = await removeFromDatabase(id, condition)

  // `reloadDrafts` repeats failed deletions
  const otherIdsToDelete = getDraftIdsToDelete().filter(otherId => otherId !== id)
  setDraftIdsToDelete(outcome === 'failed' ? [...otherIdsToDelete, id] : otherIdsToDelete)

  // the list contains the draft again if it was reloaded during the deletion
  hideDraft(id)
}
function hideDraft(id: string): void {
  allDrafts.value = getDraftsExcept(id)
}
/** Removes a draft's entry and content from the database, unless `condition` isn't met. Returns 'failed' only after an error, such as a full disk. */
async function removeFromDatabase(id: string, condition?: StoreCondition): Promise<'done' | 'failed'> {
  try {
    await keptTexts.remove(`${id}/`, getDraftEntryKey(id), condition)
    return 'done'
  } catch {
    return 'failed'
  }
}
