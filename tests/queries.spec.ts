import { DocumentSteps } from './document'
import { expect, signIn, test, waitUntilFullyVisible } from './office'

test("users find a product's stock and its locations in a warehouse by its name", async ({ page, office }) => {
  await signIn(page)
  const { back, button, sheet, text } = new DocumentSteps(page)
  const goods = page.getByPlaceholder('请输入商品信息')
  const cards = page.getByRole('article')
  await button('库存查询').last().click()
  await goods.fill('荧光笔')
  await goods.press('Enter')
  await expect(cards.first()).toContainText('荧光笔')
  const counts = await cards.locator('.count b').allTextContents()
  const sum = counts.reduce((total, count) => total + Number(count), 0)
  await expect(page.locator('.totals')).toContainText(`库存数量：${sum.toFixed(2)}`)
  // the next scan replaces the search text
  await page.keyboard.type('6901100000027')
  await page.keyboard.press('Enter')
  await expect(cards).toHaveCount(1)
  // if the response to a search doesn't arrive, the user can cancel the search and start it again
  await office('on', { path: 'stock/stocks', delay: 60_000 })
  await page.keyboard.press('Enter')
  await page.mouse.click(200, 700, { delay: 300 })
  await page.goBack()
  await expect(cards).toHaveCount(0)
  await page.keyboard.press('Enter')
  await expect(cards).toHaveCount(1, { timeout: 15_000 })
  // the next code replaces the last one, even if the user has tapped the field first
  await button('查询').click()
  await goods.click()
  await page.keyboard.type('6901100000065')
  await page.keyboard.press('Enter')
  await expect(cards).toContainText('100007')
  // but a half-typed word isn't replaced, neither after the user has returned to the app nor after a tap on the field
  await page.keyboard.type('荧光')
  await goods.dispatchEvent('focus')
  await page.keyboard.type('笔')
  await goods.click()
  await page.keyboard.type('芯')
  await expect(goods).toHaveValue('荧光笔芯')
  await back()

  await button('库位查询').click()
  await button('选择商品').click()
  // disabled products can't be chosen
  await expect(sheet('选择商品').locator('.choice:disabled')).not.toHaveCount(0)
  await sheet('选择商品').getByText('苏打饼干').first().click()
  await expect(text('请选择机构')).toBeVisible()
  await expect(cards).toHaveCount(0)
  await button('请选择查询机构').click()
  await sheet('选择机构').getByText('城北配送中心').click()
  await button('请选择查询仓库').click()
  await sheet('选择仓库').getByText('货架仓（固）').click()
  await goods.fill('荧光笔')
  await goods.press('Enter')
  await expect(cards.first()).toContainText(/库位名称：A\d+/)

  await page.getByRole('tab', { name: '根据库位查商品' }).click()
  await expect(cards.first()).toContainText(/商品名称：.*荧光笔/)
  await button('选择库位').click()
  await sheet('选择库位').getByText('A12', { exact: false }).click()
  await button('查询').click()
  await expect(cards.first()).toContainText(/商品条码：\d+/)
  await button('重置').click()
  await expect(cards).toHaveCount(0)
})

test('purchase prices and costs are hidden from users who may not see them', async ({ page }) => {
  await signIn(page, 'price')
  await page.getByRole('button', { name: '库存查询' }).last().click()
  await expect(page.getByRole('article').first()).toContainText('成本：--')
  await expect(page.locator('.totals')).toContainText('库存金额(含税)：--')
  const { back, button, sheet, text } = new DocumentSteps(page)
  await back()
  await button('商品档案').last().click()
  await button(/（100001）/).click()
  await button('详情').click()
  await expect(page.locator('[data-field=purchasePrice]')).toHaveText('进货价--')
  await back()
  await back()
  await button('采购入库').last().click()
  await expect(page.getByRole('article').first()).toContainText('/ --')
  await button('新建单据').click()
  await text('点击选择订货单').click()
  await expect(sheet('选择单据').getByRole('listitem').first()).toContainText('/ --')
})

