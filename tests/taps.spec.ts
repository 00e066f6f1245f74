import { DocumentSteps } from './document'
import { expect, signIn, test, untilKept } from './office'

test('the second half of a double tap presses nothing that the first has brought up', async ({ page, office }) => {
  await office('settings', { voucherType: 'SL_OTHER_IN', settings: { voucherQualityPeriod: 'false' } })
  await office('document', {
    voucherType: 'SL_OTHER_IN',
    voucher: { merchantId: '111', warehouseId: '1111', purchaseId: '1', orderTime: '2026-12-01' },
    lines: 3,
  })
  await signIn(page)
  const document = new DocumentSteps(page)
  const { button, text } = document
  await button('其他入库').last().click()
  await button('编辑').first().click()
  // where the next screen saves the document
  await button(/下一步/).dblclick({ position: { x: 300, y: 20 } })
  await expect(text('共 3 条商品')).toBeVisible()
  // the hand that holds the phone touches its edge
  const bin = (await button(/^删除/).first().boundingBox())!
  expect(bin.x).toBeGreaterThanOrEqual(8)
  expect(bin.width).toBeGreaterThanOrEqual(44)
  await button(/^删除/).first().dblclick()
  await expect(text('共 2 条商品')).toBeVisible()

  await page.locator('.line').first().click()
  await document.type('7')
  await button('确认')
    .last()
    .dblclick({ position: { x: 40, y: 70 } })
  await expect(text('7.000')).toBeVisible()
  await expect(page.getByText('保存成功')).toHaveCount(0)
  await expect(button('审核单据')).toHaveAttribute('aria-disabled', 'true')
  // nor does it ask anything once it takes taps
  await expect(page.locator('.shield.up')).toHaveCount(0)
  await button('审核单据').click({ force: true })
  await expect(page.getByText('请先保存单据')).toBeVisible()

  // the popup opens again for who means it
  await page.locator('.line').nth(1).click()
  // a fast typist has the next finger down before the last one is up
  for (const event of ['pointerdown', 'pointerup']) {
    for (const [pointerId, key] of [button('1'), button('2')].entries()) {
      await key.last().dispatchEvent(event, { pointerId })
    }
  }
  await document.enter()
  await expect(text('12.000')).toBeVisible()
  // two fingers, or a thumb in a glove, store a scanned line once
  await document.scan('100003')
  await document.type('5')
  const enter = (await button('确认').last().boundingBox())!
  await expect(page.locator('.shield.up')).toHaveCount(0)
  const touch = await page.context().newCDPSession(page)
  const fingers = (type: string, count: number) => {
    const touchPoints = Array.from({ length: count }, (_, id) => ({ id, x: enter.x + 20 + 20 * id, y: enter.y + 20 }))
    return touch.send('Input.dispatchTouchEvent', { type, touchPoints } as never)
  }
  await fingers('touchStart', 1)
  await fingers('touchStart', 2)
  await fingers('touchEnd', 0)
  await expect(text('共 3 条商品')).toBeVisible()

  // a practised user goes on typing right after his answer: only where he has tapped a second tap does nothing,
  // also where a notch moves the app aside
  await touch.send('Emulation.setSafeAreaInsetsOverride', { insets: { left: 60 } })
  await document.scan('100003')
  const sure = page.getByRole('alertdialog').getByRole('button', { name: '确定' })
  await sure.click({ trial: true })
  const keys = await sure.evaluateHandle(tapOn)
  expect(await keys.evaluate(({ done }) => done)).toEqual(['shield', '2'])
  await document.type('8')
  await document.enter()
  await expect(text('28.000')).toBeVisible()

  // what is typed goes where the user has tapped, although the lines wait for a scanner
  await button('选择商品').click()
  const search = page.getByRole('dialog').getByRole('searchbox')
  await search.click()
  await page.keyboard.type('牛奶')
  await expect(search).toHaveValue('牛奶')
})

test('who takes a call goes on with the figure that he has begun', async ({ page }) => {
  await signIn(page, 'lin', '#/pages/pagesMemberCard/memberCard/index')
  await page.getByRole('button', { name: '添加会员' }).click()
  const amount = page.getByLabel('充值金额')
  await amount.tap()
  await page.keyboard.type('12', { delay: 100 })
  await page.evaluate(loseWindow)
  await page.keyboard.type('.50', { delay: 100 })
  await expect(amount).toHaveValue('12.50')
})

