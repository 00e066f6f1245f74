// Builds the app and measures its speed. `npm run bench` runs all files in scripts/bench/, `npm run bench -- login` only login.mjs.
import { readdirSync } from 'node:fs'
import { ensureBrowser } from './browser.mjs'
import { installPackages, root, run } from './install.mjs'

installPackages()
if (!run('npx', ['vite', 'build', '--logLevel', 'warn'])) process.exit(1)

const { preview } = await import('vite')
const { chromium } = await import('@playwright/test')

const server = await preview({ root, preview: { host: '127.0.0.1', port: 4190 } })
const browser = await chromium.launch({ executablePath: await ensureBrowser() })
const address = server.resolvedUrls.local[0]

try {
  const requestedNames = process.argv.slice(2)
  for (const file of readdirSync(`${root}/scripts/bench`).filter(name => name.endsWith('.mjs'))) {
    const name = file.replace('.mjs', '')
    if (requestedNames.length > 0 && !requestedNames.includes(name)) continue
    const { bench } = await import(`./bench/${file}`)
    await bench({ browser, address })
  }
} finally {
  await browser.close()
  await server.close()
}
