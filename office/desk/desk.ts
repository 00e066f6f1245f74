import type { User } from '../company/users.ts'
import type { DocumentType, StoredDocument } from '../documents/document-type.ts'
import { Documents } from '../documents/documents.ts'
import { createFeatureStates } from '../protocol/desk-state.ts'
import { type Call, type Row, SuccessReply } from '../protocol/http.ts'

/** A reply that a test has prepared; see ../control.ts. */
export interface PreparedReply {
  method?: string
  path: string
  times: number
  reply?: Row
  merge?: boolean
  httpStatus?: number
  body?: string
  delay?: number
  drop?: boolean
  refuse?: boolean
}

/** A background task that a test has prepared for the next save or approval; see ../control.ts. */
export interface PreparedTask {
  on: 'save' | 'audit'
  polls: number
  code: number
  msg: string
  withoutResult?: boolean
  isClose?: boolean
}

export interface Task extends PreparedTask {
  /** The document that the task changes. Undefined if the task creates one. */
  document: StoredDocument | undefined
  /** Carries out the save or approval, and returns the content of the last reply. */
  finish: () => Row
  result?: Row
}

/**
 * All data of one developer or one test, separate from that of others. `featureStates` contains the data that only one feature needs; see
 * ../protocol/desk-state.ts.
 */
export class Desk {
  readonly tokens = new Map<string, User>()
  readonly featureStates = createFeatureStates()
  readonly documents: Documents
  readonly tasks = new Map<string, Task>()
  readonly preparedReplies: PreparedReply[] = []
  readonly requestLog: Row[] = []
  /** The status of all successful replies, if a test has changed it. */
  successStatus: number | undefined
  preparedTasks: PreparedTask[] = []
  preparedExceptions: { onSave: boolean; kinds: Record<string, number> } | undefined
  authCode = 620_517_380_042
  #lastId = 0

  constructor(
    readonly now: () => Date,
    types: Readonly<Record<string, DocumentType>>,
  ) {
    this.documents = new Documents(now, types)
  }

  createId = (prefix: string) => `${prefix}${++this.#lastId}`

  /**
   * Returns the background task that a test has prepared for the next save or approval, if there is one. Each task is only returned once.
   */
  takePreparedTask(action: PreparedTask['on']): PreparedTask | undefined {
    const at = this.preparedTasks.findIndex(task => task.on === action)
    return at < 0 ? undefined : this.preparedTasks.splice(at, 1)[0]
  }
  /** Starts a background task and returns its id. */
  startTask(preparedTask: PreparedTask, finish: Task['finish'], document?: StoredDocument): string {
    const id = this.createId('task-')
    this.tasks.set(id, { ...preparedTask, document, finish })
    return id
  }
}

export interface RequestContext {
  call: Call
  desk: Desk
  user: User
}

/**
 * Handles a request. Returns the content of the reply, or throws a `RequestError`. `parts` contains the values of path parameters such as
 * ":id".
 */
export type Handler = (context: RequestContext, ...parts: string[]) => unknown

/** Handlers by method and path, such as "GET voucher/vouchers/:id/update". */
export type Routes = Record<string, Handler>

/** Changes the status that these endpoints send for success. Some real endpoints use 200 instead of the usual 2000. */
export const withSuccessStatus = (status: number, routes: Routes): Routes =>
  Object.fromEntries(
    Object.entries(routes).map(([route, handler]) => [
      route,
      (...args: Parameters<Handler>) => {
        const reply = handler(...args)
        const { message, content } = reply instanceof SuccessReply ? reply : new SuccessReply('操作成功', reply)
        return new SuccessReply(message, content, status)
      },
    ]),
  )

/** A part of the server: the document types and endpoints for one feature of the app, or for a few related ones. */
export interface ServerPart {
  /** Document types, with their properties. */
  types?: Readonly<Record<string, DocumentType>>
  /** Endpoints by method and path. documents.ts contains those that all document types share. */
  routes?: Routes
}
