import type { Page } from '@playwright/test'
import { DocumentSteps } from './document'
import { expect, signIn, test } from './office'

const stores = [
  { merchantId: '111', merchantNo: '0001', merchantName: '人民路店' },
  { merchantId: '113', merchantNo: '0003', merchantName: '中山路店' },
]
const goods = [
  { goodsItemId: '1172', spell: 'jfpt', hasWeigh: '1', unit: 'kg', adviceCount: 20 },
  { goodsItemId: '1043', spell: 'sdbg', hasWeigh: '0', unit: '盒', adviceCount: 6 },
]

/** Types into the search field, which must already have the focus. With `enter`, ends the text with Enter, as a scanner does. */
async function typeIntoSearchField(page: Page, hint: string, text: string, enter = true): Promise<void> {
  await expect(page.getByLabel(hint).filter({ visible: true })).toBeFocused()
  await page.keyboard.type(text)
  if (enter) await page.keyboard.press('Enter')
}

test('a sorting task: products are found by short code, tap and scanner, and are taken from batches and locations', async ({
  page,
  office,
}) => {
  await office('document', {
    voucherType: 'SL_REQUIRE_PICK',
    voucher: {
      ...{ state: 'AUDIT', handleState: 'NO', hasWeigh: '0', purchaseId: '3001' },
      ...{ merchantId: '101', warehouseId: '1014' },
    },
    details: goods.flatMap(one => stores.map(store => ({ ...one, ...store, warehouseId: '1014', count: 0 }))),
  })
  await signIn(page)
  const task = new DocumentSteps(page)
  const { button, text, sheet } = task
  await button('分拣任务').last().click()
  await button('开始分拣').first().click()
  await expect(button('正在分拣')).toBeVisible()

  await typeIntoSearchField(page, '请输入商品简码搜索', 'JFP', false)
  await expect(text('商品数量：1')).toBeVisible()
  await text('巨峰葡萄').click()
  await text('人民路店').click()
  await sheet('拣货').getByRole('button', { name: 'kg', exact: true }).click()
  await sheet('选择单位').getByRole('button', { name: /筐/ }).click()
  await task.type('1')
  await task.chooseBatch('拣货')
  await task.enter()
  await sheet('选择库位').getByRole('button', { name: '确定' }).click()
  await expect(text('净重合计：10.00kg')).toBeVisible()
  await task.back()
  await expect(text('已拣：10.000')).toBeVisible()

  await button(/分拣方式/).click()
  await sheet('选择分拣方式').getByText('按门店分拣').click()
  await text('中山路店').click()
  // spaces don't open the first product
  await typeIntoSearchField(page, '请扫描或输入商品条码/编号', '  ')
  await typeIntoSearchField(page, '请扫描或输入商品条码/编号', '100003')
  await task.type('5')
  await task.chooseBatch('拣货')
  await task.enter()
  await sheet('选择库位').getByRole('button', { name: '确定' }).click()
  await expect(text('本次分拣数量合计：5.00盒')).toBeVisible()
  await expect(page.getByLabel('请扫描或输入商品条码/编号').filter({ visible: true })).toHaveValue('')
  await task.back()

  // some products are missing, but the user can finish the task after a question
  await button('正在分拣').click()
  for (const answer of ['取消', '确定']) {
    await sheet('选择分拣状态').getByText('分拣完成').click()
    await page.getByRole('alertdialog').getByRole('button', { name: answer }).click()
  }
  await expect(button('分拣完成')).toBeVisible()
  await task.back()
  await expect(text(/待拣：37.000 已拣：15.000/)).toBeVisible()
})

test("a store's request is sorted on a screen that can only be opened by its address", async ({ page, office }) => {
  const { id } = (await office('document', {
    voucherType: 'SL_REQUIRE_APPLY',
    voucher: { state: 'AUDIT', merchantId: '111', warehouseId: '1111', centreId: '101', centreWarehouseId: '1011' },
    details: goods.map(({ goodsItemId, adviceCount }) => ({ goodsItemId, count: adviceCount })),
  })) as { id: string }
  await signIn(page, 'lin', `#/pages/delivery/requireGoodsHandle/add?id=${id}`)
  const task = new DocumentSteps(page)
  await expect(task.button('正在分拣')).toBeVisible()
  await task.text('巨峰葡萄').click()
  await task.text('人民路店').click()
  await task.type('20')
  await task.enter()
  await expect(task.text('净重合计：20.00kg')).toBeVisible()
  await task.back()
  await expect(task.text('已拣货重量：20.000')).toBeVisible()
})
