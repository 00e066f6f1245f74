import { shallowRef } from 'vue'
import { isId } from '@/common/ids'
import { userInfo } from '@/common/session'
import { keptTexts, type Still } from '@/platform/kept-texts'
import { parseJson, storage } from '@/platform/storage'

/** A draft's entry in the list. The draft's content is stored separately, in the same database. */
export interface Draft {
  id: string
  /** The merchant and the user who entered the draft. Only this user sees it. */
  owner: string
  /** Address of the editor in which the draft opens. */
  path: string
  /** Id of the document or record on the server; empty if it is new. */
  documentId: string
  /** Whether the user has created the document with this draft. They can then continue even without the right to edit documents. */
  made?: boolean
  /** Ids of the requests or applications that a new document answers. */
  answers?: readonly string[]
  no: string
  at: string
  /** Number of lines, if the draft is a document. */
  lines?: number
  /** Whether the outcome of the first save is unknown. The document may already exist on the server. */
  unconfirmed: boolean
  /** Whether the user declined to continue because a colleague had changed the document. The draft then only opens from the list. */
  declined?: boolean
  /** A new random text for each write, so that a window notices when another window has written the draft. */
  stamp?: string
}

/** The drafts on this phone. Their entries aren't in `localStorage`, which can lose its last minute when the app is killed. */
const known = shallowRef<readonly Draft[]>([])
export const entryOf = (id: string) => `drafts/${id}`
const others = (id: string) => known.value.filter(draft => draft.id !== id)
/** Ids of drafts that couldn't be deleted: a full disk may reject that, but mostly still accepts a few bytes in `localStorage`. */
const leftovers = (): readonly string[] => storage.getJson<string[]>('leftovers') ?? []

export const currentOwner = (): string => {
  const { merchantId, id, username, employeeId } = userInfo()
  return [merchantId, [id, username, employeeId].find(isId)].join('/')
}

/** Whether a draft belongs to the editor at this address, whatever the query parameters are. */
export const isOf = ({ path }: Draft, address: string): boolean => path === address || path.startsWith(`${address}?`)

/** Returns the signed-in user's drafts in these editors, newest first. */
export const draftsOf = (...addresses: readonly string[]): Draft[] =>
  known.value.filter(draft => draft.owner === currentOwner() && addresses.some(address => isOf(draft, address)))

/**
 * Moves the entries of earlier app versions from `localStorage` to the database. Entries that were removed from `localStorage` can
 * reappear when the app is killed. So this skips drafts that the database already lists, and those whose content was deleted.
 */
async function moveEntries(): Promise<void> {
  const listed = storage.getJson<Draft[]>('drafts')
  if (!Array.isArray(listed)) return
  for (const draft of listed) {
    const [entry, work] = await Promise.all([keptTexts.read(entryOf(draft.id)), keptTexts.read(`${draft.id}/`)])
    if (entry.size === 0 && work.size > 0) await listDraft(draft)
  }
  storage.remove('drafts')
}

/** Reads the list of drafts again. Earlier sessions and other windows may have added some. */
export async function findDrafts(): Promise<void> {
  await moveEntries().catch(() => {})
  await Promise.all(leftovers().map(id => dropDraft(id)))
  const read = () => keptTexts.read(entryOf(''))
  // Try twice: a database that failed to open the first time may open now.
  const entries = await read()
    .catch(read)
    .catch(() => undefined)
  if (!entries) return
  const left = leftovers()
  const found = [...entries.values()].flatMap(text => parseJson<Draft>(text) ?? [])
  known.value = found.filter(({ id }) => !left.includes(id)).sort((one, other) => other.at.localeCompare(one.at))
}

/**
 * Stores a draft's entry together with the changes of its content: both succeed or both fail. Returns false, without storing anything,
 * if the stored entry isn't the expected one: then another window has changed the draft.
 */
export async function listDraft(
  draft: Draft,
  put: Parameters<typeof keptTexts.write>[0] = [],
  removed?: readonly string[],
  still?: Still,
): Promise<boolean> {
  const isListed = await keptTexts.write([...put, [entryOf(draft.id), JSON.stringify(draft)]], removed, still)
  if (isListed) known.value = [draft, ...others(draft.id)]
  return isListed
}

export async function dropDraft(id: string, still?: Still): Promise<void> {
  known.value = others(id)
  const isGone = await keptTexts.remove(`${id}/`, entryOf(id), still).then(
    () => true,
    () => false,
  )
  const rest = leftovers().filter(left => left !== id)
  storage.setJson('leftovers', isGone ? rest : [...rest, id])
  // The list may have been read again during the deletion, with this draft in it.
  known.value = others(id)
}
