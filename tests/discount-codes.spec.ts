import { expect, test } from './office'
import { connectPrinter, getPrintedText } from './printer'

test('products close to their expiry date get a discount, and each piece gets a label', async ({ page }) => {
  const document = await connectPrinter(page)
  const { button, sheet, text } = document
  await document.back()
  await button('功能').click()
  await document.create('折扣申请单')
  await document.pick('所属机构', '选择组织机构', '人民路店')
  await button(/00:00 ~ 23:59/).click()
  await sheet('时间段').getByRole('button', { name: '确定' }).click()
  // confirming the time picker without a change keeps the whole day
  await expect(button(/00:00 ~ 23:59/)).toBeVisible()
  await button('下一步：录入单据明细').click()

  await document.scan('100001')
  await document.type('85')
  await sheet('设定折扣率').getByText('折扣码数量').click()
  // the number of labels can't have decimals, so the decimal point is ignored
  await document.type('.2')
  await document.enter()
  await button('保存').click()
  await expect(page.getByText('保存成功')).toBeVisible()
  await button('审核').click()
  await document.confirm()
  await expect(button('打印')).toBeVisible()

  await document.back()
  await document.back()
  await button('查看').first().click()
  await button('查看单据明细').click()
  await button('打印').click()
  await sheet('打印模板').getByText('临期折扣').click()
  await expect(text('正在打印 0/2')).toBeVisible()
  await expect(page.getByText('打印完成')).toBeVisible()
  const labels = await getPrintedText(page)
  expect(labels.match(/"8\.5折"/g)).toHaveLength(2)
})
