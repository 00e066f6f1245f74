/**
 * Commands with which tests and developers prepare unusual replies. Their paths start with /management/__office/, and they send JSON. They
 * only affect requests with the same X-Office-Desk header, or without this header if the command has none.
 *
 * POST on          {method?, path, times? = 1, …}: changes the replies to the next requests whose path contains `path`. `times` is their
 *                  number. If `path` is written /like this/, it is a regular expression.
 *                    reply: {…}           sends this envelope, without handling the request
 *                    reply + merge: true  handles the request, and replaces these fields of the usual envelope, at any depth
 *                    httpStatus: number   sends another HTTP status
 *                    body: text           sends this text, such as HTML or "", without handling the request
 *                    delay: ms            waits before handling the request
 *                    drop: true           handles the request, then closes the connection
 *                    refuse: true         closes the connection without handling the request
 * POST task        {polls, code, msg, on: "save" | "audit", withoutResult?, isClose?}: runs the next save or approval as a background task.
 *                  The task is in progress for this number of polls, and ends with `code`. It only saves or approves if `code` is 2.
 * POST exceptions  {dels: 1, baseInfo: 2, …, onSave?}: the next save or load of a document reports that some of its products have changed.
 *                  The numbers are those of the products with each kind of change, such as `dels` (deleted). With `onSave`, only a save
 *                  reports them.
 * POST document    {voucherType, voucher, details, lines?}: adds a document and returns {id, no}. Names are filled in from ids, and a
 *                  line needs only {goodsItemId, count}. If `lines` is given, this number of lines is generated instead.
 * POST settings    {voucherType, settings}: changes settings of a document type. For the settings of product records, the type is "goods",
 *                  and most values are JSON strings, such as {goodsNo: '{"auto":1,"len":8}'}.
 * POST success     {status}: changes the status of all successful replies, for example to 200.
 * POST expire      ends all sessions. Requests with the old tokens get status 4010.
 * POST reset       deletes all changes, sessions and prepared replies.
 * GET  log         returns the requests so far: [{method, path, query, body, headers}].
 */

import { getHugeSupplierGoods } from './company/goods.ts'
import { createDocumentLine } from './company/stock.ts'
import type { Desk, PreparedReply, PreparedTask } from './desk/desk.ts'
import { type Call, type Envelope, type FileReply, RequestError, type Row } from './protocol/http.ts'

export function handleControlRequest({ method, path, params }: Call, desk: Desk): unknown {
  switch (`${method} ${path.slice('__office/'.length)}`) {
    case 'POST on':
      desk.preparedReplies.push({ times: 1, ...params } as PreparedReply)
      return null
    case 'POST task':
      desk.preparedTasks.push({ on: 'save', polls: 1, code: 2, msg: '', ...params } as PreparedTask)
      return null
    case 'POST exceptions': {
      const { onSave, ...kinds } = params
      desk.preparedExceptions = { onSave: Boolean(onSave), kinds: kinds as Record<string, number> }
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
      desk.successStatus = Number(params.status)
      return null
    case 'POST expire':
      desk.tokens.clear()
      return null
    case 'POST reset':
      return null
    case 'GET log':
      return desk.requestLog
    default:
      throw new RequestError(`没有这个控制命令：${method} ${path}`, 404)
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
  const newLines = lines
    ? getHugeSupplierGoods()
        .slice(0, lines)
        .map((one, i) => ({ ...one, count: (i % 9) + 1, price: one.purchasePrice }))
    : details
  const header = { state: 'NOAUDIT', operatorName: '林晓燕', ...voucher }
  const { id, voucher: stored } = desk.documents.addDocument(
    voucherType,
    header,
    newLines.map(line => createDocumentLine(line, header)),
  )
  return { id, no: stored.no }
}

const isObject = (value: unknown): value is Row => typeof value === 'object' && value !== null && !Array.isArray(value)

function mergeDeep(original: unknown, changes: unknown): unknown {
  if (!isObject(original) || !isObject(changes)) return changes
  const merged = { ...original }
  for (const [key, value] of Object.entries(changes)) merged[key] = mergeDeep(original[key], value)
  return merged
}

function matchesRequest({ method, path }: PreparedReply, call: Call): boolean {
  if (method && method !== call.method) return false
  const pattern = /^\/(.+)\/$/.exec(path)?.[1]
  return pattern ? new RegExp(pattern).test(call.path) : call.path.includes(path)
}

/** Returns the prepared reply for a request, if there is one. Deletes it after its last use. */
export function takePreparedReply(desk: Desk, call: Call) {
  const index = desk.preparedReplies.findIndex(one => matchesRequest(one, call))
  const prepared = desk.preparedReplies[index]
  if (!prepared) return undefined
  if (--prepared.times <= 0) desk.preparedReplies.splice(index, 1)
  const { reply, merge: isMerged, body } = prepared
  const isReplaced = (reply && !isMerged) || body !== undefined
  return {
    ...prepared,
    replacement: isReplaced ? ((reply ?? {}) as unknown as Envelope) : undefined,
    applyChanges: (usualReply: Envelope | FileReply) => (reply && isMerged ? mergeDeep(usualReply, reply) : usualReply),
  }
}
