import { makeDocument, signedIn } from '../signed-in.mjs'

export const SLOWER = 6
const LINES = 3_000
const DOCUMENTS = 500
const RUNS = 9

const sorted = runs => [...runs].sort((a, b) => a - b)
export const median = runs => sorted(runs)[runs.length >> 1]

/**
 * In the page: `until` tells how long after it has `begun` the first frame that shows something is drawn. What it needs
 * for that is made before, since the measuring is slowed too.
 */
export function watchFrames() {
  window.until = seen =>
    new Promise(resolve => {
      const drawn = () => resolve(performance.now() - window.begun)
      const channel = new MessageChannel()
      channel.port1.onmessage = drawn
      const look = () => {
        if (!seen()) return requestAnimationFrame(look)
        // this frame is drawn before the message comes, or the next frame begins
        channel.port2.postMessage(0)
        requestAnimationFrame(drawn)
      }
      seen()
      requestAnimationFrame(look)
    })
  addEventListener('pointerup', () => (window.begun = performance.now()), true)
  const { json } = Response.prototype
  // a reply counts from when it is there to be read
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

// what has closed may stay, out of sight
const popupOpen = () => document.querySelector('[data-key=enter]')?.closest('.rests') === null
const popupClosed = () => document.querySelector('[data-key=enter]')?.closest('.rests') !== null

async function openDocument(page) {
  await page.getByRole('button', { name: '编辑' }).first().click()
  await page.getByRole('button', { name: /下一步/, disabled: false }).click()
  await page.locator('.line').first().waitFor()
}

/** Types a figure into the open popup; answers how long after the reply to it, or after Enter, the popup is gone. */
export async function storeLine(page) {
  await page.waitForFunction(popupOpen)
  await page.getByRole('button', { name: '1', exact: true }).last().click()
  await page.waitForTimeout(300)
  const time = page.evaluate(seen => window.until(new Function(`return (${seen})()`)), String(popupClosed))
  await page.getByRole('button', { name: '确认' }).last().click()
  return time
}

async function scanned(page, code) {
  await page.waitForTimeout(500)
  const time = page.evaluate(seen => window.until(new Function(`return (${seen})()`)), String(popupOpen))
  await page.getByLabel('扫描商品条码').fill(code)
  await page.keyboard.press('Enter')
  return time
}

/** In the page: the time between the frames while the list is pushed on. */
async function scroll(selector) {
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

/** What is done hundreds of times a day, with the processor slowed as on the scanners in the field. */
export async function bench({ browser, address }) {
  const { page, office } = await signedIn(browser, address, 'bench slow phone')
  page.setDefaultTimeout(20_000)
  for (let i = 0; i < DOCUMENTS; i++) await makeDocument(office, 1)
  await makeDocument(office, LINES)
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
  await slow(SLOWER)
  await page.waitForTimeout(500)
  const frames = await page.evaluate(`(${scroll})('.box')`)
  await slow(1)

  await box.evaluate(element => element.scrollTo({ top: 0 }))
  await openDocument(page)
  await page.evaluate(watchFrames)
  await slow(SLOWER)

  const opened = []
  const stored = []
  for (let i = 0; i < RUNS; i++) {
    opened.push(await scanned(page, String(100003 + 2 * i)))
    stored.push(await storeLine(page))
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
  console.log(`\nWith the processor slowed ${SLOWER} times`)
  row(`a line stored among ${LINES}`, median(stored), 33)
  row('from the reply to a scan to the open popup', median(opened), 33)
  row(`looked up before a save, ${LINES} lines`, sent - looked, 500)
  row(`a frame while ${documents} documents are scrolled`, median(frames), 17)
  row('  the slowest in twenty', sorted(frames)[Math.floor(frames.length * 0.95)], 17)
}
