import { test as base, expect, type Locator, type Page } from '@playwright/test'

/**
 * The `test` function for browser tests. Each test gets its own data in the stand-in server, so tests don't affect each other.
 * `office` sends a command to this server, for example to prepare an unusual response. office/control.ts lists the commands.
 */
export const test = base.extend<{ office: (command: string, body?: object) => Promise<unknown> }>({
  extraHTTPHeaders: async ({ extraHTTPHeaders }, use, { testId, retry, repeatEachIndex }) => {
    await use({ ...extraHTTPHeaders, 'X-Office-Desk': `${testId}-${retry}-${repeatEachIndex}` })
  },
  page: async ({ page }, use) => {
    // With this handler, Playwright waits before each action until the app's mask has gone. Under the mask, a screen may be about to close.
    await page.addLocatorHandler(page.locator('.mask'), async () => {})
    await use(page)
  },
  office: async ({ request }, use) => {
    await use(async (command, body) => {
      const address = `/management/__office/${command}`
      const reply = await (body ? request.post(address, { data: body }) : request.get(address))
      return (await reply.json()).content
    })
  },
})

export { expect }

/** Merchant numbers and passwords. `neighbour` is for a user of the neighbouring store 解放路店, who is also called lin. */
const merchants = { own: ['800001', '123456'], neighbour: ['800002', '654321'] } as const

/** Opens the app and signs in. This leads to the menu, or to the screen at `address`. */
export async function signIn(
  page: Page,
  username = 'lin',
  address = '',
  merchant: keyof typeof merchants = 'own',
): Promise<void> {
  const [merchantNo, password] = merchants[merchant]
  await page.goto(`/${address}`)
  await page.getByLabel('商户编号').fill(merchantNo)
  await page.getByLabel('请输入用户账号').fill(username)
  await page.getByLabel('请输入用户密码').fill(password)
  await page.getByLabel('已阅读并同意').check()
  await page.getByRole('button', { name: '登录', exact: true }).click()
  if (!address) await expect(page.getByText('常用功能')).toBeVisible()
}

/** Waits until the device has stored a draft that contains this text. From then on, the text isn't lost if the app is closed. */
export const waitForDraft = (page: Page, text: RegExp) =>
  expect.poll(() => page.evaluate(readDrafts), { message: `${text} is kept` }).toMatch(text)

/**
 * Waits until an element is completely visible. Up to one pixel may be cut off, because rows can start at a fraction of a pixel, but boxes
 * only scroll by whole pixels.
 */
export const waitUntilFullyVisible = (element: Locator) =>
  expect
    .poll(() => element.evaluate(measureHiddenPixels), { message: `pixels of ${element} that are cut` })
    .toBeLessThan(1)

/** Runs in the page. Returns how many pixels of an element are outside the screen, or outside the box in which it scrolls. */
const measureHiddenPixels = (element: Element) =>
  new Promise<number>(resolve => {
    const observer = new IntersectionObserver(([entry]) => {
      observer.disconnect()
      const { boundingClientRect: whole, intersectionRect: seen } = entry!
      resolve(Math.max(whole.width - seen.width, whole.height - seen.height))
    })
    observer.observe(element)
  })

/** Runs in the page. Returns all stored drafts as one string, which is empty until the list of drafts has been stored, too. */
async function readDrafts(): Promise<string> {
  // opening the database before the app has created it would create an empty one
  if (!(await indexedDB.databases()).some(({ name }) => name === 'work')) return ''
  const texts = await new Promise<string>((resolve, reject) => {
    const opening = indexedDB.open('work')
    opening.onerror = () => reject(opening.error)
    opening.onsuccess = () => {
      const reading = opening.result.transaction('records').objectStore('records').getAll()
      reading.onsuccess = () => resolve(reading.result.join())
      opening.result.close()
    }
  })
  return texts.includes('"owner"') ? texts : ''
}
