import { shallowRef } from 'vue'
import { parseJson, storage } from '@/platform/storage'
import { forgetCurrentAccount } from './accounts'

/** The signed-in user, as sent by the server. */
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
  /** The kinds of prices that this user may not see. */
  excludePrices?: string[]
  permissions?: string[]
  settings?: Record<string, unknown>
  [field: string]: unknown
}

/** Counts the updates of the user's data and permissions. Everything on the screen that depends on them is rendered again. */
const userUpdateCount = shallowRef(0)
/** Stores the latest data and permissions of the signed-in user. */
export function storeUser(user: UserInfo, codes: readonly string[]): void {
  storage.setJson('info', user)
  storage.setJson('permissions', codes)
  userUpdateCount.value++
}

// Every formatted number reads the user's settings, so the stored text is parsed again only when it has changed.
function createCachedReader<T>(key: string, read: (value: unknown) => T): () => T {
  let text: string | undefined
  let value: T
  return () => {
    void userUpdateCount.value
    const stored = storage.get(key)
    if (stored !== text) {
      text = stored
      value = read(parseJson(stored))
    }
    return value
  }
}

export const userInfo = createCachedReader(
  'info',
  value => (value && typeof value === 'object' ? value : {}) as UserInfo,
)
export const permissions = createCachedReader(
  'permissions',
  value => new Set(Array.isArray(value) ? value.map(String) : []),
)

/** Whether the user has a permission. Always true for an empty code. */
export function hasPermission(code: string, prefix = ''): boolean {
  return code === '' || permissions().has(prefix + code)
}

/** Whether the user works for all organisations. Only these users may choose all organisations at once. */
export const worksForAllOrganisations = (): boolean => Number(userInfo().orgRange) === 2

export type PriceKind = 'COST_PRICE' | 'PURCHASE_PRICE' | 'DELIVERY_PRICE' | 'WHOLESALE_PRICE'

/** Whether prices of a kind are hidden from the user. With null, they never are. */
export function isPriceHidden(kind: PriceKind | null): boolean {
  const hidden = userInfo().excludePrices
  return kind !== null && Array.isArray(hidden) && hidden.includes(kind)
}

/**
 * Identifies the current sign-in in this browser. The token alone isn't enough, because the server can issue the same one again. It is
 * still part of the result, because a window with an older version of the app stores nothing else.
 */
export const getSessionKey = (): string => storage.get('session') + storage.get('token')
/** The session that this window started. Another window can replace it with a new one. */
let ownSessionKey = ''

export function beginSession(token: string): void {
  storage.set('session', String(Math.random()))
  storage.set('token', token)
  ownSessionKey = getSessionKey()
}

/** Whether another window has signed in or out since this one signed in. */
export const isSessionReplaced = (): boolean => ownSessionKey !== '' && getSessionKey() !== ownSessionKey

/** Forgets the session of this window, but keeps the stored one, which belongs to another window now. */
export function forgetOwnSession(): void {
  ownSessionKey = ''
}

/** Deletes the stored session, with the user's data and permissions. */
export function clearSession(): void {
  ownSessionKey = ''
  for (const key of ['session', 'token', 'info', 'permissions']) storage.remove(key)
  forgetCurrentAccount()
}
