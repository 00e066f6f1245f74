import type { Stored } from '../documents/document-type.ts'
import { makeExceptions } from '../documents/exceptions.ts'
import { Refusal, type Row, Told } from '../protocol/http.ts'
import type { Context, Desk, OrderedTask, Part, Routes, Task } from './desk.ts'

/** Returns the exceptions that a test has prepared, if the document has lines. They are reported only once. */
function orderedExceptions(desk: Desk, details: readonly Row[], loads = false): Row | undefined {
  const ordered = desk.orderedExceptions
  if (!ordered || details.length === 0 || (loads && ordered.onSave)) return undefined
  desk.orderedExceptions = undefined
  return makeExceptions(ordered.kinds, details)
}

/** Does the work at once, or in the server task that a test has prepared. */
function perform({ desk }: Context, on: OrderedTask['on'], stored: Stored | undefined, work: () => Stored): Row {
  const ordered = desk.orderedTask(on)
  if (!ordered) {
    const { id, no } = work().voucher
    return { voucher: { id, no } }
  }
  const finish = () => {
    const done = work()
    const { documents } = desk
    const order = documents.shown(done)
    return documents.types[done.type]?.taskResult?.(order, done.details) ?? { order, details: done.details }
  }
  const taskId = desk.begin(ordered, finish, stored)
  if (stored) stored.taskId = taskId
  return { asyncTaskId: taskId }
}

/** Saves what the user has entered in an approved document before its next step. */
function entered({ documents }: Desk, step: string, { voucher = {}, details = [], voucherType }: Row): Told {
  const said = { voucher: voucher as Row, details: details as Row[] }
  const { id, no } = documents.enter(documents.find(said.voucher.id, voucherType), step, said).voucher
  return new Told('保存成功', { voucher: { id, no } })
}

/** Creates the endpoints that take a document one step further, such as "voucher/pickVouchers/:id/startPicking". */
export const stepRoutes = (address: string, ...steps: readonly string[]): Routes =>
  Object.fromEntries(
    steps.map(step => [
      `POST ${address}/:id/${step}`,
      ({ call, desk, user }: Context, id: string) => {
        const { documents } = desk
        return { voucher: documents.shown(documents.advance(documents.find(id, call.params.voucherType), step, user)) }
      },
    ]),
  )

/** The endpoints that all document types share. */
const documentRoutes: Routes = {
  'GET voucher/vouchers': ({ call, desk, user }) => desk.documents.page(call.params, user),

  'GET voucher/vouchers/optionData': ({ call, desk, user }) =>
    desk.documents.load(String(call.params.voucherType ?? ''), undefined, user).optionData,

  'GET voucher/vouchers/create': ({ call, desk, user }) =>
    desk.documents.load(String(call.params.voucherType ?? ''), undefined, user),

  'GET voucher/vouchers/:id/update': ({ call, desk, user }, id) => {
    const stored = desk.documents.find(id, call.params.voucherType)
    const exceptionDetails = orderedExceptions(desk, stored.details, true)
    return { ...desk.documents.load(stored.type, stored, user), ...(exceptionDetails && { exceptionDetails }) }
  },

  'POST voucher/vouchers/create': context => {
    const { desk, user, call } = context
    const {
      voucher = {},
      details = [],
      voucherType,
    } = call.params as { voucher?: Row; details?: Row[]; voucherType?: string }
    const type = String(voucherType ?? '')
    const existing = voucher.id ? desk.documents.find(voucher.id, type) : undefined
    const reply = perform(context, 'save', existing, () => desk.documents.save(type, voucher, details, user))
    const exceptionDetails = reply.asyncTaskId ? undefined : orderedExceptions(desk, details)
    return { ...reply, ...(exceptionDetails && { exceptionDetails }) }
  },

  'POST voucher/vouchers/:id/audit': (context, id) => {
    const { desk, user, call } = context
    const stored = desk.documents.find(id, call.params.voucherType)
    return perform(context, 'audit', stored, () => {
      desk.documents.audit(stored, user, call.params.status, call.params.refuseReason)
      return stored
    })
  },

  'POST voucher/vouchers/confirmSave': ({ call, desk }) => entered(desk, 'confirm', call.body as Row),
  'POST voucher/vouchers/:id/reAuditSave': ({ call, desk }) => entered(desk, 'reAudit', call.body as Row),
  ...stepRoutes('voucher/vouchers', 'confirm', 'reAudit'),

  'POST voucher/vouchers/:id/callback': ({ call, desk }, id) => {
    desk.documents.recall(desk.documents.find(id, call.params.voucherType))
    return null
  },

  'DELETE voucher/vouchers/:id': ({ call, desk }, id) => {
    desk.documents.remove(desk.documents.find(id, call.params.voucherType))
    return null
  },
}

/** Finishes a task and returns the result, which the last poll and all later ones receive. */
function finish(task: Task): Row {
  const { code, msg, isClose = false, withoutResult } = task
  try {
    const result = code === 2 ? task.finish() : {}
    return { code, msg, isClose, ...(withoutResult ? {} : result) }
  } catch (error) {
    if (error instanceof Refusal) return { code: -1, msg: error.message, isClose }
    throw error
  }
}

const taskRoutes: Routes = {
  'GET system/redisTask/fetchTaskProcess': ({ call, desk }) => {
    const task = desk.tasks.get(String(call.params.taskId))
    if (!task) return { code: 0, msg: '' }
    if (task.polls-- > 0) return { code: 1, msg: '正在处理' }
    if (!task.result) {
      if (task.document) task.document.taskId = undefined
      task.result = finish(task)
    }
    return task.result
  },
}

export const documents: Part = { routes: { ...documentRoutes, ...taskRoutes } }
