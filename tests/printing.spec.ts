import type { Page } from '@playwright/test'
import { DocumentSteps } from './document'
import { expect, signIn, test } from './office'

/** A label printer that keeps what it gets. The browser finds it when it is asked for a device. */
async function providePrinter(page: Page): Promise<void> {
  await page.addInitScript(() => {
    const printed: number[] = []
    const part = (name: string) => `49535343-${name}-4ae5-8fa9-9fafd205e455`
    const characteristic = (name: string, write: boolean) => ({
      uuid: part(name),
      properties: { write, notify: !write },
      writeValueWithResponse: async (bytes: Uint8Array) => void printed.push(...bytes),
    })
    const characteristics = [characteristic('8841', true), characteristic('1e4d', false)]
    const service = {
      uuid: part('fe7d'),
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
  })
}

test('a printer is found once, and prints the tags of a document while the user goes on', async ({ page }) => {
  await providePrinter(page)
  await signIn(page)
  const document = new DocumentSteps(page)
  const { button, sheet, text } = document
  await button('我的').click()
  await button(/打印设置/).click()
  await page.getByRole('switch').click()
  await button(/标签机/).click()
  await expect(page.getByText('连接成功')).toBeVisible()
  await page.goBack()

  await button('功能').click()
  await document.create('价签打印')
  await page.getByLabel('单据标题').fill('周末价签')
  await document.pick('组织机构', '选择组织机构', '人民路店')
  await document.pick('经手人', '选择经手人', '陈文静')
  await button(/下一步/).click()
  for (const code of ['100001', '100003']) {
    await document.scan(code)
    await document.enter()
  }
  await button('打印').click()
  await sheet('请选择打印模板').getByText('货架价签').click()
  await expect(text('正在打印 0/2')).toBeVisible()
  await button('关闭').click()
  await button('保存').click()
  await expect(page.getByText('保存成功')).toBeVisible()
  await expect(page.getByText('打印完成')).toBeVisible({ timeout: 15_000 })
  const printed = await page.evaluate(() => (window as unknown as { printed(): string }).printed())
  expect(printed.match(/"TSS24.BF2",0,1,1,".*"/g)).toEqual([
    '"TSS24.BF2",0,1,1,"云杉优选苏打饼干"',
    '"TSS24.BF2",0,1,1,"5.70"',
    '"TSS24.BF2",0,1,1,"云杉优选苏打饼干"',
    '"TSS24.BF2",0,1,1,"10.80"',
  ])
  expect(printed.split('PRINT 1,1\r\n')).toHaveLength(3)
})
