import { credentials } from '@/platform/credentials'
import { storage } from '@/platform/storage'

/** An account that the phone remembers. Its password is stored separately, in the protected storage of `credentials`. */
export interface RememberedAccount {
  /** Empty for an administrator. */
  merchantNo: string
  username: string
  lastTime: string
  /** Whether the sign-in form is submitted automatically. Another app can request this when it passes an account on. */
  hasSkip?: boolean
}

interface Account extends RememberedAccount {
  password: string
}

/**
 * Returns the local time to the minute, such as "2026-12-31 09:30". Doesn't use the date library, because that would slow down the
 * loading of the sign-in screen.
 */
export function formatCurrentMinute(): string {
  const now = new Date()
  const local = new Date(now.getTime() - now.getTimezoneOffset() * 60_000)
  return local.toISOString().slice(0, 16).replace('T', ' ')
}

const CURRENT = 'nowAccount'
const getCredentialKey = (username: string) => `accounts/${username}`

/** The account that is signed in now. Kept in memory only. */
let signedIn: Account | undefined
export const signedInAccount = (): Account | undefined => signedIn

const text = (value: unknown) => (typeof value === 'string' || typeof value === 'number' ? String(value) : '')

function parseAccount(value: unknown): RememberedAccount | undefined {
  const { merchantNo, username, lastTime, hasSkip } = Object(value)
  if (!text(username)) return undefined
  const account = { merchantNo: text(merchantNo), username: text(username), lastTime: text(lastTime) }
  return hasSkip ? { ...account, hasSkip: true } : account
}

/** Returns the accounts that the user can switch between, by username. */
export function rememberedAccounts(): Map<string, RememberedAccount> {
  const stored = Object.entries(storage.getJson<object>('accounts') ?? {})
  return new Map(stored.flatMap(([username, value]) => (parseAccount(value) ? [[username, parseAccount(value)!]] : [])))
}

const storeAccounts = (accounts: Map<string, RememberedAccount>) =>
  storage.setJson('accounts', Object.fromEntries(accounts))

export const passwordOf = async (username: string) => (await credentials.get(getCredentialKey(username))) ?? ''

export function forgetAccount(username: string): void {
  const accounts = rememberedAccounts()
  accounts.delete(username)
  storeAccounts(accounts)
  void credentials.remove(getCredentialKey(username))
  // otherwise the sign-in form would still be filled in with this account
  if (currentAccount()?.username === username) forgetCurrentAccount()
}

/** Returns the account that the sign-in form is filled in with. */
export const currentAccount = (): RememberedAccount | undefined => parseAccount(storage.getJson(CURRENT))
export const currentPassword = async () => (await credentials.get(CURRENT)) ?? ''

export async function setCurrentAccount({ password, ...account }: Account): Promise<void> {
  storage.setJson(CURRENT, account)
  await credentials.set(CURRENT, password)
}

export function forgetCurrentAccount(): void {
  signedIn = undefined
  storage.remove(CURRENT)
  void credentials.remove(CURRENT)
}

/** Sets the signed-in account, and stores it on the phone if the user wants that. */
export function setSignedInAccount(account: Account, shouldRemember: boolean): void {
  signedIn = account
  if (!shouldRemember) return
  const { password, ...record } = account
  storeAccounts(rememberedAccounts().set(account.username, record))
  void setCurrentAccount(account)
  void credentials.set(getCredentialKey(account.username), password)
}
