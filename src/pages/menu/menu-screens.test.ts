// @vitest-environment happy-dom
// @vitest-environment-options {"settings": {"fetch": {"disableSameOriginPolicy": true}, "enableIframePageLoading": true}}
import { expect, test, vi } from 'vitest'
import { relaunch, screens } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import { storage } from '@/platform/storage'
import { answerQuestion, useStandInServer } from '@/testing/desk'
import { useMemoryTexts } from '@/testing/kept-texts'
import { getChosenNames, getShownLines, tap, useMountedApp } from '@/testing/mounted-app'

const desk = useStandInServer()
useMemoryTexts()
useMountedApp()

/** Lets the server send only these permissions. */
const allow = (...codes: string[]) => {
  const permissions = codes.map(code => ({ code }))
  return desk.sendCommand('on', {
    path: 'authorizationInfo',
    merge: true,
    times: 9,
    reply: { content: { permissions } },
  })
}
async function openMenu() {
  await relaunch('/pages/menu/menu')
  await vi.waitFor(() => expect(getShownLines().join()).toContain('常用功能'))
}

test('the menu contains what the user may open, and their frequent features first', async () => {
  // 生鲜传秤 is disabled, although it has the same permission as POP打印
  await allow('goodsManagement:lsGoods:read', 'goodsManagement:popEntry:read', 'pagesStock:stockInOrder:read')
  await openMenu()
  const groups = ['基础信息管理', '[商品档案]', '[POP打印]', '采购管理', '[采购入库]']
  const getFeatures = () => getShownLines().filter(line => groups.includes(line) || line.startsWith('常用功能'))
  expect(getFeatures()).toEqual(['常用功能', ...groups])
  await tap('设置')
  expect(getShownLines().filter(line => line.startsWith('['))).toEqual(
    expect.arrayContaining(['[POP打印]', '[采购入库]']),
  )
  for (const name of ['采购入库', '商品档案', 'POP打印', '商品档案']) await tap(name)
  expect(getChosenNames()).toEqual(['功能', 'POP打印', '采购入库'])
  await tap('关闭')
  await expect.poll(() => getShownLines().slice(1, 5)).toEqual(['常用功能', '[设置]', '[采购入库]', '[POP打印]'])
})

test('the tab 我的 shows the user and their last sign-in', async () => {
  storage.set('nowVersion', '6.1.0')
  await openMenu()
  await tap('我的')
  expect(getShownLines().map(line => line.replace(/\d{4}-\d\d-\d\d [:\d]+/, '{time}'))).toEqual([
    ...['TOLVANE', '林晓燕，下午好！', '{time}', '注册日期：{time}', '所属机构：人民路店', '所属角色：店长'],
    ...['登录次数：128', '最后登录：{time}', '[打印设置] 版本信息 6.1.0', '[授权码]'],
    '[退出系统] [报表] [功能] [我的 ✓]',
  ])
})

test('a user stays signed in until the server has confirmed the sign-out', async () => {
  await openMenu()
  await tap('我的')
  await Promise.all([tap('退出系统'), answerQuestion(false)])
  expect(await desk.getRequests('logout')).toEqual([])
  await desk.sendCommand('on', { path: 'logout', reply: { success: false, message: '请稍后再试' } })
  await Promise.all([tap('退出系统'), answerQuestion(true)])
  await expect.poll(() => overlay.toast).toBe('请稍后再试')
  expect([screens.length, storage.get('token')]).toEqual([1, expect.stringContaining('token')])
  await Promise.all([tap('退出系统'), answerQuestion(true)])
  await vi.waitFor(() => expect([screens[0]?.path, storage.get('token')]).toEqual(['/pages/index/index', '']))
})

test('if the permissions can’t be loaded at the first start, the menu has a button to try again', async () => {
  storage.remove('permissions')
  await desk.sendCommand('on', { path: 'authorizationInfo', refuse: true })
  await relaunch('/pages/menu/menu')
  await tap('重新加载')
  await vi.waitFor(() => expect(getShownLines().join()).toContain('常用功能'))
})

test('each time the menu appears again, it loads the permissions', async () => {
  await openMenu()
  const requestCount = (await desk.getRequests('authorizationInfo')).length
  for (const show of screens[0]!.onShow) show()
  await vi.waitFor(async () => expect(await desk.getRequests('authorizationInfo')).toHaveLength(requestCount + 1))
})

test('without a connection, the permissions on the phone still apply', async () => {
  await desk.sendCommand('on', { path: 'authorizationInfo', refuse: true })
  await relaunch('/pages/menu/menu')
  await vi.waitFor(() => expect(getShownLines()).toContain('[重新加载]'))
  await tap('功能')
  expect(getShownLines()).toContain('常用功能')
})
