import { DocumentSteps } from './document'
import { expect, signIn, test } from './office'

test('a store requests products from its distribution centre, but not more than the centre can deliver', async ({
  page,
}) => {
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.create('要货管理')
  await document.pick('配送中心', '选择配送中心', '城北配送中心')
  await document.pick('要货门店', '选择组织机构', /店/)
  await document.pick('要货仓库', '选择仓库', '门店仓')
  await document.pick('经手人', '选择经手人', '陈文静')
  await document.button(/下一步/).click()

  await document.scan('荧光笔')
  await document.type('9999')
  await document.enter()
  await expect(page.getByText('要货数量不能大于可配送数量！')).toBeVisible()
  await document.button('清除').click()
  await document.type('2')
  await document.enter()
  await document.button('选择商品').click()
  await document.sheet('选择商品').getByText('百货').first().click()
  await document.sheet('选择商品').getByText('便签本').first().click()
  await document.type('3')
  await document.enter()
  await expect(document.text('数量合计：5.000')).toBeVisible()
  await document.save()
  await document.approve()
  await document.reopen()
  await document.back()
  await expect(document.text('待配送')).toBeVisible()
})
