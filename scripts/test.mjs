// Everything that a change has to pass. Ends with how many tests passed and failed.
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { provideBrowser } from './browser.mjs'
import { installPackages, run } from './install.mjs'

installPackages()

const reports = mkdtempSync(join(tmpdir(), 'tests-'))
const failures = []
const counted = { passed: 0, failed: 0, skipped: 0 }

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

step('Type check', ['vue-tsc', '--noEmit'])
step('Lint', ['biome', 'check', '--error-on-warnings'])

const unit = join(reports, 'unit.json')
step('Unit tests', ['vitest', 'run', '--reporter=default', '--reporter=json', `--outputFile.json=${unit}`])
count(unit, report => ({
  passed: report.numPassedTests,
  failed: report.numFailedTests,
  skipped: report.numPendingTests + report.numTodoTests,
}))

if (step('Build', ['vite', 'build', '--logLevel', 'warn'])) {
  const browser = await provideBrowser()
  if (browser) {
    const pages = join(reports, 'browser.json')
    const env = { CHROMIUM_PATH: browser, PLAYWRIGHT_JSON_OUTPUT_FILE: pages }
    step('Browser tests', ['playwright', 'test', '--reporter=list,json'], env)
    count(pages, ({ stats }) => ({
      passed: stats.expected + stats.flaky,
      failed: stats.unexpected,
      skipped: stats.skipped,
    }))
  } else {
    failures.push('Browser tests: install Chromium or Chrome, or name one in CHROMIUM_PATH')
  }
}

rmSync(reports, { recursive: true })
console.log(failures.length > 0 ? `\nFailed: ${failures.join(', ')}` : '\nEverything passed')
const skipped = counted.skipped > 0 ? `, ${counted.skipped} skipped` : ''
console.log(`${counted.passed} passed, ${counted.failed} failed${skipped}`)
process.exitCode = failures.length > 0 ? 1 : 0
