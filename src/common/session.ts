import { shallowRef } from 'vue'
import { parseJson, storage } from '@/platform/storage'
import { forgetPrefilledAccount } from './accounts'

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

/** How many times the user's data and permissions were saved. Vue updates everything that depends on this number. */
const userUpdateCount = shallowRef(0)
export function saveUserAndPermissions(user: UserInfo, permissionCodes: readonly string[]): void {
  storage.setJson('info', user)
  storage.setJson('permissions', permissionCodes)
  userUpdateCount.value++
}

/** Creates a function that reads a stored JSON value. It runs for every number on the screen, so it only parses changed values. */
function createCachedReader<T>(key: string, convert: (value: unknown) => T): () => T {
  let cached: { text: string; value: T } | undefined
  return () => {
    // Vue notices that the caller reads this, and updates it when another user signs in
    void userUpdateCount.value
    const text = storage.get(key)
    if (cached?.text !== text) cached = { text, value: convert(parseJson(text)) }
    return cached.value
  }
}

export const getUserInfo = createCachedReader(
  'info',
  value => (value && typeof value === 'object' ? value : {}) as UserInfo,
)
export const getPermissions = createCachedReader(
  'permissions',
  value => new Set(Array.isArray(value) ? value.map(String) : []),
)

/** Whether the user has the permission `prefix + code`. Always true if `code` is empty. */
export function hasPermission(code: string, prefix = ''): boolean {
  return code === '' || getPermissions().has(prefix + code)
}

/** Whether the user works for all organisations. Only these users may choose all organisations at once. */
export const hasAccessToAllOrganisations = (): boolean => Number(getUserInfo().orgRange) === 2

export type PriceKind = 'COST_PRICE' | 'PURCHASE_PRICE' | 'DELIVERY_PRICE' | 'WHOLESALE_PRICE'

/** Whether prices of this kind are hidden from the user. False for null, which stands for prices that everybody may see. */
export function isPriceHidden(kind: PriceKind | null): boolean {
  const hidden = getUserInfo().excludePrices
  return kind !== null && Array.isArray(hidden) && hidden.includes(kind)
}

/**
 * Identifies the current sign-in in this browser. The token alone isn't enough, because the server can issue the same token again. The
 * random `session` alone isn't enough either: if the user signs in with an older version of the app in another window, only the token
 * changes.
 */
export const getSessionId = (): string => storage.get('session') + storage.get('token')
/** The id of the session that this window started. Another window can replace the stored session with a new one. */
let ownSessionId = ''

export function beginSession(token: string): void {
  storage.set('session', String(Math.random()))
  storage.set('token', token)
  ownSessionId = getSessionId()
}

/** Whether another window has signed in or out since this window signed in. */
export const isSessionReplaced = (): boolean => ownSessionId !== '' && getSessionId() !== ownSessionId

/** Forgets the session of this window, but keeps the stored one, which belongs to another window now. */
export function forgetSessionOfThisWindow(): void {
  ownSessionId = ''
}

/** Deletes the stored session, the user's data and permissions, and the account to fill into the sign-in form. */
export function clearSession(): void {
  ownSessionId = ''
  for (const key of ['session', 'token', 'info', 'permissions']) storage.remove(key)
  forgetPrefilledAccount()
}
