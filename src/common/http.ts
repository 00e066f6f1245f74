import { inTime } from '@/platform/in-time'
import { currentScreen, relaunch } from '@/platform/navigation'
import { currentWait, hush, masked, showMask, toast, toastFailure } from '@/platform/overlay'
import { parseJson, storage } from '@/platform/storage'
import { clearSession, giveUpSession, isReplaced } from './session'
import { settings } from './settings'

/** The format of every server response. A response in any other format is replaced with a general error message. */
export interface ResponseEnvelope<T = unknown> {
  status?: number
  success?: boolean
  message?: string
  content?: T
}

/** The content of a response that holds one page of a list. */
export interface PagedContent<T> {
  content?: T[]
  total?: number
}

export type Parameters = Record<string, unknown>

const SIGN_IN = '/pages/index/index'
const FORM = 'application/x-www-form-urlencoded'

/** Removes empty fields: undefined, null, "", 0 and false. Keeps empty lists, and changes nothing inside a value. */
function filled(data: Parameters): Parameters {
  return Object.fromEntries(
    Object.entries(data).filter(
      ([, value]) => Array.isArray(value) || !(value == null || value === '' || value === 0 || value === false),
    ),
  )
}

/** Whether a response comes from the server itself. A gateway in between can also send an object, but that has an `error` field. */
const isEnvelope = <T>(reply: ResponseEnvelope<T> | undefined): reply is ResponseEnvelope<T> =>
  typeof reply === 'object' && (reply as { error?: unknown }).error === undefined

function formEncoded(data: Parameters): string {
  const text = (value: unknown) => (typeof value === 'object' ? JSON.stringify(value) : String(value))
  return new URLSearchParams(Object.entries(data).map(([key, value]) => [key, text(value)])).toString()
}

function sessionHeaders(): Record<string, string> {
  return {
    'X-Access-Platform': 'WECHAT',
    'X-Access-Token': storage.get('token'),
    'X-Refresh-Token': storage.get('refreshToken'),
    'X-Access-Device': 'SL_ASSISTANT_WX',
  }
}

/**
 * Opens the sign-in screen after the server has reported that the session of `token` has expired. A late response to a request of an
 * earlier session doesn't end the current one. `hush` then keeps the callers from reporting their failed requests as well.
 */
function endSession(token: string): void {
  const signingIn = currentScreen()?.path === SIGN_IN
  if (token === '' && signingIn) return
  if (storage.get('token') === token) {
    clearSession()
    // The token is left over from the last start: keep what the user has typed, and let the caller show why the sign-in failed.
    if (signingIn) return
    void relaunch(SIGN_IN)
    toast('登录已失效，请重新登录', 3000)
  }
  hush()
}

/**
 * Returns whether this window still has the session that it started. If another window has signed in or out since, opens the sign-in
 * screen, because the open screens belong to the previous user.
 */
export function checkSession(): boolean {
  if (!isReplaced()) return true
  giveUpSession()
  void relaunch(SIGN_IN)
  toast('账号已在其他窗口切换，请重新登录', 3000)
  return false
}

/** The addresses of pending requests that use the browser's cache. */
const asked = new Set<string>()

export const HttpClient = {
  async request<T>(method: string, path: string, data: Parameters, type: string): Promise<ResponseEnvelope<T>> {
    const sent = filled(data)
    let address = settings.serverAddress + path
    let body: string | undefined
    if (method !== 'GET') body = type === FORM ? formEncoded(sent) : JSON.stringify(sent)
    else if (Object.keys(sent).length > 0) address += `?${formEncoded(sent)}`
    return HttpClient.send(address, { method, body, headers: { 'content-Type': type } })
  },

  async send<T>(address: string, init: RequestInit): Promise<ResponseEnvelope<T>> {
    if (!checkSession()) throw new RequestLost()
    const wait = currentWait()
    const session = sessionHeaders()
    const headers = { ...session, ...init.headers }
    // While a request is pending, perhaps because its response was lost, the browser's cache holds back an identical one for 20
    // seconds. So the second one bypasses the cache, although that takes an extra request if the server is on another host.
    const isAgain = asked.has(address)
    asked.add(address)
    const sent: RequestInit = { ...init, headers, cache: isAgain ? 'no-store' : 'default' }
    const text = await inTime(async signal => (await fetch(address, { ...sent, signal })).text())
      .catch(() => {
        if (!wait?.isGivenUp) toastFailure('请求失败')
        throw new RequestLost()
      })
      .finally(() => isAgain || asked.delete(address))
    const envelope = parseJson<ResponseEnvelope<T>>(text)
    if (isEnvelope(envelope)) {
      if (Number(envelope.status) === 4010) endSession(session['X-Access-Token'] ?? '')
      return envelope
    }
    if (wait?.isGivenUp) throw new RequestLost()
    return { message: '请求失败' }
  },

  get<T = unknown>(path: string, data: Parameters = {}) {
    return HttpClient.request<T>('GET', path, data, FORM)
  },
  post<T = unknown>(path: string, data: Parameters = {}) {
    return HttpClient.request<T>('POST', path, data, FORM)
  },
  put<T = unknown>(path: string, data: Parameters = {}) {
    return HttpClient.request<T>('PUT', path, data, FORM)
  },
  delete<T = unknown>(path: string, data: Parameters = {}) {
    return HttpClient.request<T>('DELETE', path, data, FORM)
  },
  putJSON<T = unknown>(path: string, data: Parameters = {}) {
    return HttpClient.request<T>('PUT', path, data, 'application/json')
  },
  postJSON<T = unknown>(path: string, data: Parameters = {}) {
    return HttpClient.request<T>('POST', path, data, 'application/json;charset=UTF-8')
  },

  /** Uploads one file as the form field "file". */
  uploadFile<T = unknown>(path: string, file: Blob, name = 'file') {
    const body = new FormData()
    body.append('file', file, name)
    return HttpClient.send<T>(settings.serverAddress + path, { method: 'POST', body })
  },
}

