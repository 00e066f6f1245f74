import { SecureStorage } from '@aparajita/capacitor-secure-storage'
import { type Credentials, inTurn } from '../credentials'

/** The phone's own store of secrets: Android's keystore, the keychain of iOS. */
export const phoneCredentials: Credentials = {
  get: entry => inTurn(async () => (await SecureStorage.getItem(entry)) ?? undefined),
  set: (entry, secret) => inTurn(() => SecureStorage.setItem(entry, secret)),
  remove: entry => inTurn(() => SecureStorage.removeItem(entry)),
}
