import type { Locator } from '@playwright/test'
import { DocumentSteps } from './document'
import { expect, signIn, test, waitUntilFullyVisible } from './office'

/** Runs in the page. Returns whether the phone number at the end of an element's text is shown from left to right. */
function isPhoneNumberReadable(element: Element): boolean {
  const text = element.lastChild as Text
  const findPosition = (index: number) => {
    const digit = document.createRange()
    digit.setStart(text, index)
    digit.setEnd(text, index + 1)
    return digit.getBoundingClientRect().x
  }
  return findPosition(text.length - 11) < findPosition(text.length - 1)
}

test('a new member card is topped up only once, although a response is lost; then it transfers money and is reported lost', async ({
  page,
  office,
}) => {
  await signIn(page, 'lin', '#/pages/pagesMemberCard/memberCard/index')
  const { back, button, sheet, text } = new DocumentSteps(page)
  const cards = page.locator('footer').filter({ hasText: '总卡数' })
  await page.getByLabel('请输入会员卡信息').fill('13800000002')
  await button('查询').click()
  await expect(cards).toContainText('总卡数：3')
  await button('重置').click()
  await expect(cards).toContainText('总卡数：45绑定卡数：44')

  await button('添加会员').click()
  await page.getByLabel('手机号').fill('13800000001')
  // the invisible character at the end reverses the text after it
  await page.getByLabel('姓名').fill('沈小燕\u202E')
  await expect(text('证件号')).toBeVisible()
  // The new phone number hides the row 证件号 (ID number), which moves the button during the tap. The tap must press it all the same.
  await page.getByLabel('手机号').fill('13700000001')
  await button('点击生成卡号').tap()
  await button('请选择卡类型').click()
  await sheet('选择卡类型').getByText('金卡').click()
  await expect(page.getByLabel('充值金额')).toHaveValue('100')
  await page.getByLabel('会员密码').fill('2468')
  await page.getByLabel('密码确认').fill('2468')
  await button('保存信息').dblclick()
  await expect(page.getByText('开卡成功')).toBeVisible()
  await expect(cards).toContainText('总卡数：46')

  await page.getByRole('button', { name: /沈小燕/ }).click()
  const card = page.getByRole('region', { name: '会员卡' })
  await expect(card).toContainText('110.00剩余金额')
  const nameAndPhone = (section: Locator) => section.locator('p', { hasText: '沈小燕' })
  expect(await nameAndPhone(card).evaluate(isPhoneNumberReadable)).toBe(true)

  await button('充减储值').click()
  expect(await nameAndPhone(page.getByRole('region', { name: '会员信息' })).evaluate(isPhoneNumberReadable)).toBe(true)
  const amount = page.getByLabel('充值金额').last()
  await amount.click()
  // the phone's keyboard covers half of the screen
  await page.setViewportSize({ width: 360, height: 360 })
  await waitUntilFullyVisible(amount)
  await amount.fill('50')
  await page.setViewportSize({ width: 390, height: 844 })
  await button('请选择付款方式').click()
  await sheet('选择付款方式').getByText('微信支付').click()
  await office('on', { path: 'member/member/recharge', drop: true })
  await button('完成').dblclick()
  await expect(sheet('会员充值')).toContainText('储值余额160.00')
  await button('完成').click()
  const question = page.getByRole('alertdialog')
  await expect(question).toContainText('上次未收到保存结果')
  await question.getByRole('button', { name: '取消' }).click()
  await back()
  await expect(card).toContainText('160.00剩余金额')

  await button('转账').click()
  await page.getByLabel('会员卡密码').fill('2468')
  await page.getByLabel('转入卡号', { exact: true }).fill('13800000001')
  await button('查询转入卡号').click()
  await expect(text(/王丽华/)).toBeVisible()
  await page.getByLabel('转入金额').fill('60')
  await button('完成').click()
  await expect(card).toContainText('100.00剩余金额')

  await button('挂失').click()
  await page.getByLabel('会员卡密码').fill('2468')
  await button('完成').click()
  await expect(button('解挂')).toBeVisible()

  // the field has the focus, so a scanner can be used at once
  await expect(page.getByLabel('请输入会员手机号或卡号')).toBeFocused()
  await page.keyboard.type('13800000002')
  await page.keyboard.press('Enter')
  await sheet('选择会员卡').getByText('8800000003').click()
  await button('确认').click()
  await expect(card).toContainText('8800000003')
  await back()
  await expect(cards).toBeVisible()
})

test("if the user has only typed another card number, a top-up first looks up that card; a tap beside the sheet doesn't close it", async ({
  page,
}) => {
  await signIn(page, 'lin', '#/pages/pagesMemberCard/memberCard/index')
  const { button, sheet } = new DocumentSteps(page)
  await page.getByRole('button', { name: /王丽华/ }).click()
  const card = page.getByRole('region', { name: '会员卡' })
  await expect(card).toContainText('8800000001')

  await button('充减储值').click()
  await page.getByRole('radio', { name: '减' }).click()
  await page.getByLabel('冲减金额').last().fill('50')
  await page.waitForTimeout(400)
  await page.mouse.click(195, 12)
  await page.waitForTimeout(400)
  await expect(sheet('会员充值').getByLabel('冲减金额')).toHaveValue('50')
  await button('关闭').click()

  // the scanner sends no Enter
  await expect(page.getByLabel('请输入会员手机号或卡号')).toBeFocused()
  await page.keyboard.type('8800000005')
  await button('充减储值').click()
  await expect(card).toContainText('8800000005')
  await expect(sheet('会员充值')).toBeHidden()
  await page.keyboard.type('8800009999')
  await page.keyboard.press('Enter')
  await expect(page.getByText('未查询到会员信息')).toBeVisible()
  await expect(card).toBeHidden()
})