test('a question that comes by itself is read before the place of the last tap takes another', async ({
  page,
  office,
}) => {
  const voucher = { merchantId: '111', warehouseId: '1111', purchaseId: '1', orderTime: '2026-12-01' }
  const { id } = (await office('document', { voucherType: 'SL_OTHER_IN', voucher, lines: 3 })) as { id: string }
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.button('其他入库').last().click()
  await document.button('编辑').first().click()
  await document.button(/下一步/).click()
  await document.button(/^删除/).first().click()
  await untilKept(page, /"lines":2/)

  await signIn(page)
  await document.button('其他入库').last().click()
  const reply = { content: { voucher: { remark: '加急' } } }
  await office('on', { method: 'GET', path: `${id}/update`, merge: true, times: 9, reply, delay: 150 })
  await expect(document.button('继续')).toBeVisible()
  const edit = document.button('编辑').first()
  await edit.tap({ trial: true })
  const { x, y, width, height } = (await edit.boundingBox())!
  const under = () =>
    page.evaluate(([x, y]) => window.document.elementFromPoint(x!, y!)!.className, [x + width / 2, y + height / 2])
  await edit.tap()
  // an impatient second one counts for nothing
  await page.waitForTimeout(300)
  await page.touchscreen.tap(x + width / 2, y + height / 2)
  await expect(page.getByText(/单据在上次保存后有变动/)).toBeVisible()
  await page.waitForTimeout(500)
  expect(await under()).toContain('shield')
  await page.getByRole('button', { name: '取消' }).click()
  await expect(page.getByText(/单据在上次保存后有变动/)).toBeHidden()

  // but who has only looked, and presses the back key, knows what he is asked
  await document.back()
  await document.confirm()
  await edit.tap()
  await expect(document.button(/下一步/)).toBeEnabled()
  await expect(page.locator('.mask, .shield.up')).toHaveCount(0)
  await page.goBack()
  await expect(page.getByText(/是否确认返回/)).toBeVisible()
  await page.waitForTimeout(500)
  expect(await under()).not.toContain('shield')
})

test('what lies beneath a dialog takes no press and no key, but the codes of a scanner', async ({ page, office }) => {
  await office('settings', { voucherType: 'SL_OTHER_IN', settings: { voucherQualityPeriod: 'false' } })
  await office('document', {
    voucherType: 'SL_OTHER_IN',
    voucher: { merchantId: '111', warehouseId: '1111', purchaseId: '1', orderTime: '2026-12-01' },
    lines: 1,
  })
  await signIn(page)
  const document = new DocumentSteps(page)
  const { button, sheet, text } = document
  const close = (title: string) => sheet(title).getByRole('button', { name: '关闭' }).click()
  async function tab(times: number) {
    for (let at = 0; at < times; at++) {
      await page.keyboard.press('Tab')
      expect(await page.evaluate(pressBeneath)).toBe('')
    }
  }

  await button('其他入库').last().click()
  await button(/^日期/).click()
  await expect(sheet('选择日期')).toBeVisible()
  await tab(3)
  await button('自定义').click()
  await sheet('选择日期').locator('.range button').first().click()
  await expect(sheet('开始日期')).toBeVisible()
  await tab(20)
  // what stands in the middle is still what is chosen
  const years = sheet('开始日期').locator('.van-picker-column').first()
  await expect.poll(() => years.evaluate(({ scrollTop }) => scrollTop)).toBe(0)
  await close('开始日期')
  await close('选择日期')

  await button('编辑').first().click()
  await button(/下一步/).click()
  await document.scan('100003')
  await document.type('12')
  // the browser's own, and no figure
  await page.keyboard.press('Control+0')
  await page.evaluate(pressBeneath)
  await document.scan('100002')
  await document.enter()
  await expect(text('12.000')).toBeVisible()
  await expect(sheet('设定入库数量')).toContainText('100002')
  await document.type('3')
  await document.enter()
  await expect(text('共 3 条商品')).toBeVisible()
  await expect(page.getByText('保存成功')).toHaveCount(0)

  // nor does it beneath a wait
  await office('on', { path: '/.*/', delay: 1000 })
  await button('保存单据').click()
  await page.evaluate(pressBeneath)
  await expect(page.getByText('保存成功')).toBeVisible()
  await expect(text('共 3 条商品')).toBeVisible()
})

/** In the page: tells what a browser does when its window loses the focus and gets it back. The field has it all the time. */
function loseWindow(): void {
  const field = document.activeElement!
  for (const target of [field, window]) target.dispatchEvent(new FocusEvent('blur'))
  for (const target of [window, field]) target.dispatchEvent(new FocusEvent('focus'))
}

/** In the page: presses whatever lies beneath the topmost dialog, as screen readers and switches do. Tells what has the focus there. */
function pressBeneath(): string {
  const top = [...document.querySelectorAll('.host')].pop()!
  const isBeneath = (element: Element | null) => element !== document.body && !top.contains(element)
  for (const button of document.querySelectorAll<HTMLElement>('.screen button, .host button')) {
    if (button.offsetParent && isBeneath(button)) button.click()
  }
  return isBeneath(document.activeElement) ? document.activeElement!.outerHTML : ''
}

/** In the page: taps a button, its place once more, and a key of the popup that it brings up. Tells what the last two met. */
function tapOn(button: Element): { done: Promise<(string | undefined)[]> } {
  const centre = (element: Element) => {
    const { x, y, width, height } = element.getBoundingClientRect()
    return { clientX: x + width / 2, clientY: y + height / 2 }
  }
  const tap = (place: { clientX: number; clientY: number }) => {
    const element = document.elementFromPoint(place.clientX, place.clientY) as HTMLElement
    const terms = { ...place, pointerId: 1, bubbles: true }
    for (const name of ['pointerdown', 'pointerup']) element.dispatchEvent(new PointerEvent(name, terms))
    element.click()
    return element.dataset.key ?? element.classList[0]
  }
  const first = centre(button)
  tap(first)
  const shield = document.querySelector<HTMLElement>('.shield')!
  const narrows = new Promise<void>(resolve => {
    const look = () => shield.style.clipPath && resolve()
    new MutationObserver(look).observe(shield, { attributeFilter: ['style'] })
  })
  return {
    done: narrows.then(() => {
      const key = [...document.querySelectorAll('[data-key="2"]')].pop()!
      return [tap(first), tap(centre(key))]
    }),
  }
}
