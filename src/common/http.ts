import { currentScreen, relaunch } from '@/platform/navigation'
import { getCurrentSpinner, runWithSpinner, showSpinner, suppressToasts, toast, toastFailure } from '@/platform/overlay'
import { parseJson, storage } from '@/platform/storage'
import { runWithTimeout } from '@/platform/timeout'
import { clearSession, forgetSessionOfThisWindow, isSessionReplaced } from './session'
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

export type RequestData = Record<string, unknown>

const SIGN_IN_PATH = '/pages/index/index'
const FORM_CONTENT_TYPE = 'application/x-www-form-urlencoded'

/** The values of `status` in a response. */
const SUCCESS = 2000
const SESSION_EXPIRED = 4010

const emptyValues: readonly unknown[] = [undefined, null, '', 0, false]

/** Removes fields that are undefined, null, "", 0 or false. Keeps empty lists, and everything inside nested objects. */
function removeEmptyFields(data: RequestData): RequestData {
  return Object.fromEntries(Object.entries(data).filter(([, value]) => !emptyValues.includes(value)))
}

/**
 * Whether a response comes from the back-office server, and not from a gateway in front of it. Objects from a gateway have an `error`
 * field.
 */
const isServerResponse = <T>(reply: ResponseEnvelope<T> | undefined): reply is ResponseEnvelope<T> =>
  typeof reply === 'object' && (reply as { error?: unknown }).error === undefined

function encodeForm(data: RequestData): string {
  const toText = (value: unknown) => (typeof value === 'object' ? JSON.stringify(value) : String(value))
  return new URLSearchParams(Object.entries(data).map(([key, value]) => [key, toText(value)])).toString()
}

function encodeBody(data: RequestData, type: string): string {
  const fields = removeEmptyFields(data)
  return type === FORM_CONTENT_TYPE ? encodeForm(fields) : JSON.stringify(fields)
}

function createSessionHeaders() {
  return {
    'X-Access-Platform': 'WECHAT',
    'X-Access-Token': storage.get('token'),
    'X-Refresh-Token': storage.get('refreshToken'),
    'X-Access-Device': 'SL_ASSISTANT_WX',
  }
}

/** Ends the expired session of `token`, and opens the sign-in screen. Its message replaces the caller's message about the failure. */
function endExpiredSession(token: string): void {
  const isSignInScreenOpen = currentScreen()?.path === SIGN_IN_PATH
  // without a token, there was no session: the server has rejected the sign-in itself
  if (isSignInScreenOpen && token === '') return

  // the user already knows that the session has ended
  const hasAlreadyEnded = storage.get('token') !== token
  if (hasAlreadyEnded) {
    suppressToasts()
    return
  }

  clearSession()
  // Opening the sign-in screen again would delete what the user has typed there. The caller shows why the sign-in failed.
  if (isSignInScreenOpen) return

  void relaunch(SIGN_IN_PATH)
  toast('登录已失效，请重新登录', 3000)
  suppressToasts()
}

/**
 * Returns false if another window has signed in or out since this window signed in. The open screens then belong to the previous user, so
 * the sign-in screen opens.
 */
export function ensureSessionIsCurrent(): boolean {
  if (!isSessionReplaced()) return true
  forgetSessionOfThisWindow()
  void relaunch(SIGN_IN_PATH)
  toast('账号已在其他窗口切换，请重新登录', 3000)
  return false
}

/**
 * The addresses of pending requests that use the browser's cache. Another request to the same address bypasses the cache. Otherwise, the
 * browser can hold it back for up to 20 seconds to answer both with one response, which may be lost. For a server on another host, the
 * bypass costs a CORS preflight request.
 */
const pendingAddresses = new Set<string>()

/** Sends a request and returns the text of the response. Rejects if no response arrives in time. */
async function fetchText(address: string, init: RequestInit): Promise<string> {
  const isOnlyPendingRequest = !pendingAddresses.has(address)
  // with the cache, the browser could make a second request wait for the first one
  const cache = isOnlyPendingRequest ? 'default' : 'no-store'

  pendingAddresses.add(address)
  try {
    return await runWithTimeout(async signal => (await fetch(address, { ...init, cache, signal })).text())
  } finally {
    if (isOnlyPendingRequest) pendingAddresses.delete(address)
  }
}

