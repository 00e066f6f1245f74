/**
 * Opens the app in a page of a phone's size and signs in. The stand-in server keeps separate data for each name in `desk`. The returned
 * function `office` sends commands to that server, which office/control.ts lists.
 */
export async function openSignedInPage(browser, address, desk) {
  const context = await browser.newContext({
    viewport: { width: 390, height: 844 },
    extraHTTPHeaders: { 'X-Office-Desk': desk },
  })
  const page = await context.newPage()
  await page.goto(address)
  await page.getByLabel('商户编号').fill('800001')
  await page.getByLabel('请输入用户账号').fill('lin')
  await page.getByLabel('请输入用户密码').fill('123456')
  await page.getByLabel('已阅读并同意').check()
  await page.getByRole('button', { name: '登录', exact: true }).click()
  const office = (command, data) => page.request.post(`${address}management/__office/${command}`, { data })
  return { page, office }
}

/** Creates a document with the given number of lines, which then appears in the list "其他入库" (other stock-in). */
export async function createDocument(office, lineCount) {
  await office('settings', { voucherType: 'SL_OTHER_IN', settings: { voucherQualityPeriod: 'false' } })
  await office('document', {
    voucherType: 'SL_OTHER_IN',
    voucher: { merchantId: '111', warehouseId: '1111', purchaseId: '1', orderTime: '2026-12-01' },
    lines: lineCount,
  })
}
