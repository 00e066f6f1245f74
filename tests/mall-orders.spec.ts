import { DocumentSteps } from './document'
import { expect, signIn, test, waitForDraft } from './office'

test("the user collects the products of a member's order by short code and by tap, and reports the order as ready", async ({
  page,
}) => {
  await signIn(page)
  const order = new DocumentSteps(page)
  const { button, text } = order
  await button('订单管理').first().click()
  await button('开始备货').click()
  await order.confirm()
  await expect(button('正在备货')).toBeVisible()

  await expect(page.getByLabel('请输入商品简码搜索')).toBeFocused()
  // this short code stands for two lines, which contain the same product in two sizes
  await page.keyboard.type('ysyxsdbg')
  await page.keyboard.press('Enter')
  await expect(text('云杉优选苏打饼干 100g')).toBeVisible()
  await order.confirm()
  await expect(text('云杉优选苏打饼干 200g')).toBeVisible()
  await order.confirm()
  await button('正在备货').click()
  await expect(text('请将订单商品全部备货')).toBeVisible()
  await text('云杉优选苏打饼干（整箱）').click()
  await order.confirm()
  await button('取消备货云杉优选苏打饼干（整箱）').click()
  await order.confirm()
  await text('云杉优选苏打饼干（整箱）').click()
  await order.confirm()

  await button('备货完成').click()
  await order.confirm()
  await expect(text('订单全部备货完成')).toBeVisible()
  await expect(page.getByLabel('请输入商品简码搜索')).toBeHidden()
  await order.back()
  await expect(button('开始备货')).toBeHidden()
})

test('a wholesale order is corrected, reported as ready and returned, and its draft survives if the app is closed', async ({
  page,
  office,
}) => {
  await signIn(page)
  const order = new DocumentSteps(page)
  const { button, text, sheet } = order
  const chooseFromMenu = async (entry: string) => {
    await button('更多').last().click()
    await button(entry).click()
  }
  await button('订单管理').last().click()
  await button('查看').first().click()
  await expect(text('数量合计：2')).toBeVisible()
  await chooseFromMenu('处理')

  await text('应收金额：11.40').click()
  await order.type('4')
  await order.enter()
  await expect(text('实收金额：22.80')).toBeVisible()
  await button('添加商品').click()
  await sheet('选择商品').getByText('400g').first().click()
  await order.enter()
  await expect(text('数量合计：3')).toBeVisible()

  // if the app is closed before saving, the list offers the draft
  await waitForDraft(page, /"lines":3/)
  await signIn(page)
  await button('订单管理').last().click()
  await button('继续').click()
  await expect(text('实收金额：22.80')).toBeVisible()
  await button('备货中').click()
  await order.confirm()
  await expect(text('订单全部备货完成')).toBeVisible()
  await order.back()

  await button('查看').first().click()
  await expect(text('数量合计：3')).toBeVisible()
  await chooseFromMenu('退货')
  await button('整单退货').click()
  await sheet('退货原因').getByRole('textbox').fill('客户拒收')
  await office('on', { method: 'POST', path: 'refundGoodsOrder', reply: { status: 5000, message: '系统繁忙' } })
  await sheet('退货原因').getByRole('button', { name: '确定' }).click()
  await expect(text('系统繁忙')).toBeVisible()
  await sheet('退货原因').getByRole('button', { name: '确定' }).click()
  await expect(text('退货成功！')).toBeVisible()
  await expect(button('整单退货')).toBeDisabled()
  await order.back()
  await order.back()
  await expect(text('全部退货')).toBeVisible()
})

test('a wholesale order becomes a sale, but only once, and its draft survives if the app is closed', async ({
  page,
}) => {
  await signIn(page)
  const sale = new DocumentSteps(page)
  const { button, text } = sale
  await button('订单管理').last().click()
  await button('查看').first().click()
  await expect(text('数量合计：2')).toBeVisible()
  await button('更多').last().click()
  await button('生成销售单').click()
  await sale.pick('出货仓库', '选择仓库', '门店仓')

  // if the app is closed before saving, the list offers the draft
  await waitForDraft(page, /门店仓/)
  await signIn(page)
  await button('订单管理').last().click()
  await button('继续').click()
  await sale.pick('经手人', '选择经手人', '陈文静')
  await page.getByPlaceholder('请输入送货人').fill('小李')
  await button('下一步：录入单据明细').click()
  await button('保存').click()
  await expect(page.getByText(/^销售单号：PFX\d+生成成功$/)).toBeVisible()
  await expect(button('继续')).toBeHidden()
  await button('查看').first().click()
  await expect(text('数量合计：2')).toBeVisible()
  await expect(button('更多').last()).toBeHidden()
})