export const HttpClient = {
  async request<T>(method: string, path: string, data: RequestData, type: string): Promise<ResponseEnvelope<T>> {
    const isGet = method === 'GET'
    const address = isGet ? createServerUrl(path, data) : settings.serverAddress + path
    const body = isGet ? undefined : encodeBody(data, type)
    return HttpClient.sendRequest(address, { method, body, headers: { 'content-Type': type } })
  },

  /** Sends a request. If no response arrives, tells the user, unless they have cancelled the wait, and throws a `NoResponseError`. */
  async sendRequest<T>(address: string, init: RequestInit): Promise<ResponseEnvelope<T>> {
    if (!ensureSessionIsCurrent()) throw new NoResponseError()
    const spinner = getCurrentSpinner()
    const token = storage.get('token')
    const headers = { ...createSessionHeaders(), ...init.headers }

    const text = await fetchText(address, { ...init, headers }).catch(() => {
      if (!spinner?.isCancelled) toastFailure('请求失败')
      throw new NoResponseError()
    })

    const reply = parseJson<ResponseEnvelope<T>>(text)
    if (isServerResponse(reply)) {
      if (Number(reply.status) === SESSION_EXPIRED) endExpiredSession(token)
      return reply
    }

    // a gateway has answered instead of the server
    if (spinner?.isCancelled) throw new NoResponseError()
    // the caller shows this message
    return { message: '请求失败' }
  },

  get<T = unknown>(path: string, data: RequestData = {}) {
    return HttpClient.request<T>('GET', path, data, FORM_CONTENT_TYPE)
  },
  post<T = unknown>(path: string, data: RequestData = {}) {
    return HttpClient.request<T>('POST', path, data, FORM_CONTENT_TYPE)
  },
  put<T = unknown>(path: string, data: RequestData = {}) {
    return HttpClient.request<T>('PUT', path, data, FORM_CONTENT_TYPE)
  },
  delete<T = unknown>(path: string, data: RequestData = {}) {
    return HttpClient.request<T>('DELETE', path, data, FORM_CONTENT_TYPE)
  },
  putJSON<T = unknown>(path: string, data: RequestData = {}) {
    return HttpClient.request<T>('PUT', path, data, 'application/json')
  },
  postJSON<T = unknown>(path: string, data: RequestData = {}) {
    return HttpClient.request<T>('POST', path, data, 'application/json;charset=UTF-8')
  },

  uploadFile<T = unknown>(path: string, file: Blob, name = 'file') {
    const body = new FormData()
    body.append('file', file, name)
    return HttpClient.sendRequest<T>(settings.serverAddress + path, { method: 'POST', body })
  },
}

export const $http = HttpClient

/**
 * The error of a request without a usable response: there is no connection, the request timed out, or another window has signed in. The
 * user has already seen a message, unless they cancelled the wait.
 */
export class NoResponseError extends Error {}

/** Returns the result of a request, or undefined if no response arrived. */
export async function catchNoResponseError<T>(request: Promise<T>): Promise<T | undefined> {
  try {
    return await request
  } catch (error) {
    if (error instanceof NoResponseError) return undefined
    throw error
  }
}

/** Whether the server reports success. A field that is `null` counts as missing. */
export function isSuccess(reply: ResponseEnvelope | undefined): boolean {
  if (!reply || reply.success === false) return false
  return reply.status == null ? reply.success === true : Number(reply.status) === SUCCESS
}

/** Returns the content of a successful response, or `defaultContent` if it has none. Returns undefined for any other response. */
export const getContent = <T>(reply: ResponseEnvelope<T> | undefined, defaultContent?: T): T | undefined =>
  isSuccess(reply) ? (reply?.content ?? defaultContent) : undefined

/** Whether the server reports a failure. If it reports neither success nor failure, it may still have carried out the request. */
export function isFailure(reply: ResponseEnvelope | undefined): boolean {
  const hasResult = reply?.status != null || reply?.success != null
  return hasResult && !isSuccess(reply)
}

