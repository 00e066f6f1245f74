// Everything that a change has to pass. Ends with how many tests passed and failed.
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { provideBrowser, provideOthers } from './browser.mjs'
import { installPackages, run } from './install.mjs'

installPackages()

const reports = mkdtempSync(join(tmpdir(), 'tests-'))
const failures = []
const counted = { passed: 0, failed: 0, skipped: 0 }
let again = 0

function step(name, args, env) {
  console.log(`\n— ${name} —`)
  const passed = run('npx', args, env)
  if (!passed) failures.push(name)
  return passed
}

/** Adds up a test runner's report; a runner that broke before it wrote one has failed already. */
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

/** The first free port from this one on: another run, or another program, may have it. */
async function freePort(port) {
  const server = createServer()
  const free = await new Promise(resolve => {
    server.once('error', () => resolve(false)).listen(port, '127.0.0.1', () => resolve(true))
  })
  if (!free) return freePort(port + 1)
  await new Promise(resolve => server.close(resolve))
  return port
}

step('Type check', ['vue-tsc', '--noEmit'])
// Node's types know more than the oldest browser does
step('Type check of the app alone', ['vue-tsc', '--noEmit', '--project', 'src'])
step('Lint', ['biome', 'check', '--error-on-warnings'])

const unit = join(reports, 'unit.json')
step('Unit tests', ['vitest', 'run', '--reporter=default', '--reporter=json', `--outputFile.json=${unit}`])
count(unit, report => ({
  passed: report.numPassedTests,
  failed: report.numFailedTests,
  skipped: report.numPendingTests + report.numTodoTests,
}))

// a run beside this one, or a build for a server, doesn't change what is tested here
const built = join(reports, 'dist')
if (step('Build', ['vite', 'build', '--logLevel', 'warn', '--outDir', built, '--emptyOutDir'])) {
  const browser = await provideBrowser()
  if (browser) {
    provideOthers()
    const pages = join(reports, 'browser.json')
    const env = {
      CHROMIUM_PATH: browser,
      PLAYWRIGHT_JSON_OUTPUT_FILE: pages,
      TEST_DIST: built,
      TEST_PORT: process.env.TEST_PORT ?? String(await freePort(4180)),
    }
    step('Browser tests', ['playwright', 'test', '--reporter=list,json'], env)
    count(pages, ({ stats }) => {
      again = stats.flaky
      return { passed: stats.expected + stats.flaky, failed: stats.unexpected, skipped: stats.skipped }
    })
  } else {
    failures.push('Browser tests: install Chromium or Chrome, or name one in CHROMIUM_PATH')
  }
}

rmSync(reports, { recursive: true })
console.log(failures.length > 0 ? `\nFailed: ${failures.join(', ')}` : '\nEverything passed')
const skipped = counted.skipped > 0 ? `, ${counted.skipped} skipped` : ''
if (again > 0) console.log(`${again} passed only at the second try`)
console.log(`${counted.passed} passed, ${counted.failed} failed${skipped}`)
process.exitCode = failures.length > 0 ? 1 : 0
