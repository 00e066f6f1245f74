// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { simulatePhone } from '@/testing/phone'
import { credentials } from '../credentials'
import { dialogs, openDialog } from '../dialogs'
import { runtime } from '../runtime'

const secrets = new Map<string, string>()
type Entry = { prefixedKey: string; data: string }
const phone = simulatePhone({
  App: {},
  KeepAwake: { keepAwake() {}, allowSleep() {} },
  SecureStorage: {
    internalGetItem: ({ prefixedKey }: Entry) => ({ data: secrets.get(prefixedKey) ?? null }),
    internalSetItem: ({ prefixedKey, data }: Entry) => void secrets.set(prefixedKey, data),
    internalRemoveItem: ({ prefixedKey }: Entry) => ({ success: secrets.delete(prefixedKey) }),
  },
})
const { installNativeImplementations } = await import('.')
installNativeImplementations()

test('the phone’s back button closes a dialog', () => {
  void openDialog({}, {})
  phone.sendEvent('App.backButton')
  expect(dialogs).toEqual([])
})

test('passwords are in the phone’s protected storage', async () => {
  await credentials.set('lin', 'geheim')
  expect([secrets.size, await credentials.get('lin'), await credentials.get('chen')]).toEqual([1, 'geheim', undefined])
  await credentials.remove('lin')
  expect(secrets.size).toBe(0)
})

test('the app can keep the screen on', async () => {
  phone.calls.length = 0
  for (const on of [true, false]) runtime.keepAwake(on)
  await vi.waitFor(() => expect(phone.calls).toHaveLength(2))
  expect(phone.calls.map(([operation]) => operation)).toEqual(['KeepAwake.keepAwake', 'KeepAwake.allowSleep'])
})

test('the app notices when the user returns to it', async () => {
  const shown = vi.fn()
  runtime.onShow(shown)
  // the plugin needs a moment to add the listener
  await vi.waitFor(() => {
    phone.sendEvent('App.resume')
    expect(shown).toHaveBeenCalled()
  })
})
