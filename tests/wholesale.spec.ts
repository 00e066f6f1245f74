import { DocumentSteps } from './document'
import { expect, signIn, test } from './office'
import { connectPrinter, getPrintedText } from './printer'

test('a wholesale customer is created with a price plan, and buys at its prices', async ({ page }) => {
  await signIn(page)
  const document = new DocumentSteps(page)
  const { button, sheet } = document
  const choose = async (hint: string, title: string, value: string) => {
    await page.getByRole('button', { name: hint }).last().click()
    await sheet(title).getByText(value).click()
  }
  await button('客户档案').last().click()
  await button('新建单据').click()
  await page.getByLabel('客户名称').fill('春风里火锅店')
  await choose('请选择客户类别', '客户类别', '餐饮客户')
  await choose('批发价一', '价格方案', '按量阶梯')
  await page.getByLabel('密码').fill('hidden')
  await button('保存信息').last().click()
  await expect(document.text(/\(K.+春风里火锅店/)).toBeVisible()
  await document.back()

  await document.create('批发销售')
  await document.pick('批发机构', '选择组织机构', '人民路店')
  await document.pick('出货仓库', '选择仓库', '冷藏仓', true)
  await page.getByText('点击选择大客户').click()
  await sheet('选择客户').getByRole('searchbox').fill('春风里')
  await sheet('选择客户').getByRole('searchbox').press('Enter')
  await expect(sheet('选择客户').getByRole('listitem')).toHaveCount(1)
  await sheet('选择客户').getByRole('listitem').click()
  await document.pick('经手人', '选择经手人', '陈文静')
  await expect(page.getByText('按量阶梯')).toBeVisible()
  await button(/下一步/).click()
  await document.scan('6901100000027')
  const price = sheet('设定批发数量').getByRole('button', { name: '批发单价' })
  await expect(price).toContainText('9.1800')
  await document.type('10')
  await expect(price).toContainText('8.7000')
  await document.chooseBatch('设定批发数量')
  await document.enter()
  await expect(page.getByText('金额：87.00')).toBeVisible()
  await button('保存').click()
  await expect(page.getByText('保存成功')).toBeVisible()
  await button('审核').click()
  await document.confirm()
  await expect(document.text(/^保存$/)).toBeHidden()
  await document.reopen()
  await expect(document.text('87.00')).toBeVisible()
})

test("a wholesale customer's order becomes a sale, some products are returned, and receipts are printed", async ({
  page,
}) => {
  const document = await connectPrinter(page)
  const { button, sheet, text } = document
  const save = async () => {
    await button('保存').click()
    // doesn't wait for the message 保存成功 (saved), because one about a finished print job may replace it
    await expect(button('保存')).toBeDisabled()
  }
  const approve = async () => {
    await save()
    await button('审核').click()
    await document.confirm()
    await expect(document.text(/^保存$/)).toBeHidden()
  }
  const leave = async () => {
    await button('返回').last().click()
    await expect(button(/单据明细$/)).toBeVisible()
    await button('返回').click()
    await button('返回').click()
  }
  await document.back()
  await button('功能').click()

  await document.create('批发订单')
  await document.pick('批发机构', '选择组织机构', '人民路店')
  await document.pick('出货仓库', '选择仓库', '冷藏仓')
  await document.pick('大客户', '选择客户', 'K0004')
  await document.pick('经手人', '选择经手人', '陈文静')
  await button(/下一步/).click()
  await document.scan('6901100000027')
  await document.type('12')
  await document.enter()
  await approve()
  await leave()

  await document.create('批发销售')
  await document.pick('订货单', '选择单据', /PFD/)
  await sheet('选择单据').getByRole('button', { name: '确定' }).click()
  await document.pick('经手人', '选择经手人', '陈文静')
  await button(/下一步/).click()
  await text('云杉优选苏打饼干').click()
  await document.chooseBatch('设定批发数量')
  await document.enter()
  await approve()
  await button('打印').click()
  await expect(page.getByText(/正在打印/)).toBeVisible()
  await leave()

  await document.create('批发退货')
  await document.pick('销售单', '选择单据', /PFX/)
  await document.pick('经手人', '选择经手人', '陈文静')
  await button(/下一步/).click()
  await text('云杉优选苏打饼干').click()
  await document.type('2')
  await document.enter()
  await save()
  await expect(text('16.54')).toBeVisible()
  await expect.poll(() => getPrintedText(page)).toMatch(/大客户:建设路饭店.*12.00 {9}0.00 {7}8.27 {7}99.24.*打印日期/s)
})
