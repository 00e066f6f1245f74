import { SecureStorage } from '@aparajita/capacitor-secure-storage'
import { type Credentials, runInOrder } from '../credentials'

/** Stores passwords in the Android keystore or the iOS keychain. */
export const phoneCredentials: Credentials = {
  get: entry => runInOrder(async () => (await SecureStorage.getItem(entry)) ?? undefined),
  set: (entry, secret) => runInOrder(() => SecureStorage.setItem(entry, secret)),
  remove: entry => runInOrder(() => SecureStorage.removeItem(entry)),
}
