import { DocumentSteps } from './document'
import { expect, signIn, test } from './office'

const BISCUIT = '6901100000027'
const BOX = '100002'

test('surplus: in the search dialog, a scan replaces the typed number, and the quantity of a box is entered in pieces', async ({
  page,
}) => {
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.create('报溢入库')
  await document.pick('报溢机构', '选择组织机构', '人民路店')
  await document.pick('报溢仓库', '选择仓库', '门店仓', true)
  await document.pick('经手人', '选择经手人', '陈文静')
  await document.button(/下一步/).click()

  await document.button('更多').click()
  await document.button('打开搜索').click()
  await document.button('搜索商品').click()
  await document.type('4040404')
  await document.enter()
  await expect(page.getByText('未查询到商品：4040404')).toBeVisible()
  // a scanned code replaces the typed one
  await document.type('404')
  await page.keyboard.type(BOX)
  await page.keyboard.press('Enter')
  const popup = document.sheet('设定报溢数量')
  await popup.getByRole('button', { name: '小单位数量' }).click()
  await document.type('36')
  await expect(popup.getByRole('button', { name: '报溢数量' })).toHaveText(/1\.500/)
  await document.enter()
  await expect(document.sheet('搜索商品')).toContainText('请输入商品编号或条码')
  await document.sheet('搜索商品').getByRole('button', { name: '关闭' }).click()
  await expect(page.getByText('数量：1.500')).toBeVisible()

  await document.save()
  await document.approve()
  await document.reopen()
  await expect(document.text('数量：1.500')).toBeVisible()
})

test("opening stock: the cost price is calculated from an amount, and the warehouse of a saved document can't be changed", async ({
  page,
}) => {
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.create('库存初始')
  await document.pick('初始机构', '选择组织机构', '人民路店')
  await document.pick('初始仓库', '选择仓库', '门店仓', true)
  await document.pick('初始类型', '选择初始类型', '人工盘点')
  await document.pick('经手人', '选择经手人', '陈文静')
  await document.button(/下一步/).click()

  await document.scan(BISCUIT)
  const popup = document.sheet('设置库存信息')
  await document.type('4')
  await popup.getByRole('button', { name: '金额小计' }).click()
  await document.button('清除').click()
  await document.type('10')
  await document.button('按金额计算单价').click()
  await expect(popup.getByRole('button', { name: '成本价' })).toHaveText(/2\.5000/)
  await popup.getByText('请选择生产日期').click()
  await document.sheet('生产日期').getByRole('button', { name: '确定' }).click()
  await document.enter()

  await document.save()
  await document.back()
  await expect(document.button('门店仓')).toBeDisabled()
  await document.button(/下一步/).click()
  await document.approve()
  await document.reopen()
  await expect(document.text('金额：10.00')).toBeVisible()
})

test("other stock-out: a warehouse with batches requires one for each line, and a line can't take more than the batch contains", async ({
  page,
}) => {
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.create('其他出库')
  await document.pick('出库机构', '选择组织机构', '人民路店')
  await document.pick('出库仓库', '选择仓库', '冷藏仓', true)
  await document.pick('经手人', '选择经手人', '陈文静')
  await document.button(/下一步/).click()

  await document.scan(BISCUIT)
  await document.type('13')
  await document.enter()
  await expect(page.getByText('请选择批次号')).toBeVisible()
  await document.chooseBatch('设定出库数量')
  await document.enter()
  await expect(page.getByText('出库数量不能大于批次库存数量')).toBeVisible()
  await document.button('清除').click()
  await document.type('12')
  await document.enter()

  await document.save()
  await document.approve()
  await document.reopen()
  await expect(document.text('库存：12.50')).toBeVisible()
})

test('saving scrolls to the line whose batch is missing', async ({ page, office }) => {
  const voucher = { no: 'QC-LONG', merchantId: '111', warehouseId: '1113', purchaseId: '3001', orderTime: '2026-12-01' }
  await office('document', { voucherType: 'SL_OTHER_OUT', voucher, lines: 60 })
  await signIn(page)
  const { button, text } = new DocumentSteps(page)
  await button('其他出库').last().click()
  await page.getByRole('article').filter({ hasText: 'QC-LONG' }).getByRole('button', { name: '编辑' }).click()
  await button(/下一步/).click()
  await text('第2号').hover()
  await page.mouse.wheel(0, 9999)
  await expect(text('第60号')).toBeInViewport()
  await button('保存单据').click()
  await expect(text('第2号')).toBeInViewport()
})

