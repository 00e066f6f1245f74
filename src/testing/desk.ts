import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, beforeEach, onTestFinished, vi } from 'vitest'
import { type Component, watch } from 'vue'
import { $http } from '@/common/http'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import { type KeypadKey, pressKey } from '@/components/keypad'
import type { DocumentEditMixin } from '@/documents/editor/document-edit'
import { type EditorClass, makeEditor } from '@/documents/editor/screen'
import type { LineField, LinePopup } from '@/documents/goods/line-popup'
import { kindOf, type List } from '@/documents/list/document-list'
import { type Dialog, dialogs } from '@/platform/dialogs'
import { createScreen, screens } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import QuestionDialog from '@/platform/QuestionDialog.vue'
import { storage } from '@/platform/storage'
import { createOffice } from '../../office/index.ts'

// biome-ignore lint/suspicious/noExplicitAny: tests read replies and requests field by field
type Json = Record<string, any>

/** What the tests of a screen's behaviour work against: the stand-in office, each test on a fresh desk. */
export interface Desk {
  /** Orders a rare answer of the office; see office/control.ts. */
  order(command: string, data?: Json): Promise<Json>
  /** The requests so far whose path contains `path`. */
  requests(path: string): Promise<Json[]>
}

/** Signs in as the manager of 人民路店; or, as the other merchant's lin, at its neighbour 解放路店. */
export async function signIn(merchantNo: '800001' | '800002' = '800001'): Promise<void> {
  const password = merchantNo === '800001' ? '123456' : '654321'
  const signedIn = await $http.post<Json>('signin', { merchantNo, username: 'lin', password })
  storage.set('token', signedIn.content?.accessToken)
  const { content } = await $http.get<Json>('authorizationInfo')
  storage.setJson('info', content?.user)
  storage.setJson(
    'permissions',
    content?.permissions.map((permission: Json) => permission.code),
  )
}

export function useDesk(): Desk {
  const server = createServer(createOffice().handle)
  // where a test computes for long, its connection would be closed under the next request
  server.keepAliveTimeout = 0
  const realFetch = globalThis.fetch
  const texts = new Map<string, string>()
  let address = ''
  let desk = 0

  beforeAll(async () => {
    vi.stubGlobal('localStorage', {
      getItem: (key: string) => texts.get(key) ?? null,
      setItem: (key: string, text: string) => texts.set(key, text),
      removeItem: (key: string) => texts.delete(key),
    })
    await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
    address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
    vi.stubGlobal('fetch', (path: string, init: RequestInit = {}) =>
      realFetch(address + path, { ...init, headers: { ...init.headers, 'X-Office-Desk': `test ${desk}` } }),
    )
  })
  afterAll(() => {
    vi.unstubAllGlobals()
    server.close()
  })
  beforeEach(async () => {
    desk++
    texts.clear()
    for (const dialog of [...dialogs]) dialog.end()
    screens.splice(0)
    Object.assign(overlay, { toast: '', missed: undefined })
    await signIn()
  })

  const ask = async (method: string, command: string, data?: Json) => {
    const body = data && JSON.stringify(data)
    const headers = { 'Content-Type': 'application/json' }
    return (await (await fetch(`/management/__office/${command}`, { method, body, headers })).json()).content
  }
  return {
    order: (command, data = {}) => ask('POST', command, data),
    requests: async path => (await ask('GET', 'log')).filter((request: Json) => request.path.includes(path)),
  }
}

/** Opens a screen of no look, for the behaviour under test. */
export function openScreen(path: string, query: Record<string, string> = {}) {
  const screen = createScreen(path, query)
  screens.push(screen)
  return screen
}

const lists = import.meta.glob<{ default: List }>('../pages/**/index.ts')
const editors = import.meta.glob<{ default: EditorClass }>('../pages/**/add.ts')
/** Where the functions with an editor lie, for a test that holds in all of them. */
export const folders = Object.keys(editors).map(path => path.slice('../pages/'.length, -'/add.ts'.length))