/** Converts a response so that `isSuccess` recognises success. The server reports success in different ways for different requests. */
export type SuccessRule = <T>(request: Promise<ResponseEnvelope<T>>) => Promise<ResponseEnvelope<T>>
/** For requests that report success as `isSuccess` expects it, so that their responses stay as they are. */
export const standardSuccessRule: SuccessRule = request => request
/** For requests that can also report success with status 200 instead of 2000. */
export const treatStatus200AsSuccess: SuccessRule = async request => {
  const reply = await request
  return Number(reply.status) === 200 ? { ...reply, status: SUCCESS } : reply
}
/** For requests that are successful whenever `success` is true, whatever the status. */
export const judgeBySuccessField: SuccessRule = async request => {
  const reply = await request
  return reply.success ? { ...reply, status: undefined } : reply
}
/** For requests that are successful if they return content, unless `success` is false. The status only counts if there is no content. */
export const treatContentAsSuccess: SuccessRule = async request => {
  const reply = await treatStatus200AsSuccess(request)
  if (reply.content == null || reply.success === false) return reply
  return { ...reply, status: undefined, success: true }
}

/** Counts a failure as a successful response without content, and shows the server's reason. */
const showFailureAndTreatAsEmpty: SuccessRule = async request => {
  const reply = await request
  if (!isFailure(reply)) return reply
  showFailure(reply, '查询失败')
  return { success: true }
}

/** Shows why a request failed: the server's message, or else `fallbackText`. */
export function showFailure(reply: ResponseEnvelope | undefined, fallbackText: string, milliseconds?: number): void {
  // without a response, the user has already seen a message
  if (!reply) return

  const { message } = reply
  // if the server reports success, but the expected data is missing, its message is no reason
  const isReason = typeof message === 'string' && message !== '' && !isSuccess(reply)
  toastFailure(isReason ? message : fallbackText, milliseconds)
}

/** Shows why a change failed: the server's message, or else `fallbackText`. */
export function showWhyChangeFailed(
  reply: ResponseEnvelope | undefined,
  fallbackText: string,
  milliseconds?: number,
): void {
  // without a response, the user has already seen a message
  if (!reply) return

  // a gateway has answered instead of the server, which may have made the change all the same
  const isOutcomeUnknown = !isFailure(reply)
  if (isOutcomeUnknown) toastFailure('请求失败', milliseconds)
  else showFailure(reply, fallbackText, milliseconds)
}

/** Sends a change, and blocks the screen until the response arrives. Returns undefined if there is none. */
export const sendWithSpinner = <T>(text: string, request: () => Promise<T>): Promise<T | undefined> =>
  runWithSpinner(text, () => catchNoResponseError(request()))

/** Loads data, and blocks the screen until the response arrives or the user cancels. Returns undefined if there is no response. */
export function loadWithSpinner<T>(text: string, request: () => Promise<T>): Promise<T | undefined> {
  return new Promise((resolve, reject) => {
    const cancelWait = () => {
      hideSpinner()
      // a response that arrives after this is ignored
      resolve(undefined)
    }
    // the user can cancel, because loading changes nothing on the server
    const hideSpinner = showSpinner(text, cancelWait)
    catchNoResponseError(request()).then(resolve, reject).finally(hideSpinner)
  })
}

interface ContentOptions<T> {
  /** How to recognise a successful response. */
  successRule?: SuccessRule
  /** What to return if a successful response has no content. Without it, such a response counts as an error. */
  defaultContent?: T
}

/** Requests data and returns its content. If there is none, returns undefined, and tells the user why, unless they have cancelled. */
export async function loadContentOrShowError<T>(
  path: string,
  query?: RequestData,
  options: ContentOptions<T> = {},
): Promise<T | undefined> {
  const { successRule: applySuccessRule = standardSuccessRule, defaultContent } = options
  // the caller may show a spinner that the user can cancel
  const spinner = getCurrentSpinner()
  const reply = await catchNoResponseError(applySuccessRule($http.get<T>(path, query)))
  if (spinner?.isCancelled) return undefined

  const content = getContent(reply, defaultContent)
  if (!content) showFailure(reply, '查询失败')
  return content
}

/** Requests data that the user may not be allowed to see. If the server refuses, shows its reason and returns an empty object. */
export const loadContentIfAllowed = <T extends object>(
  path: string,
  query?: RequestData,
): Promise<Partial<T> | undefined> =>
  loadContentOrShowError<Partial<T>>(path, query, { successRule: showFailureAndTreatAsEmpty, defaultContent: {} })

/** Returns the full URL of a server path, for a GET request, an image or a download. Leaves out empty fields of the query. */
export function createServerUrl(path: string, query: RequestData = {}): string {
  const search = encodeForm(removeEmptyFields(query))
  return settings.serverAddress + path + (search && `?${search}`)
}
