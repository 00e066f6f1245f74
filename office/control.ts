/**
 * Rare answers on demand, for tests and developers. All calls go to /management/__office/… and act on the desk that
 * the header X-Office-Desk names (without it: the desk that everybody shares). Bodies are JSON.
 *
 * POST on          {method?, path, times? = 1, …}: what happens to the next requests whose path contains `path`, or
 *                  matches it when it is written /like this/:
 *                    reply: {…}          this envelope instead of the usual one; the request isn't carried out
 *                    reply + merge: true  the usual envelope with these fields laid over it, at any depth
 *                    httpStatus, body    another HTTP status; a raw text (HTML, or nothing at all) as the reply
 *                    delay: ms           the reply comes late
 *                    drop: true          the request is carried out, then the connection breaks
 *                    refuse: true        the connection breaks before the request is carried out
 * POST task        {polls, code, msg, on: "save" | "audit", withoutResult?, isClose?}: the next save or audit becomes a
 *                  server task that is running for so many polls and ends with this code; only code 2 does the work.
 * POST exceptions  {dels: 1, baseInfo: 2, …, onSave?}: the next save, or load of a saved document, reports so many of the
 *                  document's own goods under each kind; with `onSave` no load does.
 * POST document    {voucherType, voucher, details, lines?}: puts a document there and answers {id, no}. Names follow from
 *                  ids; a line needs no more than {goodsItemId, count}. `lines`: that many made-up lines instead.
 * POST settings    {voucherType, settings}: lays these over the settings of a document type, or of the goods' records
 *                  with the type "goods": texts of JSON there, such as {goodsNo: '{"auto":1,"len":8}'}.
 * POST success     {status}: what this desk calls a success from now on, such as 200.
 * POST expire      ends every session: each token answers 4010 from now on.
 * POST reset       begins the desk anew.
 * GET  log         the requests so far: [{method, path, query, body, headers}].
 */

import { goodsOfHugeSupplier } from './company/goods.ts'
import { makeLine } from './company/stock.ts'
import type { Desk, OrderedAnswer, OrderedTask } from './desk/desk.ts'
import { type Call, type Envelope, type FileReply, Refusal, type Row } from './protocol/http.ts'

export function control({ method, path, params }: Call, desk: Desk): unknown {
  switch (`${method} ${path.slice('__office/'.length)}`) {
    case 'POST on':
      desk.answers.push({ times: 1, ...params } as OrderedAnswer)
      return null
    case 'POST task':
      desk.orderedTasks.push({ on: 'save', polls: 1, code: 2, msg: '', ...params } as OrderedTask)
      return null
    case 'POST exceptions': {
      const { onSave, ...kinds } = params
      desk.orderedExceptions = { onSave: Boolean(onSave), kinds: kinds as Record<string, number> }
      return null
    }
    case 'POST document':
      return addDocument(desk, params)
    case 'POST settings': {
      const { voucherType, settings } = params as { voucherType: string; settings: Row }
      desk.documents.settings.set(voucherType, { ...desk.documents.settings.get(voucherType), ...settings })
      return null
    }
    case 'POST success':
      desk.success = Number(params.status)
      return null
    case 'POST expire':
      desk.tokens.clear()
      return null
    case 'POST reset':
      return null
    case 'GET log':
      return desk.log
    default:
      throw new Refusal(`没有这个控制命令：${method} ${path}`, 404)
  }
}

function addDocument(desk: Desk, params: Row): Row {
  const {
    voucherType,
    voucher = {},
    details = [],
    lines = 0,
  } = params as {
    voucherType: string
    voucher?: Row
    details?: Row[]
    lines?: number
  }
  const given = lines
    ? goodsOfHugeSupplier()
        .slice(0, lines)
        .map((one, i) => ({ ...one, count: (i % 9) + 1, price: one.purchasePrice }))
    : details
  const header = { state: 'NOAUDIT', operatorName: '林晓燕', ...voucher }
  const { id, voucher: stored } = desk.documents.add(
    voucherType,
    header,
    given.map(line => makeLine(line, header)),
  )
  return { id, no: stored.no }
}

const isRecord = (value: unknown): value is Row => typeof value === 'object' && value !== null && !Array.isArray(value)

function merge(under: unknown, over: unknown): unknown {
  if (!isRecord(under) || !isRecord(over)) return over
  const merged = { ...under }
  for (const [key, value] of Object.entries(over)) merged[key] = merge(under[key], value)
  return merged
}

function fits({ method, path }: OrderedAnswer, call: Call): boolean {
  if (method && method !== call.method) return false
  const pattern = /^\/(.+)\/$/.exec(path)?.[1]
  return pattern ? new RegExp(pattern).test(call.path) : call.path.includes(path)
}

/** The answer ordered for this request, which uses it up. */
export function takeOrderedAnswer(desk: Desk, call: Call) {
  const index = desk.answers.findIndex(one => fits(one, call))
  const ordered = desk.answers[index]
  if (!ordered) return undefined
  if (--ordered.times <= 0) desk.answers.splice(index, 1)
  const { reply, merge: laidOver, body } = ordered
  const replaced = (reply && !laidOver) || body !== undefined
  return {
    ...ordered,
    instead: replaced ? ((reply ?? {}) as unknown as Envelope) : undefined,
    change: (usual: Envelope | FileReply) => (reply && laidOver ? merge(usual, reply) : usual),
  }
}
