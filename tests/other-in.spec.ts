import { DocumentSteps } from './document'
import { expect, signIn, test } from './office'

test('other stock-in: a document is scanned, saved, approved and reopened from the list', async ({ page }) => {
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.createStockIn()

  await document.scan('6901100000027')
  await document.type('12.5')
  // a tap beside the popup doesn't close it
  await page.locator('.shade').click({ position: { x: 20, y: 20 } })
  await document.sheet('设定入库数量').getByText('请选择生产日期').click()
  await document.sheet('生产日期').getByRole('button', { name: '确定' }).click()
  await document.enter()
  await document.scan('6901100000027')
  await expect(page.getByText('当前商品已存在,您确定要添加吗?')).toBeVisible()
  await page.getByRole('button', { name: '取消' }).click()
  await expect(page.getByText('共 1 条商品')).toBeVisible()
  await expect(page.getByText('数量：12.500')).toBeVisible()

  await document.save()
  await document.approve()
  await document.back()
  const number = (await document.text(/^QR\d{8,}$/).textContent()) ?? ''
  await page.locator('[data-field=attachs] button').click()
  await expect(document.sheet('附件列表')).toBeVisible()
  await expect(document.button('上传附件')).toBeHidden()
  await document.back()
  await document.back()
  await expect(page.getByText('其他入库单列表')).toBeVisible()
  await expect(page.getByRole('article').filter({ hasText: number })).not.toContainText('删除')
  await page.getByRole('button', { name: '查看' }).first().click()
  await document.button('查看单据明细').click()
  await expect(page.getByText('数量：12.500')).toBeVisible()
  await expect(document.button(/^保存单据$|^删除/)).toHaveCount(0)
})

test('two people have to approve a document one after the other, and a rejection needs a reason', async ({
  page,
  office,
}) => {
  const voucher = { no: 'QR-TWO', merchantId: '100', warehouseId: '1001', purchaseId: '3001' }
  await office('document', { voucherType: 'SL_OTHER_IN', voucher, details: [{ goodsItemId: '1041', count: 2 }] })
  const { button, sheet, text } = new DocumentSteps(page)
  const open = async (user: string) => {
    await signIn(page, user)
    await button('其他入库').last().click()
    await page.getByRole('article').filter({ hasText: 'QR-TWO' }).getByRole('button', { name: '查看' }).click()
    await button(/明细$/).click()
    await button('审核单据').click()
  }
  const decide = () => page.getByRole('dialog').last().getByRole('button', { name: '审核' }).click()
  await open('lin')
  await decide()
  await page.getByRole('radio', { name: '通过', exact: true }).click()
  await decide()
  await expect(text('审核中')).toBeVisible()
  await button('审核单据').click()
  await expect(sheet('审核日志')).toContainText('林晓燕')
  await expect(sheet('审核日志').getByRole('button', { name: '审核' })).toBeHidden()

  await open('wang')
  await decide()
  await page.getByRole('radio', { name: '不通过' }).click()
  await decide()
  await expect(text('请填写驳回原因')).toBeVisible()
  await page.getByLabel('驳回原因').fill('数量不对')
  // a tap beside the form doesn't close it
  await page.locator('.shade.middle').click({ position: { x: 20, y: 20 } })
  await decide()
  await expect(page.getByLabel('驳回原因')).toHaveValue('数量不对')
  await decide()
  await expect(text('已驳回')).toBeVisible()
})

test('the app asks before the user leaves an unsaved document, and keeps it if the response to a save is lost', async ({
  page,
  office,
}) => {
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.createStockIn('周转仓', true)

  await document.button('选择商品').click()
  await document.sheet('选择商品').getByText('百货').first().click()
  await document
    .sheet('选择商品')
    .getByText(/^\d{13}$|\d{13}/)
    .first()
    .click()
  await document.type('3')
  await document.enter()
  await document.sheet('选择库位').getByRole('button', { name: '选择', exact: true }).click()
  await document.sheet('选择库位').getByText('A1').first().click()
  await expect(page.getByText(/库位：.*A1/)).toBeVisible()

  await document.back()
  await document.back()
  await expect(page.getByText('是否确认返回?若没有保存则数据会被清空')).toBeVisible()
  await document.back()
  await document.button(/下一步/).click()

  await office('on', { method: 'POST', path: 'vouchers/create', refuse: true })
  await document.button('保存单据').click()
  await expect(page.getByText('未收到保存结果，单据可能已生成，请先到列表中确认')).toBeVisible()
  await expect(page.getByText('数量：3.000')).toBeVisible()
  // the list offers the draft, with the warning that the document may already exist
  await document.back()
  await document.back()
  await expect(page.getByText('可能已保存成功，请先查看当天的列表')).toBeVisible()
})
