// @vitest-environment happy-dom
// @vitest-environment-options {"settings": {"fetch": {"disableSameOriginPolicy": true}, "enableIframePageLoading": true}}
import { beforeEach, expect, test, vi } from 'vitest'
import { getRememberedAccounts } from '@/common/accounts'
import { clearSession } from '@/common/session'
import { store, updateOem } from '@/common/store'
import { credentials } from '@/platform/credentials'
import { relaunch, screens } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import { runtime } from '@/platform/runtime'
import { storage } from '@/platform/storage'
import { answerQuestion, useStandInServer } from '@/testing/desk'
import { useMemoryTexts } from '@/testing/kept-texts'
import { getShownLines, tap, useMountedApp } from '@/testing/mounted-app'

// the agreements would be loaded from a web server
vi.mock(import('@/pages/agreeIndex/agreeIndex.vue'), () => ({ default: { render: () => null } }) as never)

const desk = useStandInServer()
useMemoryTexts()
useMountedApp()
const secrets = new Map<string, string>()
Object.assign(credentials, {
  get: async (entry: string) => secrets.get(entry),
  set: async (entry: string, secret: string) => secrets.set(entry, secret),
  remove: async (entry: string) => secrets.delete(entry),
})
beforeEach(clearSession)

const getFields = () => [...document.querySelectorAll('input')]
const findField = (name: string) => getFields().find(field => field.name === name)!
function type(name: string, text: string): void {
  findField(name).value = text
  findField(name).dispatchEvent(new InputEvent('input', { data: text, inputType: 'insertText' }))
}
/** The placeholders of the text fields, with the type of the field if it isn't "text". */
const getPlaceholders = () =>
  getFields()
    .filter(field => field.placeholder)
    .map(field => field.placeholder + (field.type === 'text' ? '' : ` (${field.type})`))

test('the sign-in tells the user about an update', async () => {
  storage.setJson('versionMsg', { systemVersion: '6.1.0' })
  storage.set('nowVersion', '6.0.5')
  await relaunch('/pages/index/index')
  expect(await answerQuestion(false)).toContain('待更新版本号：6.1.0')
})

test('administrators sign in without a merchant number', async () => {
  await relaunch('/pages/index/index')
  await tap('管理员登录')
  expect(getPlaceholders()).toEqual(['请输入管理员账号', '请输入管理员密码 (password)'])
  await tap('用户登录')
  expect(getPlaceholders()).toEqual(['请输入商户编号', '请输入用户账号', '请输入用户密码 (password)'])
})

test('the user can call the support and read the agreements before the sign-in', async () => {
  storage.setJson('versionMsg', { systemVersion: '6.1.0' })
  updateOem({ ...store.oemData, phone: '400-123' })
  await relaunch('/pages/index/index')
  expect(getShownLines().at(-1)).toBe('[400-123] version:6.1.0')
  const dialNumber = vi.spyOn(runtime, 'dialNumber').mockReturnValue()
  await tap('400-123')
  expect(dialNumber).toHaveBeenCalledWith('400-123')
  for (const [name, type] of [
    ['《用户服务协议》', '1'],
    ['《技术隐私协议》', '2'],
  ] as const) {
    await tap(name)
    await vi.waitFor(() => expect(screens[1]).toMatchObject({ query: { type } }))
    screens.pop()
  }
})

test('a user signs in, and can choose their account again without seeing its password', async () => {
  await relaunch('/pages/index/index')
  type('merchant', '800001 ')
  type('username', ' lin')
  type('password', '123456')
  await tap('显示密码')
  expect(findField('password').type).toBe('text')
  // remember the account, and accept the agreements
  for (const option of getFields().filter(field => field.type === 'checkbox' && !field.checked)) option.click()
  await tap('登录')
  await vi.waitFor(() => expect(screens[0]?.path).toBe('/pages/menu/menu'))
  const { body } = (await desk.getRequests('signin')).at(-1)!
  expect(body).toEqual({ merchantNo: '800001', username: 'lin', password: '123456' })

  clearSession()
  await relaunch('/pages/index/index')
  await tap('切换账号')
  const account = getRememberedAccounts().get('lin')!
  const accountName = `lin 800001最近登录时间：${account.lastTime}`
  await tap(accountName)
  await expect.poll(() => findField('password').value).toBe('123456')
  expect([getPlaceholders().at(-1), getShownLines().join()]).toEqual([
    '请输入用户密码 (password)',
    expect.not.stringContaining('显示密码'),
  ])

  await tap('切换账号')
  const { moveCount } = overlay
  await tap('删除 lin')
  // the second tap of a double tap would delete the next account
  expect(overlay.moveCount).toBe(moveCount + 1)
  expect([getShownLines(), findField('username').value]).toEqual([['切换账号', '暂无数据', '[关闭]'], ''])
})
