// Runs all checks that a change must pass. The last line tells how many tests passed and failed.
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { ensureBrowser, installOtherBrowsers } from './browser.mjs'
import { installPackages, run } from './install.mjs'

installPackages()

const reports = mkdtempSync(join(tmpdir(), 'tests-'))
const failures = []
const counted = { passed: 0, failed: 0, skipped: 0 }
let flakyCount = 0

function step(name, args, env) {
  console.log(`\n— ${name} —`)
  const passed = run('npx', args, env)
  if (!passed) failures.push(name)
  return passed
}

/** Adds the numbers of a test runner's report to the totals. A missing report counts as a failure, because the test runner has crashed. */
function count(report, read) {
  try {
    const { passed, failed, skipped } = read(JSON.parse(readFileSync(report, 'utf8')))
    counted.passed += passed
    counted.failed += failed
    counted.skipped += skipped
  } catch {
    failures.push(`no report in ${report}`)
  }
}

/** Returns the first free port, starting with the given one. Another test run or program may be using that one. */
async function findFreePort(port) {
  const server = createServer()
  const free = await new Promise(resolve => {
    server.once('error', () => resolve(false)).listen(port, '127.0.0.1', () => resolve(true))
  })
  if (!free) return findFreePort(port + 1)
  await new Promise(resolve => server.close(resolve))
  return port
}

step('Type check', ['vue-tsc', '--noEmit'])
// the second check leaves out Node's types, because they allow newer JavaScript than the oldest supported browser has
step('Type check of the app alone', ['vue-tsc', '--noEmit', '--project', 'src'])
step('Lint', ['biome', 'check', '--error-on-warnings'])

const unit = join(reports, 'unit.json')
step('Unit tests', ['vitest', 'run', '--reporter=default', '--reporter=json', `--outputFile.json=${unit}`])
count(unit, report => ({
  passed: report.numPassedTests,
  failed: report.numFailedTests,
  skipped: report.numPendingTests + report.numTodoTests,
}))

// the tests use a build in a temporary folder, which no other test run or build can change
const built = join(reports, 'dist')
if (step('Build', ['vite', 'build', '--logLevel', 'warn', '--outDir', built, '--emptyOutDir'])) {
  const browser = await ensureBrowser()
  if (browser) {
    installOtherBrowsers()
    const pages = join(reports, 'browser.json')
    const env = {
      CHROMIUM_PATH: browser,
      PLAYWRIGHT_JSON_OUTPUT_FILE: pages,
      TEST_DIST: built,
      TEST_PORT: process.env.TEST_PORT ?? String(await findFreePort(4180)),
    }
    step('Browser tests', ['playwright', 'test', '--reporter=list,json'], env)
    count(pages, ({ stats }) => {
      flakyCount = stats.flaky
      return { passed: stats.expected + stats.flaky, failed: stats.unexpected, skipped: stats.skipped }
    })
  } else {
    failures.push('Browser tests: install Chromium or Chrome, or name one in CHROMIUM_PATH')
  }
}

rmSync(reports, { recursive: true })
console.log(failures.length > 0 ? `\nFailed: ${failures.join(', ')}` : '\nEverything passed')
const skipped = counted.skipped > 0 ? `, ${counted.skipped} skipped` : ''
if (flakyCount > 0) console.log(`${flakyCount} passed only at the second try`)
console.log(`${counted.passed} passed, ${counted.failed} failed${skipped}`)
process.exitCode = failures.length > 0 ? 1 : 0
