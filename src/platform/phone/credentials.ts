import { SecureStorage } from '@aparajita/capacitor-secure-storage'
import { type Credentials, inTurn } from '../credentials'

/** Stores passwords in Android's keystore or in the keychain of iOS. */
export const phoneCredentials: Credentials = {
  get: entry => inTurn(async () => (await SecureStorage.getItem(entry)) ?? undefined),
  set: (entry, secret) => inTurn(() => SecureStorage.setItem(entry, secret)),
  remove: entry => inTurn(() => SecureStorage.removeItem(entry)),
}
