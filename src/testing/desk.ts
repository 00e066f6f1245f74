import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, beforeEach, onTestFinished, vi } from 'vitest'
import { type Component, watch } from 'vue'
import { $http } from '@/common/http'
import { type GoodsLine, type LineOperation, NEW_LINE } from '@/common/voucher'
import { applyKey, type KeypadKey } from '@/components/keypad'
import type { DocumentEditMixin } from '@/documents/editor/document-edit'
import { createEditor, type EditorClass } from '@/documents/editor/screen'
import type { LineField, LinePopup } from '@/documents/goods/line-popup'
import { getListKind, type ListDefinition } from '@/documents/list/document-list'
import { type Dialog, dialogs } from '@/platform/dialogs'
import { createScreen, screens } from '@/platform/navigation'
import { overlay } from '@/platform/overlay'
import QuestionDialog from '@/platform/QuestionDialog.vue'
import { storage } from '@/platform/storage'
import { createOffice } from '../../office/index.ts'
import { convertRequest, convertResponse, type ServerKind } from './realistic-server'

// biome-ignore lint/suspicious/noExplicitAny: tests read arbitrary fields of requests and responses
type Json = Record<string, any>

/** The stand-in server, for tests of editors and lists without their components. Each test gets its own data there, called a desk. */
export interface StandInServer {
  /** Prepares unusual responses, adds documents, or changes settings. The commands are described in office/control.ts. */
  sendCommand(command: string, data?: Json): Promise<Json>
  /** Returns the requests so far whose path contains `path`. */
  getRequests(path: string): Promise<Json[]>
  /** Gives the test new data on the server and a new phone, as before each test. */
  startAgain(serverKind?: ServerKind): Promise<void>
}

/**
 * Signs in as the user lin, who manages the store 人民路店 and has all permissions. Merchant 800002 has another user with this name, who works
 * for the store 解放路店.
 */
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

export function useStandInServer(): StandInServer {
  const server = createServer(createOffice().handle)
  // Without this, the server would close the connection while a test calculates for a long time, and the next request would fail.
  server.keepAliveTimeout = 0
  const realFetch = globalThis.fetch
  const texts = new Map<string, string>()
  let address = ''
  let desk = 0
  let serverKind: ServerKind = 'stand-in'

  beforeAll(async () => {
    vi.stubGlobal('localStorage', {
      getItem: (key: string) => texts.get(key) ?? null,
      setItem: (key: string, text: string) => texts.set(key, text),
      removeItem: (key: string) => texts.delete(key),
    })
    await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
    address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
    vi.stubGlobal('fetch', async (path: string, init: RequestInit = {}) => {
      const headers = { ...init.headers, 'X-Office-Desk': `test ${desk}` }
      const isCommand = path.includes('/__office/')
      if (serverKind === 'stand-in' || isCommand) return realFetch(address + path, { ...init, headers })

      const body = init.body && convertRequest(String(init.body))
      const reply = await realFetch(address + path, { ...init, headers, body })
      // Only documents get numbers as ids. So a comparison with `===` fails if the other id comes from the catalogue.
      const keepsIds = !path.includes('/vouchers')
      return new Response(convertResponse(await reply.text(), { keepsIds, hasOnlyTexts: true }), reply)
    })
  })
  afterAll(() => {
    vi.unstubAllGlobals()
    server.close()
  })
  const startAgain = async (kind: ServerKind = 'stand-in') => {
    serverKind = kind
    desk++
    texts.clear()
    for (const dialog of [...dialogs]) dialog.close()
    screens.splice(0)
    Object.assign(overlay, { toast: '', unknownCodes: undefined })
    await signIn()
  }
  beforeEach(() => startAgain())

  const ask = async (method: string, command: string, data?: Json) => {
    const body = data && JSON.stringify(data)
    const headers = { 'Content-Type': 'application/json' }
    return (await (await fetch(`/management/__office/${command}`, { method, body, headers })).json()).content
  }
  return {
    sendCommand: (command, data = {}) => ask('POST', command, data),
    getRequests: async path => (await ask('GET', 'log')).filter((request: Json) => request.path.includes(path)),
    startAgain,
  }
}

/** Opens a screen without a component, for tests of an editor or list. */
export function openScreen(path: string, query: Record<string, string> = {}) {
  const screen = createScreen(path, query)
  screens.push(screen)
  return screen
}

