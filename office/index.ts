/**
 * A stand-in for the company's back-office server, for developers and for the browser tests. It uses the real server's protocol and the
 * data of a small made-up company. See README.md.
 */

import type { IncomingMessage, ServerResponse } from 'node:http'
import { nobody, users } from './company/users.ts'
import { control, takeOrderedAnswer } from './control.ts'
import { Desk, type Handler, type Part, type Routes } from './desk/desk.ts'
import { isOpen } from './desk/session.ts'
import * as parts from './parts.ts'
import {
  type Call,
  cut,
  FileReply,
  failed,
  nullForNothing,
  Refusal,
  readRequest,
  send,
  sendJson,
  succeeded,
  Told,
} from './protocol/http.ts'
import { openShelf } from './protocol/kept.ts'

export interface Office {
  handle(req: IncomingMessage, res: ServerResponse, next?: () => void): void
}

/** Merges the tables of several features. Throws if two of them contain the same key. */
function together<T>(tables: readonly (Readonly<Record<string, T>> | undefined)[]): Record<string, T> {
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

const all: readonly Part[] = Object.values(parts)
const types = together(all.map(part => part.types))
const routes: Routes = together(all.map(part => part.routes))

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
function answer(call: Call, desk: Desk) {
  const user = desk.tokens.get(String(call.headers['x-access-token']))
  if (!user && !isOpen(call.path)) return failed(4010, '登录已失效，请重新登录')
  const route = findRoute(call)
  openShelf(desk.shelf, desk.now)
  if (!route) return failed(404, `没有这个接口：${call.method} ${call.path}`)
  try {
    const content = route.handler({ call, desk, user: user ?? nobody }, ...route.parts)
    if (content instanceof FileReply) return content
    const told = content instanceof Told ? content : new Told('操作成功', content)
    return succeeded(told.content, told.message, desk.success ?? told.status)
  } catch (error) {
    if (error instanceof Refusal) return failed(error.status, error.message)
    console.error(error)
    return failed(500, `后台出错：${error}`)
  }
}

export function createOffice({ now = () => new Date() }: { now?: () => Date } = {}): Office {
  const desks = new Map<string, Desk>()

  async function respond(req: IncomingMessage, res: ServerResponse) {
    if (req.method === 'OPTIONS') return send(res, 204, 'text/plain', '')

    const name = String(req.headers['x-office-desk'] ?? '')
    const desk = desks.get(name) ?? new Desk(now, types)
    desks.set(name, desk)

    const call = await readRequest(req)
    if (call.path.startsWith('__office/')) {
      openShelf(desk.shelf, desk.now)
      if (call.path === '__office/reset') desks.delete(name)
      return sendJson(res, succeeded(control(call, desk)))
    }
    const { method, path, query, body, headers } = call
    desk.log.push({ method, path, query, body, headers })

    const ordered = takeOrderedAnswer(desk, call)
    if (ordered?.delay) await new Promise(resolve => setTimeout(resolve, ordered.delay))
    if (ordered?.refuse) return cut(res)
    const reply = ordered?.instead ?? answer(call, desk)
    if (ordered?.drop) return cut(res)

    if (reply instanceof FileReply) return send(res, 200, reply.type, reply.bytes)
    const status = ordered?.httpStatus ?? (reply.status === 404 ? 404 : 200)
    if (ordered?.body !== undefined) return send(res, status, 'text/html;charset=UTF-8', ordered.body)
    return sendJson(res, ordered?.change(reply) ?? reply, status, nullForNothing)
  }

  return {
    handle(req, res, next) {
      if (!req.url?.startsWith('/management/')) {
        if (next) next()
        else sendJson(res, failed(404, '没有这个地址'), 404)
        return
      }
      respond(req, res).catch(error => {
        if (res.headersSent) res.destroy()
        else sendJson(res, failed(error instanceof Refusal ? error.status : 500, error.message))
      })
    },
  }
}
