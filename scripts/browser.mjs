import { accessSync, constants, existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { run } from './install.mjs'

const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'chrome']
const elsewhere = [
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

/** A Chromium or Chrome of this machine: the one that CHROMIUM_PATH names, or one that is installed. */
export function findBrowser() {
  if (process.env.CHROMIUM_PATH) return process.env.CHROMIUM_PATH
  const folders = (process.env.PATH ?? '').split(delimiter)
  return [...folders.flatMap(folder => names.map(name => join(folder, name))), ...elsewhere].find(isProgram)
}

/** The same, but installs a browser when there is none. */
export async function provideBrowser() {
  const found = findBrowser()
  if (found) return found

  const { chromium } = await import('@playwright/test')
  const own = () => (existsSync(chromium.executablePath()) ? chromium.executablePath() : undefined)
  if (own()) return own()
  console.log('No Chromium or Chrome here: installing one …')
  if (existsSync('/etc/debian_version') && process.getuid?.() === 0) {
    // comes with the libraries it needs, which a fetched one would miss on a bare Debian
    const quiet = { DEBIAN_FRONTEND: 'noninteractive' }
    run('apt-get', ['update'], quiet)
    run('apt-get', ['install', '-y', 'chromium'], quiet)
    if (findBrowser()) return findBrowser()
  }
  run('npx', ['playwright', 'install', 'chromium'])
  return own()
}
