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
import { createMemoryTexts } from '@/testing/texts-in-memory'
import { createOffice, signIns } from '../../office/index.ts'
import { readRequest } from '../../office/protocol/http.ts'
import { convertRequest, convertResponse, normalizeRequest } from './rough-office'

/** A step of the user, such as "tap 更多", "tap 保存 twice" or "fill in 备注 12.5", or one of the actions listed at the end of this file. */
export type Step = readonly [does: string, text?: string]

export interface Screen {
  path: string
  title: string
}

/** Something that can be tapped or filled in. `kind` is the same for all rows of a list, and for all digits of a keypad. */
export interface Control {
  name: string
  kind: string
}

/** The result of a step. */
export interface StepResult {
  /** The errors, messages, requests and visible texts, and what can be tapped, as JSON. */
  all: string
  controls: readonly Control[]
  path?: string
}

// ---- the result of a step ----

const createEmptyResult = () => ({
  failed: [] as string[],
  heard: [] as string[],
  sent: {} as Record<string, unknown[]>,
})
let currentResult = createEmptyResult()

// errors don't stop the app, as in a browser
const recordError = (...words: unknown[]) => void currentResult.failed.push(words.join(' ').split('\n')[0]!)
console.error = recordError
process.on('unhandledRejection', recordError)

