import { DocumentSteps } from './document'
import { expect, signIn, test, waitForDraft } from './office'

const LIST = '#/pages/marketing/marketingList/index'

test('a promotion with a discount on categories is continued from its draft, saved, started, revised, stopped and copied', async ({
  page,
}) => {
  await signIn(page, 'lin', LIST)
  const document = new DocumentSteps(page)
  const { button, sheet, text } = document
  await button('新建单据').click()
  await sheet('选择活动类型').getByText('直接折扣').click()
  await page.getByLabel('活动名称').fill('零食八折')
  await button('选择组织机构').click()
  await sheet('选择组织机构').getByText('人民路店').click()
  await button('确定').click()
  await button('商品').click()
  await sheet('选择活动范围').getByText('类别').click()
  await button(/下一步/).click()
  await button('选择类别').click()
  await sheet('选择商品分类').getByLabel('食品').last().check()
  await button('确定').click()
  await expect(sheet('设定价格和扣率')).toBeVisible()
  await document.type('80')
  await document.enter()
  await expect(text('80.00%')).toBeVisible()

  // if the phone closes the app, the list offers the draft, including its discount
  await waitForDraft(page, /"lines":1/)
  await page.goto('about:blank')
  await signIn(page, 'lin', LIST)
  await expect(text('直接折扣 零食八折 未保存')).toBeVisible()
  await button('继续').click()
  await expect(button('选择类别')).toBeVisible()
  await button('保存单据').click()
  await expect(text('活动保存成功')).toBeVisible()
  await expect(button('继续')).toBeHidden()

  const card = page.getByRole('article').filter({ hasText: '零食八折' })
  const changeState = async (name: string, done: string) => {
    await card.getByRole('button', { name }).click()
    await document.confirm()
    await expect(text(done)).toBeVisible()
  }
  await changeState('启动', '启动成功')
  await card.getByRole('button', { name: '修订' }).click()
  await expect(page.getByLabel('活动名称')).toBeHidden()
  await button(/下一步/).click()
  await text('食品').click()
  await document.type('75')
  await document.enter()
  await button('保存单据').click()
  await changeState('终止', '终止成功')

  await card.getByRole('button', { name: '复制' }).click()
  await page.getByLabel('活动名称').fill('零食再打折')
  await button(/下一步/).click()
  await expect(text('75.00%')).toBeVisible()
  await button('保存单据').click()
  const copy = page.getByRole('article').filter({ hasText: '零食再打折' })
  await copy.getByRole('button', { name: '删除' }).click()
  await document.confirm()
  await expect(copy).toBeHidden()
})

test('a special price and a discount on large purchases are the same after they have been saved and opened again', async ({
  page,
}) => {
  await signIn(page, 'lin', LIST)
  const document = new DocumentSteps(page)
  const { button, sheet, text } = document
  const createPromotion = async (kind: string, name: string) => {
    await button('新建单据').click()
    await sheet('选择活动类型').getByText(kind).click()
    await page.getByLabel('活动名称').fill(name)
    await button('选择组织机构').click()
    await sheet('选择组织机构').getByText('人民路店').click()
    await button('确定').click()
  }
  const reopen = (name: string) =>
    page.getByRole('article').filter({ hasText: name }).getByRole('button', { name: '编辑' }).click()

  await createPromotion('直接特价', '一元威化')
  await button(/下一步/).click()
  await document.scan('100013')
  // the keypad edits the special retail price, not the purchase price above it
  await expect(sheet('设定价格').getByRole('button', { name: /^活动特价/ })).toBeVisible()
  await document.type('0.99')
  await document.enter()
  await expect(text('0.99')).toBeVisible()
  await button('保存').click()
  await reopen('一元威化')
  // tapping the current value again doesn't count as a change
  await page.getByRole('radiogroup', { name: '长期有效' }).getByText('否').click()
  await button(/下一步/).click()
  await expect(text('0.99')).toBeVisible()
  await expect(button('保存')).toBeDisabled()
  await document.back()
  await document.back()
  await document.confirm()

  await createPromotion('满减', '满减翻倍')
  await page.getByLabel('消费满').fill('100')
  await page.getByLabel('减', { exact: true }).fill('10')
  await text('点击添加').click()
  await page.getByLabel('消费满').nth(1).fill('200')
  await page.getByLabel('减', { exact: true }).nth(1).fill('25')
  await button(/下一步/).click()
  await document.scan('100013')
  // the app asks, because the product already has a special price from the first promotion
  await expect(text('所选商品存在其他活动，是否继续添加?')).toBeVisible()
  await document.confirm()
  await expect(sheet('设定价格和扣率')).toBeVisible()
  await document.enter()
  await button('保存单据').click()
  await expect(text('活动保存成功')).toBeVisible()
  await reopen('满减翻倍')
  await expect(page.getByLabel('消费满').nth(1)).toHaveValue('200.00')
  await expect(page.getByLabel('减', { exact: true }).nth(1)).toHaveValue('25.00')
  await document.back()
  await document.confirm()

  await page.getByRole('article').filter({ hasText: '两件八折' }).getByRole('button', { name: '复制' }).click()
  await page.getByLabel('活动名称').fill('两件七五折')
  // the copied promotion applies to all stores, but this user may not choose all stores at once
  await button('选择组织机构').click()
  await sheet('选择组织机构').getByText('人民路店').click()
  await button('确定').click()
  await page.getByLabel('折', { exact: true }).fill('7.5')
  await button(/下一步/).click()
  await button('保存单据').click()
  await reopen('两件七五折')
  await expect(page.getByLabel('折', { exact: true })).toHaveValue('7.50')
})
