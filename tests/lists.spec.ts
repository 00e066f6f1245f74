import type { Locator, Page } from '@playwright/test'
import { DateHelper, getToday } from '../src/common/date-helper'
import { DocumentSteps } from './document'
import { expect, signIn, test, waitUntilFullyVisible } from './office'

const openList = (page: Page, menuItem: string) =>
  page.getByRole('button', { name: menuItem, exact: true }).last().click()
const cards = (page: Page) => page.getByRole('article')
const count = (page: Page) => page.getByText('单据条数：')

test('users can scroll a list to its end, search it, and pull it down to load new documents', async ({
  page,
  office,
}) => {
  await signIn(page)
  await openList(page, '其他入库')
  await expect(count(page)).toHaveText('单据条数：20+')
  await cards(page).last().scrollIntoViewIfNeeded()
  await expect(page.getByText('没有更多了')).toBeVisible()
  const all = await cards(page).count()
  expect(all).toBeGreaterThan(20)

  await page.getByRole('button', { name: '更多条件' }).click()
  await expect(page.getByRole('button', { name: '请选择入库仓库' })).toBeDisabled()
  await page.getByRole('button', { name: '请选择入库机构' }).click()
  const organisations = page.getByRole('dialog', { name: '选择入库机构' })
  await organisations.getByRole('searchbox').fill('人民路店')
  await organisations.getByRole('searchbox').press('Enter')
  await expect(organisations.getByRole('listitem')).toHaveCount(1)
  await organisations.getByText('人民路店').click()
  await page.getByRole('button', { name: '请选择入库仓库' }).click()
  await page.getByRole('dialog', { name: '选择仓库' }).getByText('门店仓').click()
  await page.getByRole('button', { name: '请选择单据状态' }).click()
  await page.getByRole('button', { name: '未审核' }).click()
  await expect(cards(page)).toHaveCount(all)
  await page.getByRole('button', { name: '查询' }).click()
  await expect(cards(page).filter({ hasNotText: '人民路店（门店仓）' })).toHaveCount(0)
  await expect(cards(page).filter({ hasNotText: '未审核' })).toHaveCount(0)
  await expect(cards(page)).not.toHaveCount(0)

  await page.getByRole('button', { name: '重置' }).click()
  await expect(count(page)).toHaveText('单据条数：20+')

  // the picker for a custom period first shows the dates of the previous choice
  const { button, sheet } = new DocumentSteps(page)
  const [first, last] = [new DateHelper().subtract(7, 'day').format(), getToday()]
  await button(/^日期/).click()
  await button('近一周').click()
  await button('自定义').click()
  for (const day of [first, last]) {
    await button(day).click()
    await button('确定').last().click()
  }
  await sheet('选择日期').getByRole('button', { name: '确定' }).click()
  await expect(button(/^日期/)).toHaveText(`${first} ${last}`)
  // when the user opens the picker again, it shows the current period
  await button(/^日期/).click()
  await sheet('选择日期').getByRole('button', { name: '确定' }).click()
  await expect(button(/^日期/)).toHaveText(`${first} ${last}`)
  await button('重置').click()
  await expect(count(page)).toHaveText('单据条数：20+')
  await office('document', { voucherType: 'SL_OTHER_IN', voucher: { no: 'QR-NEW' }, details: [] })
  // the app ignores touches for a moment after a change on the screen
  await expect(page.locator('.shield.up')).toHaveCount(0)
  const box = (await cards(page).first().boundingBox())!
  const touch = await page.context().newCDPSession(page)
  const finger = (type: string, y?: number) =>
    touch.send('Input.dispatchTouchEvent', { type, touchPoints: y ? [{ x: 150, y }] : [] } as never)
  await finger('touchStart', box.y + 10)
  for (let y = 20; y <= 240; y += 20) await finger('touchMove', box.y + 10 + y)
  await finger('touchEnd')
  await expect(cards(page).first()).toContainText('QR-NEW')
})

test('if the server rejects the request of a list, the list shows the reason, and a tap on it tries again', async ({
  page,
  office,
}) => {
  await signIn(page)
  await office('on', { path: 'voucher/vouchers', reply: { status: 5000, message: '库存服务繁忙' } })
  await openList(page, '库存调拨')
  await expect(page.getByText('暂无数据')).toBeHidden()
  await page.getByRole('button', { name: '库存服务繁忙' }).click()
  await expect(count(page)).toHaveText('单据条数：20+')
})

test('a document is deleted after a question, and users who may only view documents get no button for changes', async ({
  page,
}) => {
  await signIn(page)
  await openList(page, '采购入库')
  const doomed = cards(page).filter({ hasText: '删除' }).first()
  const number = (await doomed.getByRole('heading').textContent())!
  await doomed.getByRole('button', { name: '删除' }).click()
  await page.getByRole('button', { name: '确定' }).click()
  await expect(page.getByText('删除成功')).toBeVisible()
  await expect(page.getByText(number)).toHaveCount(0)

  await page.evaluate(() => localStorage.clear())
  await signIn(page, 'look')
  await openList(page, '采购入库')
  await expect(cards(page).first().getByRole('button')).toHaveText(['查看'])
  await expect(page.getByRole('button', { name: '编辑' })).toHaveCount(0)
  await expect(page.getByRole('button', { name: '新建单据' })).toHaveCount(0)
})

test("a picker loads page by page, offers to load a page again after an error, and doesn't accept disabled rows", async ({
  page,
  office,
}) => {
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.create('其他入库')
  await expect(document.button('点击选择入库仓库')).toBeDisabled()
  await page.getByText('点击选择入库机构').click()
  const picker = document.sheet('选择组织机构')
  const rows = picker.getByRole('listitem')
  await expect(rows).toHaveCount(50)
  await office('on', { path: 'getOrganizations', refuse: true })
  await rows.last().scrollIntoViewIfNeeded()
  await picker.getByRole('button', { name: '点击重新加载' }).click()
  await expect(picker.getByText('没有更多了')).toBeVisible()
  await expect(rows).toHaveCount(53)

  const closed = picker.getByRole('button', { disabled: true })
  await expect(closed).toHaveCount(1)
  await closed.click({ force: true })
  await expect(picker).toBeVisible()
  await rows.first().click()
  await expect(picker).toBeHidden()
})

test("in landscape, the phone's keyboard covers neither the focused field nor the results of a picker", async ({
  page,
}) => {
  const across = { width: 640, height: 360 }
  await page.setViewportSize(across)
  await signIn(page)
  const { button, sheet } = new DocumentSteps(page)
  const type = async (field: Locator) => {
    await field.click()
    // the phone's keyboard covers the rest of the screen
    await page.setViewportSize({ width: 640, height: 160 })
    await waitUntilFullyVisible(field)
  }
  await openList(page, '商品档案')
  await button('新建商品').last().click()
  await type(page.getByLabel('名称', { exact: true }))
  await page.setViewportSize(across)
  await button('请选择供应商').last().click()
  await type(sheet('选择供应商').getByRole('searchbox'))
  await waitUntilFullyVisible(sheet('选择供应商').getByRole('listitem').first())
})
