import { DocumentSteps } from './document'
import { expect, signIn, test } from './office'

test('other stock-in: scanned, saved, approved, and there again in the list', async ({ page }) => {
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.stockIn()

  await document.scan('6901100000027')
  await document.type('12.5')
  await document.sheet('设定入库数量').getByText('请选择生产日期').click()
  await document.sheet('生产日期').getByRole('button', { name: '确定' }).click()
  await document.enter()
  await document.scan('6901100000027')
  await expect(page.getByText('当前商品已存在,您确定要添加吗?')).toBeVisible()
  await page.getByRole('button', { name: '取消' }).click()
  await expect(page.getByText('共 1 条商品')).toBeVisible()
  await expect(page.getByText('数量：12.500')).toBeVisible()

  await document.save()
  await document.audit()
  await document.back()
  const number = (await document.text(/^QR\d{8,}$/).textContent()) ?? ''
  await document.back()
  await expect(page.getByText('其他入库单列表')).toBeVisible()
  await expect(document.text(number)).toBeVisible()
  await page.getByRole('button', { name: '查看' }).first().click()
  await document.button('查看单据明细').click()
  await expect(page.getByText('数量：12.500')).toBeVisible()
  await expect(document.button('保存单据')).toBeHidden()
})

test('a typed document is not left without a question, and a lost save keeps it', async ({ page, office }) => {
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.stockIn('周转仓', true)

  await document.button('选择商品').click()
  await document.sheet('选择商品').getByText('百货').first().click()
  await document
    .sheet('选择商品')
    .getByText(/^\d{13}$|\d{13}/)
    .first()
    .click()
  await document.type('3')
  await document.enter()
  await expect(document.sheet('选择库位').getByLabel('库位')).toBeFocused()
  await page.keyboard.type('A1')
  await page.keyboard.press('Enter')
  await expect(page.getByText(/库位：.*A1/)).toBeVisible()

  await document.back()
  await document.back()
  await expect(page.getByText('是否确认返回?若没有保存则数据会被清空')).toBeVisible()
  await document.back()
  await document.button(/下一步/).click()

  await office('on', { method: 'POST', path: 'vouchers/create', refuse: true })
  await document.button('保存单据').click()
  await expect(page.getByText('保存没有收到结果，单据可能已经生成，请先到列表中确认')).toBeVisible()
  await expect(page.getByText('数量：3.000')).toBeVisible()
  // whoever goes to look for it in the list finds what he typed
  await document.back()
  await document.back()
  await expect(page.getByText('可能已经生成，请先查看列表')).toBeVisible()
})
