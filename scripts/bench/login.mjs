import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { gzipSync } from 'node:zlib'
import { build, preview } from 'vite'

const GOAL_IN_KB = 43
const RUNS = 5

/**
 * Matches the script with the list of all other screens. It isn't counted: it loads in the background, and the sign-in works without it.
 */
const BACKGROUND_SCRIPT = /\/routes-[^/]*\.js$/

/**
 * Opens a page with an empty cache. Returns the compressed size of its scripts in KB, the number of requests, how many of them went to
 * other hosts, and the time in milliseconds until the first button appeared.
 */
async function measurePageLoad(browser, address) {
  const context = await browser.newContext({ viewport: { width: 390, height: 844 } })
  const page = await context.newPage()
  const responses = []
  page.on('response', response => responses.push(response))
  const start = performance.now()
  await page.goto(address)
  await page.locator('button').first().waitFor()
  const ready = performance.now() - start
  await page.waitForLoadState('networkidle')

  let script = 0
  for (const response of responses) {
    const isCounted = response.request().resourceType() === 'script' && !BACKGROUND_SCRIPT.test(response.url())
    if (isCounted) script += gzipSync(await response.body()).length
  }
  const ownHost = new URL(address).host
  const foreign = responses.map(response => new URL(response.url())).filter(url => url.host && url.host !== ownHost)
  await context.close()
  return { script: script / 1024, requests: responses.length, foreign: foreign.length, ready }
}

async function measureMedianLoad(browser, address) {
  const runs = []
  for (let i = 0; i < RUNS; i++) runs.push(await measurePageLoad(browser, address))
  return runs.sort((a, b) => a.ready - b.ready)[Math.floor(RUNS / 2)]
}

/** Measures how fast the login screen loads. For comparison, also measures a page with a single button that uses only Vue. */
export async function bench({ browser, address }) {
  const outDir = mkdtempSync(join(tmpdir(), 'vue-alone-'))
  const project = { root: fileURLToPath(new URL('vue-alone', import.meta.url)), configFile: false, logLevel: 'warn' }
  await build({ ...project, build: { outDir, emptyOutDir: true, target: 'chrome80' } })
  const server = await preview({ ...project, build: { outDir }, preview: { host: '127.0.0.1', port: 4191 } })
  try {
    const rows = {
      'Login screen': await measureMedianLoad(browser, address),
      'Vue alone': await measureMedianLoad(browser, server.resolvedUrls.local[0]),
    }
    console.log(`\nBefore the login screen can be used (goal: under ${GOAL_IN_KB} KB of script, no other host)`)
    for (const [name, { script, requests, foreign, ready }] of Object.entries(rows)) {
      console.log(
        `  ${name.padEnd(14)}${script.toFixed(1).padStart(6)} KB of compressed script, ${requests} requests, ` +
          `${foreign} to other hosts, ${ready.toFixed(0)} ms`,
      )
    }
  } finally {
    await server.close()
    rmSync(outDir, { recursive: true })
  }
}
