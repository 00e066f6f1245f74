import type { StoredDocument } from '../documents/document-type.ts'
import { createExceptions } from '../documents/exceptions.ts'
import { RequestError, type Row, SuccessReply } from '../protocol/http.ts'
import type { Desk, PreparedTask, RequestContext, Routes, ServerPart, Task } from './desk.ts'

/** Returns the product exceptions that a test has prepared, if the document has lines. They are only returned once. */
function takePreparedExceptions(desk: Desk, details: readonly Row[], isLoad = false): Row | undefined {
  const prepared = desk.preparedExceptions
  if (!prepared || details.length === 0 || (isLoad && prepared.onSave)) return undefined
  desk.preparedExceptions = undefined
  return createExceptions(prepared.kinds, details)
}

/** Saves or approves a document by calling `changeDocument`: at once, or in a background task if a test has prepared one. */
function runOrStartTask(
  { desk }: RequestContext,
  action: PreparedTask['on'],
  stored: StoredDocument | undefined,
  changeDocument: () => StoredDocument,
): Row {
  const preparedTask = desk.takePreparedTask(action)
  if (!preparedTask) {
    const { id, no } = changeDocument().voucher
    return { voucher: { id, no } }
  }
  const finish = () => {
    const changedDocument = changeDocument()
    const { documents } = desk
    const order = documents.toReplyHeader(changedDocument)
    return (
      documents.types[changedDocument.type]?.getTaskResult?.(order, changedDocument.details) ?? {
        order,
        details: changedDocument.details,
      }
    )
  }
  const taskId = desk.startTask(preparedTask, finish, stored)
  if (stored) stored.taskId = taskId
  return { asyncTaskId: taskId }
}

/** Saves the values that a user has entered for the next step of an approved document, such as the accepted quantities. */
function saveStepValues(
  { documents }: Desk,
  step: string,
  { voucher = {}, details = [], voucherType }: Row,
): SuccessReply {
  const enteredValues = { voucher: voucher as Row, details: details as Row[] }
  const { id, no } = documents.saveStepValues(
    documents.getDocument(enteredValues.voucher.id, voucherType),
    step,
    enteredValues,
  ).voucher
  return new SuccessReply('保存成功', { voucher: { id, no } })
}

/** Creates the endpoints for steps that follow an approval, such as "voucher/pickVouchers/:id/startPicking". */
export const createStepRoutes = (address: string, ...steps: readonly string[]): Routes =>
  Object.fromEntries(
    steps.map(step => [
      `POST ${address}/:id/${step}`,
      ({ call, desk, user }: RequestContext, id: string) => {
        const { documents } = desk
        return {
          voucher: documents.toReplyHeader(
            documents.completeStep(documents.getDocument(id, call.params.voucherType), step, user),
          ),
        }
      },
    ]),
  )

/** The endpoints that all document types share. */
const documentRoutes: Routes = {
  'GET voucher/vouchers': ({ call, desk, user }) => desk.documents.getPage(call.params, user),

  'GET voucher/vouchers/optionData': ({ call, desk, user }) =>
    desk.documents.getEditorContent(String(call.params.voucherType ?? ''), undefined, user).optionData,

  'GET voucher/vouchers/create': ({ call, desk, user }) =>
    desk.documents.getEditorContent(String(call.params.voucherType ?? ''), undefined, user),

  'GET voucher/vouchers/:id/update': ({ call, desk, user }, id) => {
    const stored = desk.documents.getDocument(id, call.params.voucherType)
    const exceptionDetails = takePreparedExceptions(desk, stored.details, true)
    return {
      ...desk.documents.getEditorContent(stored.type, stored, user),
      ...(exceptionDetails && { exceptionDetails }),
    }
  },

  'POST voucher/vouchers/create': context => {
    const { desk, user, call } = context
    const {
      voucher = {},
      details = [],
      voucherType,
    } = call.params as { voucher?: Row; details?: Row[]; voucherType?: string }
    const type = String(voucherType ?? '')
    const existing = voucher.id ? desk.documents.getDocument(voucher.id, type) : undefined
    const reply = runOrStartTask(context, 'save', existing, () =>
      desk.documents.saveDocument(type, voucher, details, user),
    )
    const exceptionDetails = reply.asyncTaskId ? undefined : takePreparedExceptions(desk, details)
    return { ...reply, ...(exceptionDetails && { exceptionDetails }) }
  },

  'POST voucher/vouchers/:id/audit': (context, id) => {
    const { desk, user, call } = context
    const stored = desk.documents.getDocument(id, call.params.voucherType)
    return runOrStartTask(context, 'audit', stored, () => {
      desk.documents.approveOrReject(stored, user, call.params.status, call.params.refuseReason)
      return stored
    })
  },

  'POST voucher/vouchers/confirmSave': ({ call, desk }) => saveStepValues(desk, 'confirm', call.body as Row),
  'POST voucher/vouchers/:id/reAuditSave': ({ call, desk }) => saveStepValues(desk, 'reAudit', call.body as Row),
  ...createStepRoutes('voucher/vouchers', 'confirm', 'reAudit'),

  'POST voucher/vouchers/:id/callback': ({ call, desk }, id) => {
    desk.documents.recallDocument(desk.documents.getDocument(id, call.params.voucherType))
    return null
  },

  'DELETE voucher/vouchers/:id': ({ call, desk }, id) => {
    desk.documents.deleteDocument(desk.documents.getDocument(id, call.params.voucherType))
    return null
  },
}

/** Finishes a task. Returns the content of the last reply, which later polls receive as well. */
function finishTask(task: Task): Row {
  const { code, msg, isClose = false, withoutResult } = task
  try {
    const result = code === 2 ? task.finish() : {}
    return { code, msg, isClose, ...(withoutResult ? {} : result) }
  } catch (error) {
    if (error instanceof RequestError) return { code: -1, msg: error.message, isClose }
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
      task.result = finishTask(task)
    }
    return task.result
  },
}

export const documents: ServerPart = { routes: { ...documentRoutes, ...taskRoutes } }