export const $http = HttpClient

/** No response arrived: there is no connection, or the request timed out. The user has seen a message, unless they canceled the wait. */
export class RequestLost extends Error {}

/** Returns the result of a request, or undefined if no response arrived. */
export async function settled<T>(request: Promise<T>): Promise<T | undefined> {
  try {
    return await request
  } catch (error) {
    if (error instanceof RequestLost) return undefined
    throw error
  }
}

/** Whether the server reports success. A field that is `null` counts as missing. */
export function isDone(reply: ResponseEnvelope | undefined): boolean {
  if (!reply || reply.success === false) return false
  return reply.status == null ? reply.success === true : Number(reply.status) === 2000
}

/**
 * Returns the content of a successful response, and undefined for any other response. `none` is the default for a successful response
 * without content.
 */
export const contentOf = <T>(reply: ResponseEnvelope<T> | undefined, none?: T): T | undefined =>
  isDone(reply) ? (reply?.content ?? none) : undefined

/** Whether the server reports a failure. If it reports neither success nor failure, it may still have carried out the request. */
export const isRefused = (reply: ResponseEnvelope | undefined): boolean =>
  reply !== undefined && (reply.status != null || reply.success != null) && !isDone(reply)

/** Converts a response so that its status tells whether the request succeeded. Some requests report that in other ways. */
export type Judged = <T>(request: Promise<ResponseEnvelope<T>>) => Promise<ResponseEnvelope<T>>
export const byStatus: Judged = request => request
/** For requests that can also report success with status 200 instead of 2000. */
export const by200: Judged = async request => {
  const reply = await request
  return Number(reply.status) === 200 ? { ...reply, status: 2000 } : reply
}
/** For requests that are successful whenever `success` is true, whatever the status. */
export const bySuccess: Judged = async request => {
  const reply = await request
  return reply.success ? { ...reply, status: undefined } : reply
}
/** For requests that are successful whenever they return content, unless `success` is false. Without content, the status decides. */
export const byContent: Judged = async request => {
  const reply = await by200(request)
  return reply.content == null || reply.success === false ? reply : { ...reply, status: undefined, success: true }
}

/** For data that the user may not be allowed to see. If the server refuses it, shows the reason and continues as if there were none. */
export const ifAllowed: Judged = async request => {
  const reply = await request
  if (!isRefused(reply)) return reply
  tellFailure(reply, '查询失败')
  return { success: true }
}

/**
 * Shows why a request failed: the server's message, or the given text if there is none or if the server reports success. Does nothing
 * without a response, because the user has already seen a message then.
 */
export function tellFailure(reply: ResponseEnvelope | undefined, otherwise: string, milliseconds?: number): void {
  if (!reply) return
  const { message } = reply
  toastFailure(message && typeof message === 'string' && !isDone(reply) ? message : otherwise, milliseconds)
}

/**
 * Shows why a change failed, if the server reports a failure. After any other response the change may have been made, so the message
 * only says that the request failed.
 */
export function tellUndone(reply: ResponseEnvelope | undefined, refused: string, milliseconds?: number): void {
  if (isRefused(reply)) tellFailure(reply, refused, milliseconds)
  else if (reply) toastFailure('请求失败', milliseconds)
}

/** Blocks the screen while a change is sent. Returns undefined if no response arrived. */
export const sending = <T>(text: string, request: () => Promise<T>): Promise<T | undefined> =>
  masked(text, () => settled(request()))

/**
 * Blocks the screen while data is loaded. The user can cancel that with the back key, because it changes nothing on the server.
 * Returns undefined if they did, or if no response arrived.
 */
export function reading<T>(text: string, request: () => Promise<T>): Promise<T | undefined> {
  return new Promise((resolve, reject) => {
    const end = showMask(text, () => {
      end()
      resolve(undefined)
    })
    settled(request()).then(resolve, reject).finally(end)
  })
}

/** Loads the content of a path. If that fails, shows why and returns undefined. If the user cancels the wait, shows nothing. */
export async function read<T>(path: string, query?: Parameters, judged = byStatus, none?: T): Promise<T | undefined> {
  const wait = currentWait()
  const reply = await settled(judged($http.get<T>(path, query)))
  if (wait?.isGivenUp) return undefined
  const content = contentOf(reply, none)
  if (!content) tellFailure(reply, '查询失败')
  return content
}

/** Returns the full URL of a server path, for images and downloads. */
export function fileUrl(path: string, query: Parameters = {}): string {
  const search = formEncoded(filled(query))
  return settings.serverAddress + path + (search && `?${search}`)
}
