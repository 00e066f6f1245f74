import { DocumentSteps } from './document'
import { expect, signIn, test } from './office'

const collections = [
  { menuItem: '订货采集', word: '订货', total: '金额' },
  { menuItem: '退货采集', word: '退货', total: '金额合计' },
]

for (const { menuItem, word, total } of collections) {
  test(`${menuItem}: products from a supplier and from a centre are saved, approved and reopened from the list`, async ({
    page,
  }) => {
    await signIn(page)
    const document = new DocumentSteps(page)
    await document.create(menuItem)
    await page.getByLabel('单据摘要').fill('周末采集')
    await document.pick('采集机构', '选择组织机构', '人民路店')
    await document.pick('采集仓库', '选择仓库', '门店仓')
    await document.pick('经手人', '选择经手人', '陈文静')
    await document.button(/下一步/).click()

    const popup = document.sheet('设定采集商品')
    await document.scan('6901100000027')
    await document.type('12.5')
    await popup.getByRole('button', { name: `${word}单价` }).click()
    await document.button('清除').click()
    await document.type('8')
    await document.enter()
    await expect(page.getByText(`${total}：100.00`)).toBeVisible()

    await document.scan('6901100000034')
    await popup.getByText('点击选择供货机构').click()
    await document.sheet('选择配送中心').getByText('城北配送中心').click()
    await document.type('3')
    await document.enter()
    await expect(document.text('城北配送中心')).toBeVisible()
    await expect(page.getByText(`${total}：100.00`)).toBeVisible()

    await document.save()
    await document.approve()
    await document.back()
    await document.back()
    await expect(document.text('15.500 / 100.00')).toBeVisible()
    await page.getByRole('button', { name: '查看' }).first().click()
    await document.button('查看单据明细').click()
    await expect(page.getByText('共 2 条商品')).toBeVisible()
    await expect(document.button('保存单据')).toBeHidden()
  })
}
