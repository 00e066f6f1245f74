// The simulated user of a phone, who reads the screen, taps, types and scans. This file is the entry point of the bundle and starts the
// app.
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

/** A step of the user, such as "tap 更多", "tap 保存 twice" or "fill in 备注 12.5", or one of the actions listed at the end of this file. */
export type Deed = readonly [does: string, text?: string]

export interface Screen {
  path: string
  title: string
}

/** Something that can be tapped or filled in. `kind` is the same for all rows of a list, and for all digits of a keypad. */
export interface Offer {
  name: string
  kind: string
}

/** The result of a step. */
export interface Came {
  /** The errors, messages, requests and visible texts, and what can be tapped, as JSON. */
  all: string
  can: readonly Offer[]
  path?: string
}

// ---- the result of a step ----

const nothing = () => ({ failed: [] as string[], heard: [] as string[], sent: {} as Record<string, unknown[]> })
let came = nothing()

// errors don't stop the app, as in a browser
const fail = (...words: unknown[]) => void came.failed.push(words.join(' ').split('\n')[0]!)
console.error = fail
process.on('unhandledRejection', fail)

watch(
  () => overlay.told,
  () => overlay.toast && came.heard.push(overlay.toast),
  { flush: 'sync' },
)

// ---- the stand-in server, and the phone's storage ----

const office = createOffice()
/** The server that this phone uses, if two servers are compared. */
const { at }: { at?: 'stand-in' | 'rough' } = workerData
// Vue warns about each id that isn't a text
if (at) console.warn = () => {}
let running = 0

/** Replaces `fetch`: the stand-in server answers in the same process, without a network. */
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
  // gives pending promises and callbacks time to run
  await new Promise(resolve => setImmediate(resolve))
}

/** Waits until no request has been running, and no mask has been shown, for a while. */
async function rest(): Promise<void> {
  for (let quiet = 0, time = 0; quiet < 14; quiet++, time++) {
    await pass(50)
    if (running > 0 || overlay.masks.length > 0) quiet = 0
    if (time > 1200) return fail('It never ends')
  }
}

// ---- what the user sees ----

const isElement = (node: Node): node is HTMLElement => node.nodeType === Node.ELEMENT_NODE
const isField = (element: Element): element is HTMLInputElement => /^(INPUT|TEXTAREA)$/.test(element.tagName)
const isTicked = ({ type }: HTMLInputElement) => type === 'checkbox' || type === 'radio'
const isHidden = (element: HTMLElement) =>
  /\b(rests|mask|toast|shield)\b/.test(element.getAttribute('class') ?? '') ||
  element.tagName === 'svg' ||
  element.style.display === 'none'
const plain = (text?: string | null) => (text ?? '').replace(/\s+/g, ' ').trim()

/** Returns all visible nodes inside a node, in their order on the page. */
function* shown(parent: Node): Generator<Node> {
  for (const node of parent.childNodes) {
    if (node.nodeType === Node.COMMENT_NODE || (isElement(node) && isHidden(node))) continue
    yield node
    yield* shown(node)
  }
}

/** Describes what the user sees of a node: its text, or the value and state of a field or switch. */
function textOf(node: Node): string {
  if (!isElement(node)) return plain(node.textContent)
  const marks = [...node.attributes].filter(({ name }) => /^(aria-(?!hidden)|placeholder|disabled)/.test(name))
  const texts = marks.map(({ name, value }) => (/^(true|false)?$/.test(value) ? `${name} ${value}` : value))
  if (isField(node)) texts.push(isTicked(node) ? `${node.checked}` : `"${node.value}"`)
  if (document.activeElement === node) texts.push('focused')
  return texts.length > 0 ? `[${texts.join(' ')}]` : ''
}

/** All elements that have a click listener. */
const tappable = new WeakSet<Element>()
const { addEventListener: listen } = Element.prototype
Element.prototype.addEventListener = function (this: Element, name: string, ...more: [never]) {
  if (name === 'click') tappable.add(this)
  listen.call(this, name, ...more)
}

let offered = new Map<string, HTMLElement>()

/** Returns what can be tapped or filled in on the topmost dialog or screen. "tap 编辑 (2)" is the second one of this name. */
function* offers(nodes: readonly Node[]): Generator<Offer> {
  offered = new Map()
  const top = [...document.querySelector('#app')!.children].filter(child => nodes.includes(child)).pop()
  for (const element of nodes) {
    if (!isElement(element) || !top?.contains(element)) continue
    const { disabled, type, placeholder, className, tagName } = element as HTMLInputElement
    if (disabled || type === 'file' || !(tappable.has(element) || isField(element) || tagName === 'BUTTON')) continue
    // skips the area around a dialog: a tap there does the same as the back key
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

// ---- what the user does ----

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

/** Presses one of the device's own keys, or sends a key from a scanner. */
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

/** Types a text and Enter on the device's own keys. Without pauses, the app would take a long number for a barcode. */
async function type(text: string, pace = 300): Promise<void> {
  await rest()
  for (const key of [...text, 'Enter']) {
    press(key)
    await pass(pace)
  }
}

/** Closes everything and opens a screen from the menu. Unsaved changes are kept as drafts. */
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

/** Opens a screen after resetting the stand-in server and the phone's storage. */
async function begin(path: string): Promise<void> {
  await open()
  // forgets the messages of the screens that were just closed
  came = nothing()
  await $http.post('__office/reset')
  kept.clear()
  localStorage.clear()
  await signIn('lin')
  await open(path)
}

/** Sets how the stand-in server answers the next change that is sent to it. */
const answer = (how: object) => $http.postJSON('__office/on', { method: 'POST', path: '/', ...how })

const deeds: Record<string, (text: string) => unknown> = {
  begin,
  open,
  type,
  // a scanner types faster than a person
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
  // a failed step is recorded like any other error: without a result, the comparison would wait forever
  await act(deed).catch(fail)
  parentPort!.postMessage(await look())
})
const screens = [['/pages/index/index', '登录'] as const, ...titles]
parentPort!.postMessage(screens.map(([path, title]): Screen => ({ path, title })))

document.body.innerHTML = '<div id="app"></div>'
void import('@/main')
