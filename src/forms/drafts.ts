import { userInfo } from '@/common/session'
import { keptTexts } from '@/platform/kept-texts'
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
  no: string
  at: string
  /** How many lines a document has. */
  lines?: number
  /** What became of its first save is not known. */
  unconfirmed: boolean
}

const KEY = 'drafts'

function all(): Draft[] {
  const stored = storage.getJson<Draft[]>(KEY)
  return Array.isArray(stored) ? stored : []
}

export const currentOwner = (): string => {
  const { merchantId, id, username } = userInfo()
  return [merchantId, id ?? username].join('/')
}

/** What the signed-in user has not saved in one of these editors, the last first. */
export const draftsOf = (...paths: readonly string[]): Draft[] =>
  all().filter(
    ({ path, owner }) => owner === currentOwner() && paths.some(of => path === of || path.startsWith(`${of}?`)),
  )

/** Lists unsaved work. Where the plain storage is full, its entry lies beside the work itself. */
export async function listDraft(draft: Draft): Promise<void> {
  if (storage.setJson(KEY, [draft, ...all().filter(({ id }) => id !== draft.id)])) return
  await keptTexts.write([[entryOf(draft.id), JSON.stringify(draft)]])
}
const entryOf = (id: string) => `${KEY}/${id}`

/** Lists what an earlier visit could not list in a full storage. */
export async function findDrafts(): Promise<void> {
  const entries = await keptTexts.read(entryOf('')).catch(() => new Map<string, string>())
  const known = new Set(all().map(({ id }) => id))
  const found = [...entries.values()].map(text => parseJson<Draft>(text)).filter(draft => draft && !known.has(draft.id))
  if (found.length > 0) storage.setJson(KEY, [...all(), ...found])
}

export async function dropDraft(id: string): Promise<void> {
  const others = all().filter(draft => draft.id !== id)
  if (others.length < all().length) storage.setJson(KEY, others)
  await Promise.all([keptTexts.remove(`${id}/`), keptTexts.remove(entryOf(id))]).catch(() => {})
}
