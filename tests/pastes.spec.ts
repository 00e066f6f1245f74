import { DocumentSteps } from './document'
import { expect, signIn, test } from './office'

test('a pasted list of codes is entered one by one, each with what is typed for it', async ({ page, office }) => {
  await office('settings', { voucherType: 'SL_OTHER_IN', settings: { voucherQualityPeriod: 'false' } })
  await office('document', {
    voucherType: 'SL_OTHER_IN',
    voucher: { merchantId: '111', warehouseId: '1111', purchaseId: '1', orderTime: '2026-12-01' },
    lines: 1,
  })
  await signIn(page)
  const { button, sheet, text } = new DocumentSteps(page)
  await button('其他入库').last().click()
  await button('编辑').first().click()
  await button(/下一步/).click()
  await page.evaluate(() => {
    const list = document.body.appendChild(document.createElement('textarea'))
    list.value = '100003\n100004'
    list.select()
  })
  await page.keyboard.press('Control+c')
  await page.evaluate(() => document.body.lastElementChild?.remove())
  await page.getByLabel('扫描商品条码').click()
  await page.keyboard.press('Control+v')
  for (const [code, count] of [
    ['100003', '5'],
    ['100004', '6'],
  ] as const) {
    await expect(sheet('设定入库数量')).toContainText(code)
    await page.keyboard.press(count)
    await page.keyboard.press('Enter')
    await expect(text(`${count}.000`)).toBeVisible()
  }
  await expect(text('共 3 条商品')).toBeVisible()
})
