/**
 * The stand-in server, which replaces the real back-office server during development and in tests. It uses the same protocol, with the data
 * of an invented retail chain. See README.md.
 */

import type { IncomingMessage, ServerResponse } from 'node:http'
import { setTimeout } from 'node:timers/promises'
import { anonymousUser, users } from './company/users.ts'
import { handleControlRequest, takePreparedReply } from './control.ts'
import { Desk, type Handler, type Routes, type ServerPart } from './desk/desk.ts'
import { isPublicPath } from './desk/session.ts'
import * as parts from './parts.ts'
import { selectFeatureStates } from './protocol/desk-state.ts'
import {
  breakConnection,
  type Call,
  createErrorEnvelope,
  createSuccessEnvelope,
  FileReply,
  RequestError,
  readRequest,
  replaceEmptyWithNull,
  SuccessReply,
  sendJson,
  sendResponse,
} from './protocol/http.ts'

export interface Office {
  handle(req: IncomingMessage, res: ServerResponse, next?: () => void): void
}

/** Merges the tables of all parts of the server. Throws if two of them contain the same key. */
function mergeTables<T>(tables: readonly (Readonly<Record<string, T>> | undefined)[]): Record<string, T> {
  const all: Record<string, T> = {}
  for (const [key, value] of tables.flatMap(table => Object.entries(table ?? {}))) {
    if (key in all) throw new Error(`${key} belongs to two functions`)
    all[key] = value
  }
  return all
}

export const signIns: readonly { who: string; merchantNo: string; username: string; password: string }[] = users.map(
  ({ who, merchantNo, username, password }) => ({ who, merchantNo, username, password }),
)

const serverParts: readonly ServerPart[] = Object.values(parts)
const types = mergeTables(serverParts.map(part => part.types))
const routes: Routes = mergeTables(serverParts.map(part => part.routes))

const patterns = Object.entries(routes)
  .filter(([route]) => route.includes(':'))
  .map(([route, handler]) => ({ pattern: new RegExp(`^${route.replace(/:\w+/g, '([^/]+)')}$`), handler }))

function findRoute(call: Call): { handler: Handler; parts: string[] } | undefined {
  const route = `${call.method} ${call.path}`
  if (routes[route]) return { handler: routes[route], parts: [] }
  for (const { pattern, handler } of patterns) {
    const match = pattern.exec(route)
    if (match) return { handler, parts: match.slice(1) }
  }
  return undefined
}

/** Handles a request and returns the reply, which is an envelope or a file. */
function handleRequest(call: Call, desk: Desk) {
  const user = desk.tokens.get(String(call.headers['x-access-token']))
  if (!user && !isPublicPath(call.path)) return createErrorEnvelope(4010, '登录已失效，请重新登录')
  const route = findRoute(call)
  selectFeatureStates(desk.featureStates, desk.now)
  if (!route) return createErrorEnvelope(404, `没有这个接口：${call.method} ${call.path}`)
  try {
    const content = route.handler({ call, desk, user: user ?? anonymousUser }, ...route.parts)
    if (content instanceof FileReply) return content
    const reply = content instanceof SuccessReply ? content : new SuccessReply('操作成功', content)
    return createSuccessEnvelope(reply.content, reply.message, desk.successStatus ?? reply.status)
  } catch (error) {
    if (error instanceof RequestError) return createErrorEnvelope(error.status, error.message)
    console.error(error)
    return createErrorEnvelope(500, `后台出错：${error}`)
  }
}

export function createOffice({ now = () => new Date() }: { now?: () => Date } = {}): Office {
  const desks = new Map<string, Desk>()

  async function respond(req: IncomingMessage, res: ServerResponse) {
    if (req.method === 'OPTIONS') return sendResponse(res, 204, 'text/plain', '')

    const name = String(req.headers['x-office-desk'] ?? '')
    const desk = desks.get(name) ?? new Desk(now, types)
    desks.set(name, desk)

    const call = await readRequest(req)
    if (call.path.startsWith('__office/')) {
      selectFeatureStates(desk.featureStates, desk.now)
      if (call.path === '__office/reset') desks.delete(name)
      return sendJson(res, createSuccessEnvelope(handleControlRequest(call, desk)))
    }
    const { method, path, query, body, headers } = call
    desk.requestLog.push({ method, path, query, body, headers })

    const prepared = takePreparedReply(desk, call)
    if (prepared?.delay) await setTimeout(prepared.delay)
    if (prepared?.refuse) return breakConnection(res)
    const reply = prepared?.replacement ?? handleRequest(call, desk)
    if (prepared?.drop) return breakConnection(res)

    if (reply instanceof FileReply) return sendResponse(res, 200, reply.type, reply.bytes)
    const status = prepared?.httpStatus ?? (reply.status === 404 ? 404 : 200)
    if (prepared?.body !== undefined) return sendResponse(res, status, 'text/html;charset=UTF-8', prepared.body)
    return sendJson(res, prepared?.applyChanges(reply) ?? reply, status, replaceEmptyWithNull)
  }

  return {
    handle(req, res, next) {
      if (!req.url?.startsWith('/management/')) {
        if (next) next()
        else sendJson(res, createErrorEnvelope(404, '没有这个地址'), 404)
        return
      }
      respond(req, res).catch(error => {
        if (res.headersSent) res.destroy()
        else sendJson(res, createErrorEnvelope(error instanceof RequestError ? error.status : 500, error.message))
      })
    },
  }
}
