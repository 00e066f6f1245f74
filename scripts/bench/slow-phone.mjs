import { createDocument, openSignedInPage } from '../signed-in.mjs'

export const SLOWDOWN = 6
const LINES = 3_000
const DOCUMENTS = 500
const RUNS = 9

const sorted = runs => [...runs].sort((a, b) => a - b)
export const median = runs => sorted(runs)[runs.length >> 1]

/**
 * Runs in the page. Defines `window.until`, which waits until a condition is true and the frame that shows it has been drawn. It
 * returns the time since `window.begun`: the last tap or response. Everything that it needs is created before it starts to wait,
 * because the slowed processor also slows down the measurement.
 */
export function defineFrameTimer() {
  window.until = seen =>
    new Promise(resolve => {
      const drawn = () => resolve(performance.now() - window.begun)
      const channel = new MessageChannel()
      channel.port1.onmessage = drawn
      const look = () => {
        if (!seen()) return requestAnimationFrame(look)
        // the frame has been drawn when the message arrives or the next frame begins, whichever happens first
        channel.port2.postMessage(0)
        requestAnimationFrame(drawn)
      }
      seen()
      requestAnimationFrame(look)
    })
  addEventListener('pointerup', () => (window.begun = performance.now()), true)
  const { json } = Response.prototype
  // for a request, the time starts when its response has been read
  const { text } = Response.prototype
  const timed = read =>
    async function () {
      const value = await read.call(this)
      window.begun = performance.now()
      return value
    }
  Response.prototype.json = timed(json)
  Response.prototype.text = timed(text)
}

// a closed popup may stay in the page, hidden inside `.rests`
const isPopupOpen = () => document.querySelector('[data-key=enter]')?.closest('.rests') === null
const isPopupClosed = () => document.querySelector('[data-key=enter]')?.closest('.rests') !== null

async function openDocument(page) {
  await page.getByRole('button', { name: '编辑' }).first().click()
  await page.getByRole('button', { name: /下一步/, disabled: false }).click()
  await page.locator('.line').first().waitFor()
}

/**
 * Enters a number in the open popup. Returns the time until the popup has closed, from Enter or, if Enter sends a request, from the
 * response.
 */
export async function timeLineEntry(page) {
  await page.waitForFunction(isPopupOpen)
  await page.getByRole('button', { name: '1', exact: true }).last().click()
  await page.waitForTimeout(300)
  const time = page.evaluate(seen => window.until(new Function(`return (${seen})()`)), String(isPopupClosed))
  await page.getByRole('button', { name: '确认' }).last().click()
  return time
}

async function timeScan(page, code) {
  await page.waitForTimeout(500)
  const time = page.evaluate(seen => window.until(new Function(`return (${seen})()`)), String(isPopupOpen))
  await page.getByLabel('扫描商品条码').fill(code)
  await page.keyboard.press('Enter')
  return time
}

/** Runs in the page. Scrolls the list and returns the times between its frames. */
async function timeScrolling(selector) {
  const box = [...document.querySelectorAll(selector)].at(-1)
  const frames = []
  let before = await new Promise(requestAnimationFrame)
  for (let at = 0; at < 240; at++) {
    box.scrollTop += 60
    const now = await new Promise(requestAnimationFrame)
    frames.push(now - before)
    before = now
  }
  return frames
}

/** Measures what users do hundreds of times a day. The processor is slowed down to the speed of hand-held scanners. */
export async function bench({ browser, address }) {
  const { page, office } = await openSignedInPage(browser, address, 'bench slow phone')
  page.setDefaultTimeout(20_000)
  for (let i = 0; i < DOCUMENTS; i++) await createDocument(office, 1)
  await createDocument(office, LINES)
  const session = await page.context().newCDPSession(page)
  const slow = rate => session.send('Emulation.setCPUThrottlingRate', { rate })

  await page.getByRole('button', { name: '其他入库', exact: true }).last().click()
  const box = page.locator('.box').last()
  await page.locator('article').first().waitFor()
  for (let pages = 0; pages < DOCUMENTS / 20; pages++) {
    await box.evaluate(element => element.scrollTo({ top: element.scrollHeight }))
    await page.waitForTimeout(50)
  }
  const documents = await page.locator('article').count()
  await box.evaluate(element => element.scrollTo({ top: 0 }))
  await slow(SLOWDOWN)
  await page.waitForTimeout(500)
  const frames = await page.evaluate(`(${timeScrolling})('.box')`)
  await slow(1)

  await box.evaluate(element => element.scrollTo({ top: 0 }))
  await openDocument(page)
  await page.evaluate(defineFrameTimer)
  await slow(SLOWDOWN)

  const opened = []
  const stored = []
  for (let i = 0; i < RUNS; i++) {
    opened.push(await timeScan(page, String(100003 + 2 * i)))
    stored.push(await timeLineEntry(page))
  }

  await page.evaluate(() => {
    const { fetch } = window
    window.asked = []
    window.fetch = (...request) => {
      window.asked.push(performance.now())
      return fetch(...request)
    }
  })
  const saved = page.waitForResponse(/\/create$/)
  await page.getByRole('button', { name: '保存单据' }).click()
  await saved
  const [looked, sent] = await page.evaluate(() => window.asked)

  await page.context().close()

  const row = (name, time, goal) => console.log(`  ${name.padEnd(44)}${time.toFixed(0).padStart(4)} ms (goal: ${goal})`)
  console.log(`\nWith the processor slowed ${SLOWDOWN} times`)
  row(`a line stored among ${LINES}`, median(stored), 33)
  row('from the reply to a scan to the open popup', median(opened), 33)
  row(`looked up before a save, ${LINES} lines`, sent - looked, 500)
  row(`a frame while ${documents} documents are scrolled`, median(frames), 17)
  row('  the slowest in twenty', sorted(frames)[Math.floor(frames.length * 0.95)], 17)
}
