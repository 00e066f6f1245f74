import { once } from 'node:events'
import { createServer, request } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Page } from '@playwright/test'
import { lsMenuList } from '../src/common/menu'
import { DocumentSteps } from './document'
import { expect, signIn, test } from './office'

const submit = (page: Page) => page.getByRole('button', { name: '登录', exact: true })
const back = (page: Page) => page.getByRole('button', { name: '返回' })

async function fillSignInForm(page: Page, password = '123456'): Promise<void> {
  await page.getByLabel('商户编号').fill('800001')
  // phone keyboards add a space after a suggested word
  await page.getByLabel('请输入用户账号').fill('lin ')
  await page.getByLabel('请输入用户密码').fill(password)
  await page.getByLabel('已阅读并同意').check()
}

/** Runs in the page. Counts the records in the encrypted storage: passwords, and the key that encrypts them. */
function countSecrets(): Promise<number> {
  return new Promise(resolve => {
    const opening = indexedDB.open('credentials')
    opening.onsuccess = () => {
      const count = opening.result.transaction('secrets').objectStore('secrets').count()
      count.onsuccess = () => resolve(count.result)
    }
  })
}

test('a user signs in, chooses shortcuts, and signs out', async ({ page, office }) => {
  const problems: string[] = []
  page.on('pageerror', error => problems.push(error.message))
  await signIn(page)

  await page.getByRole('button', { name: '设置', exact: true }).click()
  const settings = page.getByRole('dialog', { name: '常用功能设置' })
  // with gloves, one tap can arrive as two
  await settings.getByRole('button', { name: '采购入库' }).dblclick()
  await settings.getByRole('button', { name: '类别管理' }).click()
  await settings.getByRole('button', { name: '关闭' }).click()
  const frequent = page.locator('section', { hasText: '常用功能' }).getByRole('listitem')
  await expect(frequent).toHaveText(['采购入库', '类别管理'])

  await page.getByRole('button', { name: '报表' }).click()
  await expect(page.getByText('当前设备不支持此功能')).toBeVisible()

  await page.getByRole('button', { name: '我的' }).click()
  await expect(page.getByRole('heading', { name: '林晓燕，下午好！' })).toBeVisible()
  // a user who has no authorization code yet gets one with a tap
  await office('on', { path: 'getAuthCode', reply: { status: 2000, content: null }, times: 2 })
  await page.getByRole('button', { name: '授权码' }).click()
  const code = page.getByRole('button', { name: '点击刷新授权码' })
  await code.click()
  await expect(code).toContainText(/\d{6}/)
  expect(await page.getByText('请求失败').count()).toBe(0)
  const before = await code.textContent()
  await code.click()
  await expect(code).not.toHaveText(before ?? '')
  const download = page.waitForEvent('download')
  await page.getByRole('button', { name: '下载授权码' }).click()
  await download
  await expect(page.getByText('下载成功')).toBeVisible()
  const printed = (await code.textContent()) ?? ''
  await back(page).click()
  // If the code can't be loaded, a tap must not create a new one, because this would make the user's printed code invalid.
  await office('on', { path: 'getAuthCode', refuse: true })
  await page.getByRole('button', { name: '授权码' }).click()
  await expect(page.getByText('请求失败')).toBeVisible()
  await code.click()
  await expect(code).toHaveText(printed)
  await back(page).click()

  await page.getByRole('button', { name: '退出系统' }).click()
  await page.getByRole('button', { name: '确定' }).click()
  await expect(submit(page)).toBeVisible()
  await expect(page.getByText('退出系统')).toHaveCount(0)
  expect(problems).toEqual([])
})

test('every feature in the menu opens and leads back', async ({ page }) => {
  await signIn(page)
  const functions = page.locator('main li button')
  const offered = lsMenuList.flatMap(({ menuList }) => menuList).filter(({ disabled }) => !disabled)
  await expect(functions).toHaveCount(offered.length)
  for (let i = 0; i < offered.length; i++) {
    await functions.nth(i).click()
    await expect(page.getByRole('heading', { level: 1 }).last()).toHaveText(/./)
    await back(page).last().click()
    await expect(page.getByText('常用功能')).toBeVisible()
  }
})

