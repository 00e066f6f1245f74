import { credentials } from '@/platform/credentials'
import { storage } from '@/platform/storage'

/** An account that the phone remembers. Its password is stored separately, in the protected storage of `credentials`. */
export interface RememberedAccount {
  /** Empty for an administrator. */
  merchantNo: string
  username: string
  lastTime: string
  /** Whether the sign-in form is submitted automatically. Another app can request this when it hands over an account. */
  hasSkip?: boolean
}

export interface Account extends RememberedAccount {
  password: string
}

/**
 * Returns the local time to the minute, such as "2026-12-31 09:30". Doesn't use the date library, because that would slow down the
 * loading of the sign-in screen.
 */
export function formatCurrentDateTime(): string {
  const now = new Date()
  const local = new Date(now.getTime() - now.getTimezoneOffset() * 60_000)
  return local.toISOString().slice(0, 16).replace('T', ' ')
}

const PREFILLED_ACCOUNT_KEY = 'nowAccount'
const getCredentialKey = (username: string) => `accounts/${username}`

/** The account that is signed in now. Kept in memory only. */
let signedIn: Account | undefined
export const getSignedInAccount = (): Account | undefined => signedIn

const toStringOrEmpty = (value: unknown) =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : ''

/** Returns a stored account without unknown fields. Returns undefined if the value isn't an account with a username. */
function parseAccount(value: unknown): RememberedAccount | undefined {
  // null becomes an empty object
  const stored = Object(value)
  const username = toStringOrEmpty(stored.username)
  if (username === '') return undefined

  const account: RememberedAccount = {
    merchantNo: toStringOrEmpty(stored.merchantNo),
    username,
    lastTime: toStringOrEmpty(stored.lastTime),
  }
  // `hasSkip` means that the sign-in form is submitted automatically
  if (stored.hasSkip) account.hasSkip = true
  return account
}

/** Returns the accounts that the user can switch between. The keys are their usernames. */
export function getRememberedAccounts(): Map<string, RememberedAccount> {
  const accounts = new Map<string, RememberedAccount>()
  for (const [username, value] of Object.entries(storage.getJson<object>('accounts') ?? {})) {
    const account = parseAccount(value)
    if (account) accounts.set(username, account)
  }
  return accounts
}

const saveRememberedAccounts = (accounts: Map<string, RememberedAccount>) =>
  storage.setJson('accounts', Object.fromEntries(accounts))

export const getRememberedPassword = async (username: string) =>
  (await credentials.get(getCredentialKey(username))) ?? ''

export function forgetRememberedAccount(username: string): void {
  const accounts = getRememberedAccounts()
  accounts.delete(username)
  saveRememberedAccounts(accounts)
  void credentials.remove(getCredentialKey(username))
  // also remove the account from the sign-in form
  if (getPrefilledAccount()?.username === username) forgetPrefilledAccount()
}

/** Returns the account to fill into the sign-in form. */
export const getPrefilledAccount = (): RememberedAccount | undefined =>
  parseAccount(storage.getJson(PREFILLED_ACCOUNT_KEY))
export const getPrefilledPassword = async () => (await credentials.get(PREFILLED_ACCOUNT_KEY)) ?? ''

/** Saves the account to fill into the sign-in form next time. Its password is stored separately, in the protected storage. */
export async function savePrefilledAccount({ password, ...account }: Account): Promise<void> {
  storage.setJson(PREFILLED_ACCOUNT_KEY, account)
  await credentials.set(PREFILLED_ACCOUNT_KEY, password)
}

export function forgetPrefilledAccount(): void {
  signedIn = undefined
  storage.remove(PREFILLED_ACCOUNT_KEY)
  void credentials.remove(PREFILLED_ACCOUNT_KEY)
}

/** Sets the signed-in account. With `shouldRemember`, the user can switch back to it later, and the sign-in form contains it next time. */
export function setSignedInAccount(account: Account, shouldRemember: boolean): void {
  signedIn = account
  if (!shouldRemember) return

  const { password, ...accountWithoutPassword } = account
  saveRememberedAccounts(getRememberedAccounts().set(account.username, accountWithoutPassword))
  // for the sign-in form
  void savePrefilledAccount(account)
  // the password for switching back to this account
  void credentials.set(getCredentialKey(account.username), password)
}
