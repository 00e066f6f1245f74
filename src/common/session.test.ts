import { beforeEach, expect, test, vi } from 'vitest'
import { credentials } from '@/platform/credentials'
import { screens, setUpNavigation } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import { storage } from '@/platform/storage'
import { forgetRememberedAccount, getPrefilledAccount, getRememberedAccounts, savePrefilledAccount } from './accounts'
import { $http, catchNoResponseError } from './http'
import {
  beginSession,
  clearSession,
  getPermissions,
  getUserInfo,
  hasAccessToAllOrganisations,
  hasPermission,
  isPriceHidden,
  saveUserAndPermissions,
} from './session'

beforeEach(clearSession)

test('another user’s permissions, organisations and hidden prices apply at once', () => {
  const user = { id: '1', orgRange: '2', excludePrices: ['COST_PRICE'] }
  saveUserAndPermissions(user, ['a:read', 'otherIn:create'])
  const getRights = () => ({
    permissions: ['a:read', 'otherIn:create', 'otherIn:audit', ''].filter(permission => hasPermission(permission)),
    canCreate: hasPermission(':create', 'otherIn'),
    canSeeAllOrganisations: hasAccessToAllOrganisations(),
    hiddenPrices: ([null, 'COST_PRICE', 'PURCHASE_PRICE'] as const).filter(isPriceHidden),
  })
  expect(getRights()).toEqual({
    // actions without a permission code are allowed for everyone
    permissions: ['a:read', 'otherIn:create', ''],
    canCreate: true,
    canSeeAllOrganisations: true,
    hiddenPrices: ['COST_PRICE'],
  })
  saveUserAndPermissions({ id: '2', orgRange: 1, excludePrices: ['PURCHASE_PRICE'] }, ['otherIn:audit'])
  expect(getRights()).toEqual({
    permissions: ['otherIn:audit', ''],
    canCreate: false,
    canSeeAllOrganisations: false,
    hiddenPrices: ['PURCHASE_PRICE'],
  })
  clearSession()
  expect([getUserInfo(), getPermissions().size, storage.get('session')]).toEqual([{}, 0, ''])
})

test('after a sign-in in another window, this window sends nothing and opens the sign-in screen', async () => {
  setUpNavigation({ findRoute: () => ({ title: '', load: async () => ({}) }), leaveApp: () => {} })
  const server = vi.fn(async () => new Response('{"status":2000}'))
  vi.stubGlobal('fetch', server)
  beginSession('T1')
  await $http.get('x')
  // the server can issue the same token again
  storage.set('session', 'another window')
  expect(await catchNoResponseError($http.postJSON('x'))).toBeUndefined()
  await vi.waitFor(() => expect(screens.map(({ path }) => path)).toEqual(['/pages/index/index']))
  expect([server.mock.calls.length, overlay.toast]).toEqual([1, '账号已在其他窗口切换，请重新登录'])
  // the user can sign in here again; the session of the other window stays until then
  await $http.get('x')
  expect([server.mock.calls.length, storage.get('token')]).toEqual([2, 'T1'])
  beginSession('T2')
  clearSession()
  await $http.get('x')
  expect(server).toHaveBeenCalledTimes(3)
  vi.unstubAllGlobals()
})

test('a deleted account disappears from the sign-in form, together with its password', async () => {
  const removed = vi.spyOn(credentials, 'remove').mockResolvedValue(undefined)
  vi.spyOn(credentials, 'set').mockResolvedValue(undefined)
  const lin = { merchantNo: '800001', username: '7', lastTime: '2026-12-31 09:30' }
  // a stored account may contain numbers, and fields that the app doesn't use
  storage.setJson('accounts', {
    7: { merchantNo: 800001, username: 7, lastTime: lin.lastTime, password: 'old' },
    wang: { username: 'wang' },
  })
  expect(getRememberedAccounts().get('7')).toEqual(lin)
  await savePrefilledAccount({ ...lin, password: 'pw' })
  forgetRememberedAccount('wang')
  expect([getPrefilledAccount(), removed.mock.calls]).toEqual([lin, [['accounts/wang']]])
  forgetRememberedAccount('7')
  expect([getPrefilledAccount(), getRememberedAccounts().size]).toEqual([undefined, 0])
  expect(removed.mock.calls.slice(1)).toEqual([['accounts/7'], ['nowAccount']])
})
