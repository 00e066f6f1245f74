import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { extname, join } from 'node:path'
import type { APIRequestContext, Page } from '@playwright/test'

/** The address at which an installed app runs. */
export const HOME = 'https://localhost'
/** The server for which the app is built. The page can't reach it directly, only through the phone. */
export const SERVER = 'https://erp.example.com'

const bridge = createRequire(import.meta.url).resolve('@capacitor/android/capacitor/src/main/assets/native-bridge.js')
const mimeTypes: Record<string, string> = { '.html': 'text/html', '.js': 'text/javascript', '.css': 'text/css' }

interface Call {
  callbackId: string
  pluginId: string
  methodName: string
  options: { eventName: string }
}
interface HttpCall {
  url: string
  method: string
  headers: Record<string, string>
  data: string | { key: string; value: string; contentType: string; fileName: string }[]
}
/** The page's `window` with the functions that the phone adds. */
type PhoneWindow = Window & {
  phone(call: string): Promise<string>
  Capacitor: { PluginHeaders: object; fromNative(message: object): void }
}

/** Sends a request of the app to the stand-in server, as a phone would. Capacitor has encoded files with base64, so this decodes them. */
async function sendRequest(request: APIRequestContext, office: string, { url, method, headers, data }: HttpCall) {
  const { 'content-type': _, ...others } = headers
  const files = typeof data === 'string' ? [] : data
  const multipart = Object.fromEntries(
    files.map(({ key, value, contentType: mimeType, fileName: name }) => [
      key,
      { name, mimeType, buffer: Buffer.from(value, 'base64') },
    ]),
  )
  const reply = await request.fetch(url.replace(SERVER, office), {
    method,
    ...(typeof data === 'string' ? { data, headers } : { multipart, headers: others }),
  })
  return { status: reply.status(), headers: reply.headers(), url, data: await reply.json() }
}

/**
 * Prepares the page to run the app in `folder` as an installed app. The app uses Capacitor's real bridge to the phone, but the phone is
 * simulated: its camera returns `photo`. Returns the stored passwords, and a function that sends the event of a plugin to the app.
 */
export async function installApp(
  page: Page,
  request: APIRequestContext,
  { folder, office, photo }: { folder: string; office: string; photo: Buffer },
) {
  const secrets = new Map<string, string>()
  const listeners = new Map<string, string>()
  const plugins: Record<string, Record<string, (options: never) => unknown>> = {
    CapacitorHttp: { request: (call: HttpCall) => sendRequest(request, office, call) },
    SecureStorage: {
      internalGetItem: ({ prefixedKey }: { prefixedKey: string }) => ({ data: secrets.get(prefixedKey) ?? null }),
      internalSetItem: ({ prefixedKey, data }: { prefixedKey: string; data: string }) =>
        void secrets.set(prefixedKey, data),
      internalRemoveItem: ({ prefixedKey }: { prefixedKey: string }) => ({ success: secrets.delete(prefixedKey) }),
    },
    Camera: { getPhoto: () => ({ webPath: `${HOME}/_capacitor_file_/photo.jpg`, format: 'jpeg' }) },
    App: { getInfo: () => ({ version: '6.0.5' }) },
  }
  const headers = Object.entries(plugins).map(([name, operations]) => ({
    name,
    methods: [
      ...Object.keys(operations).map(name => ({ name, rtype: 'promise' })),
      { name: 'addListener', rtype: 'callback' },
    ],
  }))

  await page.exposeFunction('phone', async (call: string) => {
    const { callbackId, pluginId, methodName, options } = JSON.parse(call) as Call
    if (methodName === 'addListener') listeners.set(`${pluginId}.${options.eventName}`, callbackId)
    const operation = plugins[pluginId]?.[methodName]
    return operation && JSON.stringify({ callbackId, success: true, data: await operation(options as never) })
  })
  await page.addInitScript(home => {
    const androidBridge = {
      onmessage: (_: { data: string }) => {},
      async postMessage(call: string) {
        const data = await (window as unknown as PhoneWindow).phone(call)
        if (data) androidBridge.onmessage({ data })
      },
    }
    const CapacitorHttpAndroidInterface = { isEnabled: () => true }
    Object.assign(window, { androidBridge, CapacitorHttpAndroidInterface, WEBVIEW_SERVER_URL: home })
  }, HOME)
  await page.addInitScript({ path: bridge })
  await page.addInitScript(headers => {
    ;(window as unknown as PhoneWindow).Capacitor.PluginHeaders = headers
  }, headers)

  await page.route(`${HOME}/**`, async route => {
    const { pathname, searchParams } = new URL(route.request().url())
    // Capacitor sends the app's GET requests to this path
    if (pathname === '/_capacitor_http_interceptor_') {
      return route.fulfill({ response: await route.fetch({ url: searchParams.get('u')!.replace(SERVER, office) }) })
    }
    if (pathname.startsWith('/_capacitor_file_')) return route.fulfill({ body: photo, contentType: 'image/jpeg' })
    const file = pathname === '/' ? '/index.html' : pathname
    return route.fulfill({
      body: readFileSync(join(folder, file)),
      contentType: mimeTypes[extname(file)] ?? 'image/svg+xml',
    })
  })

  const sendEvent = (event: string) =>
    page.evaluate(
      callbackId => (window as unknown as PhoneWindow).Capacitor.fromNative({ callbackId, success: true, save: true }),
      listeners.get(event),
    )
  return { secrets, sendEvent }
}
