import { beforeEach, describe, expect, test, vi } from 'vitest'
import { getPrefilledAccount, getRememberedAccounts, getSignedInAccount } from '@/common/accounts'
import { getToday } from '@/common/date-helper'
import { $http, NoResponseError, type ResponseEnvelope } from '@/common/http'
import { clearSession, isSessionReplaced } from '@/common/session'
import { credentials } from '@/platform/credentials'
import { screens, setUpNavigation } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import { storage } from '@/platform/storage'
import { Login } from './login'

const secrets = new Map<string, string>()
Object.assign(credentials, {
  get: async (entry: string) => secrets.get(entry),
  set: async (entry: string, secret: string) => secrets.set(entry, secret),
  remove: async (entry: string) => secrets.delete(entry),
} satisfies typeof credentials)

const post = vi.spyOn($http, 'post')
const paths = () => screens.map(({ path }) => path)

function createFilledLogin(form: Partial<Login> = {}): Login {
  return Object.assign(new Login(), { merchantNo: '800001', username: 'lin', password: 'pw1', agreed: true }, form)
}

beforeEach(() => {
  clearSession()
  storage.remove('accounts')
  secrets.clear()
  screens.splice(0)
  setUpNavigation({ findRoute: () => ({ title: '', load: async () => ({}) }), leaveApp: () => {} })
  post.mockResolvedValue({ status: 2000, content: { accessToken: 'T1' } })
})

test.each<[string, Partial<Login>]>([
  ['请同意下方协议后登录', { agreed: false, merchantNo: '', username: '', password: '' }],
  ['商户号不能为空', { merchantNo: '', username: '' }],
  ['账号不能为空', { tab: '1', merchantNo: '', username: '', password: '' }],
  ['密码不能为空', { password: '' }],
])('%s', async (message, form) => {
  await createFilledLogin(form).formSubmit()
  expect(overlay.toast).toBe(message)
  expect(post).not.toHaveBeenCalled()
})

describe('a sign-in', () => {
  test('opens the menu, only once after two taps, and deletes the data of the previous user', async () => {
    storage.set('permissions', '["a:b:read"]')
    storage.set('info', '{}')
    const login = createFilledLogin()
    const first = login.formSubmit()
    expect(login.loading).toBe(true)
    await Promise.all([first, createFilledLogin().formSubmit()])
    expect(post).toHaveBeenCalledExactlyOnceWith('signin', { merchantNo: '800001', username: 'lin', password: 'pw1' })
    expect(['token', 'background', 'permissions', 'info'].map(storage.get)).toEqual(['T1', '#52b381', '', ''])
    expect([paths(), login.loading]).toEqual([['/pages/menu/menu'], false])
  })

  test('of an administrator sends no merchant number', async () => {
    await createFilledLogin({ tab: '1' }).formSubmit()
    expect(post.mock.lastCall?.[1]).toMatchObject({ merchantNo: '' })
    const next = new Login()
    await next.fillInLastAccount()
    expect([next.tab, next.username]).toEqual(['1', 'lin'])
  })

  test('can be repeated after the user has cancelled the loading of the menu', async () => {
    setUpNavigation({ findRoute: () => ({ title: '', load: () => new Promise(() => {}) }), leaveApp: () => {} })
    const first = createFilledLogin().formSubmit()
    await vi.waitFor(() => expect(overlay.spinners.map(({ text }) => text)).toEqual(['加载中']))
    await createFilledLogin().formSubmit()
    expect(post).toHaveBeenCalledOnce()
    overlay.spinners[0]?.cancel?.()
    await first
    setUpNavigation({ findRoute: () => ({ title: '', load: async () => ({}) }), leaveApp: () => {} })
    await createFilledLogin().formSubmit()
    expect(paths()).toEqual(['/pages/menu/menu'])
  })

  test('that was cancelled has no effect, even if the response arrives later', async () => {
    let answer = (_: ResponseEnvelope) => {}
    post.mockReturnValueOnce(new Promise(resolve => (answer = resolve)))
    const login = createFilledLogin()
    const first = login.formSubmit()
    overlay.spinners[0]?.cancel?.()
    await first
    await Object.assign(login, { username: 'wang' }).formSubmit()
    answer({ status: 2000, content: { accessToken: 'T0' } })
    await Promise.resolve()
    expect([storage.get('token'), getPrefilledAccount()?.username, paths()]).toEqual([
      'T1',
      'wang',
      ['/pages/menu/menu'],
    ])
  })

  test('whose token is a number is not mistaken for the session of another window', async () => {
    post.mockResolvedValueOnce({ status: 2000, content: { accessToken: 123 } })
    await createFilledLogin().formSubmit()
    expect([storage.get('token'), isSessionReplaced()]).toEqual(['123', false])
  })

  test.each<[string, () => Promise<ResponseEnvelope>, string]>([
    ['rejected', async () => ({ status: 5000, message: '账号或密码错误' }), '账号或密码错误'],
    ['rejected without a message', async () => ({ status: 5000, message: { code: 1 } as never }), '请求失败'],
    ['answered without a token', async () => ({ status: 2000 }), '请求失败'],
    ['left without a response', () => Promise.reject(new NoResponseError()), ''],
  ])('that is %s stores nothing and can be repeated', async (_, reply, message) => {
    overlay.toast = ''
    post.mockImplementationOnce(reply as never)
    const login = createFilledLogin()
    await login.formSubmit()
    expect([overlay.toast, storage.get('token'), login.loading, login.password]).toEqual([message, '', false, 'pw1'])
    await login.formSubmit()
    expect(paths()).toEqual(['/pages/menu/menu'])
  })
})

