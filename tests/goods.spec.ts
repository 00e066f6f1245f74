import { DocumentSteps } from './document'
import { expect, signIn, test, waitForDraft } from './office'

test('a product is created, viewed, changed and deleted', async ({ page, office }) => {
  await signIn(page)
  const steps = new DocumentSteps(page)
  const field = (label: string) => page.getByLabel(label, { exact: true }).filter({ visible: true })
  const tab = (name: string) => page.getByRole('tab', { name }).click()
  await steps.button('商品档案').last().click()
  await steps.button('新建商品').last().click()

  // the online catalogue fills in the fields of a known barcode
  await field('搜条码').fill('6923450657713')
  await field('搜条码').press('Enter')
  await expect(field('名称')).toHaveValue('青柠气泡水')
  await expect(field('条码')).toHaveValue('6923450657713')
  await expect(field('会员价')).toHaveValue('5.50')
  await page.getByText('请选择类别').last().click()
  await steps.sheet('选择商品分类').getByLabel('食品').last().check()
  await steps.sheet('选择商品分类').getByRole('button', { name: '确定' }).click()
  // if the user corrects a typing error, the prices that depend on this one are calculated again
  for (const [price, delivery] of [
    ['40', '42.00'],
    ['4', '4.20'],
  ] as const) {
    await field('进货价').fill(price)
    await field('规格').focus()
    await expect(field('配送价')).toHaveValue(delivery)
  }
  await tab('其他信息')
  await expect(field('快捷码')).toHaveValue('qnqps')
  await field('销项税率').fill('9')
  await expect(field('进项税率')).not.toHaveValue(/9/)
  await tab('经营范围')
  const franchised = page.getByRole('checkbox', { name: /加盟店/ })
  await franchised.click()
  await tab('商品图片')
  await steps.button('选择图片').click()
  // if the connection breaks during an upload, the user can upload the picture again
  await steps.button('上传素材').click()
  const group = steps.button(/^素材分组/).last()
  const groups = steps.sheet('选择商品分类')
  for (const name of ['食品', '全部']) {
    await group.click()
    if (name !== '全部') await groups.getByText('全部').click()
    await groups.getByLabel(name).click()
    await groups.getByRole('button', { name: '确定' }).click()
    await expect(group).toContainText(name)
  }
  const choosing = page.waitForEvent('filechooser')
  await steps.button('从相册选择').click()
  await (await choosing).setFiles({ name: 'soda.png', mimeType: 'image/png', buffer: Buffer.alloc(2000) })
  const upload = steps.sheet('上传素材').getByRole('button', { name: '上传素材' })
  await office('on', { path: 'qiniu/image', refuse: true })
  await upload.click()
  await expect(page.getByText('上传失败')).toBeVisible()
  await upload.click()
  await steps.sheet('选择素材').getByText('soda.png').click()
  await expect(steps.button('更换图片')).toBeVisible()

  // if a value is missing, the app opens its tab
  await steps.button('保存信息').last().click()
  await expect(steps.text('请选择供应商')).toBeInViewport()
  await expect(page.getByRole('tab', { name: '基本信息' })).toHaveAttribute('aria-selected', 'true')
  await page.getByText('请选择供应商').filter({ visible: true }).last().click()
  await expect(steps.sheet('选择供应商').getByRole('button', { name: /G0010/ })).toBeDisabled()
  await steps.sheet('选择供应商').locator('.choice').first().click()

  // if the app is closed before saving, the list offers the draft
  await waitForDraft(page, /"supplierId":"\d/)
  await signIn(page)
  await steps.button('商品档案').last().click()
  await steps.button('继续').click()
  await expect(field('进货价')).toHaveValue('4.00')
  await tab('经营范围')
  await expect(franchised).not.toBeChecked()
  await steps.button('保存信息').last().click()
  await expect(page.getByText('商品档案管理')).toBeVisible()
  await expect(steps.button('继续')).toBeHidden()

  const card = page.getByRole('button', { name: /青柠气泡水/ })
  await card.click()
  await steps.button('详情').click()
  await expect(steps.text('5.50')).toBeVisible()
  await expect(steps.button('保存信息')).toBeHidden()
  await steps.back()
  await card.click()
  await steps.button('编辑').click()
  await field('规格').fill('500ml')
  // In the meantime, a document has changed the price, and a colleague the remark. Saving must not overwrite these changes unnoticed.
  const adjusted = { content: { formData: { price: 6.5, spare4: '冷藏' } } }
  await office('on', { method: 'GET', path: '/update', merge: true, times: 3, reply: adjusted })
  await steps.button('保存信息').last().click()
  await expect(steps.text(/内容在上次保存后有变动/)).toBeVisible()
  await steps.button('取消').click()
  await steps.button('继续').click()
  await expect(field('规格')).toHaveValue('500ml')
  await expect(steps.text('6.50')).toBeVisible()
  await steps.button('保存信息').last().click()
  await expect(page.getByRole('button', { name: /青柠气泡水.*500ml/ })).toBeVisible()
  await card.click()
  await steps.button('删除').click()
  await steps.confirm()
  await expect(card).toBeHidden()
})

test('a double tap deletes only one barcode, and a scan replaces only the barcode with the focus', async ({ page }) => {
  await signIn(page)
  const steps = new DocumentSteps(page)
  const code = (at: string) => page.getByLabel(`条码${at}`, { exact: true })
  const scan = async (text: string) => {
    await page.keyboard.type(text)
    await page.keyboard.press('Enter')
  }
  await steps.button('商品档案').last().click()
  await steps.button('新建商品').last().click()
  for (const at of ['', '2', '3']) {
    if (at) await page.locator('[data-field=codeList] button').click()
    await code(at).fill(`690110000000${at || 1}`)
  }

  await steps.button('删除条码').first().dblclick()
  await expect(code('2')).toHaveValue('6901100000003')
  // no field has the focus: the Enter at the end of the code must not press the delete button again
  await scan('6901100000027')
  await expect(code('2')).toHaveValue('6901100000003')

  await code('2').click()
  await scan('6901100000027')
  await expect(code('2')).toHaveValue('6901100000027')
  await code('').click()
  await page.keyboard.insertText('6901100000034\n')
  await expect(code('')).toHaveValue('6901100000034')
  await expect(code('')).not.toBeFocused()
})

test('a number from a Chinese input method is entered only once', async ({ page }) => {
  const steps = new DocumentSteps(page)
  await signIn(page)
  await steps.button('商品档案').last().click()
  await steps.button('新建商品').last().click()
  const price = page.getByLabel('进货价', { exact: true }).filter({ visible: true })
  await price.click()
  const keyboard = await page.context().newCDPSession(page)
  const text = '1，280'
  for (let end = 1; end <= text.length; end++) {
    const composed = { text: text.slice(0, end), selectionStart: end, selectionEnd: end }
    await keyboard.send('Input.imeSetComposition', composed)
  }
  await page.keyboard.insertText(text)
  await expect(price).toHaveValue('1280')
})

test('if the app is closed while the user types a price, they can complete it later, and the other prices follow', async ({
  page,
}) => {
  const steps = new DocumentSteps(page)
  const field = (label: string) => page.getByLabel(label, { exact: true }).filter({ visible: true })
  const interrupted = async (label: string, name: string, text: string) => {
    await field(label).fill(text)
    await waitForDraft(page, new RegExp(`"${name}":"${text}".*"typing":"${name}"`))
    await signIn(page)
    await steps.button('商品档案').last().click()
    await steps.button('继续').click()
    await expect(field(label)).toBeFocused()
  }
  await signIn(page)
  await steps.button('商品档案').last().click()
  await steps.button('新建商品').last().click()
  await interrupted('零售价', 'price', '1')
  await field('零售价').fill('19.9')
  await field('规格').focus()
  await expect(field('会员价')).toHaveValue('19.90')

  await page.getByRole('tab', { name: '价格管理' }).click()
  await field('会员价2').fill('8')
  await page.getByRole('tab', { name: '基本信息' }).click()
  await interrupted('会员价', 'vipPrice', '5')
  await field('会员价').fill('19.9')
  await page.getByRole('tab', { name: '价格管理' }).click()
  await expect(field('会员价2')).toHaveValue('8.00')
})
