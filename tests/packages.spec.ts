import type { Page } from '@playwright/test'
import { DocumentSteps } from './document'
import { expect, signIn, test, waitForDraft } from './office'

/** Opens the list of a product's packages or price levels, starting from the menu. */
async function openProductList(page: Page, no: string, list: '包装管理' | '价格分级') {
  const steps = new DocumentSteps(page)
  await steps.button('商品档案').last().click()
  await page.getByPlaceholder('请输入商品信息').fill(no)
  await steps.button('查询').click()
  await expect(page.getByRole('button', { name: '（100001）' })).toBeHidden()
  await page.getByRole('button', { name: `（${no}）` }).click()
  await steps.button(list).click()
  return {
    steps,
    field: (label: string) => page.getByLabel(label, { exact: true }).filter({ visible: true }),
    card: (name: string) => page.getByRole('article').filter({ hasText: name }),
    save: () => steps.button('保存信息').last().click(),
  }
}

test('a box is created as a package of a product, and received by its own barcode', async ({ page }) => {
  await signIn(page)
  const { steps, field, card, save } = await openProductList(page, '100004', '包装管理')
  await steps.button('新增大包装').last().click()
  await field('单位').fill('箱')
  await field('包含数量').fill('6')
  await expect(field('名称')).toHaveValue('云杉优选苏打饼干（箱）')
  // the name is derived from the unit, but a typed name stays if the user only taps the field of the unit
  await field('名称').fill('苏打饼干（箱）')
  await field('单位').focus()
  await field('包含数量').focus()
  await expect(field('名称')).toHaveValue('苏打饼干（箱）')
  await steps.button('重算价格').click()
  await steps.button('生成条码').click()
  await expect(field('条码')).not.toHaveValue('')
  const code = await field('条码').inputValue()
  // taps the row's text, not the arrow at its other end
  await page.locator('[data-field=codeList]').click({ position: { x: 30, y: 20 } })
  await expect(field('条码2')).toBeFocused()
  await page.keyboard.type('4006381333931')
  await save()
  await expect(card('（箱）')).toContainText(`${code}, 4006381333931`)
  await expect(card('（箱）')).toContainText('6盒/箱')
  await steps.button('设为默认').click()
  await steps.confirm()
  await expect(steps.button('设为默认')).toBeHidden()

  await signIn(page)
  await steps.create('采购入库')
  await steps.pick('供应商', '选择供应商', '云岭食品')
  await steps.pick('组织机构', '选择组织机构', '人民路店')
  await steps.pick('入库仓库', '选择仓库', '门店仓')
  await steps.pick('经手人', '选择经手人', '陈文静')
  await steps.button(/下一步/).click()
  await steps.scan(code)
  await steps.type('2')
  await steps.sheet('设定入库数量').getByText('请选择生产日期').click()
  await steps.sheet('生产日期').getByRole('button', { name: '确定' }).click()
  await steps.enter()
  await expect(steps.text('箱(6)')).toBeVisible()
  await expect(steps.text('金额：141.12')).toBeVisible()
  await steps.save()
})

test('counting boxes shows how many single units they contain', async ({ page }) => {
  await signIn(page)
  const steps = new DocumentSteps(page)
  await steps.create('快速盘点')
  await steps.pick('盘点机构', '选择组织机构', '人民路店')
  await steps.pick('盘点仓库', '选择仓库', '门店仓', true)
  await steps.pick('经手人', '选择经手人', '陈文静')
  await steps.button(/下一步/).click()
  await steps.scan('1690100000018')
  await steps.type('4')
  await expect(steps.sheet('设定盘点数量')).toContainText('96.000')
})

test('the draft of a package survives if the app is closed; an existing product becomes a package and is unlinked again', async ({
  page,
}) => {
  await signIn(page)
  const { steps, field, card, save } = await openProductList(page, '100004', '包装管理')
  await steps.button('新增大包装').last().click()
  await field('包含数量').fill('12')

  // if the app is closed before saving, the list offers the draft
  await waitForDraft(page, /"ratio":"12"/)
  await signIn(page)
  await openProductList(page, '100004', '包装管理')
  await steps.button('继续').click()
  await expect(field('包含数量')).toHaveValue('12')
  await steps.button('绑定商品').click()
  const picker = steps.sheet('选择商品')
  await picker.getByPlaceholder(/编号/).fill('塑料收纳箱')
  await picker.getByPlaceholder(/编号/).press('Enter')
  await picker.getByText('大号/个').click()
  await steps.confirm()
  await expect(field('名称')).toHaveValue(/塑料收纳箱/)
  await save()
  await steps.sheet('属性修改提示').getByRole('button', { name: '确定' }).click()
  await expect(card('塑料收纳箱')).toContainText('小单位数量：12')
  await card('塑料收纳箱').getByRole('button', { name: '解绑' }).click()
  await steps.confirm()
  await expect(card('塑料收纳箱')).toBeHidden()
})

test('a background task of the server creates a price level, even if the user closes the progress dialog', async ({
  page,
  office,
}) => {
  await signIn(page)
  const { steps, field, card, save } = await openProductList(page, '100128', '价格分级')
  await steps.button('新增价格分级').last().click()
  await field('分级名称').fill('红富士苹果（精选）')
  await field('编号').fill('30001')
  await field('零售价').fill('12.5')
  await office('task', { on: 'save', polls: 3, code: 2, msg: '分级完成' })
  await save()
  await steps.sheet('正在处理').getByRole('button', { name: '关闭' }).click()
  await expect(page.getByText('分级完成')).toBeVisible()
  await expect(card('精选')).toContainText('零售价：12.50')
  await card('精选').getByRole('button', { name: '删除' }).click()
  await steps.confirm()
  await expect(card('精选')).toBeHidden()
})