describe('remembered accounts', () => {
  test('keep their order, and their passwords are only in the protected storage', async () => {
    for (const username of ['lin', 'wang', '__proto__', 'lin']) {
      await createFilledLogin({ username, password: username === 'wang' ? 'pw2' : 'pw1' }).formSubmit()
    }
    expect([...getRememberedAccounts().keys()]).toEqual(['lin', 'wang', '__proto__'])
    expect(getRememberedAccounts().get('lin')?.lastTime).toMatch(new RegExp(`^${getToday()} \\d\\d:\\d\\d$`))
    expect(storage.get('accounts') + storage.get('nowAccount')).not.toContain('pw1')

    const login = new Login()
    await login.fillInLastAccount()
    expect(login).toMatchObject({ tab: '2', merchantNo: '800001', username: 'lin', password: 'pw1', agreed: true })
    login.changeTab('2')
    expect(login).toMatchObject({
      merchantNo: '',
      username: '',
      password: '',
      hasStoredPassword: false,
      remember: false,
    })
    for (const [username, password] of [
      ['wang', 'pw2'],
      ['lin', 'pw1'],
    ] as const) {
      await login.enture(getRememberedAccounts().get(username)!)
      expect(login).toMatchObject({ merchantNo: '800001', username, password, hasStoredPassword: true })
    }
    // a remembered password stays hidden if the user adds something to it, but a password that replaces it can be made visible
    for (const [password, inputType, data, isStored] of [
      ['pw12', 'insertText', '2', true],
      ['n', 'insertText', 'n', false],
      ['pw1', 'historyUndo', null, true],
      ['', 'deleteContentBackward', null, false],
      // the browser fills in the password
      ['pw1', undefined, undefined, true],
    ] as const) {
      login.password = password
      login.handlePasswordInput({ inputType, data, isTrusted: true } as InputEvent)
      expect(login.hasStoredPassword).toBe(isStored)
    }
  })

  test('that are deleted also disappear from the form, and are not filled in at the next start', async () => {
    for (const username of ['wang', 'lin']) await createFilledLogin({ username }).formSubmit()
    const login = new Login()
    await login.fillInLastAccount()
    login.forgetAccount('wang')
    expect([[...getRememberedAccounts().keys()], login.username, getPrefilledAccount()?.username]).toEqual([
      ['lin'],
      'lin',
      'lin',
    ])
    login.forgetAccount('lin')
    expect([login.username, login.password, getPrefilledAccount(), [...secrets]]).toEqual(['', '', undefined, []])
  })

  test('are not stored without "记住账号", but the session knows its account', async () => {
    await createFilledLogin().formSubmit()
    await createFilledLogin({ username: 'wang', remember: false }).formSubmit()
    expect(getPrefilledAccount()?.username).toBe('lin')
    expect(getSignedInAccount()?.username).toBe('wang')
    clearSession()
    expect([getSignedInAccount(), getPrefilledAccount(), secrets.has('nowAccount')]).toEqual([
      undefined,
      undefined,
      false,
    ])
  })

  test('that another app has passed on are signed in automatically', async () => {
    storage.setJson('nowAccount', { merchantNo: '800001', username: 'lin', hasSkip: true })
    secrets.set('nowAccount', 'pw2')
    await new Login().fillInLastAccount()
    expect(post.mock.lastCall?.[1]).toMatchObject({ username: 'lin', password: 'pw2' })
    expect(getPrefilledAccount()?.hasSkip).toBeUndefined()
  })

  test.each(['{"lin":', '[1,null]', '"x"', '{"lin":null,"wang":{"username":"wang"}}'])(
    'that are stored as %s cause no error',
    async text => {
      storage.set('accounts', text)
      storage.set('nowAccount', text)
      await new Login().fillInLastAccount()
      await createFilledLogin({ username: 'zhou' }).formSubmit()
      expect(getRememberedAccounts().has('zhou')).toBe(true)
    },
  )
})
