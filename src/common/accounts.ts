import { credentials } from '@/platform/credentials'
import { storage } from '@/platform/storage'

/** An account that the phone remembers. Its password lies in the protected store, under the same entry. */
export interface RememberedAccount {
  /** Empty for an administrator. */
  merchantNo: string
  username: string
  lastTime: string
  /** Handed over by another app, to be signed in at once. */
  hasSkip?: boolean
}

interface Account extends RememberedAccount {
  password: string
}

/** The minute in which somebody signs in. The sign-in needs no date library for it, which would keep slow links waiting. */
export function thisMinute(): string {
  const now = new Date()
  const local = new Date(now.getTime() - now.getTimezoneOffset() * 60_000)
  return local.toISOString().slice(0, 16).replace('T', ' ')
}

const CURRENT = 'nowAccount'
const entryOf = (username: string) => `accounts/${username}`

/** The account of this session, kept in memory only. */
let signedIn: Account | undefined
export const signedInAccount = (): Account | undefined => signedIn

const text = (value: unknown) => (typeof value === 'string' || typeof value === 'number' ? String(value) : '')

function read(value: unknown): RememberedAccount | undefined {
  const { merchantNo, username, lastTime, hasSkip } = Object(value)
  if (!text(username)) return undefined
  const account = { merchantNo: text(merchantNo), username: text(username), lastTime: text(lastTime) }
  return hasSkip ? { ...account, hasSkip: true } : account
}

/** The accounts to switch between, by user name. */
export function rememberedAccounts(): Map<string, RememberedAccount> {
  const stored = Object.entries(storage.getJson<object>('accounts') ?? {})
  return new Map(stored.flatMap(([username, value]) => (read(value) ? [[username, read(value)!]] : [])))
}

const storeAccounts = (accounts: Map<string, RememberedAccount>) =>
  storage.setJson('accounts', Object.fromEntries(accounts))

export const passwordOf = async (username: string) => (await credentials.get(entryOf(username))) ?? ''

export function forgetAccount(username: string): void {
  const accounts = rememberedAccounts()
  accounts.delete(username)
  storeAccounts(accounts)
  void credentials.remove(entryOf(username))
  // the next sign-in would begin with him
  if (currentAccount()?.username === username) forgetCurrentAccount()
}

/** The account that the next sign-in begins with. */
export const currentAccount = (): RememberedAccount | undefined => read(storage.getJson(CURRENT))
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

/** Notes who has signed in, and remembers the account when the user wants that. */
export function accountSignedIn(account: Account, remember: boolean): void {
  signedIn = account
  if (!remember) return
  const { password, ...record } = account
  storeAccounts(rememberedAccounts().set(account.username, record))
  void setCurrentAccount(account)
  void credentials.set(entryOf(account.username), password)
}
