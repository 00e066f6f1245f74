import type { User } from '../company/users.ts'
import type { DocumentType, Stored } from '../documents/document-type.ts'
import { Documents } from '../documents/documents.ts'
import { type Call, type Row, Told } from '../protocol/http.ts'
import { newShelf } from '../protocol/kept.ts'

/** An answer that a test has ordered; see ../control.ts. */
export interface OrderedAnswer {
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

/** How the next save or audit shall run as a server task; see ../control.ts. */
export interface OrderedTask {
  on: 'save' | 'audit'
  polls: number
  code: number
  msg: string
  withoutResult?: boolean
  isClose?: boolean
}

export interface Task extends OrderedTask {
  /** The document that it works on, if it was saved before. */
  document: Stored | undefined
  /** Does the work and answers what it led to. */
  finish: () => Row
  result?: Row
}

/** Everything that one developer or one test can change; what only one function needs is on the shelf. */
export class Desk {
  readonly tokens = new Map<string, User>()
  readonly shelf = newShelf()
  readonly documents: Documents
  readonly tasks = new Map<string, Task>()
  readonly answers: OrderedAnswer[] = []
  readonly log: Row[] = []
  /** What every reply calls a success, where a test has ordered it. */
  success: number | undefined
  orderedTasks: OrderedTask[] = []
  orderedExceptions: { onSave: boolean; kinds: Record<string, number> } | undefined
  authCode = 620_517_380_042
  #lastId = 0

  constructor(
    readonly now: () => Date,
    types: Readonly<Record<string, DocumentType>>,
  ) {
    this.documents = new Documents(now, types)
  }

  newId = (prefix: string) => `${prefix}${++this.#lastId}`

  /** The server task that a test has ordered for the next save or audit. */
  orderedTask(on: OrderedTask['on']): OrderedTask | undefined {
    const at = this.orderedTasks.findIndex(task => task.on === on)
    return at < 0 ? undefined : this.orderedTasks.splice(at, 1)[0]
  }
  /** Begins a server task, and answers its id. */
  begin(ordered: OrderedTask, finish: Task['finish'], document?: Stored): string {
    const id = this.newId('task-')
    this.tasks.set(id, { ...ordered, document, finish })
    return id
  }
}

export interface Context {
  call: Call
  desk: Desk
  user: User
}

/** Answers the reply's content, or throws a Refusal. The parts are what stood for ":id" and the like in the path. */
export type Handler = (context: Context, ...parts: string[]) => unknown

/** Keys are a method and a path, such as "GET voucher/vouchers/:id/update". */
export type Routes = Record<string, Handler>

/** Addresses that call a success by another number than 2000. */
export const answering = (status: number, routes: Routes): Routes =>
  Object.fromEntries(
    Object.entries(routes).map(([route, handler]) => [
      route,
      (...given: Parameters<Handler>) => {
        const reply = handler(...given)
        const { message, content } = reply instanceof Told ? reply : new Told('操作成功', reply)
        return new Told(message, content, status)
      },
    ]),
  )

/** What a function brings to the office. */
export interface Part {
  /** Its document types; see documents/document-type.ts. */
  types?: Readonly<Record<string, DocumentType>>
  /** Its addresses, beside those that all documents share. */
  routes?: Routes
}
