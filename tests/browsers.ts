import { spawn } from 'node:child_process'
import { setTimeout as wait } from 'node:timers/promises'
import { chromium, firefox } from '@playwright/test'
import { chromium80Path, findFirefox, hasWebKit } from '../scripts/browser.mjs'

// Controls browsers that Playwright doesn't fully support. In the strings for `type`, `\r` is the Enter key.

/** Starts Chromium 80. Playwright can't control the pages of this old version, so this sends them DevTools commands, one at a time. */
export async function openChromium80() {
  const args = ['--no-zygote', '--window-size=390,844']
  const browser = await chromium.launch({ executablePath: chromium80Path, args, timeout: 30_000 })
  const session = await browser.newBrowserCDPSession()
  const { targetId } = await session.send('Target.createTarget', { url: 'about:blank' })
  const { sessionId } = await session.send('Target.attachToTarget', { targetId })
  const send = (method: string, params: object) =>
    new Promise<{ result: { value: unknown } }>(resolve => {
      session.once('Target.receivedMessageFromTarget', ({ message }) => resolve(JSON.parse(message).result))
      void session.send('Target.sendMessageToTarget', { sessionId, message: JSON.stringify({ id: 1, method, params }) })
    })
  return {
    go: (url: string) => send('Page.navigate', { url }),
    run: async (expression: string) =>
      (await send('Runtime.evaluate', { expression, returnByValue: true })).result.value,
    tap: (x: number, y: number) => send('Input.synthesizeTapGesture', { x, y, gestureSourceType: 'touch' }),
    async type(keys: string) {
      for (const text of keys) {
        await send('Input.dispatchKeyEvent', { type: 'keyDown', key: text === '\r' ? 'Enter' : text, text })
      }
    },
    back: () => send('Runtime.evaluate', { expression: 'history.back()' }),
    close: () => browser.close(),
  }
}

/** Starts the installed Firefox. */
export async function openFirefox() {
  const browser = await firefox.launch({ channel: 'moz-firefox', executablePath: findFirefox(), timeout: 30_000 })

  // Playwright sets the colour scheme of each new page with a command that Firefox 153 doesn't know. This skips the command.
  const session = Reflect.get(browser, '_connection').toImpl(browser)._browserSession
  const sessionClass = Object.getPrototypeOf(session)
  const { send } = sessionClass
  sessionClass.send = async function (command: string, params: object) {
    if (command !== 'emulation.setMediaFeaturesOverride') return send.call(this, command, params)
  }

  const page = await browser.newPage()
  return {
    go: (url: string) => page.goto(url),
    run: (expression: string): Promise<unknown> => page.evaluate(expression),
    tap: (x: number, y: number) => page.mouse.click(x, y),
    async type(keys: string) {
      for (const key of keys) await page.keyboard.press(key === '\r' ? 'Enter' : key)
    },
    back: () => page.goBack(),
    close: () => browser.close(),
  }
}

/** Starts Debian's WebKit on a virtual screen. Playwright only supports its own build of WebKit, so this one is controlled by WebDriver. */
export async function openWebKit() {
  if (!hasWebKit()) throw new Error('WebKitWebDriver or xvfb-run is missing')
  const port = 20_000 + (process.pid % 10_000)
  // The driver ends when its input closes, which also happens if the test crashes. It runs detached, because Ctrl+C would only end some of
  // its processes.
  const driver = spawn('xvfb-run', ['-a', 'sh', '-c', `WebKitWebDriver --port=${port} & cat; kill $!`], {
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  })
  let session = `http://127.0.0.1:${port}/session`
  const send = async (path: string, body: object) => {
    // needs a timeout, because the driver never responds if the browser has ended
    const options = { method: 'POST', body: JSON.stringify(body), signal: AbortSignal.timeout(30_000) }
    const reply = await fetch(session + path, options)
    const { value } = (await reply.json()) as { value: { sessionId: string; message: string } }
    if (!reply.ok) throw new Error(value.message)
    return value
  }
  const performActions = (type: string, actions: object[]) =>
    send('/actions', { actions: [{ type, id: type, actions }] })

  for (let tries = 0; tries < 300 && !(await fetch(session).catch(() => false)); tries++) await wait(100)
  session += `/${(await send('', { capabilities: {} })).sessionId}`
  await send('/window/rect', { width: 390, height: 844 })
  return {
    go: (url: string) => send('/url', { url }),
    run: (expression: string): Promise<unknown> => send('/execute/sync', { script: `return ${expression}`, args: [] }),
    tap: (x: number, y: number) =>
      performActions('pointer', [
        { type: 'pointerMove', x: Math.round(x), y: Math.round(y) },
        { type: 'pointerDown', button: 0 },
        { type: 'pointerUp', button: 0 },
      ]),
    type(keys: string) {
      const press = (value: string) => [
        { type: 'keyDown', value },
        { type: 'keyUp', value },
      ]
      return performActions('key', [...keys.replace('\r', '\uE006')].flatMap(press))
    },
    // unlike history.back(), this skips history entries that the page has added without a tap
    back: () => send('/back', {}),
    close: () => driver.stdin.end(),
  }
}
