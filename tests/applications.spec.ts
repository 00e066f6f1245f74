import { DocumentSteps } from './document'
import { expect, signIn, test, waitForDraft } from './office'

test('a store applies for a new product; head office creates its supplier and the product, but rejects another application', async ({
  page,
}) => {
  await signIn(page)
  const steps = new DocumentSteps(page)
  const field = (label: string) => page.getByRole('textbox', { name: label, exact: true }).filter({ visible: true })
  const card = (name: string) => page.locator('article', { hasText: name }).filter({ visible: true })
  const open = () => steps.button('新品申请').last().click()
  const save = () => steps.button('保存信息').last().click()

  await open()
  await steps.button('新建单据').last().click()
  await field('条码').fill('6958200000013')
  await field('名称').fill('海盐桃酥')
  await field('规格').fill('300g')
  await field('单位').fill('盒')
  await page.getByText('请选择类别').last().click()
  await steps.sheet('选择商品分类').getByLabel('食品').last().check()
  await steps.sheet('选择商品分类').getByRole('button', { name: '确定' }).click()
  await field('进货价').fill('4.125')
  await field('零售价').fill('6.5')
  await page.getByRole('radio', { name: '新建供应商' }).click()
  await field('供应商名称').fill('海盐桃酥厂')
  const chooser = page.waitForEvent('filechooser')
  await steps.button('选择图片').click()
  const picture = Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9"><path d="M0 0h9v9z"/></svg>')
  await (await chooser).setFiles({ name: '桃酥.svg', mimeType: 'image/svg+xml', buffer: picture })
  await expect(steps.button('更换图片').locator('img')).toHaveJSProperty('complete', true)
  await save()
  await expect(card('海盐桃酥')).toContainText('未处理')
  await expect(card('海盐桃酥')).toContainText('4.125/6.50')

  await card('冻干草莓').getByRole('button', { name: '驳回' }).click()
  const reason = '已有同类商品，而且进货价太高，请和供应商再谈一谈，谈好了再来申请'
  await field('驳回').fill(reason)
  await steps.sheet('驳回原因').getByRole('button', { name: '确定' }).click()
  await steps.confirm()
  // the whole reason is visible in the list
  await expect(card('冻干草莓')).toContainText(`驳回原因：${reason}`)
  const isCut = (text: Element) => text.scrollWidth > text.clientWidth
  expect(await card('冻干草莓').getByText(reason).evaluate(isCut)).toBe(false)

  // This creates the supplier, but the user goes back before saving the product. The next attempt continues with that supplier.
  await card('海盐桃酥').getByRole('button', { name: '处理' }).click()
  await steps.sheet('供应商管理').getByText('点击选择区域').click()
  await steps.sheet('选择区域').getByText('城北').click()
  await save()
  await expect(field('名称')).toHaveValue('海盐桃酥')
  await steps.back()
  await card('海盐桃酥').getByRole('button', { name: '处理' }).click()
  await expect(steps.text('海盐桃酥厂')).toBeVisible()
  await field('名称').focus()
  await field('规格').fill('310g')
  await page.getByRole('tab', { name: '其他信息' }).click()
  await expect(field('快捷码')).toHaveValue('hyts')

  // if the app is closed before saving, the list offers the draft
  await waitForDraft(page, /310g/)
  await signIn(page)
  await open()
  await steps.button('继续').click()
  await expect(field('规格')).toHaveValue('310g')
  await save()
  await expect(card('海盐桃酥')).toContainText('已通过')
  await card('海盐桃酥').getByRole('button', { name: '查看' }).click()
  await expect(steps.button('保存信息')).toBeHidden()
})
