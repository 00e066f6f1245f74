import { createDocument, openSignedInPage } from '../signed-in.mjs'

const SIZES = [1_000, 10_000]
const GOAL = 50

/** Runs in the page. From now on, `window.block.longest` is the longest time during which the page was too busy to run anything else. */
function measureBlocking() {
  window.block = { longest: 0, last: performance.now() }
  const channel = new MessageChannel()
  channel.port1.onmessage = () => {
    const now = performance.now()
    window.block.longest = Math.max(window.block.longest, now - window.block.last)
    window.block.last = now
    channel.port2.postMessage(0)
  }
  channel.port2.postMessage(0)
}

/**
 * Runs in the page. Gives the loaded document to the app after a pause, and answers a save without the network. Otherwise, the time that
 * the test tool needs for ten megabytes of network traffic would count as the app's time.
 */
function answerFromMemory() {
  const { fetch } = window
  window.fetch = async (address, init) => {
    if (init?.method === 'POST' && /vouchers\/create$/.test(address))
      return new Response('{"status":500,"message":"-"}')
    if (!/\/update\?/.test(address)) return fetch(address, init)
    window.reply = await (await fetch(address, init)).text()
    await new Promise(resolve => setTimeout(resolve, 500))
    window.block.longest = 0
    return new Response(window.reply)
  }
}

/** Runs in the page. Measures how long the browser itself needs to parse and serialize the same document, without the app. */
async function measurePlainJson() {
  const measureLongestBlock = async work => {
    const runs = []
    for (let i = 0; i < 5; i++) {
      await new Promise(resolve => setTimeout(resolve, 100))
      window.block.longest = 0
      await work()
      await new Promise(resolve => setTimeout(resolve, 20))
      runs.push(window.block.longest)
    }
    return runs.sort((a, b) => a - b)[2]
  }
  const record = JSON.parse(window.reply)
  return {
    read: await measureLongestBlock(async () => JSON.parse(await new Response(window.reply).text())),
    write: await measureLongestBlock(() => new Request('/', { method: 'POST', body: JSON.stringify(record) })),
  }
}

async function measure(browser, address, lines) {
  const { page, office } = await openSignedInPage(browser, address, `bench ${lines}`)
  await createDocument(office, lines)
  await page.getByRole('button', { name: '其他入库', exact: true }).last().click()
  await page.evaluate(measureBlocking)
  await page.evaluate(answerFromMemory)

  const times = {}
  const step = async (name, work) => {
    await page.waitForTimeout(300)
    await page.evaluate(() => {
      window.block.longest = 0
    })
    await work()
    await page.waitForTimeout(100)
    times[name] = await page.evaluate(() => window.block.longest)
  }

  await step('reading the reply', async () => {
    await page.getByRole('button', { name: '编辑' }).first().click()
    await page.getByRole('button', { name: /下一步/, disabled: false }).waitFor()
  })
  const row = at => page.locator('.line').nth(at)
  await step('drawing the first rows', async () => {
    await page.getByRole('button', { name: /下一步/ }).click()
    await row(0).waitFor()
  })
  await step('scrolling', () =>
    page.evaluate(async () => {
      const list = document.querySelector('.rows').parentElement
      for (let frame = 0; frame < 120; frame++) {
        list.scrollTop += frame < 60 ? 150 : 4000
        await new Promise(requestAnimationFrame)
      }
      list.scrollTop = 0
    }),
  )
  const enter = () => page.getByRole('button', { name: '确认' }).last().click()
  await row(0).click()
  await page.getByRole('button', { name: '单价' }).click()
  await step('storing an edited line', enter)
  await page.getByLabel('扫描商品条码').fill('6901100000027')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: '5', exact: true }).last().click()
  await step('appending a line', enter)
  await step('building the save body', async () => {
    await page.getByRole('button', { name: '保存单据' }).click()
    await page.getByText('-', { exact: true }).waitFor()
  })
  const json = await page.evaluate(measurePlainJson)
  await page.context().close()
  return { times, json }
}

/** Measures a document's editor with 1,000 and 10,000 lines, and compares it with the browser's own JSON functions. */
export async function bench({ browser, address }) {
  const results = []
  for (const lines of SIZES) results.push(await measure(browser, address, lines))
  const show = milliseconds => `${milliseconds.toFixed(0).padStart(6)} ms`

  console.log(`\nThe longest that a document's editor holds up the page (goal: ${GOAL} ms besides the browser's JSON)`)
  console.log(`  ${''.padEnd(26)}${SIZES.map(lines => `${lines} lines`.padStart(14)).join('')}`)
  const row = (name, figure) =>
    console.log(`  ${name.padEnd(26)}${results.map(one => show(figure(one)).padStart(14)).join('')}`)
  for (const name of Object.keys(results[0].times)) row(name, one => one.times[name])
  row('(reading JSON, no app)', one => one.json.read)
  row('(writing JSON, no app)', one => one.json.write)
}