/** The editor in a function's folder, of no look: "stockManagament/otherIn". */
export async function openEditor<Page = DocumentEditMixin>(folder: string, query: Record<string, string> = {}) {
  const [editor, list] = [editors[`../pages/${folder}/add.ts`], lists[`../pages/${folder}/index.ts`]]
  if (!editor || !list) throw new Error(`no editor in ${folder}`)
  const [{ default: Editor }, { default: family }] = await Promise.all([editor(), list()])
  return makeEditor(Editor, openScreen(`/pages/${folder}/add`, query), kindOf(family)) as Page
}

/** The functions of whose editor something holds, for a table of tests that has to name them all. */
export async function foldersWhere(holds: (page: DocumentEditMixin) => unknown): Promise<string[]> {
  const pages = await Promise.all(folders.map(folder => openEditor(folder)))
  return folders.filter((_, at) => holds(pages[at]!))
}

/** Waits for a dialog of this kind to stand on top. */
export function shown(component: Component): Promise<Dialog> {
  return new Promise((resolve, reject) => {
    const late = setTimeout(() => {
      stop()
      reject(
        new Error(
          `no such dialog; shown: ${JSON.stringify(dialogs.map(dialog => dialog.props.text ?? dialog.props.title))}`,
        ),
      )
    }, 15_000)
    const stop = watch(
      () => dialogs[dialogs.length - 1],
      top => {
        if (top?.component !== component) return
        clearTimeout(late)
        queueMicrotask(() => stop())
        resolve(top)
      },
      { immediate: true, flush: 'sync' },
    )
    // who has waited in vain answers no dialog of the next test
    onTestFinished(() => {
      clearTimeout(late)
      stop()
    })
  })
}

/** Ends the next dialog of this kind with an answer. */
export async function answer(component: Component, result?: unknown): Promise<Record<string, unknown>> {
  const dialog = await shown(component)
  dialog.end(result)
  return dialog.props
}

/** Answers the next question and gives its text. */
export async function say(yes: boolean): Promise<unknown> {
  return (await answer(QuestionDialog, yes || undefined)).text
}

/** Presses one key of the keypad after the other. */
export async function press(popup: LinePopup, keys: string): Promise<void> {
  for (const key of keys) await popup.changeValue(pressKey(key as KeypadKey, popup.typing, popup.whole) ?? '')
}

/** What is typed into a line: by its figures, each time what the keypad then holds. A figure without a text is only tapped. */
export type Typed = Partial<Record<LineField, string | readonly string[]>>

/** Opens the popup of a goods: one of the document's lines, or a new one. */
export function openLine<Popup extends LinePopup>(page: LineEditor<Popup>, item: GoodsLine): Popup {
  const index = page.tableData.indexOf(item)
  const popup = page.control({ item, type: index < 0 ? 'add' : 'edit', index })
  popup.start()
  return popup
}
interface LineEditor<Popup> {
  tableData: readonly GoodsLine[]
  control(operation: LineOperation): Popup
}

/** Enters a line: opens its popup, types into its figures one after the other, and ends with Enter. */
export async function enterLine<Popup extends LinePopup>(page: LineEditor<Popup>, item: GoodsLine, ...steps: Typed[]) {
  const popup = openLine(page, item)
  for (const [key, texts = []] of steps.flatMap(step => Object.entries(step))) {
    await typeInto(popup, key as LineField, ...[texts].flat())
  }
  const stored = (await popup.changeValue('enter')) !== undefined
  return { stored, line: popup.goodMsg }
}

/** Taps a figure of a line's popup and types: each text is what the keypad then holds, or "enter". */
export async function typeInto(popup: LinePopup, key: LineField, ...texts: string[]): Promise<void> {
  const field = popup.figures.find(field => field.key === key)
  if (field) popup.bindFocus(field)
  for (const text of texts) await popup.changeValue(text)
}
