import { shallowRef } from 'vue'
import { isId } from '@/common/ids'
import { userInfo } from '@/common/session'
import { keptTexts, type Still } from '@/platform/kept-texts'
import { parseJson, storage } from '@/platform/storage'

/** Unsaved work that a user left behind, as the list shows it. The work itself lies in the kept texts. */
export interface Draft {
  id: string
  /** The merchant and user who typed it: nobody else sees it. */
  owner: string
  /** The editor that it belongs to. */
  path: string
  /** The document on the server; empty for a new one. */
  documentId: string
  /** The same work has made that. */
  made?: boolean
  /** The documents that a new one answers. */
  answers?: readonly string[]
  no: string
  at: string
  /** How many lines a document has. */
  lines?: number
  /** What became of its first save is not known. */
  unconfirmed: boolean
  /** Its user hasn't gone on with it, since others have changed the same: only its entry in the list leads back to it. */
  declined?: boolean
  /** Tells each writing of it from any other. */
  stamp?: string
}

/** All that is known of. It lies beside the work itself: plain storage loses its last minute where the app ends without notice. */
const known = shallowRef<readonly Draft[]>([])
export const entryOf = (id: string) => `drafts/${id}`
const others = (id: string) => known.value.filter(draft => draft.id !== id)
/** What has been saved or given up and still lies there: a full disk takes no removal either, but mostly a few more letters. */
const leftovers = (): readonly string[] => storage.getJson<string[]>('leftovers') ?? []

export const currentOwner = (): string => {
  const { merchantId, id, username, employeeId } = userInfo()
  return [merchantId, [id, username, employeeId].find(isId)].join('/')
}

/** Whether unsaved work belongs to the editor at an address, whatever else it was opened with. */
export const isOf = ({ path }: Draft, address: string): boolean => path === address || path.startsWith(`${address}?`)

/** What the signed-in user has not saved in one of these editors, the last first. */
export const draftsOf = (...addresses: readonly string[]): Draft[] =>
  known.value.filter(draft => draft.owner === currentOwner() && addresses.some(address => isOf(draft, address)))

/**
 * Earlier versions of the app have listed it in the plain storage. What is removed there can come back when the app ends
 * without notice: what has been dropped since isn't listed again, nor anything as it was before.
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

/** Reads what there is by now: earlier visits have left something, and other windows do. */
export async function findDrafts(): Promise<void> {
  await moveEntries().catch(() => {})
  await Promise.all(leftovers().map(id => dropDraft(id)))
  const read = () => keptTexts.read(entryOf(''))
  // a database that didn't open the first time may open now
  const entries = await read()
    .catch(read)
    .catch(() => undefined)
  if (!entries) return
  const left = leftovers()
  const found = [...entries.values()].flatMap(text => parseJson<Draft>(text) ?? [])
  known.value = found.filter(({ id }) => !left.includes(id)).sort((one, other) => other.at.localeCompare(one.at))
}

/**
 * Lists unsaved work, and writes and removes what of it has changed: there is never the one without the other. False, and
 * nothing is done, where `still` doesn't hold.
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
  // it may have been read meanwhile
  known.value = others(id)
}
