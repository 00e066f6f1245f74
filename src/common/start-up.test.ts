import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { credentials } from '@/platform/credentials'
import { type Referrer, runtime } from '@/platform/runtime'
import { storage } from '@/platform/storage'
import { getPrefilledAccount } from './accounts'
import { $http } from './http'
import { settings } from './settings'
import { importAccountAndCheckVersion, loadBranding } from './start-up'
import { store } from './store'

const reply = (value: object) => vi.spyOn($http, 'get').mockResolvedValue(value)

beforeEach(() => void reply({}))
afterEach(() => {
  for (const key of ['versionMsg', 'nowVersion', 'nowAccount']) storage.remove(key)
  vi.restoreAllMocks()
})

test.each([
  ['another status', { status: 5000, content: { name: 'X' } }],
  ['no content', { status: 2000 }],
])('the built-in branding is used after a response with %s', async (_, answer) => {
  reply(answer)
  await loadBranding()
  expect(store.oemData).toBe(settings.oemData)
})

test('the phone number and logo of the branding come from servicePhone and xcxLogo', async () => {
  reply({ status: 2000, content: { name: 'X', phone: 'old', servicePhone: 123, xcxLogo: 'l.png' } })
  await loadBranding()
  expect(store.oemData).toMatchObject({ name: 'X', phone: '123', logo: 'l.png' })
  expect($http.get).toHaveBeenCalledWith('share/fetchOem', { appId: settings.oemAppId })
})

test('the announced version is stored, whatever the status of the response, and the installed version if there is one', async () => {
  reply({ status: 5000, content: { versionName: '6.1.0', filePath: '/a.apk', forceUpdates: 1 } })
  await importAccountAndCheckVersion()
  await vi.waitFor(() => expect(storage.get('versionMsg')).not.toBe(''))
  expect(storage.getJson('versionMsg')).toEqual({ systemVersion: '6.1.0', downloadUrl: '/a.apk', isForceUpdate: 1 })
  expect(storage.get('nowVersion')).toBe('')

  reply({ status: 2000 })
  vi.spyOn(runtime, 'getInstalledVersion').mockResolvedValue('6.0.5')
  await importAccountAndCheckVersion()
  await vi.waitFor(() => expect(storage.get('nowVersion')).toBe('6.0.5'))
  expect(storage.get('versionMsg')).toContain('6.1.0')
})

describe('an account that another app passes on', () => {
  const extraData = { merchantNo: 800001, username: 'lin', password: 'pw', hasSkip: 1, token: 'T' }

  test.each<[string, Referrer | undefined, string | undefined]>([
    ['is accepted from a trusted app', { appId: 'report', extraData }, 'lin'],
    ['is ignored from any other app', { appId: 'stranger', extraData }, 'before'],
    ['is ignored without a password', { appId: 'report', extraData: { username: 'lin' } }, 'before'],
    ['is ignored without data', { appId: 'report', extraData: undefined }, 'before'],
    ['is optional: without one, the stored account stays', undefined, 'before'],
  ])('%s', async (_, referrer, username) => {
    storage.setJson('nowAccount', { username: 'before' })
    settings.trustedAppIds.splice(0, 9, 'report')
    let isSaved = false
    const keep = vi.spyOn(credentials, 'set').mockImplementation(async () => {
      await new Promise(resolve => setTimeout(resolve))
      isSaved = true
    })
    vi.spyOn(runtime, 'takeReferrer').mockReturnValue(referrer)
    await importAccountAndCheckVersion()
    expect(getPrefilledAccount()?.username).toBe(username)
    // the sign-in form reads the password right after this
    expect(isSaved).toBe(username === 'lin')
    if (username !== 'lin') return
    expect(getPrefilledAccount()).toMatchObject({ merchantNo: '800001', hasSkip: true })
    expect(keep).toHaveBeenCalledWith('nowAccount', 'pw')
    expect(storage.get('nowAccount')).not.toMatch(/pw|token/)
  })
})
