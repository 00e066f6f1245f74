import { expect, test } from '@playwright/test'
import { lsMenuList } from '../src/common/menu'
import { openChromium80, openFirefox, openWebKit } from './browsers'

/** The name of a button or field to tap, and the text to type there. */
type Step = [name: string, text?: string]
const BACK_KEY = "the phone's own back key"

const signIn: Step[] = [
  ['商户编号', '800001'],
  ['请输入用户账号', 'lin'],
  ['请输入用户密码', '123456'],
  ['已阅读并同意'],
  ['登录'],
]
const documentSteps: Step[] = [
  ['类别管理'],
  ['请输入类别信息', '99'],
  ['查询'],
  // replaces the previous text
  ['请输入类别信息', '1111\r'],
  ['休闲零食'],
  [BACK_KEY],
  ['报溢入库'],
  ['新建单据'],
  // highlights the missing values, because the form is still empty
  ['下一步'],
  ['点击选择报溢机构'],
  ['人民路店'],
  ['点击选择报溢仓库'],
  ['门店仓'],
  ['确定'],
  ['点击选择经手人'],
  ['陈文静'],
  ['下一步'],
  ['扫描商品条码', '100002\r'],
  ['7'],
  ['确认'],
  ['保存单据'],
]

/** Runs in the page. Stores errors in `window.problem`, including those that Vue writes to the console. */
function recordErrors(): void {
  const keep = (problem: unknown) => void Object.assign(window, { problem: String(problem) })
  console.error = keep
  addEventListener('error', ({ message }) => keep(message))
  addEventListener('unhandledrejection', ({ reason }) => keep(reason))
}

/** Runs in the page. Presses a button if it exists and the app isn't busy, and returns whether it has done so. */
function pressButton(selector: string, at: number): boolean {
  const button = document.querySelectorAll<HTMLElement>(selector)[at]
  if (!button || document.querySelector('.mask')) return false
  button.click()
  return true
}

/** Runs in the page. Returns the position of the last button or field with this name. If none can be tapped, returns the page's text. */
function findTapPosition(name: string): { x: number; y: number } | string {
  const all = document.querySelectorAll('button:not([aria-disabled=true]), input, textarea, label')
  const nameOf = (element: Element) => element.getAttribute('aria-label') ?? element.textContent!
  for (const element of [...all].reverse().filter(element => nameOf(element).includes(name))) {
    element.scrollIntoView({ block: 'nearest' })
    const { x, y, width, height } = element.getBoundingClientRect()
    const place = { x: x + width / 2, y: y + height / 2 }
    if (element.contains(document.elementFromPoint(place.x, place.y))) return place
  }
  return document.querySelector('#app')!.textContent!
}

for (const [name, open] of Object.entries({
  'Chromium 80': openChromium80,
  WebKit: openWebKit,
  Firefox: openFirefox,
})) {
  test(`the app works in ${name}`, async ({ baseURL }) => {
    test.slow()
    const page = await open().catch(({ message }) => {
      console.log(`${name} doesn't start on this machine, so its test is skipped: ${message.split('\n')[0]}`)
    })
    if (!page) return test.skip()
    await page.go(baseURL!)

    const evaluateInPage = (inPage: string) => page.run(`window.problem || ${inPage}`)
    const doStep = async ([name, text]: Step) => {
      if (name === BACK_KEY) return page.back()
      let place: unknown
      const look = async () => (place = await evaluateInPage(`(${findTapPosition})('${name}')`))
      await expect.poll(look, { message: `${name} takes taps`, intervals: [50] }).toHaveProperty('x')
      const { x, y } = place as { x: number; y: number }
      await page.tap(x, y)
      if (text) await page.type(text)
    }

    for (const step of signIn) await doStep(step)
    await page.run(`(${recordErrors})()`)
    const titles = lsMenuList.flatMap(({ menuList }) => menuList.filter(one => !one.disabled).map(one => one.title))
    const entries = 'main li button'
    await expect.poll(() => evaluateInPage(`document.querySelectorAll('${entries}').length`)).toBe(titles.length)
    for (const [i, title] of titles.entries()) {
      for (const [selector, at] of [
        [entries, i],
        ['.back', 0],
      ] as const) {
        const look = () => evaluateInPage(`(${pressButton})('${selector}', ${at})`)
        await expect.poll(look, { message: `${title} opens`, intervals: [20] }).toBe(true)
      }
    }
    for (const step of documentSteps) await doStep(step)
    await expect.poll(() => evaluateInPage('document.body.textContent')).toContain('保存成功')
    await page.close()
  })
}
