// The simulated user of a phone, who reads the screen, taps, types and scans. This file is the entry point of each bundle, and also starts
// the app.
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
import { screenTitles } from '@/routes'
import { convertRequest, convertResponse, normalizeRequest, type ServerKind } from '@/testing/realistic-server'
import { createMemoryTexts } from '@/testing/texts-in-memory'
import { createOffice, signIns } from '../../office/index.ts'
import { readRequest } from '../../office/protocol/http.ts'

/**
 * Something that the user does. `action` is a control on the screen, such as "tap 更多", or one of `actions` below. `text` is what the user
 * then types. After a tap, "twice" stands for a second tap.
 */
export type Step = readonly [action: string, text?: string]

export interface Screen {
  path: string
  title: string
}

/** A button, field or other element that can be tapped or filled in. */
export interface Control {
  /** The action and the label, such as "tap 保存" or "fill in 备注". */
  name: string
  /** The same for similar controls, such as all rows of a list or all digits of a keypad. */
  kind: string
}

/** The result of a step. */
export interface StepResult {
  /** Everything that is compared, as JSON: errors, messages, requests, visible texts, and the names of the controls. */
  json: string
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

// records errors instead of ending the process, because errors don't stop the app in a browser either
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
/** Only set if two kinds of server are compared. */
const { server }: { server?: ServerKind } = workerData
// otherwise, Vue would warn about each id that is a number instead of a string
if (server) console.warn = () => {}
let runningRequests = 0

/** Replaces `fetch`: the stand-in server answers in the same process, without a network. */
async function answerRequest(url: string, { method = 'GET', headers, body }: RequestInit): Promise<Response> {
  async function* parts() {
    if (typeof body === 'string') yield Buffer.from(server ? convertRequest(body) : body)
  }
  const names = Object.fromEntries(new Headers(headers))
  const request = { url, method, headers: names, [Symbol.asyncIterator]: parts } as never
  runningRequests++
  try {
    const { path, params } = await readRequest(request)
    const name = `${method} ${path}`
    currentResult.sent[name] = [...(currentResult.sent[name] ?? []), server ? normalizeRequest(params) : params]
    return await new Promise((resolve, reject) => {
      const isRealistic = server === 'realistic' && !path.startsWith('__office')
      const end = (text: unknown) =>
        resolve({ text: async () => (isRealistic ? convertResponse(String(text)) : String(text)) } as Response)
      office.handle(request, { writeHead() {}, end, write: reject } as never)
    })
  } finally {
    runningRequests--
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
  // lets pending promises and callbacks run
  await new Promise(resolve => setImmediate(resolve))
}

/** Waits until the app has been idle for a while: without running requests, and without a mask over the screen. */
async function waitUntilIdle(): Promise<void> {
  for (let quiet = 0, time = 0; quiet < 14; quiet++, time++) {
    await advanceTime(50)
    if (runningRequests > 0 || overlay.spinners.length > 0) quiet = 0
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
const normalizeSpaces = (text?: string | null) => (text ?? '').replace(/\s+/g, ' ').trim()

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
  if (!isElement(node)) return normalizeSpaces(node.textContent)
  const marks = [...node.attributes].filter(({ name }) => /^(aria-(?!hidden)|placeholder|disabled)/.test(name))
  const texts = marks.map(({ name, value }) => (/^(true|false)?$/.test(value) ? `${name} ${value}` : value))
  if (isField(node)) texts.push(canBeTicked(node) ? `${node.checked}` : `"${node.value}"`)
  if (document.activeElement === node) texts.push('focused')
  return texts.length > 0 ? `[${texts.join(' ')}]` : ''
}

/** The elements that have a click listener. */
const tappable = new WeakSet<Element>()
const { addEventListener: listen } = Element.prototype
Element.prototype.addEventListener = function (this: Element, name: string, ...more: [never]) {
  if (name === 'click') tappable.add(this)
  listen.call(this, name, ...more)
}

let elementsByName = new Map<string, HTMLElement>()

/** Returns the controls of the topmost dialog or screen. "tap 编辑 (2)" is the second control with this name. */
function* findControls(nodes: readonly Node[]): Generator<Control> {
  elementsByName = new Map()
  const top = [...document.querySelector('#app')!.children].filter(child => nodes.includes(child)).pop()
  for (const element of nodes) {
    if (!isElement(element) || !top?.contains(element)) continue
    const { disabled, type, placeholder, className, tagName } = element as HTMLInputElement
    if (disabled || type === 'file' || !(tappable.has(element) || isField(element) || tagName === 'BUTTON')) continue
    // skips the area around a dialog: a tap there does nothing, or the same as the back key
    if (element.querySelector('[role=dialog]')) continue
    const label = element.getAttribute('aria-label') || placeholder || element.textContent
    const words = normalizeSpaces(label || element.closest('label')?.textContent || className)
    const baseName = `${isField(element) && !canBeTicked(element) ? 'fill in' : 'tap'} ${words.slice(0, 30)}`
    let name = baseName
    for (let number = 2; elementsByName.has(name); number++) name = `${baseName} (${number})`
    elementsByName.set(name, element)
    yield { name, kind: `${className} ${words.length < 12 ? words.replace(/[\d.]+/g, '') : ''}` }
  }
}

async function readScreen(): Promise<StepResult> {
  await waitUntilIdle()
  const nodes = [...findVisibleNodes(document.body)]
  const controls = [...findControls(nodes)]
  const all = {
    ...currentResult,
    seen: nodes.map(describeNode).filter(Boolean),
    'can be tapped': controls.map(({ name }) => name),
  }
  currentResult = createEmptyResult()
  return { json: JSON.stringify(all), controls, path: currentScreen()?.path }
}

// ---- what the user does ----

const eventOptions = { bubbles: true, cancelable: true }
function fire(element: Element, event: Event): boolean {
  Object.defineProperty(event, 'timeStamp', { value: performance.now() })
  return element.dispatchEvent(event)
}

async function tap(element: HTMLElement): Promise<void> {
  fire(element, new PointerEvent('pointerdown', eventOptions))
  if (fire(element, new MouseEvent('mousedown', eventOptions))) {
    const focused = element.closest<HTMLElement>('button, input, textarea, [tabindex]')
    if (focused) focused.focus()
    else (document.activeElement as HTMLElement | null)?.blur()
  }
  await advanceTime(50)
  fire(element, new PointerEvent('pointerup', eventOptions))
  if (element.isConnected) element.click()
}

/** Presses a key of the device's keyboard, or sends one from its scanner. The app can only tell them apart by their speed. */
function pressKey(key: string): void {
  const element = document.activeElement ?? document.body
  const isTyped = fire(element, new KeyboardEvent('keydown', { ...eventOptions, key })) && isField(element)
  const letter = { ...eventOptions, data: key, inputType: 'insertText' }
  if (isTyped && key === 'Enter') {
    fire(element, new Event('change', eventOptions))
    if (element.form) fire(element.form, new Event('submit', eventOptions))
  } else if (isTyped && fire(element, new InputEvent('beforeinput', letter))) {
    const { value, selectionStart, selectionEnd } = element
    element.value = value.slice(0, selectionStart ?? value.length) + key + value.slice(selectionEnd ?? value.length)
    fire(element, new InputEvent('input', letter))
  }
}

/** Types a text and Enter. With shorter pauses, the app would take a long number for a barcode. */
async function typeText(text: string, pause = 300): Promise<void> {
  await waitUntilIdle()
  for (const key of [...text, 'Enter']) {
    pressKey(key)
    await advanceTime(pause)
  }
}

/** Closes all screens except the menu and opens another one, if `path` isn't empty. Unsaved changes are kept as drafts. */
async function openScreen(path = ''): Promise<void> {
  void relaunch('/pages/menu/menu')
  await waitUntilIdle()
  if (path && path !== currentScreen()?.path) void push(path)
}

async function signIn(name: string): Promise<void> {
  await openScreen()
  clearSession()
  const user = signIns.find(({ username }) => username === name)
  const { content } = await $http.post<{ accessToken: string }>('signin', { ...user })
  beginSession(content!.accessToken)
  await openScreen()
}

/** Opens a screen after resetting the stand-in server and the phone's storage. */
async function resetAndOpen(path: string): Promise<void> {
  await openScreen()
  // ignores messages that appeared while the other screens were closed
  currentResult = createEmptyResult()
  await $http.post('__office/reset')
  storedTexts.clear()
  localStorage.clear()
  await signIn('lin')
  await openScreen(path)
}

/** Changes the stand-in server's response to the next POST request. */
const setNextResponse = (response: object) => $http.postJSON('__office/on', { method: 'POST', path: '/', ...response })

const actions: Record<string, (text: string) => unknown> = {
  begin: resetAndOpen,
  open: openScreen,
  type: typeText,
  // a scanner types faster than a person
  scan: text => typeText(text, 20),
  'sign in as': signIn,
  'press back': pressBack,
  'lose the next answer': () => setNextResponse({ drop: true }),
  'refuse the next change': () => setNextResponse({ reply: { status: 5000, success: false, message: '系统繁忙' } }),
}

async function doStep([action, text = '']: Step): Promise<void> {
  const element = elementsByName.get(action)
  if (element) await tap(element)
  if (element && text === 'twice') await tap(element)
  else if (element && text) await typeText(text)
  else await actions[action]?.(text)
}

parentPort!.on('message', async (step: Step) => {
  // records the error of a failed step like any other: without a result, the comparison would wait forever
  await doStep(step).catch(recordError)
  parentPort!.postMessage(await readScreen())
})
const screens = [['/pages/index/index', '登录'] as const, ...screenTitles]
parentPort!.postMessage(screens.map(([path, title]): Screen => ({ path, title })))

document.body.innerHTML = '<div id="app"></div>'
void import('@/main')
