// The user of a phone: reads what stands on the screen, taps, types and scans. He is bundled with the app, as its start.
import './window'

import { mock } from 'node:test'
import { parentPort, workerData } from 'node:worker_threads'
import { watch } from 'vue'
import { $http } from '@/common/http'
import { beginSession, clearSession } from '@/common/session'
import { pressBack } from '@/platform/back-key'
import { keptTexts } from '@/platform/kept-texts'
import { currentScreen, push, relaunch } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import { titles } from '@/routes'
import { inMemory } from '@/testing/texts-in-memory'
import { createOffice, signIns } from '../../office/index.ts'
import { readRequest } from '../../office/protocol/http.ts'
import { alike, roughened, understood } from './rough-office'

/** "tap 更多" or "tap 保存 twice", "fill in 备注 12.5", or something out of `deeds` below. */
export type Deed = readonly [does: string, text?: string]

export interface Screen {
  path: string
  title: string
}

/** What can be tapped or filled in; `kind` is the same for all rows of a list, and for all digits of a keypad. */
export interface Offer {
  name: string
  kind: string
}

/** What came of a deed. */
export interface Came {
  /** What went wrong in the code, the messages, the requests and what is seen, as one text. */
  all: string
  can: readonly Offer[]
  path?: string
}

// ---- what comes of his deeds ----

const nothing = () => ({ failed: [] as string[], heard: [] as string[], sent: {} as Record<string, unknown[]> })
let came = nothing()

// a browser goes on after an error, too
const fail = (...words: unknown[]) => void came.failed.push(words.join(' ').split('\n')[0]!)
console.error = fail
process.on('unhandledRejection', fail)

watch(
  () => overlay.told,
  () => overlay.toast && came.heard.push(overlay.toast),
  { flush: 'sync' },
)

// ---- the office, and what the phone keeps ----

const office = createOffice()
/** Which office this phone talks to, where two of them are compared. */
const { at }: { at?: 'stand-in' | 'rough' } = workerData
// Vue warns of every id that isn't a text
if (at) console.warn = () => {}
let running = 0

/** The office answers in the same process, without a network. */
async function ask(url: string, { method = 'GET', headers, body }: RequestInit): Promise<Response> {
  async function* parts() {
    if (typeof body === 'string') yield Buffer.from(at ? understood(body) : body)
  }
  const names = Object.fromEntries(new Headers(headers))
  const request = { url, method, headers: names, [Symbol.asyncIterator]: parts } as never
  running++
  try {
    const { path, params } = await readRequest(request)
    const name = `${method} ${path}`
    came.sent[name] = [...(came.sent[name] ?? []), at ? alike(params) : params]
    return await new Promise((resolve, reject) => {
      const isRough = at === 'rough' && !path.startsWith('__office')
      const end = (text: unknown) =>
        resolve({ text: async () => (isRough ? roughened(String(text)) : String(text)) } as Response)
      office.handle(request, { writeHead() {}, end, write: reject } as never)
    })
  } finally {
    running--
  }
}
globalThis.fetch = ask as typeof fetch

const kept = new Map<string, string>()
Object.assign(keptTexts, inMemory(kept))

// ---- time ----

async function pass(milliseconds: number): Promise<void> {
  try {
    mock.timers.tick(milliseconds)
  } catch (error) {
    fail(error)
  }
  // whatever else is ready has its turn
  await new Promise(resolve => setImmediate(resolve))
}

/** Waits until nothing goes on any more. */
async function rest(): Promise<void> {
  for (let quiet = 0, time = 0; quiet < 14; quiet++, time++) {
    await pass(50)
    if (running > 0 || overlay.masks.length > 0) quiet = 0
    if (time > 1200) return fail('It never ends')
  }
}

// ---- what he sees ----

const isElement = (node: Node): node is HTMLElement => node.nodeType === Node.ELEMENT_NODE
const isField = (element: Element): element is HTMLInputElement => /^(INPUT|TEXTAREA)$/.test(element.tagName)
const isTicked = ({ type }: HTMLInputElement) => type === 'checkbox' || type === 'radio'
const isHidden = (element: HTMLElement) =>
  /\b(rests|mask|toast|shield)\b/.test(element.getAttribute('class') ?? '') ||
  element.tagName === 'svg' ||
  element.style.display === 'none'
const plain = (text?: string | null) => (text ?? '').replace(/\s+/g, ' ').trim()

/** All that is shown, one after the other. */
function* shown(parent: Node): Generator<Node> {
  for (const node of parent.childNodes) {
    if (node.nodeType === Node.COMMENT_NODE || (isElement(node) && isHidden(node))) continue
    yield node
    yield* shown(node)
  }
}

/** How something looks: a text, or what is to be seen of a field or a switch. */
function textOf(node: Node): string {
  if (!isElement(node)) return plain(node.textContent)
  const marks = [...node.attributes].filter(({ name }) => /^(aria-(?!hidden)|placeholder|disabled)/.test(name))
  const texts = marks.map(({ name, value }) => (/^(true|false)?$/.test(value) ? `${name} ${value}` : value))
  if (isField(node)) texts.push(isTicked(node) ? `${node.checked}` : `"${node.value}"`)
  if (document.activeElement === node) texts.push('focused')
  return texts.length > 0 ? `[${texts.join(' ')}]` : ''
}

/** All that listens for taps. */
const tappable = new WeakSet<Element>()
const { addEventListener: listen } = Element.prototype
Element.prototype.addEventListener = function (this: Element, name: string, ...more: [never]) {
  if (name === 'click') tappable.add(this)
  listen.call(this, name, ...more)
}

