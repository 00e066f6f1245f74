import { DocumentSteps } from './document'
import { expect, signIn, test, waitForDraft } from './office'

test("the second tap of a double tap doesn't press what the first one has opened", async ({ page, office }) => {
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
  // on the next screen, the save button is at this position
  await button(/下一步/).dblclick({ position: { x: 300, y: 20 } })
  await expect(text('共 3 条商品')).toBeVisible()
  // the button isn't at the very edge of the screen, because the hand that holds the phone touches the edge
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
  // when the app accepts taps again, the disabled button shows a message
  await expect(page.locator('.shield.up')).toHaveCount(0)
  await button('审核单据').click({ force: true })
  await expect(page.getByText('请先保存单据')).toBeVisible()

  // a later, separate tap opens the popup again
  await page.locator('.line').nth(1).click()
  // a fast user presses the next key before releasing the last one
  for (const event of ['pointerdown', 'pointerup']) {
    for (const [pointerId, key] of [button('1'), button('2')].entries()) {
      await key.last().dispatchEvent(event, { pointerId })
    }
  }
  await document.enter()
  await expect(text('12.000')).toBeVisible()
  // if two fingers or a thumb in a glove press Enter, a scanned line is only stored once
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

  // Experienced users answer the question and start typing at once. So only a second tap at the same position is ignored. This position
  // must be right even if the app is moved to the side because of the phone's notch.
  await touch.send('Emulation.setSafeAreaInsetsOverride', { insets: { left: 60 } })
  await document.scan('100003')
  const sure = page.getByRole('alertdialog').getByRole('button', { name: '确定' })
  await sure.click({ trial: true })
  const keys = await sure.evaluateHandle(tapThreeTimes)
  expect(await keys.evaluate(({ done }) => done)).toEqual(['shield', '2'])
  await document.type('8')
  await document.enter()
  await expect(text('28.000')).toBeVisible()

  // typed text goes to the search field that the user has tapped, although the document is waiting for a scan
  await button('选择商品').click()
  const search = page.getByRole('dialog').getByRole('searchbox')
  await search.click()
  await page.keyboard.type('牛奶')
  await expect(search).toHaveValue('牛奶')
})

test('after a phone call, the user can finish a half-typed number', async ({ page }) => {
  await signIn(page, 'lin', '#/pages/pagesMemberCard/memberCard/index')
  await page.getByRole('button', { name: '添加会员' }).click()
  const amount = page.getByLabel('充值金额')
  await amount.tap()
  await page.keyboard.type('12', { delay: 100 })
  await page.evaluate(simulateFocusLoss)
  await page.keyboard.type('.50', { delay: 100 })
  await expect(amount).toHaveValue('12.50')
})

test('if a question appears by itself, taps at the position of the last tap are ignored for a second', async ({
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
  await waitForDraft(page, /"lines":2/)

  await signIn(page)
  await document.button('其他入库').last().click()
  const reply = { content: { voucher: { remark: '加急' } } }
  await office('on', { method: 'GET', path: `${id}/update`, merge: true, times: 9, reply, delay: 150 })
  await expect(document.button('继续')).toBeVisible()
  const edit = document.button('编辑').first()
  await edit.tap({ trial: true })
  const { x, y, width, height } = (await edit.boundingBox())!
  const getElementAtButton = () =>
    page.evaluate(([x, y]) => window.document.elementFromPoint(x!, y!)!.className, [x + width / 2, y + height / 2])
  await edit.tap()
  // an impatient second tap is ignored
  await page.waitForTimeout(300)
  await page.touchscreen.tap(x + width / 2, y + height / 2)
  await expect(page.getByText(/单据在上次保存后有变动/)).toBeVisible()
  await page.waitForTimeout(500)
  expect(await getElementAtButton()).toContain('shield')
  await page.getByRole('button', { name: '取消' }).click()
  await expect(page.getByText(/单据在上次保存后有变动/)).toBeHidden()

  // but users who press the back key expect a question, so no taps are ignored
  await document.back()
  await document.confirm()
  await edit.tap()
  await expect(document.button(/下一步/)).toBeEnabled()
  await expect(page.locator('.mask, .shield.up')).toHaveCount(0)
  await page.goBack()
  await expect(page.getByText(/是否确认返回/)).toBeVisible()
  await page.waitForTimeout(500)
  expect(await getElementAtButton()).not.toContain('shield')
})

test("buttons and fields under a dialog don't react to taps and keys, but the document still receives scanned codes", async ({
  page,
  office,
}) => {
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
  async function pressTab(times: number) {
    for (let at = 0; at < times; at++) {
      await page.keyboard.press('Tab')
      expect(await page.evaluate(pressUnderDialog)).toBe('')
    }
  }

  await button('其他入库').last().click()
  await button(/^日期/).click()
  await expect(sheet('选择日期')).toBeVisible()
  await pressTab(3)
  await button('自定义').click()
  await sheet('选择日期').locator('.range button').first().click()
  await expect(sheet('开始日期')).toBeVisible()
  await pressTab(20)
  // the Tab key hasn't scrolled the picker, so the chosen year is still in the middle
  const years = sheet('开始日期').locator('.van-picker-column').first()
  await expect.poll(() => years.evaluate(({ scrollTop }) => scrollTop)).toBe(0)
  await close('开始日期')
  await close('选择日期')

  await button('编辑').first().click()
  await button(/下一步/).click()
  await document.scan('100003')
  await document.type('12')
  // this is a browser shortcut, so it doesn't add a digit to the quantity
  await page.keyboard.press('Control+0')
  await page.evaluate(pressUnderDialog)
  await document.scan('100002')
  await document.enter()
  await expect(text('12.000')).toBeVisible()
  await expect(sheet('设定入库数量')).toContainText('100002')
  await document.type('3')
  await document.enter()
  await expect(text('共 3 条商品')).toBeVisible()
  await expect(page.getByText('保存成功')).toHaveCount(0)

  // under the mask of a running request, buttons don't react either
  await office('on', { path: '/.*/', delay: 1000 })
  await button('保存单据').click()
  await page.evaluate(pressUnderDialog)
  await expect(page.getByText('保存成功')).toBeVisible()
  await expect(text('共 3 条商品')).toBeVisible()
})

/** Runs in the page. Simulates a phone call: the window loses the focus and gets it back, with the same focused field. */
function simulateFocusLoss(): void {
  const field = document.activeElement!
  for (const target of [field, window]) target.dispatchEvent(new FocusEvent('blur'))
  for (const target of [window, field]) target.dispatchEvent(new FocusEvent('focus'))
}

/**
 * Runs in the page. Presses all buttons under the topmost dialog, as screen readers and switch devices can. If an element there has the
 * focus, returns its HTML, otherwise an empty string.
 */
function pressUnderDialog(): string {
  const top = [...document.querySelectorAll('.host')].pop()!
  const isBeneath = (element: Element | null) => element !== document.body && !top.contains(element)
  for (const button of document.querySelectorAll<HTMLElement>('.screen button, .host button')) {
    if (button.offsetParent && isBeneath(button)) button.click()
  }
  return isBeneath(document.activeElement) ? document.activeElement!.outerHTML : ''
}

/**
 * Runs in the page. Taps a button, then the same position again, then the key "2" of the popup that has opened. Returns which elements the
 * last two taps have hit: the key or the CSS class of each.
 */
function tapThreeTimes(button: Element): { done: Promise<(string | undefined)[]> } {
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
