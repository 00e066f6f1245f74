import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { findBrowser } from '../scripts/browser.mjs'
import { DocumentSteps } from './document'
import { expect, signIn, test } from './office'

/** Returns the pattern of an EAN-13 barcode as a string of bars (1) and gaps (0). */
function encodeEan13(code: string): string {
  const left = [
    '0001101',
    '0011001',
    '0010011',
    '0111101',
    '0100011',
    '0110001',
    '0101111',
    '0111011',
    '0110111',
    '0001011',
  ]
  const sides = ['LLLLLL', 'LLGLGG', 'LLGGLG', 'LLGGGL', 'LGLLGG', 'LGGLLG', 'LGGGLL', 'LGLGLG', 'LGLGGL', 'LGGLGL']
  const inverted = (digit: string) => digit.replace(/./g, bit => (bit === '1' ? '0' : '1'))
  const digits = [...code].map(digit => left[Number(digit)]!)
  const first = digits
    .slice(1, 7)
    .map((digit, at) => (sides[Number(code[0])]![at] === 'L' ? digit : [...inverted(digit)].reverse().join('')))
  return `101${first.join('')}01010${digits.slice(7).map(inverted).join('')}101`
}

/** Creates a video of a barcode, which the browser shows in place of the camera's picture. Returns the path of the file. */
function createBarcodeVideo(code: string): string {
  const [width, height, bar] = [640, 480, 4]
  const pattern = encodeEan13(code)
  const start = Math.floor((width - pattern.length * bar) / 2)
  const row = Buffer.alloc(width, 235)
  for (const [at, bit] of [...pattern].entries())
    if (bit === '1') row.fill(16, start + at * bar, start + (at + 1) * bar)
  const blank = Buffer.alloc(width, 235)
  const lines = Array.from({ length: height }, (_, y) => (y > 120 && y < 360 ? row : blank))
  const frame = Buffer.concat([Buffer.from('FRAME\n'), ...lines, Buffer.alloc((width * height) / 2, 128)])
  const file = join(mkdtempSync(join(tmpdir(), 'camera-')), 'barcode.y4m')
  writeFileSync(file, Buffer.concat([Buffer.from(`YUV4MPEG2 W${width} H${height} F10:1 C420\n`), frame, frame]))
  return file
}

test.use({
  launchOptions: {
    executablePath: findBrowser(),
    args: [
      '--use-fake-ui-for-media-stream',
      '--use-fake-device-for-media-stream',
      `--use-file-for-fake-video-capture=${createBarcodeVideo('6901100000027')}`,
    ],
  },
})

test('the camera scans a barcode without loading anything from other hosts', async ({ page, baseURL }) => {
  const foreign: string[] = []
  page.on('request', request => {
    if (!request.url().startsWith(baseURL ?? '') && !/^(data|blob):/.test(request.url())) foreign.push(request.url())
  })
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.createStockIn()
  // blocks first the script of the camera screen, then the barcode reader: both times, the user gets a message
  for (const [part, place] of [
    [/CameraScanner/, page.locator('.toast')],
    [/\.wasm/, document.sheet('扫码')],
  ] as const) {
    await page.route(part, route => route.abort())
    await document.button('摄像头扫码').click()
    await expect(place).toContainText('功能加载失败')
    await page.unroute(part)
  }
  await document.button('取消').click()
  await document.button('摄像头扫码').click()
  await expect(document.sheet('设定入库数量')).toContainText('6901100000027')
  expect(foreign).toEqual([])
})
