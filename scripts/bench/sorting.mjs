import { openSignedInPage } from '../signed-in.mjs'
import { defineFrameTimer, getMedian, SLOWDOWN, timeLineEntry } from './slow-phone.mjs'

const LINE_COUNTS = [20, 500]
const RUNS = 9

/** Creates a sorting task with the given number of products for one store. */
const createSortingTask = (office, lineCount) =>
  office('document', {
    voucherType: 'SL_REQUIRE_PICK',
    voucher: { state: 'AUDIT', handleState: 'PICKING', hasWeigh: '0', purchaseId: '3001', warehouseId: '1011' },
    details: Array.from({ length: lineCount }, (_, i) => ({
      ...{ goodsItemId: String(101041 + i), unit: '盒', hasWeigh: '0', adviceCount: 5, count: 0 },
      ...{ merchantId: '111', merchantNo: '0001', merchantName: '人民路店', warehouseId: '1011' },
    })),
  })

async function measureLineEntry(browser, address, lineCount) {
  const { page, office } = await openSignedInPage(browser, address, `bench sorting ${lineCount}`)
  page.setDefaultTimeout(20_000)
  await createSortingTask(office, lineCount)
  await page.getByText('分拣任务', { exact: true }).first().click()
  await page.getByRole('button', { name: '开始分拣' }).first().click()
  await page.getByRole('button', { name: /分拣方式/ }).click()
  await page.getByRole('button', { name: '按门店分拣' }).last().click()
  await page.getByText('人民路店').click()
  const row = page.getByText('要货数量').locator('visible=true')
  await row.first().waitFor()
  await page.evaluate(defineFrameTimer)
  const session = await page.context().newCDPSession(page)
  await session.send('Emulation.setCPUThrottlingRate', { rate: SLOWDOWN })
  const times = []
  for (let i = 0; i < RUNS; i++) {
    await row.nth(i % 4).click()
    times.push(await timeLineEntry(page))
    await page.waitForTimeout(300)
  }
  await page.context().close()
  return getMedian(times)
}

/** Measures how long it takes to enter a picked product, in a short and in a long sorting task. Both should take the same time. */
export async function bench({ browser, address }) {
  console.log(`\nA pick, from its reply to the closed popup, with the processor slowed ${SLOWDOWN} times`)
  for (const lines of LINE_COUNTS) {
    const time = await measureLineEntry(browser, address, lines)
    console.log(`  among ${String(lines).padStart(3)} products${time.toFixed(0).padStart(6)} ms`)
  }
}
