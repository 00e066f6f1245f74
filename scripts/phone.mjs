// Builds the app for phones and prepares the project for Android Studio or Xcode: `npm run android`, `npm run ios`.
// Capacitor generates the project in android/ or ios/. Then this script copies the files from native/ over it.
import { cpSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { createInterface } from 'node:readline/promises'
import { installPackages, root, run } from './install.mjs'

const [platform] = process.argv.slice(2)

/** Returns the normalized address, or undefined if it isn't a full http or https address. */
function parseFullAddress(text = '') {
  const address = URL.canParse(text) ? new URL(text) : undefined
  if (!address || !/^https?:$/.test(address.protocol)) return undefined
  return address.href
}

/**
 * Returns the server's address from the build settings, or asks the developer for it. An installed app needs the full address, because it
 * isn't loaded from the server's host.
 */
async function getServerAddress() {
  const { loadEnv } = await import('vite')
  const configuredAddress = loadEnv('production', root).VITE_SERVER_ADDRESS
  if (parseFullAddress(configuredAddress)) return parseFullAddress(configuredAddress)
  const example = 'https://erp.example.com/management/'
  if (!process.stdin.isTTY) {
    console.error(`Set VITE_SERVER_ADDRESS to the full address of your server, such as ${example}`)
    process.exit(1)
  }
  const terminal = createInterface({ input: process.stdin, output: process.stdout })
  terminal.on('close', () => process.exit(1))
  for (;;) {
    const address = parseFullAddress(await terminal.question(`Full address of your server (such as ${example}): `))
    if (!address) continue
    terminal.removeAllListeners('close').close()
    console.log(`To be asked no more, put VITE_SERVER_ADDRESS=${address} into .env.production.local`)
    return address
  }
}

/** Changes the parts of a file that match the patterns. Throws an error if a pattern isn't found. */
function replaceInFile(file, changes) {
  let text = readFileSync(`${root}/${file}`, 'utf8')
  for (const [pattern, value] of changes) {
    if (!pattern.test(text)) throw new Error(`${file} has no ${pattern}`)
    text = text.replace(pattern, value)
  }
  writeFileSync(`${root}/${file}`, text)
}

if (Number.parseInt(process.versions.node, 10) < 22) {
  console.error(`Building the phone apps needs Node 22 or newer. This is Node ${process.versions.node}.`)
  process.exit(1)
}
installPackages()
const server = await getServerAddress()
const settings = { VITE_SERVER_ADDRESS: server }
if (!run('npx', ['vite', 'build', '--logLevel', 'warn'], settings)) process.exit(1)
if (!run('npx', ['cap', existsSync(`${root}/${platform}`) ? 'sync' : 'add', platform], settings)) process.exit(1)

const { version } = JSON.parse(readFileSync(`${root}/package.json`, 'utf8'))
// phones only install an update with a higher number than the installed app
const buildNumber = version.split('.').reduce((number, part) => number * 100 + Number(part), 0)
const usesPlainHttp = server.startsWith('http:')

if (platform === 'android') {
  cpSync(`${root}/native/android`, `${root}/android/app/src/main`, { recursive: true })
  replaceInFile('android/app/build.gradle', [
    [/versionCode \d+/, `versionCode ${buildNumber}`],
    [/versionName "[^"]*"/, `versionName "${version}"`],
  ])
  replaceInFile('android/app/src/main/AndroidManifest.xml', [
    [/usesCleartextTraffic="\w+"/, `usesCleartextTraffic="${usesPlainHttp}"`],
  ])
} else {
  cpSync(`${root}/native/ios`, `${root}/ios/App/App`, { recursive: true })
  replaceInFile('ios/App/App.xcodeproj/project.pbxproj', [
    [/CURRENT_PROJECT_VERSION = [^;]+/g, `CURRENT_PROJECT_VERSION = ${buildNumber}`],
    [/MARKETING_VERSION = [^;]+/g, `MARKETING_VERSION = ${version}`],
    // Xcode only includes files that the project lists. So each line about config.xml is repeated for PrivacyInfo.xcprivacy, with another id.
    // If an earlier run has already added that line, it is replaced.
    [
      /(.*config\.xml.*\n)(.*PrivacyInfo.*\n)?/g,
      (_, line) => line + line.replaceAll('config.xml', 'PrivacyInfo.xcprivacy').replaceAll('2FAD976', '2FAD977'),
    ],
  ])
  replaceInFile('ios/App/App/Info.plist', [[/(NSAllowsArbitraryLoads<\/key>\s*)<\w+\/>/, `$1<${usesPlainHttp}/>`]])
}
const project = platform === 'android' ? 'android/ in Android Studio' : 'ios/App/App.xcodeproj in Xcode'
console.log(`\nReady for ${server}: open ${project}`)