test('if a script no longer exists on the host, the app updates its cached page', async ({ page }) => {
  const waitForPageRequest = () =>
    page.waitForRequest(request => request.resourceType() === 'fetch' && request.url() === page.url())
  // the browser has cached a page whose script no longer exists
  await page.route(/assets.*js$/, route => route.fulfill({ status: 404 }), { times: 1 })
  // a browser that restores a window shows the cached page without a request, so the app requests it
  await Promise.all([waitForPageRequest(), signIn(page)])
  // the app also does so if the script of a feature no longer exists
  await page.route(/assets.*js$/, route => route.fulfill({ status: 404 }))
  const again = waitForPageRequest()
  await page.getByText('采购入库').click()
  await Promise.all([again, expect(page.getByText('功能加载失败')).toBeVisible()])
})

test('if a script was requested before it was completely copied to the host, the app fetches it again', async ({
  page,
}) => {
  const half = { contentType: 'text/javascript', body: 'import(' }
  await page.route(/assets.*js$/, route => route.fulfill(half), { times: 1 })
  await signIn(page)
})

test("an error in one of the browser's own scripts doesn't reload the page", async ({ page }) => {
  await page.route(/\/$/, async route => {
    const response = await route.fetch()
    const body = (await response.text()).replace('</head>', '<script>import(</script></head>')
    await route.fulfill({ response, body })
  })
  await signIn(page)
  expect(await page.evaluate(() => performance.navigation.type)).toBe(0)
})

test("if a public Wi-Fi returns its login page in place of the app's files, the login page doesn't stay in the cache", async ({
  browser,
  baseURL,
}) => {
  // for the first request of each of these files, the host returns a login page that browsers may cache for a long time
  const filesToReplace = [/index-.*js/, /index-.*css/, /stock-list/]
  const host = createServer((req, res) => {
    const at = filesToReplace.findIndex(file => file.test(req.url!))
    const headers = { 'Content-Type': 'text/html', 'Cache-Control': 'max-age=9999999' }
    if (at >= 0 && filesToReplace.splice(at, 1)) return res.writeHead(200, headers).end('请登录')
    const { method, headers: asked } = req
    const passed = request(baseURL + req.url!, { method, headers: asked }, reply => {
      res.writeHead(reply.statusCode!, reply.headers)
      reply.pipe(res)
    })
    return req.pipe(passed)
  }).listen(0, '127.0.0.1')
  await once(host, 'listening')
  const page = await browser.newPage({ baseURL: `http://127.0.0.1:${(host.address() as AddressInfo).port}` })
  await signIn(page)
  await expect(page.locator('#app')).toHaveCSS('position', 'relative')
  const open = () => page.getByRole('button', { name: '其他入库', exact: true }).last().click()
  filesToReplace.push(/^.$/)
  await open()
  await expect(page.getByText('功能加载失败')).toBeVisible()
  await expect(page.getByText('功能加载失败')).toBeHidden()
  await open()
  await expect(page.getByRole('heading', { level: 1, name: '其他入库单列表' })).toBeVisible()
  expect(filesToReplace).toEqual([])
  // the login page doesn't stay in the cache in place of the app's start page either
  await page.goto('about:blank')
  await page.goto('./')
  await expect(submit(page)).toBeVisible()
  await page.close()
  host.close()
})

test('a feature without a menu entry opens by its address, but only once', async ({ page }) => {
  const signInHere = async () => {
    await fillSignInForm(page)
    await submit(page).click()
  }
  const title = page.getByRole('heading', { level: 1, name: '库存调整单列表' })
  await signIn(page, 'lin', '#/pages/stockManagament/stockAdjust/index')
  await expect(title).toBeVisible()
  expect(new URL(page.url()).hash).toBe('')
  await page.goBack()
  await expect(page.getByText('常用功能')).toBeVisible()

  await page.reload()
  await signInHere()
  await expect(page.getByText('常用功能')).toBeVisible()
  await page.getByRole('button', { name: '其他入库' }).click()
  const list = page.getByRole('heading', { level: 1, name: '其他入库单列表' })
  await expect(list).toBeVisible()
  // an address that the user enters while the app is running only takes effect after a reload
  const type = () => page.evaluate(() => location.assign('#/pages/stockManagament/stockAdjust/index'))
  await type()
  await page.goBack()
  await expect(page.getByText('常用功能')).toBeVisible()
  await type()
  await page.reload()
  await signInHere()
  await expect(title).toBeVisible()
})

test('features without permission are missing from the menu', async ({ page }) => {
  await signIn(page, 'none')
  await expect(page.getByRole('heading', { name: '采购管理' })).toBeVisible()
  await expect(page.locator('main li')).toHaveCount(0)
})

