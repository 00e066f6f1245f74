import { inTime } from '@/platform/in-time'
import { currentScreen, relaunch } from '@/platform/navigation'
import { currentWait, hush, masked, showMask, toast, toastFailure } from '@/platform/overlay'
import { parseJson, storage } from '@/platform/storage'
import { clearSession, giveUpSession, isReplaced } from './session'
import { settings } from './settings'

/** What every reply of the server looks like; for one that is no record stands a plain failure. */
export interface ResponseEnvelope<T = unknown> {
  status?: number
  success?: boolean
  message?: string
  content?: T
}

/** The content of a paged list. */
export interface PagedContent<T> {
  content?: T[]
  total?: number
}

export type Parameters = Record<string, unknown>

const SIGN_IN = '/pages/index/index'
const FORM = 'application/x-www-form-urlencoded'

/** Drops what holds nothing: missing, null, "", 0 and false. Lists always go, and nothing inside a value is touched. */
function filled(data: Parameters): Parameters {
  return Object.fromEntries(
    Object.entries(data).filter(
      ([, value]) => Array.isArray(value) || !(value == null || value === '' || value === 0 || value === false),
    ),
  )
}

/** Whether a reply is the server's own word. A gateway on the way to it may answer with a record too: of an `error`. */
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
 * An ended session leads to the sign-in, once: a late reply to an earlier session's request ends nothing. Nobody who has
 * asked needs to tell what became of it.
 */
function endSession(token: string): void {
  const signingIn = currentScreen()?.path === SIGN_IN
  if (token === '' && signingIn) return
  if (storage.get('token') === token) {
    clearSession()
    // a session left over from the last start: what is being typed stays, and a refused sign-in tells why
    if (signingIn) return
    void relaunch(SIGN_IN)
    toast('登录已失效，请重新登录', 3000)
  }
  hush()
}

/** Two users can't share a window's screens: once another window has signed in, this one starts anew. */
export function checkSession(): boolean {
  if (!isReplaced()) return true
  giveUpSession()
  void relaunch(SIGN_IN)
  toast('账号已在其他窗口切换，请重新登录', 3000)
  return false
}

/** What waits for its answer, through the browser's cache. */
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
    // While a question waits, perhaps for a lost answer, the browser's cache holds the same one back for 20 seconds. That one
    // goes past the cache, which costs a server on another host one more request.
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

/** No reply came: no connection, or none in time. The user has been told, unless he has given the wait up. */
export class RequestLost extends Error {}

/** The answer of a request, or nothing when its reply was lost. */
export async function settled<T>(request: Promise<T>): Promise<T | undefined> {
  try {
    return await request
  } catch (error) {
    if (error instanceof RequestLost) return undefined
    throw error
  }
}

/** Whether the server has done what it was asked for. A field that is `null` is as good as missing. */
export function isDone(reply: ResponseEnvelope | undefined): boolean {
  if (!reply || reply.success === false) return false
  return reply.status == null ? reply.success === true : Number(reply.status) === 2000
}

/**
 * What a reply brings once the server has done what it was asked for; nothing else is to be read. Where there may be none,
 * `none` stands for it.
 */
export const contentOf = <T>(reply: ResponseEnvelope<T> | undefined, none?: T): T | undefined =>
  isDone(reply) ? (reply?.content ?? none) : undefined

/** Whether the server itself says that it has not. Anything else that isn't done may have been done all the same. */
export const isRefused = (reply: ResponseEnvelope | undefined): boolean =>
  reply !== undefined && (reply.status != null || reply.success != null) && !isDone(reply)

/** How a request's reply is judged: mostly by its status, as `isDone` tells. */
export type Judged = <T>(request: Promise<ResponseEnvelope<T>>) => Promise<ResponseEnvelope<T>>
export const byStatus: Judged = request => request
/** By its status, where a success may also be called 200. */
export const by200: Judged = async request => {
  const reply = await request
  return Number(reply.status) === 200 ? { ...reply, status: 2000 } : reply
}
/** By its `success` alone: true will do, whatever status stands beside it. */
export const bySuccess: Judged = async request => {
  const reply = await request
  return reply.success ? { ...reply, status: undefined } : reply
}
/** By what it brings, unless the server says that it has failed. A success may bring nothing, also one called 200. */
export const byContent: Judged = async request => {
  const reply = await by200(request)
  return reply.content == null || reply.success === false ? reply : { ...reply, status: undefined, success: true }
}

/** By its status, where the server may keep it from this user: he is told, and what he may not see counts as none. */
export const ifAllowed: Judged = async request => {
  const reply = await request
  if (!isRefused(reply)) return reply
  tellFailure(reply, '查询失败')
  return { success: true }
}

/**
 * Says why a request came to nothing: in the server's words, unless they are those of a success. Who got no reply at all has
 * been told already.
 */
export function tellFailure(reply: ResponseEnvelope | undefined, otherwise: string, milliseconds?: number): void {
  if (!reply) return
  const { message } = reply
  toastFailure(message && typeof message === 'string' && !isDone(reply) ? message : otherwise, milliseconds)
}

/**
 * Says why a change came to nothing. Only what the server has refused has failed: whatever else answers, it may have been done
 * all the same.
 */
export function tellUndone(reply: ResponseEnvelope | undefined, refused: string, milliseconds?: number): void {
  if (isRefused(reply)) tellFailure(reply, refused, milliseconds)
  else if (reply) toastFailure('请求失败', milliseconds)
}

/** Sends a change with the screen held back until the answer has come; nothing comes when the reply was lost. */
export const sending = <T>(text: string, request: () => Promise<T>): Promise<T | undefined> =>
  masked(text, () => settled(request()))

/**
 * Waits for an answer with the screen held back. A wait that only reads can be given up with the back key: nothing comes
 * then, as when the reply was lost.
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

/** What the server holds at a path; nothing once the user has been told why. What a wait asks for ends with it. */
export async function read<T>(path: string, query?: Parameters, judged = byStatus, none?: T): Promise<T | undefined> {
  const wait = currentWait()
  const reply = await settled(judged($http.get<T>(path, query)))
  if (wait?.isGivenUp) return undefined
  const content = contentOf(reply, none)
  if (!content) tellFailure(reply, '查询失败')
  return content
}

/** The full address of a server path, for pictures and downloads. */
export function fileUrl(path: string, query: Parameters = {}): string {
  const search = formEncoded(filled(query))
  return settings.serverAddress + path + (search && `?${search}`)
}
