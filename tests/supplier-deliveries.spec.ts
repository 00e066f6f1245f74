import { DocumentSteps } from './document'
import { expect, signIn, test } from './office'

test('a store receives the products that its distribution centre has ordered from a supplier, and returns some of them', async ({
  page,
  office,
}) => {
  const voucher = { supplierId: '2003', centreId: '101', merchantId: '111', warehouseId: '1114', state: 'AUDIT' }
  const details = [
    { goodsItemId: '1043', count: 10, price: 4 },
    { goodsItemId: '1051', count: 5, price: 4 },
  ]
  await office('document', { voucherType: 'SL_SUPPLIER_DELIVER_PURCHASE', voucher, details })
  await signIn(page)
  const document = new DocumentSteps(page)
  const chooseSourceDocument = async (row: string) => {
    await page.getByText(`点击选择${row}`).click()
    await page.getByRole('checkbox').first().click()
    await document.button('确定').click()
    await expect(document.text('周转仓（动）')).toBeVisible()
    await document.pick('经手人', '选择经手人', '陈文静')
  }

  await document.create('供配入库')
  await chooseSourceDocument('订货单')
  await document.button('0.00').click()
  await page.getByLabel('运输费').fill('12.5')
  await document.button('确定').click()
  await document.button(/下一步/).click()
  await document.scan('100003')
  const popup = document.sheet('设定入库数量')
  await document.type('8')
  await document.enter()
  await expect(page.getByText('请选择生产日期').last()).toBeVisible()
  await popup.getByText('请选择生产日期').click()
  await document.sheet('生产日期').getByRole('button', { name: '确定' }).click()
  await document.enter()
  await document.sheet('选择库位').getByRole('button', { name: '确定' }).click()
  await expect(document.text('数量：8.000')).toBeVisible()
  const amount = await page.getByText(/^金额：/).textContent()
  await document.save()
  // a saved document keeps the lines of products that haven't arrived, because these may still arrive before the approval
  for (const answer of ['取消', '确定']) {
    await expect(document.text('共 2 条商品')).toBeVisible()
    await document.button('审核单据').click()
    await document.sheet('以下1个商品的采购数量为0').getByRole('button', { name: '确定' }).click()
    await document.confirm()
    const last = page.getByRole('alertdialog').filter({ hasText: '单据审核后不可编辑' })
    await last.getByRole('button', { name: answer }).click()
  }
  await expect(document.text('保存单据')).toBeHidden()
  await expect(document.text('共 1 条商品')).toBeVisible()
  await document.reopen()
  await expect(document.text(amount!)).toBeVisible()
  await document.back()
  await expect(document.text('12.50')).toBeVisible()
  await document.back()

  // the same order can't be received again
  await document.button('新建单据').click()
  await page.getByText('点击选择订货单').click()
  await page.getByRole('checkbox').first().click()
  await document.button('确定').click()
  await expect(page.getByText(/订货单【GD\d+】已入库/)).toBeVisible()
  await expect(page.getByText('点击选择供应商')).toBeVisible()
  await document.back()
  await document.confirm()
  await document.back()

  await document.create('供配退货')
  await chooseSourceDocument('入库单')
  await document.button(/下一步/).click()
  await document.text('8.000').click()
  const back = document.sheet('设定退货商品')
  await back.getByRole('button', { name: '退货数量' }).click()
  await document.type('9')
  await document.chooseBatch('设定退货商品')
  await document.enter()
  await document.sheet('选择库位').getByRole('button', { name: '确定' }).click()
  await document.save()
  await document.button('审核单据').click()
  await document.confirm()
  await expect(page.getByText(/退货数量大于入库数量/)).toBeVisible()

  await document.text('9.000').click()
  await back.getByRole('button', { name: '退货数量' }).click()
  await document.type('2')
  await document.enter()
  await document.sheet('选择库位').getByRole('button', { name: '确定' }).click()
  await document.save()
  await document.approve()
  await document.back()
  await document.back()
  await page.getByRole('button', { name: '查看' }).first().click()
  await document.button('单据明细').click()
  await expect(document.text('数量：2.000')).toBeVisible()
})
