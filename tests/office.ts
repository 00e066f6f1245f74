import { test as base, expect, type Locator, type Page } from '@playwright/test'

/**
 * Browser tests, each at a desk of its own in the stand-in office: its documents, sessions and ordered answers are seen
 * by no other test. `office` orders rare answers; office/control.ts tells which there are.
 */
export const test = base.extend<{ office: (order: string, body?: object) => Promise<unknown> }>({
  extraHTTPHeaders: async ({ extraHTTPHeaders }, use, { testId, retry, repeatEachIndex }) => {
    await use({ ...extraHTTPHeaders, 'X-Office-Desk': `${testId}-${retry}-${repeatEachIndex}` })
  },
  page: async ({ page }, use) => {
    // while the app is busy the screen on top may be about to leave: the next step looks for what it needs afterwards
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

/** The merchant of most tests, and that of a user at the neighbouring store 解放路店, who is called lin as well. */
const merchants = { own: ['800001', '123456'], neighbour: ['800002', '654321'] } as const

/** Signs in as a user of a merchant, from the app's start to its menu or to the screen that its address names. */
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

/** Waits until the unsaved work that the device keeps says this, be it in its entry in the list: whoever closes the app loses nothing then. */
export const untilKept = (page: Page, text: RegExp) =>
  expect.poll(() => page.evaluate(readKept), { message: `${text} is kept` }).toMatch(text)

/**
 * Waits until all of an element can be seen. Rows lie at fractions of a pixel and boxes scroll by whole ones: up to one of
 * it may be cut.
 */
export const untilWhole = (element: Locator) =>
  expect.poll(() => element.evaluate(readCut), { message: `pixels of ${element} that are cut` }).toBeLessThan(1)

/** In the page: how much of an element lies outside of the screen, or of a box that it scrolls in. */
const readCut = (element: Element) =>
  new Promise<number>(tell => {
    const observer = new IntersectionObserver(([entry]) => {
      observer.disconnect()
      const { boundingClientRect: whole, intersectionRect: seen } = entry!
      tell(Math.max(whole.width - seen.width, whole.height - seen.height))
    })
    observer.observe(element)
  })

/** In the page: the kept texts, once the list names them. */
async function readKept(): Promise<string> {
  // who opens it before the app does makes an empty one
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