test('a remembered account is filled in with its password, which is only stored encrypted', async ({ page }) => {
  await signIn(page)
  await expect.poll(() => page.evaluate(countSecrets)).toBe(3)
  await page.reload()
  await expect(page.getByLabel('请输入用户密码')).toHaveValue('123456')
  expect(await page.evaluate(() => JSON.stringify(localStorage))).not.toContain('123456')

  await page.getByRole('tab', { name: '管理员登录' }).click()
  await page.getByRole('tab', { name: '用户登录' }).click()
  await page.getByRole('button', { name: '切换账号' }).click()
  await page.getByText('最近登录时间').click()
  await expect(page.getByLabel('商户编号')).toHaveValue('800001')
  await expect(page.getByLabel('请输入用户密码')).toHaveValue('123456')

  await signIn(page, 'look')
  await page.reload()
  const [name, password] = [page.getByLabel('请输入用户账号'), page.getByLabel('请输入用户密码')]
  await expect(password).toHaveValue('123456')
  // A typed password replaces the old one. If the user types it outside the field, the message about this doesn't show it.
  await name.press('Tab')
  await page.keyboard.type('654321')
  await expect(password).toHaveValue('654321')
  await page.keyboard.press('Tab')
  await page.keyboard.type('654321\n')
  await expect(page.getByText('请先点击要录入的位置', { exact: true })).toBeVisible()

  await page.getByRole('button', { name: '切换账号' }).click()
  await page.getByRole('button', { name: '删除 lin' }).dblclick()
  await page.getByRole('button', { name: '删除 look' }).click()
  await expect(page.getByText('暂无数据')).toBeVisible()
  await expect(name).toHaveValue('')
  await page.reload()
  await expect(name).toBeVisible()
  await expect(name).toHaveValue('')
})

test("opening an agreement doesn't change the sign-in form", async ({ page }) => {
  await page.goto('/')
  await fillSignInForm(page)
  await page.getByRole('button', { name: '《技术隐私协议》' }).click()
  await expect(page.getByRole('heading', { name: 'Dravik技术隐私协议' })).toBeVisible()
  await expect(page.frameLocator('iframe').getByRole('heading')).toHaveText('技术隐私协议')
  await back(page).click()
  await expect(page.getByLabel('请输入用户账号')).toHaveValue('lin')
})

test('after an invalid response to a sign-in, the app shows a message, and the user can try again', async ({
  page,
  office,
}) => {
  await page.goto('/')
  await fillSignInForm(page)
  for (const answer of [
    { body: '<html>502 Bad Gateway</html>', httpStatus: 502 },
    { body: '' },
    { body: '{"status":2000,"content":{"acc' },
    { reply: { status: 500, error: 'Internal Server Error' }, httpStatus: 500 },
    { refuse: true },
  ]) {
    await office('on', { path: 'signin', ...answer })
    await submit(page).click()
    await expect(page.getByText('请求失败')).toBeVisible()
    await expect(page.getByText('请求失败')).toBeHidden()
    await expect(submit(page)).toBeEnabled()
  }
  await page.getByLabel('请输入用户密码').fill('wrong')
  await submit(page).click()
  await expect(page.getByText('账号或密码错误')).toBeVisible()
  await page.getByLabel('请输入用户密码').fill('123456')
  await submit(page).click()
  await expect(page.getByText('常用功能')).toBeVisible()
})

test("if the user's permissions can't be loaded, the user can try again", async ({ page, office }) => {
  await office('on', { path: 'authorizationInfo', refuse: true })
  await page.goto('/')
  await fillSignInForm(page)
  await submit(page).click()
  await page.getByRole('button', { name: '重新加载' }).click()
  await expect(page.getByText('常用功能')).toBeVisible()
})

test('an expired session leads to the sign-in', async ({ page, office }) => {
  await signIn(page)
  await page.getByRole('button', { name: '我的' }).click()
  await office('expire', {})
  await page.getByRole('button', { name: '授权码' }).click()
  await expect(page.getByText('登录已失效，请重新登录')).toBeVisible()
  await expect(submit(page)).toBeVisible()
  await expect(page.getByLabel('请输入用户账号')).toHaveValue('')
})

