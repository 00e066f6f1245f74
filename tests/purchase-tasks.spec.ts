import { DocumentSteps } from './document'
import { expect, signIn, test, waitForDraft, waitUntilFullyVisible } from './office'

test('a buyer completes a purchase task and buys another product, and the warehouse receives the products', async ({
  page,
  office,
}) => {
  const { no } = (await office('document', {
    voucherType: 'SL_PURCHASE_TASK',
    voucher: {
      ...{ state: 'AUDIT', handleState: 'NO', buyerId: '3001', purchaseId: '3001' },
      ...{ merchantId: '101', warehouseId: '1014' },
    },
    details: [
      { goodsItemId: '1172', spell: 'jfpt', hasWeigh: 1, unit: 'kg', adviceCount: 20 },
      { goodsItemId: '1043', spell: 'sdbg', hasWeigh: 0, unit: '盒', adviceCount: 6 },
    ],
  })) as { no: string }
  await signIn(page)
  const task = new DocumentSteps(page)
  const { button, text, sheet } = task
  await button('采购任务').last().click()
  await page.getByRole('article').filter({ hasText: no }).getByRole('button', { name: '开始采购' }).click()
  await expect(button('正在采购')).toBeVisible()

  await text('巨峰葡萄').click()
  const popup = sheet('设定采购数量')
  await popup.getByRole('button', { name: 'kg', exact: true }).click()
  await sheet('选择商品').getByText('3号筐（003）').click()
  await task.type('2')
  // the price is also visible on a tablet in landscape and on a short phone
  for (const [width, height] of [
    [1024, 768],
    [360, 640],
  ] as const) {
    await page.setViewportSize({ width, height })
    await waitUntilFullyVisible(popup.getByRole('button', { name: '每（3号筐）单价' }))
  }
  // the gross weight is missing, so the keypad moves to its field
  await task.enter()
  await expect(text('皮重不得大于毛重')).toBeVisible()
  await task.type('11.5')
  await popup.getByText('每（3号筐）单价').click()
  await task.type('80')
  await task.enter()
  await expect(text('采购净重：20.000')).toBeVisible()

  await button('选择商品').click()
  await sheet('选择商品').getByText('云杉优选苏打饼干').first().click()
  await task.type('2')
  // after the user has visited the remark, the next digit replaces the quantity
  await popup.getByLabel('备注').click()
  await page.keyboard.press('Enter')
  await expect(page.getByLabel('请输入商品简码搜索')).toBeFocused()
  await task.type('4')
  // if the user closes the popup while the remark has the focus, the focus returns to the scan field
  await popup.getByLabel('备注').click()
  await task.enter()
  await expect(page.getByLabel('请输入商品简码搜索')).toBeFocused()
  await expect(text('数量合计：3')).toBeVisible()
  await expect(text('采购数量：4.000')).toBeVisible()

  await waitForDraft(page, /"lines":3/)
  await signIn(page)
  await button('采购任务').last().click()
  await button('继续').click()
  await expect(text('采购净重：20.000')).toBeVisible()
  // before the task's state changes, the app saves the unsaved changes
  await button('正在采购').click()
  await sheet('选择采购状态').getByText('采购完成').click()
  await task.confirm()
  await expect(sheet('选择采购状态')).toBeHidden()
  await expect(button('采购完成')).toBeVisible()
  await task.back()
  await expect(button('继续')).toBeHidden()
  await task.back()

  await task.create('采购任务验收')
  await text('点击选择采购任务单').click()
  await sheet('选择单据').getByText(no).click()
  await sheet('选择单据').getByRole('button', { name: '确定' }).click()
  await expect(text('城北配送中心')).toBeVisible()
  await task.pick('经手人', '选择经手人', /陈文静/)
  await button('下一步：录入单据明细').click()
  await expect(text('共 3 条商品')).toBeVisible()
  await task.scan('100132')
  await task.type('2')
  await task.enter()
  await sheet('选择库位').getByRole('button', { name: '确定' }).click()
  await expect(text('验收金额：160.00')).toBeVisible()
  await task.save()
  // the biscuits were bought, but not received: the app asks, because they can't be received after the approval
  await button('审核单据').click()
  await sheet('以下1个商品的验收数量为0').getByRole('button', { name: '确定' }).click()
  await task.confirm()
  await expect(text('保存单据')).toBeHidden()
  await task.reopen()
  await expect(text('验收金额：160.00')).toBeVisible()
})
