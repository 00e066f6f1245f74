import { expect, signIn, test } from './office'

test("a member's coupon is scanned, redeemed once, and listed in the records", async ({ page, office }) => {
  await signIn(page)
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await button('核券助手').last().click()
  const code = page.getByLabel('请扫描或输入优惠券码')
  await expect(code).toBeFocused()
  // a second code can be typed on the device's own keys while the first one is still being looked up
  await office('on', { path: 'getScanCouponRecord', delay: 3000 })
  await page.keyboard.type('660001')
  await page.keyboard.press('Enter')
  await page.waitForTimeout(400)
  await page.keyboard.type('660003', { delay: 120 })
  await page.keyboard.press('Enter')
  await expect(page.getByText('已使用')).toBeVisible()
  await expect(button('核销')).toBeHidden()

  // The next scan replaces the last code. If the scanner sends no Enter, the code is looked up when the user leaves the field.
  await page.keyboard.type('660001')
  await page.getByLabel('请输入订单编号').fill('XS0001')
  await expect(page.getByText('满50减10')).toBeVisible()
  await button('核销').click()
  const question = page.getByRole('alertdialog')
  const dynamicCode = await question.locator('b').textContent()
  await question.getByRole('button', { name: '确定' }).click()
  await expect(page.getByText('已使用')).toBeVisible()
  await expect(page.getByText(`${dynamicCode}`)).toBeVisible()
  await expect(button('核销')).toBeHidden()

  await button('核券记录').click()
  await expect(page.getByRole('heading', { name: 'YHQ20260001' })).toBeVisible()
})
