import { getToday } from '../src/common/date-helper'
import { DocumentSteps } from './document'
import { expect, signIn, test } from './office'

const BISCUIT = '6901100000027'
const BISCUITS_BOX = '1690100000018'

for (const [word, note] of [
  ['直配', '送货信息'],
  ['直退', '取货信息'],
] as const) {
  test(`${word}: products move from a batch at one location to another location, without a request from a store`, async ({
    page,
    office,
  }) => {
    await signIn(page)
    const document = new DocumentSteps(page)
    await document.create(`${word}管理`)
    await document.pick('配送中心', '选择配送中心', '城北配送中心')
    await document.pick('配送仓库', '选择仓库', '周转仓', true)
    await document.pick(`${word}门店`, `选择${word}门店`, '和平街店')
    await expect(page.getByText('该门店未设置配送方案')).toBeVisible()
    await document.pick(`${word}门店`, `选择${word}门店`, '人民路店')
    await document.pick(`${word}仓库`, '选择仓库', '周转仓', true)
    await document.pick('经手人', '选择经手人', /\(/)
    await page.getByLabel(note).fill('三号门')
    if (word === '直配') {
      await document.button('0.00').click()
      await page.getByLabel('运输费').fill('12.5')
      await document.button('确定').click()
    }
    await document.button(/下一步/).click()

    await document.scan(BISCUIT)
    await document.type('99')
    await document.chooseBatch(`设定${word}数量`)
    await document.enter()
    await expect(page.getByText(`${word}数量不能大于批次库存`)).toBeVisible()
    // the popup shows the batch's production date
    await expect(document.sheet(`设定${word}数量`)).toContainText(/生产日期：\d/)
    await document.type('3')
    await document.enter()
    // A scanner doesn't wait for responses. The first two codes are the locations in both warehouses, the third one is a product.
    await office('on', { path: 'getGoodsStorageSpaces', delay: 500, times: 2 })
    const places = document.sheet('选择库位').getByRole('textbox')
    for (const place of [1, 0]) await places.nth(place).fill('')
    const from = word === '直退' ? 'A2' : 'A1'
    for (const [at, code] of [from, 'A2', '4006381333931'].entries()) {
      await page.keyboard.type(code)
      await page.keyboard.press('Enter')
      if (word === '直配' || at > 0) continue
      // for a return (直退), the user waits between the locations, which have the same name in both warehouses
      await expect(places.first()).toHaveValue(from)
      await page.waitForTimeout(800)
    }
    await expect(page.getByText('未查询到商品：4006381333931')).toBeVisible()
    await expect(document.text('数量：3.000')).toBeVisible()
    await document.save()
    await document.approve()
    await document.reopen()
    await expect(document.text(new RegExp(`配送库位：.*${from}`))).toBeVisible()
    await expect(document.text(/门店库位：.*A2/)).toBeVisible()
    await document.back()
    await expect(document.text('三号门')).toBeVisible()
    if (word === '直配') await expect(document.text('12.50')).toBeVisible()
  })
}

test('a centre orders products for a store from a supplier, at the chosen kind of price, and the store can receive them', async ({
  page,
}) => {
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.create('供配订货')
  await document.pick('配送中心', '选择配送中心', '城北配送中心')
  await document.pick('订货机构', '选择组织机构', '人民路店')
  await document.pick('订货仓库', '选择仓库', '门店仓')
  await document.pick('供应商', '选择供应商', '云岭食品')
  await document.pick('经手人', '选择经手人', '陈文静')
  await document.button(/下一步/).click()
  await document.scan(BISCUITS_BOX)
  await document.type('2')
  await document.enter()
  await expect(document.text('96.3')).toBeVisible()

  await document.back()
  await document.button('库存成本均价').click()
  await document.sheet('选择采购单价').getByText('供应商约定价').click()
  await expect(page.getByText('切换后是否改变已选择商品的订货单价为供应商约定价?')).toBeVisible()
  await document.confirm()
  await document.button(/下一步/).click()
  await expect(document.text('195.56')).toBeVisible()
  await document.save()
  await document.approve()
  await document.back()
  const number = (await document.text(/^GD\d{8,}$/).textContent()) ?? ''
  await document.back()
  await expect(document.text('未使用')).toBeVisible()
  await document.back()

  await document.create('供配入库')
  await page.getByText('点击选择订货单').click()
  await document.sheet('选择单据').getByText(number).click()
  await document.button('确定').click()
  await expect(document.text('云岭食品有限公司')).toBeVisible()
})

test("a centre handles the stores' requests for deliveries and returns, each of them once", async ({
  page,
  office,
}) => {
  const store = { centreId: '101', merchantId: '111', warehouseId: '1111', state: 'AUDIT', hasNoDelivery: true }
  const voucher = { ...store, operatorTime: `${getToday()} 23:59:58`, checkTime: `${getToday()} 23:59:58` }
  for (const voucherType of ['SL_REQUIRE_APPLY', 'SL_REFUND_APPLY']) {
    await office('document', { voucherType, voucher, details: [{ goodsItemId: '1053', count: 3 }] })
  }
  await signIn(page)
  const document = new DocumentSteps(page)
  for (const [menu, title] of [
    ['要货申请处理', '配送单'],
    ['退货申请处理', '配退单'],
  ] as const) {
    await page.getByRole('button', { name: menu, exact: true }).last().click()
    await document.button('处理').first().click()
    await expect(page.getByText(title, { exact: true }).last()).toBeVisible()
    await document.pick('配送仓库', '选择仓库', '中心仓', menu === '退货申请处理')
    await document.pick('经手人', '选择经手人', /\(/)
    await document.button(/下一步/).click()
    await document.save()
    await document.back()
    await document.back()
    await document.confirm()
    // the request can't be handled again
    const first = page.getByRole('article').filter({ visible: true }).first()
    await expect(first.getByRole('button', { name: '查看' })).toBeVisible()
    await expect(first.getByRole('button', { name: '处理' })).toHaveCount(0)
    await document.back()
  }
})
