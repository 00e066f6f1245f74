import { DocumentSteps } from './document'
import { expect, signIn, test } from './office'

const BISCUIT = '6901100000027'
const BIG_BISCUIT = '6901100000034'
/** A second warehouse with moving locations, for the transfer. The stand-in server has only one in each store. */
const crossDock = { id: '1124', no: '0001-5', name: '越库区', locationManage: 2, hasBatch: true }

test('transfer: products of a batch move to a location in another warehouse, with transport costs', async ({
  page,
  office,
}) => {
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.create('库存调拨')
  await document.pick('调拨机构', '选择组织机构', '人民路店')
  await document.pick('调出仓库', '选择仓库', '周转仓', true)
  await document.pick('调入仓库', '选择仓库', '周转仓')
  await expect(page.getByText('调出和调入仓库不能一致')).toBeVisible()
  await office('on', {
    path: 'base/warehouses',
    reply: { success: true, status: 2000, content: { content: [crossDock] } },
  })
  await document.pick('调入仓库', '选择仓库', '越库区', true)
  await document.pick('经手人', '选择经手人', '陈文静')
  await document.button('0.00').click()
  const costs = document.sheet('相关费用')
  await costs.getByLabel('运输费').fill('12.345')
  // a tap beside the sheet doesn't close it, because it may only be meant to close the keyboard
  await page.locator('.shade').click({ position: { x: 20, y: 20 } })
  await costs.getByRole('radio', { name: '按数量' }).click()
  await costs.getByRole('button', { name: '确定' }).click()
  await document.button('12.34').click()
  await expect(costs.getByRole('radio', { name: '按数量' })).toBeChecked()
  await costs.getByRole('button', { name: '确定' }).click()
  await document.button(/下一步/).click()

  for (const [code, locations] of [
    [BISCUIT, ['A1']],
    [BIG_BISCUIT, ['A1', 'A2']],
  ] as const) {
    await document.scan(code)
    await document.type('3')
    await document.chooseBatch('设定调拨信息')
    await document.enter()
    for (const location of locations) {
      // location A1 already holds another product, so the sheet for the location opens again
      if (location === 'A2') await expect(page.getByText(/^库位【A1】已被商品/)).toBeVisible()
      await expect(document.sheet('选择库位').getByLabel('调入仓库库位')).toBeFocused()
      await page.keyboard.type(location)
      await page.keyboard.press('Enter')
    }
  }
  await document.save()
  await document.approve()
  await document.reopen()
  await expect(document.text('调入仓库库位：A2')).toBeVisible()
  await document.back()
  await expect(document.text('12.34')).toBeVisible()
})

test('processing: the materials of a product can come from different warehouses', async ({ page }) => {
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.create('库存加工')
  await document.pick('组织机构', '选择组织机构', '人民路店')
  await document.pick('成品仓库', '选择仓库', '周转仓', true)
  await page.getByText('点击选择成品商品').click()
  const catalogue = document.sheet('选择商品')
  await catalogue.getByPlaceholder(/搜索/).fill('豆沙包')
  await page.keyboard.press('Enter')
  await catalogue.getByText('云杉优选豆沙包').first().click()
  await page.getByLabel('成品数量').fill('20')
  await document.pick('经手人', '选择经手人', '陈文静')
  await document.pick('库位', '选择库位', 'A1')
  await document.button(/下一步/).click()

  const popup = document.sheet('设置库存信息')
  await document.scan(BISCUIT)
  await document.type('3')
  await popup.getByRole('button', { name: '门店仓' }).click()
  await document.sheet('选择仓库').getByText('冷藏仓').click()
  await document.enter()
  await expect(page.getByText('请选择批次号')).toBeVisible()
  await document.chooseBatch('设置库存信息')
  await document.enter()
  await document.scan(BIG_BISCUIT)
  await document.type('2.5')
  await document.enter()
  await expect(page.getByText('数量：5.500')).toBeVisible()

  await document.save()
  await document.back()
  await expect(document.button('云杉优选豆沙包')).toBeDisabled()
  await document.button(/下一步/).click()
  await document.approve()
  await document.reopen()
  await expect(document.text('冷藏仓')).toBeVisible()
  await expect(document.text('库存：12.50')).toBeVisible()
})