let offered = new Map<string, HTMLElement>()

/** What can be tapped or filled in on the topmost dialog or screen, by its name: "tap 编辑 (2)" is the second of these. */
function* offers(nodes: readonly Node[]): Generator<Offer> {
  offered = new Map()
  const top = [...document.querySelector('#app')!.children].filter(child => nodes.includes(child)).pop()
  for (const element of nodes) {
    if (!isElement(element) || !top?.contains(element)) continue
    const { disabled, type, placeholder, className, tagName } = element as HTMLInputElement
    if (disabled || type === 'file' || !(tappable.has(element) || isField(element) || tagName === 'BUTTON')) continue
    // beside a sheet: the back key does the same
    if (element.querySelector('[role=dialog]')) continue
    const label = element.getAttribute('aria-label') || placeholder || element.textContent
    const words = plain(label || element.closest('label')?.textContent || className)
    const plainName = `${isField(element) && !isTicked(element) ? 'fill in' : 'tap'} ${words.slice(0, 30)}`
    let name = plainName
    for (let again = 2; offered.has(name); again++) name = `${plainName} (${again})`
    offered.set(name, element)
    yield { name, kind: `${className} ${words.length < 12 ? words.replace(/[\d.]+/g, '') : ''}` }
  }
}

async function look(): Promise<Came> {
  await rest()
  const nodes = [...shown(document.body)]
  const can = [...offers(nodes)]
  const all = { ...came, seen: nodes.map(textOf).filter(Boolean), 'can be tapped': can.map(({ name }) => name) }
  came = nothing()
  return { all: JSON.stringify(all), can, path: currentScreen()?.path }
}

// ---- what he does ----

const terms = { bubbles: true, cancelable: true }
function fire(element: Element, event: Event): boolean {
  Object.defineProperty(event, 'timeStamp', { value: performance.now() })
  return element.dispatchEvent(event)
}

async function tap(element: HTMLElement): Promise<void> {
  fire(element, new PointerEvent('pointerdown', terms))
  if (fire(element, new MouseEvent('mousedown', terms))) {
    const focused = element.closest<HTMLElement>('button, input, textarea, [tabindex]')
    if (focused) focused.focus()
    else (document.activeElement as HTMLElement | null)?.blur()
  }
  await pass(50)
  fire(element, new PointerEvent('pointerup', terms))
  if (element.isConnected) element.click()
}

/** Presses a key of the device, or of a scanner. */
function press(key: string): void {
  const element = document.activeElement ?? document.body
  const isTyped = fire(element, new KeyboardEvent('keydown', { ...terms, key })) && isField(element)
  const letter = { ...terms, data: key, inputType: 'insertText' }
  if (isTyped && key === 'Enter') {
    fire(element, new Event('change', terms))
    if (element.form) fire(element.form, new Event('submit', terms))
  } else if (isTyped && fire(element, new InputEvent('beforeinput', letter))) {
    const { value, selectionStart, selectionEnd } = element
    element.value = value.slice(0, selectionStart ?? value.length) + key + value.slice(selectionEnd ?? value.length)
    fire(element, new InputEvent('input', letter))
  }
}

/** Types on the device's own keys, with pauses: a long figure without them is a barcode. */
async function type(text: string, pace = 300): Promise<void> {
  await rest()
  for (const key of [...text, 'Enter']) {
    press(key)
    await pass(pace)
  }
}

/** Opens a screen over the menu, whatever was open before: unsaved work is kept then. */
async function open(path = ''): Promise<void> {
  void relaunch('/pages/menu/menu')
  await rest()
  if (path && path !== currentScreen()?.path) void push(path)
}

async function signIn(name: string): Promise<void> {
  await open()
  clearSession()
  const user = signIns.find(({ username }) => username === name)
  const { content } = await $http.post<{ accessToken: string }>('signin', { ...user })
  beginSession(content!.accessToken)
  await open()
}

/** Opens a screen at an office where nothing has happened yet. */
async function begin(path: string): Promise<void> {
  await open()
  // what was left behind may have had something to say
  came = nothing()
  await $http.post('__office/reset')
  kept.clear()
  localStorage.clear()
  await signIn('lin')
  await open(path)
}

/** What the office does with the next change that is sent to it. */
const answer = (how: object) => $http.postJSON('__office/on', { method: 'POST', path: '/', ...how })

const deeds: Record<string, (text: string) => unknown> = {
  begin,
  open,
  type,
  // a scanner is faster than fingers
  scan: text => type(text, 20),
  'sign in as': signIn,
  'press back': pressBack,
  'lose the next answer': () => answer({ drop: true }),
  'refuse the next change': () => answer({ reply: { status: 5000, success: false, message: '系统繁忙' } }),
}

async function act([does, text = '']: Deed): Promise<void> {
  const element = offered.get(does)
  if (element) await tap(element)
  if (element && text === 'twice') await tap(element)
  else if (element && text) await type(text)
  else await deeds[does]?.(text)
}

parentPort!.on('message', async (deed: Deed) => {
  // one that fails is told like any other error: whoever waits for its end would wait for good
  await act(deed).catch(fail)
  parentPort!.postMessage(await look())
})
const screens = [['/pages/index/index', '登录'] as const, ...titles]
parentPort!.postMessage(screens.map(([path, title]): Screen => ({ path, title })))

document.body.innerHTML = '<div id="app"></div>'
void import('@/main')
