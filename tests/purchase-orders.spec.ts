import { DocumentSteps } from './document'
import { expect, signIn, test } from './office'

const BISCUIT = '6901100000027'
const OF_ANOTHER_SUPPLIER = '6901100000034'

test("purchase order: the amount is calculated, and the approval asks about a product that the supplier doesn't sell", async ({
  page,
}) => {
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.create('采购订货')
  await document.pick('订货机构', '选择组织机构', '人民路店')
  await document.pick('订货仓库', '选择仓库', '门店仓')
  await document.pick('供应商', '选择供应商', '金穗日化')
  await document.pick('经手人', '选择经手人', '陈文静')
  await document.button(/下一步/).click()

  await document.scan(BISCUIT)
  await document.type('3')
  await document.sheet('设定订货商品').getByRole('button', { name: '订货单价' }).click()
  await document.type('2.5')
  await document.enter()
  await expect(page.getByText('金额合计：7.50')).toBeVisible()
  await document.scan(OF_ANOTHER_SUPPLIER)
  await document.type('1')
  await document.enter()
  await document.save()

  await document.button('审核单据').click()
  const others = document.sheet('本单存在于供应商不匹配的商品，是否确认审核')
  await expect(others.getByText(OF_ANOTHER_SUPPLIER)).toBeVisible()
  await expect(others.getByText(BISCUIT)).toBeHidden()
  await others.getByRole('button', { name: '确定' }).click()
  await document.confirm()
  await expect(document.text('保存单据')).toBeHidden()
  await document.reopen()
  await expect(document.text('7.50')).toBeVisible()
  await expect(document.text('数量合计：4.000')).toBeVisible()
})

test('perpetual order: all products of the supplier are loaded, but only those with a quantity are saved', async ({
  page,
}) => {
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.create('永续订货')
  await document.pick('订货机构', '选择组织机构', '人民路店')
  await document.pick('订货仓库', '选择仓库', '门店仓')
  await document.pick('供应商', '选择供应商', '万品供应链')
  await document.pick('经手人', '选择经手人', '陈文静')
  await document.button(/下一步/).click()

  await document.button('更多').click()
  await document.button('获取供应商商品').click()
  await expect(page.getByText('共 10000 条商品')).toBeVisible()
  await document.text('0.000').click()
  await document.type('12')
  await document.enter()
  await expect(page.getByText('数量合计：12.000')).toBeVisible()
  await document.button('保存单据').click()
  await document.sheet('以下9999个商品的订货数量为0').getByRole('button', { name: '确定' }).click()
  await document.confirm()
  await expect(page.getByText('保存成功')).toBeVisible()
  await document.approve()
  await document.reopen()
  await expect(document.text('共 1 条商品')).toBeVisible()
})

test('products from a batch are returned at one price and received again at another', async ({ page }) => {
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.create('高退低进')
  await page.getByLabel('单据摘要').fill('厂家调价')
  await document.pick('供应商', '选择供应商', '金穗日化')
  await document.pick('组织机构', '选择组织机构', '人民路店')
  await document.pick('目标仓库', '选择仓库', '冷藏仓', true)
  await document.pick('经手人', '选择经手人', '陈文静')
  await document.button(/下一步/).click()

  await document.scan(BISCUIT)
  const popup = document.sheet('设定退货数量')
  await document.type('3')
  for (const [label, value] of [
    ['退货单价', '2.5'],
    ['入库金额小计', '6'],
  ] as const) {
    await popup.getByRole('button', { name: label }).click()
    await document.button('清除').click()
    await document.type(value)
  }
  await document.chooseBatch('设定退货数量')
  await document.enter()
  await expect(page.getByText('退货金额：7.50')).toBeVisible()
  await expect(page.getByText('入库金额：6.00')).toBeVisible()

  await document.save()
  await document.approve()
  await document.reopen()
  await expect(document.text('入库金额：6.00')).toBeVisible()
})
