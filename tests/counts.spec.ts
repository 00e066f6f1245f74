import type { Page } from '@playwright/test'
import { appendCheckDigit } from '../office/company/goods'
import { DocumentSteps } from './document'
import { expect, signIn, test } from './office'

const BISCUIT = '6901100000027'

/** Creates a quick count of a warehouse, fills in its header and continues to its lines. */
async function createQuickCount(page: Page, warehouse: string): Promise<DocumentSteps> {
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.create('快速盘点')
  await document.pick('盘点机构', '选择组织机构', '人民路店')
  await document.pick('盘点仓库', '选择仓库', warehouse, true)
  await document.pick('经手人', '选择经手人', '陈文静')
  await document.button(/下一步/).click()
  return document
}

test('quick count: scanning a product again opens its line, where the user has to tap the quantity to change it', async ({
  page,
  office,
}) => {
  const document = await createQuickCount(page, '周转仓')

  await document.scan(BISCUIT)
  await document.type('12')
  await document.enter()
  await document.sheet('选择库位').getByRole('button', { name: '确定' }).click()
  await document.scan(BISCUIT)
  await document.type('5')
  await document.enter()
  await document
    .sheet('设定盘点数量')
    .getByRole('button', { name: /^盘点数量 ?12/ })
    .click()
  await document.type('17')
  await document.enter()
  await expect(document.sheet('选择库位')).toBeVisible()
  // the response is lost, so the user scans the location again
  await office('on', { path: 'getGoodsStorageSpaces', httpStatus: 502, body: '' })
  await page.keyboard.type('A12\n')
  await expect(page.getByText('请求失败')).toBeVisible()
  await page.keyboard.type('A12\n')
  await expect(document.sheet('选择库位')).toBeHidden()
  await expect(page.getByText('共 1 条商品')).toBeVisible()
  await expect(document.text('库位：A12')).toBeVisible()

  await document.save()
  await document.approve()
  await document.reopen()
  await expect(document.text('数量：17.000')).toBeVisible()
})

test('a barcode that is scanned while a popup opens stays complete, and the popup accepts keys of the device', async ({
  page,
  office,
}) => {
  const document = await createQuickCount(page, '门店仓')

  await office('on', { path: 'selectGoods', delay: 500 })
  await document.scan('6901100000003')
  await page.keyboard.type(BISCUIT.slice(0, 8))
  // the popup opens before the barcode is complete
  await page.keyboard.type(BISCUIT.slice(8), { delay: 150 })
  await page.keyboard.press('Enter')
  const popup = document.sheet('设定盘点数量')
  await expect(popup).toContainText('100001')
  // by tapping the quantity, the user shows that the next keys are for this product, not for the one that was scanned last
  const figure = popup.getByRole('button', { name: /^盘点数量/ }).first()
  await figure.click()
  // a barcode that is scanned while the popup is open doesn't change the quantity
  await page.keyboard.type('2', { delay: 120 })
  await page.waitForTimeout(400)
  await page.keyboard.type(BISCUIT)
  await page.keyboard.press('Enter')
  await page.waitForTimeout(400)
  await expect(figure).toContainText('2')
  await figure.click()
  await page.keyboard.type('12', { delay: 120 })
  await page.keyboard.press('Enter')
  await expect(popup).toContainText('100003')
  await expect(document.text(/^12\.000/)).toBeVisible()
  await page.keyboard.type('7', { delay: 120 })
  await page.keyboard.press('Enter')
  await expect(document.text(/^7\.000/)).toBeVisible()
  const requests = (await office('log')) as { path: string; query: { code?: string } }[]
  expect(requests.filter(({ path }) => path.endsWith('selectGoods')).map(({ query }) => query.code)).toContain(BISCUIT)
})

/** Returns the barcode of product 100001 for 1, and so on up to 9. No product has the barcode for 2, because 100002 is a box. */
const barcode = (goods: number) => appendCheckDigit(`${690110000000 + goods - 1}`)

/** Scans products and types the quantity of each, without looking at the screen. ⏎ is Enter. */
async function scanWithoutLooking(page: Page, ...steps: [goods: number, figure: string][]): Promise<void> {
  for (const [goods, figure] of steps) {
    await page.keyboard.type(barcode(goods), { delay: 10 })
    await page.keyboard.press('Enter')
    await page.waitForTimeout(400)
    for (const key of figure) await page.keyboard.press(key === '⏎' ? 'Enter' : key, { delay: 120 })
    await page.waitForTimeout(400)
  }
}

