import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { accessSync, constants, existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { brotliDecompressSync } from 'node:zlib'
import { root, run } from './install.mjs'

const programNames = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'chrome']
const usualPaths = [
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  '/Applications/Chromium.app/Contents/MacOS/Chromium',
  'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe',
]

function isProgram(file) {
  try {
    accessSync(file, constants.X_OK)
    return true
  } catch {
    return false
  }
}

function findOnPath(...names) {
  const folders = (process.env.PATH ?? '').split(delimiter)
  return folders.flatMap(folder => names.map(name => join(folder, name))).find(isProgram)
}

/** Returns the path of an installed Chromium or Chrome, if there is one. The environment variable CHROMIUM_PATH has priority. */
export const findBrowser = () => process.env.CHROMIUM_PATH || findOnPath(...programNames) || usualPaths.find(isProgram)

const canInstallPackages = () => existsSync('/etc/debian_version') && process.getuid?.() === 0
const quiet = { DEBIAN_FRONTEND: 'noninteractive' }

/** Returns the path of Chromium or Chrome. Installs Chromium if there is neither. */
export async function ensureBrowser() {
  const found = findBrowser()
  if (found) return found

  const { chromium } = await import('@playwright/test')
  const getPlaywrightBrowser = () => (existsSync(chromium.executablePath()) ? chromium.executablePath() : undefined)
  if (getPlaywrightBrowser()) return getPlaywrightBrowser()
  console.log('No Chromium or Chrome here: installing one …')
  if (canInstallPackages()) {
    // Debian's package also installs the libraries that Chromium needs. Playwright's download doesn't, and a minimal Debian lacks them.
    run('apt-get', ['update'], quiet)
    run('apt-get', ['install', '-y', 'chromium'], quiet)
    if (findBrowser()) return findBrowser()
  }
  run('npx', ['playwright', 'install', 'chromium'])
  return getPlaywrightBrowser()
}

/** The path of Chromium 80, the oldest version that the app supports. `installOtherBrowsers` downloads it. */
export const chromium80Path = join(root, 'node_modules/.chromium-80')
/** The SHA-512 checksum of the npm package that contains Chromium 80. A package with another checksum is never run. */
const CHECKSUM = 'Wer2QuygxsCov5bM2+8CLa6qYpNsc5AxYTlgTne00aFoxFP491LGJRxOQtGnYtsJP6UG4pB0SfrwTyPnLys1Lw=='

/** Returns the path of an installed Firefox, if there is one. */
export const findFirefox = () => findOnPath('firefox-esr', 'firefox')

/** Whether Debian's WebKit and the tools to control it are installed. WebKit is also the browser engine of iPhones. */
export const hasWebKit = () => !!findOnPath('WebKitWebDriver') && !!findOnPath('xvfb-run')

/**
 * Installs the browsers that tests/browsers.ts controls: Chromium 80, and Debian's WebKit and Firefox, if they are available for this
 * machine. Without a network, this gives up soon.
 */
export function installOtherBrowsers() {
  if (!existsSync(chromium80Path) && `${process.platform} ${process.arch}` === 'linux x64') downloadChromium80()
  const missingBrowsers = []
  if (!hasWebKit()) missingBrowsers.push(['webkit2gtk-driver', 'xvfb', 'xauth'])
  if (!findFirefox()) missingBrowsers.push(['firefox-esr'])
  if (missingBrowsers.length === 0 || !canInstallPackages()) return

  // checks the network first: without it, `apt-get install` would wait for each of about 60 packages
  const hasNetwork = run('timeout', ['60', 'apt-get', 'update', '-o', 'APT::Update::Error-Mode=any'])
  if (!hasNetwork) return
  for (const packages of missingBrowsers) {
    run('apt-get', ['install', '-y', '--no-install-recommends', ...packages], quiet)
  }
}

/** Downloads an npm package from 2020 that contains Chromium 80, and unpacks the browser. */
function downloadChromium80() {
  console.log('Fetching Chromium 80 …')
  const folder = `${chromium80Path}-new`
  const limits = ['--fetch-retries=0', '--fetch-timeout=20000']
  try {
    mkdirSync(folder, { recursive: true })
    execFileSync('npm', ['pack', 'chrome-aws-lambda@2.1.1', '--silent', '--pack-destination', folder, ...limits])
    const packed = readFileSync(`${folder}/chrome-aws-lambda-2.1.1.tgz`)
    if (createHash('sha512').update(packed).digest('base64') !== CHECKSUM) throw new Error('another file came')
    const program = execFileSync('tar', ['-xzO', 'package/bin/chromium.br'], { input: packed, maxBuffer: 1e9 })
    writeFileSync(`${folder}/chromium`, brotliDecompressSync(program), { mode: 0o755 })
    renameSync(`${folder}/chromium`, chromium80Path)
  } catch ({ message }) {
    console.log(`It can't be fetched: ${message}`)
  }
  rmSync(folder, { recursive: true, force: true })
}
