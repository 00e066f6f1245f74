import { Behaviour } from '@/common/behaviour'
import { $http, type Parameters, type ResponseEnvelope, reading, settled } from '@/common/http'
import type { FormRow } from '@/forms/form-row'
import { ServerTask } from '@/forms/server-task'
import { ask } from '@/platform/dialogs'
import { back, type Screen } from '@/platform/navigation'
import { masked, toast } from '@/platform/overlay'

/** What the server sends for a record's form: the record, or the defaults of a new one. */
export interface RecordReply<Form> {
  formData?: Form
  optionData?: Record<string, unknown>
  settings?: Record<string, unknown>
}

export interface FormSection<Page> {
  title?: string
  /** What stands behind the title. */
  note?: string
  rows: readonly FormRow<Page>[]
  /** What stands beneath the rows. */
  foot?: string
}

/** One view of a form: rows, or the slot of its name, which draws itself. */
export interface FormTab<Page> {
  text: string
  sections?: readonly FormSection<Page>[]
}

/** Why a record can't be saved, and the field to mend. */
export type Refusal = readonly [message: string, field?: string]

/**
 * A record of master data in its form: loaded, changed field by field, checked, sent as a whole, and left. Whatever the
 * server sent with it and the form doesn't show goes back as it came.
 */
export abstract class RecordEdit<Form extends object> extends Behaviour {
  /** The records' address; a new one is made at "create", a stored one changed at its id and "update". */
  protected abstract readonly path: string

  /** The views of the form; a form of one view shows no bar for them. */
  abstract readonly tabs: readonly FormTab<never>[]
  /** The view shown. */
  tabIndex = 0
  /** The field that the user is led to. */
  pointed = ''

  form = {} as Form
  loading: 'running' | 'done' | 'failed' = 'running'
  /** The server has refused to show the record: it may be gone. */
  refused = false
  /** The user has entered something that no save has taken yet. */
  unsaved = false
  /** The server still works on the save: nothing more can be changed or sent. */
  task: ServerTask | undefined
  /** Whether a new record was stored is not known. */
  unconfirmed = false
  private saving = false
  protected left = false

  /** The stored record's id; empty for a new one. */
  selectId: string
  /** Opened to view only. */
  readonly show: boolean
  /** The address at which the list opens the form again with what was left unsaved, where that isn't its path alone. */
  readonly keptAt: string | undefined

  constructor(screen: Pick<Screen, 'query' | 'onLeave'>) {
    super()
    this.selectId = screen.query.id ?? ''
    this.show = Boolean(screen.query.show || screen.query.isEdit)
    screen.onLeave.add(() => {
      this.left = true
    })
  }

  get isNew(): boolean {
    return this.selectId === ''
  }
  get readonly(): boolean {
    return this.show || this.loading !== 'done' || this.task !== undefined
  }
  protected get address(): string {
    return this.isNew ? `${this.path}/create` : `${this.path}/${encodeURIComponent(this.selectId)}/update`
  }

  /** Asks for the record. */
  protected load(): Promise<ResponseEnvelope<RecordReply<Form>>> {
    return $http.get(this.address)
  }

  async getData(): Promise<void> {
    this.loading = 'running'
    const reply = await reading('加载中', () => this.load())
    const content = reply?.status === 2000 ? reply.content : undefined
    // a new record may come with nothing to begin from
    const formData = content?.formData ?? (this.isNew ? ({} as Form) : undefined)
    if (content && formData) {
      this.take({ ...content, formData })
      this.loading = 'done'
      return
    }
    this.refused = reply?.status !== undefined && reply.status !== 2000
    this.loading = 'failed'
    if (reply) toast((reply.status !== 2000 && reply.message) || '加载失败')
  }

  /** Fills the form from what has been loaded. */
  protected abstract take(content: RecordReply<Form>): void

  /** Shows what was entered in a record that can't be opened any more, to be read only. */
  showKept(form: Partial<Form>, own: Record<string, unknown>): void {
    this.take({ formData: form as Form })
    Object.assign(this.form, form)
    Object.assign(this, own, { show: true, loading: 'done' })
  }

