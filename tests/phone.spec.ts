import { mkdtempSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import { extname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from 'vite'
import { DocumentSteps } from './document'
import { expect, signIn, test } from './office'

/*
 * The app as it is installed: built for a server elsewhere, at home under https://localhost, and with Capacitor's own
 * bridge. Behind the bridge stands this file in place of the phone.
 */
const HOME = 'https://localhost'
const SERVER = 'https://erp.example.com'
const types: Record<string, string> = { '.html': 'text/html', '.js': 'text/javascript', '.css': 'text/css' }
const bridge = createRequire(import.meta.url).resolve('@capacitor/android/capacitor/src/main/assets/native-bridge.js')
const picture = Buffer.from('/9j/2wBDAAE=', 'base64')

interface Call {
  callbackId: string
  pluginId: string
  methodName: string
  options: Record<string, never>
}
interface Sent {
  url: string
  method: string
  headers: Record<string, string>
  data: string | { key: string; value: string; contentType: string; fileName: string }[]
}

const folder = mkdtempSync(join(tmpdir(), 'phone-'))

test.use({ baseURL: HOME })

test.beforeAll(async () => {
  process.env.VITE_SERVER_ADDRESS = `${SERVER}/management/`
  const root = fileURLToPath(new URL('..', import.meta.url))
  await build({ root, logLevel: 'warn', build: { outDir: folder, emptyOutDir: true } })
  delete process.env.VITE_SERVER_ADDRESS
})

test('an installed app signs in, keeps the password to the phone, sends a photo and heeds the back key', async ({
  page,
  request,
}) => {
  const office = test.info().project.use.baseURL!
  const secrets = new Map<string, string>()
  const uploads: string[] = []

  const plugins: Record<string, Record<string, (options: never) => unknown>> = {
    CapacitorHttp: {
      async request({ url, method, headers, data }: Sent) {
        const file = Array.isArray(data) ? data[0] : undefined
        if (file) uploads.push(file.fileName)
        const body = file
          ? {
              multipart: {
                [file.key]: {
                  name: file.fileName,
                  mimeType: file.contentType,
                  buffer: Buffer.from(file.value, 'base64'),
                },
              },
            }
          : { data: data as string }
        const { 'content-type': type, ...others } = headers
        const reply = await request.fetch(url.replace(SERVER, office), {
          method,
          headers: file ? others : { ...others, 'content-type': type! },
          ...body,
        })
        return { status: reply.status(), headers: reply.headers(), url, data: await reply.json() }
      },
    },
    SecureStorage: {
      internalGetItem: ({ prefixedKey }: { prefixedKey: string }) => ({ data: secrets.get(prefixedKey) ?? null }),
      internalSetItem: ({ prefixedKey, data }: { prefixedKey: string; data: string }) => {
        secrets.set(prefixedKey, data)
      },
      internalRemoveItem: ({ prefixedKey }: { prefixedKey: string }) => ({ success: secrets.delete(prefixedKey) }),
    },
    Camera: { getPhoto: () => ({ webPath: `${HOME}/_capacitor_file_/photo.jpg`, format: 'jpeg' }) },
    App: { getInfo: () => ({ version: '6.0.5' }), exitApp: () => {} },
  }
  const headers = Object.entries(plugins).map(([name, operations]) => ({
    name,
    methods: [
      ...Object.keys(operations).map(name => ({ name, rtype: 'promise' })),
      ...['addListener', 'removeListener'].map(name => ({ name, rtype: 'callback' })),
    ],
  }))
  const listeners = new Map<string, string>()

  await page.exposeFunction('phone', async (text: string) => {
    const { callbackId, pluginId, methodName, options } = JSON.parse(text) as Call
    if (methodName === 'addListener') listeners.set(`${pluginId}.${options.eventName}`, callbackId)
    const operation = plugins[pluginId]?.[methodName]
    if (!operation) return ''
    const data = await operation(options as never)
    return JSON.stringify({ callbackId, pluginId, methodName, success: true, data })
  })
  await page.addInitScript(home => {
    const androidBridge = {
      onmessage: (_: { data: string }) => {},
      postMessage: (text: string) =>
        (window as unknown as { phone: (text: string) => Promise<string> })
          .phone(text)
          .then(data => data && androidBridge.onmessage({ data })),
    }
    Object.assign(window, {
      androidBridge,
      WEBVIEW_SERVER_URL: home,
      CapacitorHttpAndroidInterface: { isEnabled: () => true },
    })
  }, HOME)
  await page.addInitScript({ path: bridge })
  await page.addInitScript(PluginHeaders => {
    Object.assign((window as unknown as { Capacitor: object }).Capacitor, { PluginHeaders })
  }, headers)
  const report = (event: string) =>
    page.evaluate(
      callbackId =>
        (window as unknown as { Capacitor: { fromNative(message: object): void } }).Capacitor.fromNative({
          callbackId,
          success: true,
          save: true,
          data: {},
        }),
      listeners.get(event),
    )

  await page.route(`${HOME}/**`, async route => {
    const url = new URL(route.request().url())
    if (url.pathname === '/_capacitor_http_interceptor_') {
      const reply = await route.fetch({ url: url.searchParams.get('u')!.replace(SERVER, office) })
      return route.fulfill({ response: reply })
    }
    if (url.pathname.startsWith('/_capacitor_file_')) return route.fulfill({ body: picture, contentType: 'image/jpeg' })
    const file = url.pathname === '/' ? '/index.html' : url.pathname
    return route.fulfill({
      body: readFileSync(join(folder, file)),
      contentType: types[extname(file)] ?? 'image/svg+xml',
    })
  })

  await signIn(page)
  expect(secrets.get('capacitor-storage_nowAccount')).toBe('123456')
  expect(await page.evaluate(() => JSON.stringify(localStorage))).not.toContain('123456')

  const document = new DocumentSteps(page)
  await document.create('其他入库')
  await page.getByText('选择附件').click()
  await document.button('上传附件').click()
  await expect(document.sheet('附件列表')).toContainText(/IMG_\d{14}\.jpeg/)
  expect(uploads).toHaveLength(1)

  await report('App.backButton')
  await expect(page.getByText('1条附件')).toBeVisible()
})
