import { createDocument, openSignedInPage } from '../signed-in.mjs'

export const SLOWDOWN = 6
const LINES = 3_000
const DOCUMENTS = 500
const RUNS = 9

const sortNumbers = runs => [...runs].sort((a, b) => a - b)
export const getMedian = runs => sortNumbers(runs)[runs.length >> 1]

/**
 * Runs in the page. Defines `window.measureUntil`, which waits until a condition is true and the browser has drawn the result. It returns
 * the milliseconds since the last tap or response. The processor is slowed down for the measurement, too, so everything that is needed at
 * the end is created before the wait.
 */
export function defineFrameTimer() {
  window.measureUntil = isReached =>
    new Promise(resolve => {
      const finish = () => resolve(performance.now() - window.startTime)
      const channel = new MessageChannel()
      channel.port1.onmessage = finish
      const check = () => {
        if (!isReached()) return requestAnimationFrame(check)
        // this frame has been drawn when the message arrives or when the next frame begins, whichever happens first
        channel.port2.postMessage(0)
        requestAnimationFrame(finish)
      }
      isReached()
      requestAnimationFrame(check)
    })
  addEventListener('pointerup', () => (window.startTime = performance.now()), true)
  // after a request, the time starts again when the app has read the response
  const { json, text } = Response.prototype
  const restartTimeAfter = read =>
    async function () {
      const value = await read.call(this)
      window.startTime = performance.now()
      return value
    }
  Response.prototype.json = restartTimeAfter(json)
  Response.prototype.text = restartTimeAfter(text)
}

// a closed popup may stay in the page, hidden by the class `rests`
const isPopupOpen = () => document.querySelector('[data-key=enter]')?.closest('.rests') === null
const isPopupClosed = () => document.querySelector('[data-key=enter]')?.closest('.rests') !== null

async function openDocument(page) {
  await page.getByRole('button', { name: '编辑' }).first().click()
  await page.getByRole('button', { name: /下一步/, disabled: false }).click()
  await page.locator('.line').first().waitFor()
}

/**
 * Enters a number in the open popup. Returns how long the popup takes to close after Enter. If Enter sends a request, the time starts with
 * the response.
 */
export async function timeLineEntry(page) {
  await page.waitForFunction(isPopupOpen)
  await page.getByRole('button', { name: '1', exact: true }).last().click()
  await page.waitForTimeout(300)
  const time = page.evaluate(seen => window.measureUntil(new Function(`return (${seen})()`)), String(isPopupClosed))
  await page.getByRole('button', { name: '确认' }).last().click()
  return time
}

async function timeScan(page, code) {
  await page.waitForTimeout(500)
  const time = page.evaluate(seen => window.measureUntil(new Function(`return (${seen})()`)), String(isPopupOpen))
  await page.getByLabel('扫描商品条码').fill(code)
  await page.keyboard.press('Enter')
  return time
}

/** Runs in the page. Scrolls a list and returns the time of each frame in milliseconds. */
async function measureFrameTimes(selector) {
  const box = [...document.querySelectorAll(selector)].at(-1)
  const times = []
  let before = await new Promise(requestAnimationFrame)
  for (let at = 0; at < 240; at++) {
    box.scrollTop += 60
    const now = await new Promise(requestAnimationFrame)
    times.push(now - before)
    before = now
  }
  return times
}

/** Measures what users do hundreds of times a day, with a processor as slow as in hand-held scanners. */
export async function bench({ browser, address }) {
  const { page, office } = await openSignedInPage(browser, address, 'bench slow phone')
  page.setDefaultTimeout(20_000)
  for (let i = 0; i < DOCUMENTS; i++) await createDocument(office, 1)
  await createDocument(office, LINES)
  const session = await page.context().newCDPSession(page)
  const slowDown = rate => session.send('Emulation.setCPUThrottlingRate', { rate })

  await page.getByRole('button', { name: '其他入库', exact: true }).last().click()
  const box = page.locator('.box').last()
  await page.locator('article').first().waitFor()
  for (let pages = 0; pages < DOCUMENTS / 20; pages++) {
    await box.evaluate(element => element.scrollTo({ top: element.scrollHeight }))
    await page.waitForTimeout(50)
  }
  const documents = await page.locator('article').count()
  await box.evaluate(element => element.scrollTo({ top: 0 }))
  await slowDown(SLOWDOWN)
  await page.waitForTimeout(500)
  const frameTimes = await page.evaluate(`(${measureFrameTimes})('.box')`)
  await slowDown(1)

  await box.evaluate(element => element.scrollTo({ top: 0 }))
  await openDocument(page)
  await page.evaluate(defineFrameTimer)
  await slowDown(SLOWDOWN)

  const scanTimes = []
  const entryTimes = []
  for (let i = 0; i < RUNS; i++) {
    scanTimes.push(await timeScan(page, String(100003 + 2 * i)))
    entryTimes.push(await timeLineEntry(page))
  }

  await page.evaluate(() => {
    const { fetch } = window
    window.requestTimes = []
    window.fetch = (...request) => {
      window.requestTimes.push(performance.now())
      return fetch(...request)
    }
  })
  const saved = page.waitForResponse(/\/create$/)
  await page.getByRole('button', { name: '保存单据' }).click()
  await saved
  const [checkedAt, savedAt] = await page.evaluate(() => window.requestTimes)

  await page.context().close()

  const printRow = (name, time, goal) =>
    console.log(`  ${name.padEnd(44)}${time.toFixed(0).padStart(4)} ms (goal: ${goal})`)
  console.log(`\nWith the processor slowed ${SLOWDOWN} times`)
  printRow(`a line stored among ${LINES}`, getMedian(entryTimes), 33)
  printRow('from the reply to a scan to the open popup', getMedian(scanTimes), 33)
  printRow(`the check before a save, ${LINES} lines`, savedAt - checkedAt, 500)
  printRow(`a frame while ${documents} documents are scrolled`, getMedian(frameTimes), 17)
  printRow('  the slowest in twenty', sortNumbers(frameTimes)[Math.floor(frameTimes.length * 0.95)], 17)
}