test('scanning a product shows its details, and the search field of a picker keeps the typed text', async ({
  page,
  office,
}) => {
  await signIn(page)
  const { button, sheet, text } = new DocumentSteps(page)
  const name = page.locator('.goods h2')
  const scan = async (code: string) => {
    await expect(page.getByLabel('请输入商品编号或条码')).toBeFocused()
    await page.keyboard.type(code)
    await page.keyboard.press('Enter')
  }
  await button('商品详情').click()
  await scan('6901100000027')
  await expect(name).toContainText('100003')
  await page.getByRole('button', { name: /^人民路店/ }).click()
  await expect(text('零售价：')).toBeVisible()

  // the next tab starts with its first row, no matter how far the user has scrolled in the previous tab
  const stock = page.getByRole('tab', { name: '库存信息' })
  await page.getByRole('article').last().scrollIntoViewIfNeeded()
  const top = (await stock.boundingBox())!.y
  await stock.click()
  await expect(page.getByRole('article').first()).toContainText('门店仓')
  expect((await stock.boundingBox())!.y).toBeCloseTo(top, -1)
  await waitUntilFullyVisible(page.getByRole('article').first())

  await button('请选择机构门店').click()
  const search = sheet('选择机构').getByRole('searchbox')
  await search.click()
  await page.keyboard.type('解放路店', { delay: 60 })
  await expect(search).toHaveValue('解放路店')
  await page.keyboard.press('Enter')
  await sheet('选择机构').getByText('解放路店').first().click()
  await button('查询').click()
  await expect(page.getByRole('article').first()).toContainText('解放路店')

  // if the response is lost, the code stays in the field, so that the user can try again. The next scan replaces it.
  await office('on', { path: 'selectGoods', refuse: true })
  await scan('100001')
  await expect(page.getByLabel('请输入商品编号或条码')).toHaveValue('100001')
  await scan('100005')
  await expect(name).toContainText('100005')
  await expect(page.getByRole('article').first()).toContainText('解放路店')
})

test('many barcodes and large amounts stay readable on a small phone', async ({ page, office }) => {
  await page.setViewportSize({ width: 360, height: 640 })
  await signIn(page)
  const code = '6901100000027,6901100000110,6901100000127,6901100000134'
  const content = { goods: { code } }
  await office('on', { path: 'getGoodsDetail', merge: true, reply: { content } })
  const count = 1234567.89
  await office('on', {
    path: 'getGoodsStockInfo',
    reply: { status: 2000, content: [{ merchantName: '店', dhCount: count }] },
  })
  await page.getByRole('button', { name: '商品详情' }).last().click()
  await expect(page.getByLabel('请输入商品编号或条码')).toBeFocused()
  await page.keyboard.type('100003')
  await page.keyboard.press('Enter')
  await page.getByRole('tab', { name: '库存信息' }).click()

  const figure = page.getByText('1234567.89')
  const countLines = ({ firstChild }: Node) => {
    const range = document.createRange()
    range.selectNode(firstChild!)
    return range.getClientRects().length
  }
  await expect.poll(() => figure.evaluate(countLines)).toBe(1)
  const hidden = await page
    .getByText(code.replace(/,/g, ', '))
    .evaluate(text => text.closest('.body')!.scrollWidth - innerWidth)
  expect(hidden).toBe(0)
})

test('a thousand stores of a product are only rendered as the user scrolls to them, even on a large screen', async ({
  page,
  office,
}) => {
  await page.setViewportSize({ width: 2560, height: 1440 })
  await signIn(page)
  const extendList = Array.from({ length: 1000 }, (_, at) => ({ merchantName: `店${at}`, price: at }))
  await office('on', { path: 'getGoodsDetail', merge: true, reply: { content: { extendList } } })
  await page.getByRole('button', { name: '商品详情' }).last().click()
  await expect(page.getByLabel('请输入商品编号或条码')).toBeFocused()
  await page.keyboard.type('100003')
  await page.keyboard.press('Enter')
  const stores = page.getByRole('article')
  await expect(stores.first()).toContainText('店0')
  expect(await stores.count()).toBeLessThan(1000)
  const goDown = async () => {
    await stores.last().scrollIntoViewIfNeeded()
    return stores.count()
  }
  await expect.poll(goDown).toBe(1000)
  await stores
    .last()
    .getByRole('button', { name: /^店999/ })
    .click()
  await expect(stores.last()).toContainText('最低售价')

  // in the next tab, only the first rows are rendered again
  const content = extendList.map(({ price }) => ({ merchantName: `仓${price}` }))
  await office('on', { path: 'getGoodsStockInfo', merge: true, reply: { content } })
  await page.getByRole('tab', { name: '库存信息' }).click()
  await expect(stores.first()).toContainText('仓0')
  expect(await stores.count()).toBeLessThan(1000)
})

