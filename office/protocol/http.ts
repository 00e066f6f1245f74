import type { IncomingMessage, ServerResponse } from 'node:http'

export type Row = Record<string, unknown>

/** The format of all JSON replies. Document screens check `status` and other screens check `success`, so every reply contains both. */
export interface Envelope {
  status: number
  success: boolean
  message: string
  content: unknown
}

export interface Upload {
  name: string
  type: string
  bytes: Buffer
}

/** A parsed request. `params` contains the query parameters and the top-level fields of the body. */
export interface Call {
  method: string
  /** The path after "/management/", without leading slashes. */
  path: string
  query: Record<string, string>
  body: unknown
  params: Row
  headers: IncomingMessage['headers']
  upload?: Upload
}

/** Handlers throw this error to reject a request with a message for the user. */
export class RequestError extends Error {
  constructor(
    message: string,
    readonly status = 5000,
  ) {
    super(message)
  }
}

/** A successful reply with a message for the user. Some endpoints use the status 200 instead of 2000. */
export class SuccessReply {
  constructor(
    readonly message: string,
    readonly content: unknown = null,
    readonly status = 2000,
  ) {}
}

/** A reply that contains a file, such as a picture, instead of an envelope. */
export class FileReply {
  constructor(
    readonly type: string,
    readonly bytes: Buffer | string,
  ) {}
}

export const createSuccessEnvelope = (content: unknown, message = '操作成功', status = 2000): Envelope => ({
  status,
  success: true,
  message,
  content,
})

export const createErrorEnvelope = (status: number, message: string): Envelope => ({
  status,
  success: false,
  message,
  content: null,
})

export async function readRequest(req: IncomingMessage): Promise<Call> {
  const url = new URL(req.url ?? '/', 'http://office')
  const chunks: Buffer[] = []
  for await (const chunk of req) chunks.push(chunk as Buffer)
  const bytes = Buffer.concat(chunks)
  const type = req.headers['content-type'] ?? ''

  const query = Object.fromEntries(url.searchParams)
  const upload = type.startsWith('multipart/') ? parseUpload(bytes, type) : undefined
  const body = upload || bytes.length === 0 ? undefined : parseBody(bytes.toString('utf8'), type)
  const fields = typeof body === 'object' && body !== null && !Array.isArray(body) ? (body as Row) : {}
  return {
    method: req.method ?? 'GET',
    path: decodeURIComponent(url.pathname).replace(/^\/management\/+/, ''),
    query,
    body,
    params: { ...query, ...fields },
    headers: req.headers,
    upload,
  }
}

function parseBody(text: string, type: string): unknown {
  if (!type.includes('json')) return Object.fromEntries(new URLSearchParams(text))
  try {
    return JSON.parse(text)
  } catch {
    throw new RequestError('请求内容不是有效的 JSON')
  }
}

/** Returns the first file of a multipart body. */
function parseUpload(bytes: Buffer, type: string): Upload | undefined {
  const boundary = /boundary="?([^";]+)"?/.exec(type)?.[1]
  if (!boundary) return undefined
  for (let start = bytes.indexOf(`--${boundary}`); start >= 0; ) {
    const end = bytes.indexOf(`--${boundary}`, start + boundary.length)
    const headEnd = bytes.indexOf('\r\n\r\n', start)
    if (end < 0 || headEnd < 0) return undefined
    const head = bytes.toString('utf8', start, headEnd)
    const name = /filename="([^"]*)"/.exec(head)?.[1]
    if (name !== undefined) {
      const fileType = /content-type:\s*([^\r\n]+)/i.exec(head)?.[1] ?? 'application/octet-stream'
      return { name, type: fileType, bytes: bytes.subarray(headEnd + 4, end - 2) }
    }
    start = end
  }
  return undefined
}

const corsHeaders = {
  'access-control-allow-origin': '*',
  'access-control-allow-methods': 'GET, POST, PUT, DELETE, OPTIONS',
  'access-control-allow-headers':
    'Content-Type, X-Access-Platform, X-Access-Token, X-Refresh-Token, X-Access-Device, X-Office-Desk',
}

export function sendResponse(res: ServerResponse, status: number, type: string, body: Buffer | string): void {
  res.writeHead(status, { ...corsHeaders, 'content-type': type, 'cache-control': 'no-store' })
  res.end(body)
}

type Replacer = (field: string, value: unknown) => unknown

export const sendJson = (res: ServerResponse, value: unknown, status = 200, replacer?: Replacer): void =>
  sendResponse(res, status, 'application/json;charset=UTF-8', JSON.stringify(value, replacer))

const isEmptyList = (value: unknown) => Array.isArray(value) && value.length === 0

/**
 * Replaces empty strings and lists with null, as the real server does. Only `content` and `details` remain lists: they contain the rows
 * that were requested.
 */
export const replaceEmptyWithNull: Replacer = (field, value) =>
  value === '' || (isEmptyList(value) && field !== 'content' && field !== 'details') ? null : value

/**
 * Closes the connection in the middle of a reply. If it closed before the reply, the browser would silently repeat the request, and a
 * document could be saved twice.
 */
export function breakConnection(res: ServerResponse): void {
  res.writeHead(200, { ...corsHeaders, 'content-type': 'application/json', 'content-length': '1000' })
  res.write('{', () => res.destroy())
}
