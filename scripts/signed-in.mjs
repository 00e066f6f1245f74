/** A page of a phone's size on which a user has signed in, at a stand-in office of its own. */
export async function signedIn(browser, address, desk) {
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
  const office = (order, data) => page.request.post(`${address}management/__office/${order}`, { data })
  return { page, office }
}

/** A received delivery with many lines, in the list of "其他入库". */
export async function makeDocument(office, lines) {
  await office('settings', { voucherType: 'SL_OTHER_IN', settings: { voucherQualityPeriod: 'false' } })
  await office('document', {
    voucherType: 'SL_OTHER_IN',
    voucher: { merchantId: '111', warehouseId: '1111', purchaseId: '1', orderTime: '2026-12-01' },
    lines,
  })
}
