import { test as base, expect, type Locator, type Page } from '@playwright/test'

/**
 * The `test` function of all browser tests. Each test gets its own data in the stand-in server, so it can't see the documents, sessions and
 * prepared responses of other tests. `office` sends commands to this server, for example to prepare an unusual response. office/control.ts
 * lists them.
 */
export const test = base.extend<{ office: (order: string, body?: object) => Promise<unknown> }>({
  extraHTTPHeaders: async ({ extraHTTPHeaders }, use, { testId, retry, repeatEachIndex }) => {
    await use({ ...extraHTTPHeaders, 'X-Office-Desk': `${testId}-${retry}-${repeatEachIndex}` })
  },
  page: async ({ page }, use) => {
    // While the app shows its mask, the topmost screen may be about to close. This handler makes each step wait until the mask has gone.
    await page.addLocatorHandler(page.locator('.mask'), async () => {})
    await use(page)
  },
  office: async ({ request }, use) => {
    await use(async (order, body) => {
      const address = `/management/__office/${order}`
      const reply = await (body ? request.post(address, { data: body }) : request.get(address))
      return (await reply.json()).content
    })
  },
})

export { expect }

/** The merchant numbers and passwords: for most tests, and for a user of the neighbouring store 解放路店, who is also called lin. */
const merchants = { own: ['800001', '123456'], neighbour: ['800002', '654321'] } as const

/** Opens the app and signs in. The test then starts at the menu, or on the screen that `address` names. */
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

/** Waits until a text is in the drafts that the device has stored, or in their list. From then on, closing the app doesn't lose it. */
export const waitForDraft = (page: Page, text: RegExp) =>
  expect.poll(() => page.evaluate(readDrafts), { message: `${text} is kept` }).toMatch(text)

/**
 * Waits until an element is completely visible. Less than one pixel may be cut off: rows can start at a fraction of a pixel, but boxes only
 * scroll by whole pixels.
 */
export const waitUntilFullyVisible = (element: Locator) =>
  expect
    .poll(() => element.evaluate(measureHiddenPixels), { message: `pixels of ${element} that are cut` })
    .toBeLessThan(1)

/** Runs in the page. Returns how many pixels of an element are outside the screen, or outside the box in which it scrolls. */
const measureHiddenPixels = (element: Element) =>
  new Promise<number>(tell => {
    const observer = new IntersectionObserver(([entry]) => {
      observer.disconnect()
      const { boundingClientRect: whole, intersectionRect: seen } = entry!
      tell(Math.max(whole.width - seen.width, whole.height - seen.height))
    })
    observer.observe(element)
  })

/** Runs in the page. Returns the stored drafts, once their list has been stored, too. */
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