  /** What the user enters besides the form, by the names of the page's fields. */
  get own(): Record<string, unknown> {
    return {}
  }

  set(fields: Partial<Form>): void {
    Object.assign(this.form, fields)
    this.unsaved = true
  }

  /** Takes what was entered in a row. */
  enter(row: FormRow<this>, value: unknown): void {
    if (row.write) row.write(this, value)
    else this.set({ [row.field]: value } as Partial<Form>)
  }

  /** Lets the user choose a row's value. */
  async selectDkRow(row: FormRow<this>): Promise<void> {
    const chosen = this.readonly ? undefined : await row.pick?.(this)
    if (chosen) this.set(chosen as Partial<Form>)
  }

  // ---- saving ----

  /** What keeps the record from being saved. */
  protected refusal(): Refusal | undefined {
    return undefined
  }
  /** Says what is wrong, and shows the field to mend wherever it is. */
  protected refuse([message, field]: Refusal): void {
    toast(message, 3000)
    const at = this.tabs.findIndex(({ sections = [] }) =>
      sections.some(({ rows }) => rows.some(row => row.field === field)),
    )
    if (at >= 0) Object.assign(this, { tabIndex: at, pointed: field })
  }
  /** Questions about a record that may be saved. */
  protected async agrees(): Promise<boolean> {
    return true
  }
  /** What is sent. */
  protected body(): Parameters {
    return { ...(this.form as Parameters) }
  }
  protected send(body: Parameters): Promise<ResponseEnvelope> {
    return this.isNew ? $http.postJSON(this.address, body) : $http.putJSON(this.address, body)
  }

  async saveGoods(): Promise<void> {
    this.task?.show()
    if (this.saving || this.readonly) return
    this.saving = true
    try {
      const refusal = this.refusal()
      if (refusal) this.refuse(refusal)
      else if (await this.agrees()) await this.confirmSave()
    } finally {
      this.saving = false
    }
  }

  /** Sends the record. What was entered stays on the screen until the server has taken it. */
  protected async confirmSave(): Promise<void> {
    const again = '上次保存没有收到结果，可能已经生成。是否再次保存?'
    if (this.unconfirmed && !(await ask(again))) return
    const before = this.unconfirmed
    // until the answer has come the server may hold the record, whatever becomes of the app
    this.unconfirmed = this.isNew
    const reply = await settled(masked('加载中...', () => this.send(this.body())))
    // a refusal too can have the status of an answer that has come
    const taken = reply?.success ?? reply?.status === 2000
    if (taken) this.unconfirmed = false
    else if (reply?.status !== undefined) this.unconfirmed = before
    if (this.left) return
    if (taken) await this.accepted(reply!)
    else if (reply) toast(reply.message || '保存失败', 3000)
  }

  /** The server has taken the record. */
  protected async accepted(_reply: ResponseEnvelope): Promise<void> {
    toast('保存成功', 3000)
    this.leave()
  }

  /** Waits for the task in which the server carries a save out, and leaves once that is done. */
  protected async follow(taskId: unknown, done?: string): Promise<void> {
    // until the outcome is known the server may hold the record, whatever becomes of the app
    this.unconfirmed = this.isNew
    this.task = new ServerTask(String(taskId))
    const { code, msg, isClose } = (await this.task.outcome(() => !this.left)) ?? {}
    if (this.left) return
    this.task = undefined
    if (code === 2 || code === -1) this.unconfirmed = false
    if (code === 2) toast(done ?? (msg || '保存成功'))
    if (code === 2 || isClose) this.leave()
  }

  // ---- leaving ----

  protected leave(): void {
    this.unsaved = false
    back()
  }

  /** Leaves what was entered where it is kept. */
  protected putAside(): void {
    back()
  }

  async goBack(): Promise<void> {
    // whoever is to look whether his save arrived finds what he entered again
    if (this.unsaved && (this.unconfirmed || this.task)) this.putAside()
    else if (!this.unsaved || this.show || (await ask('是否确认返回?若没有保存则数据会被清空'))) this.leave()
  }
}