test('requisition for own use: a line needs a quantity', async ({ page }) => {
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.create('领用出库')
  await document.pick('领用机构', '选择组织机构', '人民路店')
  await document.pick('领用仓库', '选择仓库', '冷藏仓', true)
  await document.pick('经手人', '选择经手人', '陈文静')
  await document.button(/下一步/).click()

  await document.scan(BISCUIT)
  await document.chooseBatch('设定领取数量')
  await document.enter()
  await expect(page.getByText('领用数量不能为0!')).toBeVisible()
  await document.type('2')
  await document.enter()

  await document.save()
  await document.approve()
  await document.reopen()
  await expect(document.text('数量：2.000')).toBeVisible()
})

test('breakage: the user chooses batches and locations, and the approval offers to change the default prices', async ({
  page,
  office,
}) => {
  await office('settings', { voucherType: 'SL_BAO_SUN_OUT', settings: { storeInOrderChangePurchasePrice: 'true' } })
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.create('报损出库')
  await document.pick('报损机构', '选择组织机构', '人民路店')
  await document.pick('报损仓库', '选择仓库', '周转仓', true)
  await page.getByText('按仓库配置').click()
  await document.sheet('选择出库方式').getByText('按指定批次自由选择').click()
  await document.pick('经手人', '选择经手人', '陈文静')
  await document.button(/下一步/).click()

  const send = async (code: string) => {
    await page.keyboard.type(code)
    await page.keyboard.press('Enter')
  }
  const place = document.sheet('选择库位').getByLabel('库位')
  await document.scan(BISCUIT)
  await document.type('3')
  await document.chooseBatch('设定报损数量')
  await document.enter()
  await expect(place).toBeFocused()
  // The user forgets the location and scans the next product. This product waits, together with its quantity and location.
  await send('6901100000034')
  await expect(page.getByText('待录入：6901100000034')).toBeVisible()
  await page.keyboard.type('5', { delay: 400 })
  await send('A2')
  await place.click()
  await send('A1')
  await expect(document.sheet('设定报损数量')).toContainText('100004')
  await document.type('0')
  await document.chooseBatch('设定报损数量')
  await document.enter()
  await expect(document.text('库位：A2')).toBeVisible()
  await document.button('保存单据').click()
  await document.sheet('以下1个商品的报损数量为0').getByRole('button', { name: '确定' }).click()
  await document.confirm()
  await expect(page.getByText('保存成功')).toBeVisible()

  await office('task', { on: 'audit', polls: 0, code: 2 })
  await document.approve()
  await expect(page.getByText('是否将本次明细中的商品采购进价调整为默认进货价')).toBeVisible()
  await document.confirm()
  await expect(page.getByText('已调整1种商品的默认进货价')).toBeVisible()
  await document.reopen()
  await expect(document.text('库位：A1')).toBeVisible()
  await document.back()
  await expect(document.text('按指定批次自由选择')).toBeVisible()
})

test('stock adjustment: a feature without a menu entry is opened by its address', async ({ page }) => {
  await signIn(page, 'lin', '#/pages/stockManagament/stockAdjust/index')
  const document = new DocumentSteps(page)
  await document.button('新建单据').click()
  await document.pick('调整仓库', '选择仓库', '门店仓')
  await document.pick('调整类型', '选择调整类型', '盘亏出库')
  await document.pick('经手人', '选择经手人', '陈文静')
  await document.button(/下一步/).click()

  await document.scan(BISCUIT)
  await document.type('3')
  await document.enter()
  await document.button('保存单据').click()
  await document.approve()
  await document.reopen()
  await expect(document.text('数量合计：3.000')).toBeVisible()

  await document.back()
  await document.back()
  await document.button('更多条件').click()
  await document.button(/^请选择单据状态/).click()
  await document.sheet('选择状态').getByText('待审核').click()
  await document.button('查询').click()
  await expect(page.getByRole('article').first()).toContainText('待审核')
})
