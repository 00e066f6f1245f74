import { DocumentSteps } from './document'
import { expect, signIn, test } from './office'

test('the codes of a pasted list are entered one by one, each with its own quantity', async ({ page, office }) => {
  await office('settings', { voucherType: 'SL_OTHER_IN', settings: { voucherQualityPeriod: 'false' } })
  await signIn(page)
  const steps = new DocumentSteps(page)
  await steps.createStockIn()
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
    await expect(steps.sheet('设定入库数量')).toContainText(code)
    await page.keyboard.press(count)
    await page.keyboard.press('Enter')
    await expect(steps.text(`${count}.000`)).toBeVisible()
  }
  await expect(steps.text('共 2 条商品')).toBeVisible()
})
