import { userInfo } from '@/common/session'
import { keptTexts } from '@/platform/kept-texts'
import { storage } from '@/platform/storage'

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
  /** How many goods a document has. */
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

/** Lists unsaved work; false where the device won't remember that when the app has been closed. */
export function listDraft(draft: Draft): boolean {
  return storage.setJson(KEY, [draft, ...all().filter(({ id }) => id !== draft.id)])
}

export async function dropDraft(id: string): Promise<void> {
  const others = all().filter(draft => draft.id !== id)
  if (others.length < all().length) storage.setJson(KEY, others)
  await keptTexts.remove(`${id}/`).catch(() => {})
}
