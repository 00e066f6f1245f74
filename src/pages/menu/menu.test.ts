import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { nextTick, watchEffect } from 'vue'
import { setSignedInAccount } from '@/common/accounts'
import { $http } from '@/common/http'
import { beginSession, clearSession } from '@/common/session'
import { settings } from '@/common/settings'
import { screens, setUpNavigation } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import { runtime } from '@/platform/runtime'
import { storage } from '@/platform/storage'
import { openScreenByAddress } from './by-address'
import { Menu } from './menu'

const reply = vi.spyOn($http, 'get')
const stored = () => [storage.get('permissions'), storage.get('info')]

beforeEach(() => {
  storage.set('token', 'T1')
  reply.mockResolvedValue({
    success: true,
    content: { user: { employeeName: '林晓燕' }, permissions: [{ code: 'a:b:read', name: 'B' }, { code: 'c' }] },
  })
})
afterEach(clearSession)

test("each load stores the user's data and permissions, and keeps the selected tab", async () => {
  const menu = new Menu()
  await menu.getAuthorization()
  expect([menu.current, ...stored()]).toEqual(['menu', '["a:b:read","c"]', '{"employeeName":"林晓燕"}'])
  menu.setCurrent('my')
  reply.mockResolvedValue({ success: true, content: { user: {} } })
  await menu.getAuthorization()
  expect([menu.current, ...stored()]).toEqual(['my', '[]', '{}'])
})

test('after the first load, the menu appears at once, and not the button that loads it again', async () => {
  const menu = new Menu()
  const shown: string[] = []
  watchEffect(() => {
    if (menu.current === 'menu' && menu.hasLoadedPermissions) shown.push('menu')
    else if (menu.hasFinishedLoading) shown.push('button')
  })
  await menu.getAuthorization()
  await nextTick()
  expect(shown).toEqual(['menu'])
})

test('nothing is stored after a failed request, or if the response belongs to the previous user', async () => {
  const menu = new Menu()
  for (const answer of [{ status: 500 }, { success: true, content: { permissions: [{ code: 'c' }] } }]) {
    reply.mockResolvedValueOnce(answer)
    await menu.getAuthorization()
    // without permissions, the screen shows a button that loads them again, instead of the menu
    expect([overlay.toast, menu.hasLoadedPermissions]).toEqual(['请求失败', false])
  }
  const late = menu.getAuthorization()
  // the server can issue the same token again
  beginSession('T1')
  await late
  expect([menu.current, ...stored()]).toEqual(['', '', ''])
})

test('the report app gets the account that is signed in, not the remembered one', async () => {
  const launchApp = vi.spyOn(runtime, 'launchApp').mockResolvedValue()
  const menu = new Menu()
  await menu.toOtherApp()
  expect([launchApp.mock.calls.length, overlay.toast]).toEqual([0, '请重新登录'])

  const account = { merchantNo: '800001', username: 'lin', password: 'pw1', lastTime: '2026-01-02 03:04' }
  setSignedInAccount(account, true)
  setSignedInAccount({ ...account, username: 'wang', password: 'pw2' }, false)
  await menu.toOtherApp()
  expect(launchApp).toHaveBeenCalledExactlyOnceWith({
    appId: settings.reportAppId,
    path: 'pages/index/index',
    environment: 'develop',
    extraData: { ...account, username: 'wang', password: 'pw2', hasSkip: 1 },
  })
  expect(menu.current).toBe('')
})

test.each([
  ['stockManagament/stockAdjust/index', ['mobile:stocks:stockAdjust:show'], 'stockManagament/stockAdjust/index'],
  ['stockManagament/stockAdjust/index', ['stockAdjust:show'], 'explain/explain'],
  ['marketing/marketingList/index', [], 'marketing/marketingList/index'],
  ['delivery/requireGoodsHandle/add?id=7', ['requireGoodsHandle:handle'], 'delivery/requireGoodsHandle/add'],
  ['delivery/requireGoodsHandle/add?id=7', ['requireGoodsHandle:details'], 'explain/explain'],
  ['delivery/requireGoodsHandle/add', ['requireGoodsHandle:handle'], undefined],
  ['pagesStock/stockInOrder/index', ['stockInOrder:show'], undefined],
])('the address %s, with the permissions %j, opens %s', async (address, codes, opened) => {
  setUpNavigation({ findRoute: () => ({ title: '', load: async () => ({}) }), leaveApp() {} })
  screens.splice(0)
  storage.setJson('permissions', codes)
  await openScreenByAddress(`/pages/${address}`)
  expect(screens.map(({ path }) => path)).toEqual(opened ? [`/pages/${opened}`] : [])
  if (opened?.endsWith('/add')) expect(screens[0]!.query).toEqual({ id: '7' })
})
