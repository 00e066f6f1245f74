import { DocumentSteps } from './document'
import { expect, signIn, test } from './office'

test('a retail price changes in two stores: the app shows the margin, asks about a price below cost, and updates scales and shelf labels', async ({
  page,
}) => {
  await signIn(page)
  const document = new DocumentSteps(page)
  const { button, sheet, text } = document
  await button('商品调价').click()
  await button(/零售价调整单/).click()
  await button('新建单据').click()
  await page.getByRole('radio', { name: '部分机构' }).click()
  await button(/下一步/).click()
  await expect(text('请选择调价机构')).toBeVisible()
  await button('选择组织机构').click()
  // the first page of stores doesn't fill the screen, so the next one loads by itself
  await expect(sheet('选择组织机构').getByRole('checkbox').nth(20)).toBeVisible()
  for (const store of ['人民路店', '解放路店']) await page.getByRole('checkbox', { name: store }).click()
  // The tick of an unselected row must be hidden. If it were only transparent, it would be visible in high-contrast mode.
  const ticks = sheet('选择组织机构').locator('.mark svg')
  await expect(ticks.nth(1)).toBeVisible()
  await expect(ticks.nth(2)).toBeHidden()
  await button('确定').click()
  await expect(text('2.解放路店（0002）')).toBeVisible()
  await button(/下一步/).click()

  await document.scan('100001')
  await button(/^现零售价/).click()
  await document.type('6.8')
  await expect(button(/^毛利率/)).toHaveText(/38%/)
  await document.enter()
  await document.scan('100003')
  await button(/^现零售价/).click()
  await document.type('1')
  await document.enter()
  await button('保存单据').click()
  await expect(text('第2行商品进货价大于零售价，是否继续保存？')).toBeVisible()
  await document.confirm()
  await expect(page.getByText('保存成功')).toBeVisible()

  await button('审核单据').click()
  await document.confirm()
  await expect(sheet(/^同步下发数据/)).toBeVisible()
  await button('后台同步').click()
  await document.back()
  await document.back()
  await expect(page.getByRole('article').first()).toContainText('人民路店、解放路店')
  await expect(page.getByRole('article').first()).toContainText('立即生效（已生效）')

  // the user can leave out the shelf labels and update only the scales
  await button('同步').first().click()
  await page.getByRole('checkbox', { name: '同步电子价签' }).click()
  await button('确定').click()
  await expect(sheet(/^同步下发数据/)).toContainText('下发电子条码秤')
})

test('a document changes the commission rates of a supplier', async ({ page }) => {
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.create('商品扣率变更')
  await document.pick('供应商', '选择供应商', /有限公司/)
  await document.button(/下一步/).click()
  await document.scan('100001')
  await document.button(/^现零售扣点率/).click()
  await document.type('15')
  await document.enter()
  await document.save()
  await document.approve()
  await document.reopen()
  await expect(document.text('15.00')).toBeVisible()
})

test('one document can change two kinds of price, which the user chooses in the header', async ({ page }) => {
  await signIn(page)
  const document = new DocumentSteps(page)
  const { button, sheet, text } = document
  await button('商品调价').click()
  await button(/综合价调整单/).click()
  await button('新建单据').click()
  await button('选择组织机构').click()
  await page.getByRole('checkbox', { name: '人民路店' }).click()
  await button('确定').click()
  for (const range of ['调整会员价', '调整进货价']) {
    await button(/点击选择调价范围/).click()
    await page.getByRole('checkbox', { name: range }).click()
    await button('确定').click()
  }
  await expect(text('2.调整会员价')).toBeVisible()
  await button(/下一步/).click()
  await document.scan('100001')
  await button(/^现会员价2/).click()
  await document.type('5.1')
  await sheet('设定价格').getByText('有限公司').click()
  await sheet('选择供应商').getByText('有限公司').last().click()
  await document.enter()
  await expect(text('5.10')).toBeVisible()
  await document.save()
  await button('审核单据').click()
  await document.confirm()
  await button('后台同步').click()
  await expect(text('保存单据')).toBeHidden()
})

test('a product group is created with prices that depend on the quantity, and a document changes a price', async ({
  page,
}) => {
  await signIn(page)
  const document = new DocumentSteps(page)
  const { button, sheet, text } = document
  await button('集合档案').click()
  await button('新建集合').click()
  await page.getByLabel('编号', { exact: true }).fill('JH901')
  await page.getByLabel('集合名称').fill('周末饼干')
  await text('点击选择集合类型').click()
  await sheet('选择集合类型').getByText('件数阶梯价格').click()
  // the user can confirm the suggested colour without changing it
  await text('请选择集合颜色').click()
  await sheet('选择集合颜色').getByRole('button', { name: '确定' }).click()
  await expect(text('#ff0000')).toBeVisible()
  await text('件数阶梯价格').click()
  await sheet('选择集合类型').getByText('统一阶梯价格').click()
  for (const [level, count, price] of [
    [1, '5', '9'],
    [2, '5', '8'],
  ]) {
    await page
      .getByRole('radiogroup', { name: `阶梯价-${level}` })
      .getByText('是')
      .click()
    await page.getByLabel(`阶梯数量-${level}`).fill(String(count))
    await page.getByLabel(`阶梯价格-${level}`).fill(String(price))
  }
  await expect(page.getByRole('alert')).toHaveText('阶梯数量2要大于阶梯数量1')
  await page.getByLabel('阶梯数量-2').fill('10')
  await expect(page.getByRole('alert')).toHaveCount(0)
  await page.getByRole('tab', { name: '集合明细' }).click()
  await button('选择商品').click()
  await sheet('选择商品').getByText('苏打').first().click()
  await page.getByRole('tab', { name: '经营范围' }).click()
  await page.getByRole('checkbox').first().click()
  await button('保存信息').click()
  await expect(text('商品集合档案列表')).toBeVisible()
  await document.back()

  await button('商品调价').click()
  await button(/集合价调整单/).click()
  await button('新建单据').click()
  await button('选择组织机构').click()
  await page.getByRole('checkbox', { name: '人民路店' }).click()
  await button('确定').click()
  await button(/下一步/).click()
  await button('选择集合').click()
  await sheet('选择商品集合').getByText('周末饼干').click()
  await button('确定').click()
  await page.locator('.line').click()
  await button(/^现阶梯价2/).click()
  await document.type('7.5')
  await document.enter()
  await document.save()
  await document.approve()
  await document.reopen()
  await expect(text('7.50')).toBeVisible()
})