test('long amounts next to each other are fully visible on a phone in landscape', async ({ page, office }) => {
  const details = [{ goodsItemId: '1041', count: 12490, price: 98.8468, amount: 1234596.53 }]
  const header = { merchantId: '111', warehouseId: '1111', supplierId: '2001', purchaseId: '3001' }
  await office('document', { voucherType: 'SL_PURCHASE_ORDER', voucher: { ...header, no: 'LONG-1' }, details })
  const task = { state: 'AUDIT', handleState: 'PICKING', buyerId: '3001', merchantId: '101', warehouseId: '1014' }
  await office('document', { voucherType: 'SL_PURCHASE_TASK', voucher: { ...task, no: 'LONG-2' }, details })
  await page.setViewportSize({ width: 568, height: 320 })
  await signIn(page)
  const document = new DocumentSteps(page)
  const { button, sheet } = document
  const amount = page.getByText('1234596.53', { exact: true }).filter({ visible: true })
  /** Returns how many pixels the amount extends beyond its container. */
  const measureOverflow = () =>
    amount.last().evaluate(figure => {
      const [own, room] = [figure, figure.parentElement!].map(element => element.getBoundingClientRect())
      return Math.round(Math.max(room!.left - own!.left, own!.right - room!.right))
    })

  await button('采购订货').last().click()
  await page.getByRole('article').filter({ hasText: 'LONG-1' }).getByRole('button', { name: '编辑' }).click()
  await button(/下一步/).click()
  await amount.first().click()
  await expect(sheet('设定订货商品')).toBeVisible()
  expect(await measureOverflow()).toBeLessThanOrEqual(0)
  // the end of a long amount stays visible while it is typed
  await sheet('设定订货商品').getByRole('button', { name: '金额小计' }).click()
  await document.type('1234567.89')
  await waitUntilFullyVisible(page.locator('.caret'))

  await signIn(page)
  await button('采购任务').last().click()
  await page.getByRole('article').filter({ hasText: 'LONG-2' }).getByRole('button').last().click()
  await expect(amount).toBeVisible()
  expect(await measureOverflow()).toBeLessThanOrEqual(0)
})

test.describe('on a phone that enlarges its texts', () => {
  // without `isMobile`, the browser ignores `text-size-adjust`
  test.use({ isMobile: true, viewport: { width: 360, height: 760 } })

  test("the icons for a product's permissions and long amounts aren't cut off", async ({ page }) => {
    await signIn(page)
    await page.addStyleTag({ content: ':root:root body { -webkit-text-size-adjust: 150% }' })
    const { back, button } = new DocumentSteps(page)
    await button('商品详情').last().click()
    await expect(page.getByLabel('请输入商品编号或条码')).toBeFocused()
    await page.keyboard.type('100003')
    await page.keyboard.press('Enter')
    const marks = page.locator('.flags').getByRole('img')
    await expect(marks).toHaveCount(11)
    const hidden = await marks.evaluateAll(all => all.map(mark => mark.scrollWidth - mark.clientWidth))
    expect(Math.max(...hidden)).toBe(0)
    await back()

    await button('采购入库').last().click()
    await button('新建单据').click()
    await page.getByText('相关费用').locator('..').getByRole('button').click()
    const cost = page.getByLabel('运输费')
    await cost.fill('1234567.89')
    expect(await cost.evaluate(input => input.scrollWidth - input.clientWidth)).toBeLessThan(2)
  })
})
