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
const counts = { passed: 0, failed: 0, skipped: 0 }
let flakyCount = 0

function runCheck(name, args, env) {
  console.log(`\n— ${name} —`)
  const passed = run('npx', args, env)
  if (!passed) failures.push(name)
  return passed
}

/** Adds the results in a test runner's report to the totals. A missing report is a failure: the test runner has crashed. */
function addCounts(reportFile, readCounts) {
  try {
    const { passed, failed, skipped } = readCounts(JSON.parse(readFileSync(reportFile, 'utf8')))
    counts.passed += passed
    counts.failed += failed
    counts.skipped += skipped
  } catch {
    failures.push(`no report in ${reportFile}`)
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

runCheck('Type check', ['vue-tsc', '--noEmit'])
// this check leaves out Node's types, because they declare JavaScript functions that the oldest supported browser doesn't have
runCheck('Type check of the app alone', ['vue-tsc', '--noEmit', '--project', 'src'])
runCheck('Lint', ['biome', 'check', '--error-on-warnings'])

const unitReport = join(reports, 'unit.json')
runCheck('Unit tests', ['vitest', 'run', '--reporter=default', '--reporter=json', `--outputFile.json=${unitReport}`])
addCounts(unitReport, report => ({
  passed: report.numPassedTests,
  failed: report.numFailedTests,
  skipped: report.numPendingTests + report.numTodoTests,
}))

// the browser tests use a build in a temporary folder, which no other test run or build can change
const buildFolder = join(reports, 'dist')
if (runCheck('Build', ['vite', 'build', '--logLevel', 'warn', '--outDir', buildFolder, '--emptyOutDir'])) {
  const browser = await ensureBrowser()
  if (browser) {
    installOtherBrowsers()
    const browserReport = join(reports, 'browser.json')
    const env = {
      CHROMIUM_PATH: browser,
      PLAYWRIGHT_JSON_OUTPUT_FILE: browserReport,
      TEST_DIST: buildFolder,
      TEST_PORT: process.env.TEST_PORT ?? String(await findFreePort(4180)),
    }
    runCheck('Browser tests', ['playwright', 'test', '--reporter=list,json'], env)
    addCounts(browserReport, ({ stats }) => {
      flakyCount = stats.flaky
      return { passed: stats.expected + stats.flaky, failed: stats.unexpected, skipped: stats.skipped }
    })
  } else {
    failures.push('Browser tests: install Chromium or Chrome, or name one in CHROMIUM_PATH')
  }
}

rmSync(reports, { recursive: true })
console.log(failures.length > 0 ? `\nFailed: ${failures.join(', ')}` : '\nEverything passed')
const skipped = counts.skipped > 0 ? `, ${counts.skipped} skipped` : ''
if (flakyCount > 0) console.log(`${flakyCount} passed only at the second try`)
console.log(`${counts.passed} passed, ${counts.failed} failed${skipped}`)
process.exitCode = failures.length > 0 ? 1 : 0
