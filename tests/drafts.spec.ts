import { DocumentSteps } from './document'
import { expect, signIn, test, waitForDraft } from './office'

test('a draft survives if the app is closed or the session expires, and is deleted when the document is saved', async ({
  page,
  office,
}) => {
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.createStockIn()
  for (const code of ['软面抄', '便签本']) {
    await document.scan(code)
    await document.type('3')
    await document.enter()
  }
  await expect(page.getByText('共 2 条商品')).toBeVisible()

  // the phone closes the app without warning, after the last line has been stored
  await waitForDraft(page, /"lines":2/)
  await signIn(page)
  await page.getByRole('button', { name: '其他入库', exact: true }).last().click()
  await document.button('继续').click()
  await expect(page.getByText('共 2 条商品')).toBeVisible()
  await office('expire', {})
  await document.scan('线圈本')
  await expect(page.getByLabel('请输入用户账号')).toBeVisible()

  await signIn(page)
  await page.getByRole('button', { name: '其他入库', exact: true }).last().click()
  await document.button('继续').click()
  await expect(page.getByText('共 2 条商品')).toBeVisible()
  await document.save()
  await document.button('返回').last().click()
  await document.confirm()
  await expect(page.getByText('其他入库单列表')).toBeVisible()
  await expect(document.button('继续')).toBeHidden()
})

test('a large picture is scaled down, and is in the draft even if the app is closed while the list of attachments is open', async ({
  page,
}) => {
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.create('其他入库')
  await page.getByText('选择附件').click()
  const choosing = page.waitForEvent('filechooser')
  await document.button('上传附件').click()
  const chooser = await choosing
  // with `capture`, the user could only take a photo, not choose one from the album
  expect(await chooser.element().evaluate(input => (input as Element).hasAttribute('capture'))).toBe(false)
  await chooser.setFiles({ name: 'note.bmp', mimeType: 'image/bmp', buffer: createBitmap(1500, 1200) })
  await expect(document.sheet('附件列表')).toContainText('note.jpg')
  await waitForDraft(page, /note\.jpg/)

  await signIn(page)
  await document.button('其他入库').last().click()
  await document.button('继续').click()
  await expect(page.getByText('1条附件')).toBeVisible()
})

test('if a user recalls a rejected document, the lines that they add are stored as a draft', async ({
  page,
  office,
}) => {
  await office('settings', { voucherType: 'SL_OTHER_IN', settings: { voucherQualityPeriod: 'false' } })
  await office('document', {
    voucherType: 'SL_OTHER_IN',
    voucher: {
      ...{ no: 'QR-BACK', state: 'REJECT', orderTime: '2026-12-01' },
      ...{ merchantId: '111', warehouseId: '1111', purchaseId: '1' },
    },
    lines: 60,
  })
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.button('其他入库').last().click()
  await office('on', { path: 'voucher/vouchers/', refuse: true })
  await page.getByRole('article').filter({ hasText: 'QR-BACK' }).getByRole('button', { name: '查看' }).click()
  await document.button('重新加载').click()
  await document.button(/单据明细$/).click()
  await document.button('召回单据').click()
  await document.confirm()
  await document.scan('软面抄')
  await document.type('3')
  await document.enter()
  await expect(document.text('软面抄')).toBeVisible()
  await waitForDraft(page, /"lines":61/)

  await signIn(page)
  await document.button('其他入库').last().click()
  await document.button('继续').click()
  await expect(page.getByText('共 61 条商品')).toBeVisible()
})

test('if the browser deletes the stored drafts, the next change stores all lines of a long document again', async ({
  page,
  office,
  baseURL,
}) => {
  await office('settings', { voucherType: 'SL_OTHER_IN', settings: { voucherQualityPeriod: 'false' } })
  const voucher = { no: 'QR-LONG', merchantId: '111', warehouseId: '1111', purchaseId: '1', orderTime: '2026-12-01' }
  await office('document', { voucherType: 'SL_OTHER_IN', voucher, lines: 600 })
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.button('其他入库').last().click()
  await page.getByRole('article').filter({ hasText: 'QR-LONG' }).getByRole('button', { name: '编辑' }).click()
  await document.button(/下一步/).click()
  const enter = async (code: string) => {
    await document.scan(code)
    await document.type('3')
    await document.enter()
  }
  await enter('软面抄')
  await waitForDraft(page, /"lines":601/)
  const browser = await page.context().newCDPSession(page)
  await browser.send('Storage.clearDataForOrigin', { origin: baseURL!, storageTypes: 'indexeddb' })
  await enter('便签本')
  await waitForDraft(page, /"lines":602/)

  await signIn(page)
  await document.button('其他入库').last().click()
  await document.button('继续').click()
  await expect(page.getByText('共 602 条商品')).toBeVisible()
})

test('when another user signs in with a second window, the first window returns to the sign-in, and its draft stays private', async ({
  page,
  context,
}) => {
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.create('其他入库')
  await document.pick('入库机构', '选择组织机构', '人民路店')
  await waitForDraft(page, /人民路店/)

  const other = await context.newPage()
  await signIn(other, 'price')
  await expect(page.getByLabel('请输入用户账号')).toBeVisible()
  await other.getByRole('button', { name: '其他入库', exact: true }).last().click()
  await expect(other.getByText('其他入库单列表')).toBeVisible()
  await expect(other.getByRole('button', { name: '继续' })).toBeHidden()

  await signIn(page)
  await page.getByRole('button', { name: '其他入库', exact: true }).last().click()
  await expect(document.button('继续')).toBeVisible()
})

test('when the same user signs in with a second window, the first window returns to the sign-in, even if both get the same token', async ({
  page,
  context,
  office,
}) => {
  await signIn(page)
  const accessToken = await page.evaluate(() => localStorage.getItem('token'))
  await office('on', { path: 'signin', merge: true, reply: { content: { accessToken } } })
  const other = await context.newPage()
  await signIn(other)
  await expect(page.getByLabel('请输入用户账号')).toBeVisible()
  // a window with an older version of the app only stores its token when a user signs in
  await page.evaluate(() => localStorage.setItem('token', 'of another user'))
  await expect(other.getByLabel('请输入用户账号')).toBeVisible()
})

/** Returns a black BMP picture with three bytes per pixel. */
function createBitmap(width: number, height: number): Buffer {
  const picture = Buffer.alloc(54 + 3 * width * height)
  picture.write('BM')
  const head = { 2: picture.length, 10: 54, 14: 40, 18: width, 22: height, 26: 1 + (24 << 16) }
  for (const [at, value] of Object.entries(head)) picture.writeInt32LE(value, Number(at))
  return picture
}
