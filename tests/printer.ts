import { expect, type Page } from '@playwright/test'
import { DocumentSteps } from './document'
import { signIn } from './office'

/** Simulates a Bluetooth label printer that records what it receives. `writeMethod` is the browser's method for sending data. */
async function simulatePrinter(page: Page, writeMethod: string): Promise<void> {
  await page.addInitScript(writeValue => {
    const printed: number[] = []
    const createUuid = (name: string) => `49535343-${name}-4ae5-8fa9-9fafd205e455`
    const characteristic = (name: string, write: boolean) => ({
      uuid: createUuid(name),
      properties: { write, notify: !write },
      [writeValue]: async (bytes: Uint8Array) => void printed.push(...bytes),
    })
    const characteristics = [characteristic('8841', true), characteristic('1e4d', false)]
    const service = {
      uuid: createUuid('fe7d'),
      getCharacteristics: async () => characteristics,
      getCharacteristic: async (uuid: string) => characteristics.find(one => one.uuid === uuid),
    }
    const gatt = {
      connected: false,
      async connect() {
        gatt.connected = true
      },
      disconnect() {
        gatt.connected = false
      },
      getPrimaryServices: async () => [service],
      getPrimaryService: async () => service,
    }
    const device = Object.assign(new EventTarget(), { id: 'P1', name: '标签机', gatt })
    const bluetooth = { getAvailability: async () => true, requestDevice: async () => device }
    Object.defineProperty(navigator, 'bluetooth', { value: bluetooth })
    Object.assign(window, { printed: () => new TextDecoder('gb18030').decode(Uint8Array.from(printed)) })
  }, writeMethod)
}

/** Signs in, opens the printer settings and connects the printer. The printer settings also lead to the label templates. */
export async function connectPrinter(page: Page, writeMethod = 'writeValueWithResponse'): Promise<DocumentSteps> {
  await simulatePrinter(page, writeMethod)
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.button('我的').click()
  await document.button(/打印设置/).click()
  await page.getByRole('switch').click()
  await document.button(/标签机/).click()
  await expect(page.getByText('连接成功')).toBeVisible()
  return document
}

/** Returns everything that the printer has received. */
export const getPrintedText = (page: Page) =>
  page.evaluate(() => (window as unknown as { printed(): string }).printed())