const lists = import.meta.glob<{ default: ListDefinition }>('../pages/**/index.ts')
const editors = import.meta.glob<{ default: EditorClass }>('../pages/**/add.ts')
/** The folders of all features with an editor, for tests of rules that hold in each of them. */
export const editorFolders = Object.keys(editors).map(path => path.slice('../pages/'.length, -'/add.ts'.length))

/** Opens the editor in the folder of a feature, such as "stockManagament/otherIn", without its component. */
export async function openEditor<Page = DocumentEditMixin>(folder: string, query: Record<string, string> = {}) {
  const [editor, list] = [editors[`../pages/${folder}/add.ts`], lists[`../pages/${folder}/index.ts`]]
  if (!editor || !list) throw new Error(`no editor in ${folder}`)
  const [{ default: Editor }, { default: family }] = await Promise.all([editor(), list()])
  return createEditor(Editor, openScreen(`/pages/${folder}/add`, query), getListKind(family)) as Page
}

/**
 * Returns the folders of the features whose editor meets a condition. Tests compare them with their table of cases, so that no feature is
 * missing there.
 */
export async function findEditorFolders(matches: (page: DocumentEditMixin) => unknown): Promise<string[]> {
  const pages = await Promise.all(editorFolders.map(folder => openEditor(folder)))
  return editorFolders.filter((_, at) => matches(pages[at]!))
}

/** Waits until a dialog with this component is on top, and returns it. */
export function waitForDialog(component: Component): Promise<Dialog> {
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
    // Stop waiting when the test ends, so that this doesn't return a dialog of the next test.
    onTestFinished(() => {
      clearTimeout(late)
      stop()
    })
  })
}

/** Closes the next dialog with this component, with `result` as its answer. Returns the props of the dialog. */
export async function answerDialog(component: Component, result?: unknown): Promise<Record<string, unknown>> {
  const dialog = await waitForDialog(component)
  dialog.close(result)
  return dialog.props
}

/** Answers the next yes/no question, and returns the text of the question. */
export async function answerQuestion(yes: boolean): Promise<unknown> {
  return (await answerDialog(QuestionDialog, yes || undefined)).text
}

/** Presses keys of the keypad one after the other. Each character of `keys` is one key. */
export async function pressKeys(popup: LinePopup, keys: string): Promise<void> {
  for (const key of keys)
    await popup.changeValue(applyKey(key as KeypadKey, popup.typedText, popup.isWholeNumberFieldFocused) ?? '')
}

/**
 * What a test types into the fields of a line. Each string is the whole content of the field after a key press. A field without a string
 * is only tapped.
 */
export type TypedValues = Partial<Record<LineField, string | readonly string[]>>

/** Opens the line popup. If `item` isn't a line of the document, the popup is for a new line. */
export function openLinePopup<Popup extends LinePopup>(page: LineEditor<Popup>, item: GoodsLine): Popup {
  const index = page.tableData.indexOf(item)
  const popup = page.control({ item, type: index === NEW_LINE ? 'add' : 'edit', index })
  popup.setInitialValues()
  return popup
}
interface LineEditor<Popup> {
  tableData: readonly GoodsLine[]
  control(operation: LineOperation): Popup
}

/** Enters a line: opens its popup, types into the fields one after the other, and presses Enter. `stored` tells whether that succeeded. */
export async function enterLine<Popup extends LinePopup>(
  page: LineEditor<Popup>,
  item: GoodsLine,
  ...steps: TypedValues[]
) {
  const popup = openLinePopup(page, item)
  for (const [key, texts = []] of steps.flatMap(step => Object.entries(step))) {
    await typeIntoField(popup, key as LineField, ...[texts].flat())
  }
  const stored = (await popup.changeValue('enter')) !== undefined
  return { stored, line: popup.goodMsg }
}

/** Taps a field of a line popup and types into it. Each string is the whole content of the field after a key press, or "enter". */
export async function typeIntoField(popup: LinePopup, key: LineField, ...texts: string[]): Promise<void> {
  const field = popup.visibleFields.find(field => field.key === key)
  if (field) popup.bindFocus(field)
  for (const text of texts) await popup.changeValue(text)
}
