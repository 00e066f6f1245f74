import { expect, test, waitForDraft } from './office'
import { connectPrinter, getPrintedText } from './printer'

test("a printer is connected once, and prints a document's price tags while the user goes on working", async ({
  page,
}) => {
  const document = await connectPrinter(page)
  const { button, sheet, text } = document
  await document.back()

  await button('功能').click()
  await document.create('价签打印')
  await page.getByLabel('单据标题').fill('周末价签')
  await document.pick('组织机构', '选择组织机构', '人民路店')
  await document.pick('经手人', '选择经手人', '陈文静')
  await button(/下一步/).click()
  for (const code of ['100001', '100003']) {
    await document.scan(code)
    await document.enter()
  }
  await button('打印').click()
  await sheet('请选择打印模板').getByText('货架价签').click()
  await expect(text('正在打印 0/2')).toBeVisible()
  // an impatient second tap doesn't print the tags again
  await sheet('请选择打印模板').getByText('货架价签').click({ force: true })
  await button('关闭').click()
  await button('保存').click()
  await expect(page.getByText('保存成功')).toBeVisible()
  await expect(page.getByText('打印完成')).toBeVisible()
  const tags = await getPrintedText(page)
  expect(tags.match(/"TSS24.BF2",0,1,1,".*"/g)).toEqual([
    '"TSS24.BF2",0,1,1,"云杉优选苏打饼干"',
    '"TSS24.BF2",0,1,1,"5.70"',
    '"TSS24.BF2",0,1,1,"云杉优选苏打饼干"',
    '"TSS24.BF2",0,1,1,"10.80"',
  ])
  expect(tags.split('PRINT 1,1\r\n')).toHaveLength(3)

  // The app asks before it disconnects the printer. When the user returns from the printer settings, the scan field has the focus.
  const link = button('蓝牙打印机')
  await link.click()
  await document.confirm()
  await expect(link).not.toHaveClass(/linked/)
  await link.click()
  await document.confirm()
  await expect(text('打印设置')).toBeVisible()
  await document.back()
  await document.scan('100005')
  await expect(sheet('设定打印数量')).toBeVisible()
})

test('a label template is arranged by dragging, printed as a test, saved and made the default', async ({ page }) => {
  // before version 85, Chrome only has the method `writeValue`
  const { button, sheet } = await connectPrinter(page, 'writeValue')
  const finger = await page.context().newCDPSession(page)
  /** Drags the label's element with this text. The distances are in the label's own pixels: the screen shows the label enlarged. */
  async function drag(text: string, right: number, down: number): Promise<void> {
    const element = page.locator('svg text', { hasText: text })
    const box = await element.boundingBox()
    const scale = await element.evaluate((text: SVGTextElement) => text.getScreenCTM()!.a)
    expect(scale).toBeGreaterThan(1)
    const at = (part: number) => [{ x: box!.x + 5 + scale * right * part, y: box!.y + 5 + scale * down * part }]
    await finger.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: at(0) })
    for (const part of [0.5, 1]) {
      await finger.send('Input.dispatchTouchEvent', { type: 'touchMove', touchPoints: at(part) })
    }
    await finger.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
  }

  await button('要货分拣模板').click()
  await expect(page.getByText('暂无数据')).toBeVisible()
  await button('添加打印模板').click()
  await button('条码').click({ trial: true })
  const shield = await page.locator('.shield:not(.up)').evaluateHandle(element => {
    const raised: unknown[] = []
    new MutationObserver(changes => raised.push(changes)).observe(element, { attributeFilter: ['class'] })
    return raised
  })
  await button('条码').click()
  // the list under this screen now offers the draft, but this must not block taps on this screen
  await waitForDraft(page, /条码/)
  expect(await shield.evaluate(raised => raised.length)).toBe(0)
  await drag('6901234567892', 0, 40)
  await expect(page.getByText('x:0.00mm,y:10.58mm')).toBeVisible()
  await button('条码属性').click()
  await sheet('条码设置').getByRole('radio', { name: '条码' }).click()
  await button('确定').click()
  await button('名称').click()
  await button('打印测试').dblclick()
  await expect(page.getByText('打印完成')).toBeVisible()
  await expect(page.getByText('正在打印')).toHaveCount(0)
  expect((await getPrintedText(page)).split('\r\n').slice(0, -1)).toEqual([
    ...['SIZE 74mm,42mm', 'GAP 2mm,0mm', 'DIRECTION 0', 'CLS'],
    'BARCODE 15.98,100.56,"EAN128",119.88,1,0,1,2,"6901234567892"',
    'TEXT 15.98,15.98,"TSS24.BF2",0,1,1,"样品炸酱面180g*50"',
    'PRINT 1,1',
  ])

  await waitForDraft(page, /条码.*名称/)
  await button('保存').dblclick()
  await expect(page.getByText('保存成功')).toBeVisible()
  await button('返回').click()
  await button('设为默认').click()
  await page.getByRole('alertdialog').getByRole('button', { name: '确定' }).click()
  await expect(page.getByText('设置成功')).toBeVisible()
  await expect(button('设为默认')).toHaveCount(0)
  await button('编辑').click()
  await expect(page.locator('svg text')).toHaveText(['6901234567892', '样品炸酱面180g*50'])
})
