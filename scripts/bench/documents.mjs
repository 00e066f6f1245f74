import { createDocument, openSignedInPage } from '../signed-in.mjs'

const LINE_COUNTS = [1_000, 10_000]
const GOAL_IN_MS = 50

/** Runs in the page. From then on, `window.block.longest` is the longest time for which the page was too busy to react. */
function startMeasuringBlocking() {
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
 * Runs in the page. Loads a document completely before the app gets it, and answers a save without sending it. Otherwise, the time that the
 * test tool needs for ten megabytes of network traffic would count as the app's time.
 */
function answerRequestsFromMemory() {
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

/** Runs in the page. Measures how long the browser alone needs to parse and serialize the same document. */
async function measurePlainJson() {
  const measureLongestBlock = async action => {
    const runs = []
    for (let i = 0; i < 5; i++) {
      await new Promise(resolve => setTimeout(resolve, 100))
      window.block.longest = 0
      await action()
      await new Promise(resolve => setTimeout(resolve, 20))
      runs.push(window.block.longest)
    }
    return runs.sort((a, b) => a - b)[2]
  }
  const parsedReply = JSON.parse(window.reply)
  return {
    read: await measureLongestBlock(async () => JSON.parse(await new Response(window.reply).text())),
    write: await measureLongestBlock(() => new Request('/', { method: 'POST', body: JSON.stringify(parsedReply) })),
  }
}

async function measureDocument(browser, address, lineCount) {
  const { page, office } = await openSignedInPage(browser, address, `bench ${lineCount}`)
  await createDocument(office, lineCount)
  await page.getByRole('button', { name: '其他入库', exact: true }).last().click()
  await page.evaluate(startMeasuringBlocking)
  await page.evaluate(answerRequestsFromMemory)

  const times = {}
  const measureStep = async (name, action) => {
    await page.waitForTimeout(300)
    await page.evaluate(() => {
      window.block.longest = 0
    })
    await action()
    await page.waitForTimeout(100)
    times[name] = await page.evaluate(() => window.block.longest)
  }

  await measureStep('reading the reply', async () => {
    await page.getByRole('button', { name: '编辑' }).first().click()
    await page.getByRole('button', { name: /下一步/, disabled: false }).waitFor()
  })
  const getLine = at => page.locator('.line').nth(at)
  await measureStep('drawing the first rows', async () => {
    await page.getByRole('button', { name: /下一步/ }).click()
    await getLine(0).waitFor()
  })
  await measureStep('scrolling', () =>
    page.evaluate(async () => {
      const list = document.querySelector('.rows').parentElement
      for (let frame = 0; frame < 120; frame++) {
        list.scrollTop += frame < 60 ? 150 : 4000
        await new Promise(requestAnimationFrame)
      }
      list.scrollTop = 0
    }),
  )
  const pressEnter = () => page.getByRole('button', { name: '确认' }).last().click()
  await getLine(0).click()
  await page.getByRole('button', { name: '单价' }).click()
  await measureStep('storing an edited line', pressEnter)
  await page.getByLabel('扫描商品条码').fill('6901100000027')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: '5', exact: true }).last().click()
  await measureStep('appending a line', pressEnter)
  await measureStep('building the save body', async () => {
    await page.getByRole('button', { name: '保存单据' }).click()
    await page.getByText('-', { exact: true }).waitFor()
  })
  const json = await page.evaluate(measurePlainJson)
  await page.context().close()
  return { times, json }
}

/**
 * Measures for how long the editor of a document with 1,000 and with 10,000 lines blocks the page. For comparison, also measures how long
 * the browser alone needs to read and write the same data as JSON.
 */
export async function bench({ browser, address }) {
  const results = []
  for (const lines of LINE_COUNTS) results.push(await measureDocument(browser, address, lines))
  const formatTime = milliseconds => `${milliseconds.toFixed(0).padStart(6)} ms`

  console.log(
    `\nThe longest that a document's editor holds up the page (goal: ${GOAL_IN_MS} ms besides the browser's JSON)`,
  )
  console.log(`  ${''.padEnd(26)}${LINE_COUNTS.map(lines => `${lines} lines`.padStart(14)).join('')}`)
  const printRow = (name, getTime) =>
    console.log(`  ${name.padEnd(26)}${results.map(result => formatTime(getTime(result)).padStart(14)).join('')}`)
  for (const name of Object.keys(results[0].times)) printRow(name, result => result.times[name])
  printRow('(reading JSON, no app)', result => result.json.read)
  printRow('(writing JSON, no app)', result => result.json.write)
}
