import { DocumentSteps } from './document'
import { expect, signIn, test } from './office'

test("a settlement of a customer's unpaid documents is saved and approved; the feature can only be opened by its address", async ({
  page,
  office,
}) => {
  const voucher = { merchantId: '111', customerId: '5001', customerName: '人民路饭店', state: 'AUDIT' }
  const details = [{ goodsItemId: '1041', count: 2, price: 30 }]
  await office('document', { voucherType: 'SL_WHOLESALE_SALE', voucher, details })
  await signIn(page, 'lin', '#/pages/wholeaseManagement/clienteleSettle/index')
  const document = new DocumentSteps(page)
  const { button, sheet, text } = document
  await button('新建单据').click()
  await document.pick('组织机构', '选择组织机构', '人民路店')
  await document.pick('客户', '选择客户', '人民路饭店')
  await document.pick('付款方式', '选择支付方式', '现金')
  await button('下一步：录入单据明细').click()

  await page.getByText('销售单', { exact: true }).first().click()
  await document.type('1')
  await sheet('设定结算金额').getByText('本次优惠金额').click()
  await document.type('0.5')
  await document.enter()
  await button('保存单据').click()
  await expect(button('审核单据')).toHaveAttribute('aria-disabled', 'false')
  await button('审核单据').click()
  await expect(text('保存单据')).toBeHidden()
  await expect(text('0.50')).toBeVisible()

  await document.back()
  await document.back()
  await expect(text('已审核')).toBeVisible()
  await button('查看').first().click()
  await button('查看单据明细').click()
  await expect(text('0.50')).toBeVisible()
})
