import { shallowRef } from 'vue'
import { parseJson, storage } from '@/platform/storage'
import { forgetCurrentAccount } from './accounts'

/** The signed-in user as the server describes him. */
interface UserInfo {
  id?: string
  name?: string
  username?: string
  merchantId?: string
  merchantName?: string
  employeeId?: string
  employeeName?: string
  roleName?: string
  createAt?: string
  /** Price kinds that this user may not see. */
  excludePrices?: string[]
  permissions?: string[]
  settings?: Record<string, unknown>
  [field: string]: unknown
}

/** Counts how often the server has said who the user is and what he may do: all that is drawn by it is drawn anew. */
const told = shallowRef(0)
/** What the server says of the signed-in user by now. */
export function setUser(user: UserInfo, codes: readonly string[]): void {
  storage.setJson('info', user)
  storage.setJson('permissions', codes)
  told.value++
}

// what is stored is read at every drawing of a number, so it is parsed once for each stored text
function parsedOnce<T>(key: string, read: (value: unknown) => T): () => T {
  let text: string | undefined
  let value: T
  return () => {
    void told.value
    const stored = storage.get(key)
    if (stored !== text) {
      text = stored
      value = read(parseJson(stored))
    }
    return value
  }
}

export const userInfo = parsedOnce('info', value => (value && typeof value === 'object' ? value : {}) as UserInfo)
export const permissions = parsedOnce('permissions', value => new Set(Array.isArray(value) ? value.map(String) : []))

/** Whether the user holds a permission code; an empty code passes. */
export function hasPermission(code: string, prefix = ''): boolean {
  return code === '' || permissions().has(prefix + code)
}

/** Whether the user works for all organisations: nobody else may choose them all. */
export const worksForAll = (): boolean => Number(userInfo().orgRange) === 2

export type PriceKind = 'COST_PRICE' | 'PURCHASE_PRICE' | 'DELIVERY_PRICE' | 'WHOLESALE_PRICE'

/** Whether a price kind is hidden from the user; what is of no kind is for everybody. */
export function hidesPrice(kind: PriceKind | null): boolean {
  const hidden = userInfo().excludePrices
  return kind !== null && Array.isArray(hidden) && hidden.includes(kind)
}

/**
 * What tells each sign-in in this browser from the one before: the server may give out the same token once more. A window that
 * still has an older version of the app stores the token alone.
 */
export const currentSession = (): string => storage.get('session') + storage.get('token')
/** The session that this window began; another window may begin one in its place. */
let own = ''

export function beginSession(token: string): void {
  storage.set('session', String(Math.random()))
  storage.set('token', token)
  own = currentSession()
}

/** Whether another window has signed somebody in, or this one's user out. */
export const isReplaced = (): boolean => own !== '' && currentSession() !== own

/** Leaves the session to the window that has taken its place. */
export function giveUpSession(): void {
  own = ''
}

/** Forgets who was signed in, with all that he was allowed to. */
export function clearSession(): void {
  own = ''
  for (const key of ['session', 'token', 'info', 'permissions']) storage.remove(key)
  forgetCurrentAccount()
}