test('users can sign in even if the storage is full and contains damaged records', async ({ page }) => {
  await page.addInitScript(() => {
    for (const key of ['nowAccount', 'accounts', 'versionMsg', 'lsHideList', 'info', 'permissions', 'blueDevice']) {
      localStorage.setItem(key, '{"broken":')
    }
    Storage.prototype.setItem = () => {
      throw new DOMException('full', 'QuotaExceededError')
    }
  })
  await signIn(page)
  await expect(page.getByText('采购入库')).toBeVisible()
})

test('the back key closes the topmost screen or dialog', async ({ page }) => {
  await signIn(page)
  const steps = new DocumentSteps(page)
  await page.getByRole('button', { name: '类别管理' }).click()
  await expect(back(page)).toBeVisible()
  await steps.back()
  await page.getByRole('button', { name: '设置', exact: true }).click()
  await expect(page.getByRole('dialog')).toBeVisible()
  // a press of the back key can be a single step over many history entries: Firefox skips those without a tap
  await page.evaluate(() => history.go(-10))
  await expect(page.getByRole('dialog')).toHaveCount(0)
  await expect(page.getByText('常用功能')).toBeVisible()
})

test('the back key also works in a restored window, and in the menu, it leaves the app', async ({ page }) => {
  // in a restored window, the browser treats each of the app's history entries as a separate page
  await page.goto('./agreements/privacy.html')
  await page.goto('./')
  for (const at of Array(9).keys()) await page.goto(`./agreements/service.html?${at}`)
  await page.goto('./?')
  await page.evaluate(() => history.replaceState(10, ''))
  await page.reload()
  await expect(page).not.toHaveURL(/\?/)
  // an address that the user types before the first tap adds an entry, to which the back key must not return
  await page.evaluate(() => location.assign('#typed'))
  await fillSignInForm(page)
  await submit(page).click()
  await page.getByRole('button', { name: '设置', exact: true }).click()
  await expect(page.getByRole('dialog')).toBeVisible()
  await page.goBack()
  await expect(page.getByRole('dialog')).toHaveCount(0)
  await expect(page.getByText('常用功能')).toBeVisible()
  await page.goBack()
  await expect(page).not.toHaveURL(/typed/)
  await page.goBack()
  await expect(page).toHaveURL(/privacy/)
})

test("if the app is open overnight, it loads the user's permissions again, but not before the user leaves the open document", async ({
  page,
  office,
}) => {
  await page.clock.install()
  await signIn(page)
  await page.getByRole('button', { name: '其他入库', exact: true }).last().click()
  const create = page.getByRole('button', { name: '新建单据' })
  await create.click()
  await expect(page.getByText('（未审核）')).toBeVisible()
  const permissions = [{ code: 'otherIn:details' }]
  await office('on', { path: 'authorizationInfo', merge: true, reply: { content: { permissions } }, times: 2 })
  await page.clock.fastForward('24:00:00')
  const wake = () => page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  const getListRequests = async () =>
    ((await office('log')) as { path: string }[]).filter(({ path }) => path === 'voucher/vouchers')
  const { length } = await getListRequests()
  await wake()
  const steps = new DocumentSteps(page)
  await steps.back()
  await steps.confirm()
  await expect(create).toBeVisible()
  // lists aren't reloaded while a document is open, because the user would have to wait
  expect(await getListRequests()).toHaveLength(length + 1)
  await wake()
  await expect(create).toHaveCount(0)
  await steps.back()
  await expect(page.locator('main li')).toHaveCount(0)
})

test("nothing is hidden by the phone's notch, in portrait or landscape", async ({ page }) => {
  const phone = await page.context().newCDPSession(page)
  const hold = async (width: number, height: number, insets: Record<string, number>) => {
    await page.setViewportSize({ width, height })
    await phone.send('Emulation.setSafeAreaInsetsOverride', { insets })
  }
  await hold(320, 693, { top: 48, bottom: 28 })
  await signIn(page)
  await page.getByRole('button', { name: '采购任务验收', exact: true }).click()
  await page.getByRole('button', { name: '编辑', exact: true }).first().click()
  await page.getByRole('button', { name: /下一步/ }).click()
  await page.getByText('巨峰葡萄').click()
  const popup = page.getByRole('dialog')
  expect((await popup.boundingBox())!.y).toBe(48)
  await hold(693, 320, { left: 48, right: 48, bottom: 21 })
  expect(await popup.boundingBox()).toMatchObject({ x: 48, width: 693 - 2 * 48 })
})
