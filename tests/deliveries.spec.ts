import { DocumentSteps } from './document'
import { expect, signIn, test } from './office'

const store = { centreId: '101', merchantId: '111', warehouseId: '1111', state: 'AUDIT', hasNoDelivery: true }
const biscuits = { goodsItemId: '1053', count: 3 }

test('two requests of a store become one delivery, and the store enters the received quantities', async ({
  page,
  office,
}) => {
  for (const details of [[biscuits], [biscuits, { goodsItemId: '1055', count: 2 }]]) {
    await office('document', { voucherType: 'SL_REQUIRE_APPLY', voucher: store, details })
  }
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.create('配送管理')
  await page.getByText('点击选择要货单').click()
  for (const at of [0, 1]) await document.sheet('选择单据').getByRole('checkbox').nth(at).click()
  await document.button('确定').click()
  await document.pick('配送仓库', '选择仓库', '周转仓')
  await document.pick('经手人', '选择经手人', /\(/)
  await document.button(/下一步/).click()
  await expect(document.text('配送数量：8.000')).toBeVisible()

  for (const [at, count] of ['5', '2'].entries()) {
    await page.locator('.line').nth(at).click()
    await document.chooseBatch('设定配送数量')
    await document.type(count)
    await document.enter()
    const place = document.sheet('选择库位').getByLabel('库位')
    await expect(place).toBeFocused()
    // the next code replaces the last one, even if the user has tapped the field several times
    await page.keyboard.type('A9')
    await place.click()
    await place.click()
    await page.keyboard.type(`A${at + 1}`)
    await page.keyboard.press('Enter')
    await expect(document.text(new RegExp(`库位：.*A${at + 1}`))).toBeVisible()
  }
  await document.save()
  await document.approve()
  await document.back()
  const number = (await document.text(/^PS\d{8,}$/).textContent()) ?? ''
  await document.back()
  await expect(page.locator('.mask')).toHaveCount(0)
  await document.back()

  await page.getByRole('button', { name: '要货验收', exact: true }).last().click()
  await document.button('验收').first().click()
  await expect(document.text(number)).toBeVisible()
  await expect(document.text('（等待验收）')).toBeVisible()
  await document.button(/下一步/).click()
  await page.locator('.line').first().click()
  await document.type('4')
  await document.enter()
  // the received and the sent quantity, first in the line's unit, then in single pieces
  await expect(page.locator('.line').first()).toContainText(/4\.000\s*5\.000\s*（4\.000）\s*（5\.000）/)
  await expect(document.text('数量合计：6.000')).toBeVisible()
  await document.button('保存').click()
  await document.confirm()
  await expect(page.getByText('保存成功')).toBeVisible()

  // if the user adds costs afterwards, they must save again before they can accept the delivery
  await document.back()
  await page.getByText('相关费用').locator('..').getByRole('button').click()
  await page.getByLabel('运输费').fill('12.5')
  await document.button('确定').click()
  await document.button(/下一步/).click()
  await expect(document.button('验收')).toBeDisabled()
  await document.button('保存').click()
  await document.confirm()
  await document.button('验收').click()
  await document.confirm()
  await expect(page.getByText('验收成功')).toBeVisible()
  await document.back()
  await expect(document.text('（已验收）')).toBeVisible()
  await document.back()
  await expect(document.text('6.000 （')).toBeVisible()
})

test('a centre takes back the products that a store has asked to return', async ({ page, office }) => {
  const voucher = { ...store, warehouseId: '1114' }
  await office('document', { voucherType: 'SL_REFUND_APPLY', voucher, details: [biscuits] })
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.create('配退管理')
  await page.getByText('点击选择退货申请单').click()
  await document.sheet('选择单据').getByRole('checkbox').first().click()
  await document.button('确定').click()
  await document.pick('配送仓库', '选择仓库', '周转仓', true)
  await document.pick('经手人', '选择经手人', /\(/)
  await document.button(/下一步/).click()
  await page.locator('.line').first().click()
  await document.chooseBatch('设定配送数量')
  await document.type('2')
  await document.enter()
  for (const location of ['A1', 'A2']) {
    await expect(
      document
        .sheet('选择库位')
        .getByRole('textbox')
        .nth(location === 'A1' ? 0 : 1),
    ).toBeFocused()
    await page.keyboard.type(location)
    await page.keyboard.press('Enter')
  }
  await expect(document.text('退货数量合计：2.000')).toBeVisible()
  await document.save()
  await document.button('审核单据').click()
  await document.confirm()
  await document.confirm()
  await expect(document.text('保存单据')).toBeHidden()
  await document.reopen()
  await expect(document.text(/门店库位：.*A2/)).toBeVisible()
})