test('keys typed after a scan belong to the scanned product, however late its response is and whichever popup is open', async ({
  page,
  office,
}) => {
  const document = await createQuickCount(page, '门店仓')
  const counts = async () => (await page.locator('.figures .first').allInnerTexts()).map(Number.parseFloat)

  await office('on', { path: 'selectGoods', delay: 2500, times: 5 })
  // one product is scanned twice by mistake, and one code is unknown
  await scanWithoutLooking(page, [1, '11⏎'], [3, ''], [3, '12⏎'], [2, '100⏎'], [4, '1.5⏎'])
  await scanWithoutLooking(page, [5, '14⏎'])
  await expect(document.text('共 4 条商品')).toBeVisible()
  expect(await counts()).toEqual([11, 12, 1.5, 14])

  await scanWithoutLooking(page, [2, '5⏎'])
  await expect(page.getByText(`未查询到商品：${barcode(2)} 5`)).toBeVisible()
  // the user forgets an Enter: this product's popup stays open, and the next products wait
  await scanWithoutLooking(page, [7, '15'], [8, '16⏎'], [9, '17⏎'])
  await expect(document.sheet('设定盘点数量')).toContainText('100007')
  await page.keyboard.press('Enter')
  await expect(document.text('共 7 条商品')).toBeVisible()
  expect((await counts()).slice(4)).toEqual([15, 16, 17])
})

test('typed keys go to the open field: to a location, at its cursor, and to the quantity, even after a pause', async ({
  page,
}) => {
  const document = await createQuickCount(page, '周转仓')
  const type = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key, { delay: 150 })
  }
  await document.scan(barcode(3))
  await expect(document.sheet('设定盘点数量')).toBeVisible()
  await type('1', '2', 'Enter')
  const place = document.sheet('选择库位').getByLabel('库位', { exact: true })
  await expect(place).toBeFocused()
  await type('A', '9', '9', 'Enter')
  await expect(page.getByText('未查询到库位：A99')).toBeVisible()
  await expect(place).toBeFocused()
  await type('Backspace', 'A', '2', 'ArrowLeft', '1', 'Enter')
  await expect(document.text(/A12/)).toBeVisible()

  // the next product is scanned while a popup is open, and the user finishes that one by touch
  await document.scan(barcode(4))
  const popup = document.sheet('设定盘点数量')
  await expect(popup).toContainText('100004')
  await page.keyboard.type(barcode(5))
  await page.keyboard.press('Enter')
  await document.type('3')
  await document.enter()
  // the waiting barcode is looked up as a location, but no location has this code
  await expect(place).toHaveValue(barcode(5))
  await expect(place).toBeFocused()
  await type('A', '1', '3', 'Enter')
  await expect(popup).toContainText('100005')
  await type('1')
  await page.waitForTimeout(1200)
  await type('2')
  await expect(popup.getByRole('button', { name: /^盘点数量 ?12$/ })).toBeVisible()
})

test('count for a plan: a preliminary count is copied, and products without a quantity are left out of the approval', async ({
  page,
}) => {
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.create('盘点录入')
  await page.getByText('点击选择盘点批号').click()
  const plans = document.sheet('请选择盘点批号').getByRole('checkbox', { disabled: false })
  await plans.filter({ hasText: '人民路店' }).filter({ hasText: '周转仓' }).first().click()
  await page.getByText('点击选择预盘单').click()
  // with gloves, one tap can arrive as two
  await document.sheet('点击选择预盘单').getByRole('checkbox').first().dblclick()
  await document.sheet('点击选择预盘单').getByRole('button', { name: '确定' }).click()
  await document.pick('经手人', '选择经手人', '陈文静')
  await document.button(/下一步/).click()
  await expect(page.getByText('共 3 条商品')).toBeVisible()

  await document.save()
  await document.button('审核单据').click()
  await expect(page.getByText('当前存在盘点数量为0的商品,是否确认过滤后审核')).toBeVisible()
  await document.confirm()
  await expect(page.getByText('单据审核后不可编辑，确定审核此单据吗?')).toBeVisible()
  await document.confirm()
  await document.reopen()
  await expect(document.text('共 2 条商品')).toBeVisible()
})

test('pick-up: a code loads the products that a customer collects, but only once', async ({ page }) => {
  await signIn(page)
  const document = new DocumentSteps(page)
  const fill = async () => {
    await document.pick('提货机构', '选择组织机构', '人民路店')
    await document.pick('提货仓库', '选择仓库', '门店仓')
    await document.pick('核销人', '选择经手人', '陈文静')
    await page.getByLabel('核销码', { exact: true }).fill('880012')
  }
  await document.create('提货核销')
  await fill()
  await document.button(/下一步/).click()
  await expect(page.getByText('销售数量：4.000')).toBeVisible()
  await document.save()
  await document.approve()
  await document.reopen()
  await expect(document.text('提货数量：4.000')).toBeVisible()

  await document.back()
  await document.back()
  await document.button('新建单据').click()
  await fill()
  await page.keyboard.press('Enter')
  await expect(page.getByText('核销码已使用')).toBeVisible()
  // the next scanned code replaces this one
  await page.getByLabel('核销码', { exact: true }).click()
  await page.keyboard.type('880000')
  await page.keyboard.press('Enter')
  await expect(document.text(/^XS\d+$/)).toBeVisible()
})