watch(
  () => overlay.toastCount,
  () => overlay.toast && currentResult.heard.push(overlay.toast),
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
async function answerRequest(url: string, { method = 'GET', headers, body }: RequestInit): Promise<Response> {
  async function* parts() {
    if (typeof body === 'string') yield Buffer.from(at ? convertRequest(body) : body)
  }
  const names = Object.fromEntries(new Headers(headers))
  const request = { url, method, headers: names, [Symbol.asyncIterator]: parts } as never
  running++
  try {
    const { path, params } = await readRequest(request)
    const name = `${method} ${path}`
    currentResult.sent[name] = [...(currentResult.sent[name] ?? []), at ? normalizeRequest(params) : params]
    return await new Promise((resolve, reject) => {
      const isRough = at === 'rough' && !path.startsWith('__office')
      const end = (text: unknown) =>
        resolve({ text: async () => (isRough ? convertResponse(String(text)) : String(text)) } as Response)
      office.handle(request, { writeHead() {}, end, write: reject } as never)
    })
  } finally {
    running--
  }
}
globalThis.fetch = answerRequest as typeof fetch

const storedTexts = new Map<string, string>()
Object.assign(keptTexts, createMemoryTexts(storedTexts))

// ---- time ----

async function advanceTime(milliseconds: number): Promise<void> {
  try {
    mock.timers.tick(milliseconds)
  } catch (error) {
    recordError(error)
  }
  // gives pending promises and callbacks time to run
  await new Promise(resolve => setImmediate(resolve))
}

/** Waits until no request has been running, and no mask has been shown, for a while. */
async function waitUntilIdle(): Promise<void> {
  for (let quiet = 0, time = 0; quiet < 14; quiet++, time++) {
    await advanceTime(50)
    if (running > 0 || overlay.masks.length > 0) quiet = 0
    if (time > 1200) return recordError('It never ends')
  }
}

// ---- what the user sees ----

const isElement = (node: Node): node is HTMLElement => node.nodeType === Node.ELEMENT_NODE
const isField = (element: Element): element is HTMLInputElement => /^(INPUT|TEXTAREA)$/.test(element.tagName)
const canBeTicked = ({ type }: HTMLInputElement) => type === 'checkbox' || type === 'radio'
const isHidden = (element: HTMLElement) =>
  /\b(rests|mask|toast|shield)\b/.test(element.getAttribute('class') ?? '') ||
  element.tagName === 'svg' ||
  element.style.display === 'none'
const plain = (text?: string | null) => (text ?? '').replace(/\s+/g, ' ').trim()

/** Returns all visible nodes inside a node, in their order on the page. */
function* findVisibleNodes(parent: Node): Generator<Node> {
  for (const node of parent.childNodes) {
    if (node.nodeType === Node.COMMENT_NODE || (isElement(node) && isHidden(node))) continue
    yield node
    yield* findVisibleNodes(node)
  }
}

/** Describes what the user sees of a node: its text, or the value and state of a field or switch. */
function describeNode(node: Node): string {
  if (!isElement(node)) return plain(node.textContent)
  const marks = [...node.attributes].filter(({ name }) => /^(aria-(?!hidden)|placeholder|disabled)/.test(name))
  const texts = marks.map(({ name, value }) => (/^(true|false)?$/.test(value) ? `${name} ${value}` : value))
  if (isField(node)) texts.push(canBeTicked(node) ? `${node.checked}` : `"${node.value}"`)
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

let elementsByName = new Map<string, HTMLElement>()

/** Returns what can be tapped or filled in on the topmost dialog or screen. "tap 编辑 (2)" is the second one of this name. */
function* findControls(nodes: readonly Node[]): Generator<Control> {
  elementsByName = new Map()
  const top = [...document.querySelector('#app')!.children].filter(child => nodes.includes(child)).pop()
  for (const element of nodes) {
    if (!isElement(element) || !top?.contains(element)) continue
    const { disabled, type, placeholder, className, tagName } = element as HTMLInputElement
    if (disabled || type === 'file' || !(tappable.has(element) || isField(element) || tagName === 'BUTTON')) continue
    // skips the area around a dialog: a tap there does the same as the back key
    if (element.querySelector('[role=dialog]')) continue
    const label = element.getAttribute('aria-label') || placeholder || element.textContent
    const words = plain(label || element.closest('label')?.textContent || className)
    const plainName = `${isField(element) && !canBeTicked(element) ? 'fill in' : 'tap'} ${words.slice(0, 30)}`
    let name = plainName
    for (let again = 2; elementsByName.has(name); again++) name = `${plainName} (${again})`
    elementsByName.set(name, element)
    yield { name, kind: `${className} ${words.length < 12 ? words.replace(/[\d.]+/g, '') : ''}` }
  }
}

async function readScreen(): Promise<StepResult> {
  await waitUntilIdle()
  const nodes = [...findVisibleNodes(document.body)]
  const can = [...findControls(nodes)]
  const all = {
    ...currentResult,
    seen: nodes.map(describeNode).filter(Boolean),
    'can be tapped': can.map(({ name }) => name),
  }
  currentResult = createEmptyResult()
  return { all: JSON.stringify(all), controls: can, path: currentScreen()?.path }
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
  await advanceTime(50)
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
  await waitUntilIdle()
  for (const key of [...text, 'Enter']) {
    press(key)
    await advanceTime(pace)
  }
}

/** Closes everything and opens a screen from the menu. Unsaved changes are kept as drafts. */
async function open(path = ''): Promise<void> {
  void relaunch('/pages/menu/menu')
  await waitUntilIdle()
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
async function resetAndOpen(path: string): Promise<void> {
  await open()
  // forgets the messages of the screens that were just closed
  currentResult = createEmptyResult()
  await $http.post('__office/reset')
  storedTexts.clear()
  localStorage.clear()
  await signIn('lin')
  await open(path)
}

/** Sets how the stand-in server answers the next change that is sent to it. */
const answer = (how: object) => $http.postJSON('__office/on', { method: 'POST', path: '/', ...how })

const actions: Record<string, (text: string) => unknown> = {
  begin: resetAndOpen,
  open,
  type,
  // a scanner types faster than a person
  scan: text => type(text, 20),
  'sign in as': signIn,
  'press back': pressBack,
  'lose the next answer': () => answer({ drop: true }),
  'refuse the next change': () => answer({ reply: { status: 5000, success: false, message: '系统繁忙' } }),
}

async function doStep([does, text = '']: Step): Promise<void> {
  const element = elementsByName.get(does)
  if (element) await tap(element)
  if (element && text === 'twice') await tap(element)
  else if (element && text) await type(text)
  else await actions[does]?.(text)
}

parentPort!.on('message', async (deed: Step) => {
  // a failed step is recorded like any other error: without a result, the comparison would wait forever
  await doStep(deed).catch(recordError)
  parentPort!.postMessage(await readScreen())
})
const screens = [['/pages/index/index', '登录'] as const, ...titles]
parentPort!.postMessage(screens.map(([path, title]): Screen => ({ path, title })))

document.body.innerHTML = '<div id="app"></div>'
void import('@/main')
