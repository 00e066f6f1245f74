import { toRaw } from 'vue'
import {
  $http,
  contentOf,
  isDone,
  isRefused,
  type Parameters,
  type ResponseEnvelope,
  reading,
  tellFailure,
} from '@/common/http'
import { valueKey } from '@/common/values'
import { askToGoOn, Edit } from '@/forms/edit'
import { type FormRow, isHeld, lacking, rowFor } from '@/forms/form-row'
import { CHANGED, isOvertaken, type Said, saidBy } from '@/forms/said'
import { ask } from '@/platform/dialogs'
import { back, type Screen } from '@/platform/navigation'
import { toast, toastFailure, toastSuccess } from '@/platform/overlay'
import { isSet } from '@/rules/amounts'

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
  /** What of the form is filled in there without a row. */
  fields?: readonly string[]
}

/** Why a record can't be saved, and the field to mend, or the view that it is mended in. */
export type Refusal = readonly [message: string, field?: string]

/** What others have made since of what the user has judged. */
export interface Since {
  /** Whether he is asked about it. */
  asks?: boolean
  /** Takes it over; what he has changed himself stays. */
  take?: () => void
}

/**
 * A record of master data in its form: loaded, changed field by field, checked, sent as a whole, and left. Whatever the
 * server sent with it and the form doesn't show goes back as it came.
 */
export abstract class RecordEdit<Form extends object> extends Edit {
  /** The records' address; a new one is made at "create", a stored one changed at its id and "update". */
  protected abstract readonly path: string

  /** The views of the form; a form of one view shows no bar for them. */
  abstract readonly tabs: readonly FormTab<never>[]
  /** The view shown. */
  tabIndex = 0

  form = {} as Form
  /** Fields that the form has filled by itself: leaving one of them counts as typing it. */
  readonly given = new Set<string>()
  /** The fields whose secrets are to be typed again: work that is taken up comes without them. */
  forgotten: readonly string[] = []

  constructor(screen: Pick<Screen, 'query' | 'onLeave'>) {
    super(screen)
    if (screen.query.isEdit) this.show = true
  }

  get isNew(): boolean {
    return this.selectId === ''
  }
  get rows(): readonly FormRow<never>[] {
    return this.tabs.flatMap(({ sections = [] }) => sections.flatMap(({ rows }) => rows))
  }
  protected get address(): string {
    return this.isNew ? `${this.path}/create` : `${this.path}/${encodeURIComponent(this.selectId)}/update`
  }

  /** Asks for the record. */
  protected load(): Promise<ResponseEnvelope<RecordReply<Form>>> {
    return $http.get(this.address)
  }

  async getData(): Promise<void> {
    const content = await this.arrival(
      () => this.load(),
      // a new record may come with nothing to begin from
      ({ formData }) => this.isNew || Boolean(formData),
    )
    if (!content) return
    this.take({ ...content, formData: content.formData ?? ({} as Form) })
    // what a new one begins with has been typed by nobody
    if (this.isNew) for (const [field, value] of Object.entries(this.form)) if (isSet(value)) this.given.add(field)
    this.begin()
  }
  /** The form says what the server does: from now on it is the user's. */
  protected begin(): void {
    this.known = [this.said]
    this.choices = []
    this.loading = 'done'
  }

  /**
   * Fills the form from what has been loaded. Of a stored record it assigns the page's fields anew and does nothing else: the
   * look-up before a save first fills a form that nobody sees, and then perhaps this one once more.
   */
  protected abstract take(content: RecordReply<Form>): void

  /** Shows what was entered in a record that can't be opened any more, to be read only. */
  showKept(form: Partial<Form>, own: Record<string, unknown>): void {
    this.take({ formData: form as Form })
    Object.assign(this.form, form)
    Object.assign(this, own, { show: true, loading: 'done' })
  }

  /**
   * What the user enters besides the form, by the names of the page's fields. Unsaved work lies on the device under these
   * names: an update that renames one loses what was entered there.
   */
  get own(): Record<string, unknown> {
    return {}
  }

  /** What the form says, be it entered or loaded: by this it is known what has changed. */
  protected get compared(): object {
    return { ...this.form, ...this.own }
  }
  get said(): Said {
    return saidBy(this.compared)
  }
  /** Fields in which others say why they did something, such as reject the record: a save would take that away unread. */
  readonly reasons: readonly string[] = []
  /** Those of them that say something `now`. */
  reasonsIn(now: Said): string[] {
    return this.reasons.filter(field => now[field])
  }
  /** What the server may say without anybody else's doing: the record as it was loaded, then what it was told since. */
  known: readonly Said[] = []
  /** The fields that were set together: a choice of the user's, and what follows from it. */
  private choices: readonly (readonly string[])[] = []

  /** What the user has changed, with all that follows from it, be it as it was before. The rest of a record is the server's. */
  get changed(): { form: Partial<Form>; own: Record<string, unknown> } {
    const { said, known } = this
    // put back to what it was, nothing is changed
    const others = Object.keys(said).filter(field => known.some(one => said[field] !== one[field]))
    const follow = this.choices.filter(choice => choice.some(field => others.includes(field)))
    const fields = [...others, ...follow.flat()]
    const his = (all: object) => Object.fromEntries(Object.entries(all).filter(([field]) => fields.includes(field)))
    return { form: his(this.form) as Partial<Form>, own: his(this.own) }
  }

  set(fields: Partial<Form>): void {
    Object.assign(this.form, fields)
    const set = Object.keys(fields)
    if (set.length > 1) this.choices = [...this.choices, set]
    this.forgotten = this.forgotten.filter(field => !(field in fields))
    this.unsaved = true
  }

  /** The row that is being typed into, and what it said before: what follows on its value comes once it is left. */
  typing = ''
  typedOver = ''
  /** Takes what was entered in a row. */
  enter(row: FormRow<this>, value: unknown): void {
    if (this.typing !== row.field) {
      const shown = row.value ? row.value(this) : this.form[row.field as keyof Form]
      this.typedOver = row.type === 'secret' ? '' : valueKey(shown)
    }
    this.typing = row.field
    if (row.write) row.write(this, value)
    else this.set({ [row.field]: value } as Partial<Form>)
  }

  /** Lets the user choose a row's value. */
  async selectDkRow(row: FormRow<this>): Promise<void> {
    const chosen = (this.readonly ? undefined : await row.pick?.(this)) as Partial<Form> | undefined
    const fields = isHeld(row, this.form, chosen) ? lacking(this.form, chosen) : chosen
    if (fields) this.set(fields)
  }

  // ---- saving ----

  /** What keeps the record from being saved. */
  protected refusal(): Refusal | undefined {
    return undefined
  }
  /** Says what is wrong, and leads to the field to mend. */
  protected refuse([message, field]: Refusal): void {
    toast(message, 3000)
    if (field) this.lead(field)
  }
  /** Shows a field, wherever it is. */
  lead(field: string): void {
    const at = this.tabs.findIndex(
      ({ text, sections = [] }) => text === field || sections.some(({ rows }) => rows.some(row => row.field === field)),
    )
    if (at < 0) return
    this.tabIndex = at
    this.pointed = field
  }
  private get missingSecret(): FormRow<never> | undefined {
    return this.rows.find(({ field }) => this.forgotten.includes(field))
  }
  /** Asks for a secret that was typed and not kept. */
  askAgain(): void {
    const row = this.missingSecret
    if (row) this.refuse([`请重新输入${row.label}`, row.field])
  }
  /** Without it a record goes out only when the user says so. */
  private async hasSecrets(): Promise<boolean> {
    const row = this.missingSecret
    if (!row || (await ask(`${row.label}尚未重新输入，是否继续保存?`))) return true
    this.askAgain()
    return false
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

  /** Saves the record, whatever it is: a goods, a category, a member card. */
  async saveGoods(): Promise<void> {
    if (this.show) return
    await this.submit(async () => {
      const refusal = this.refusal()
      if (refusal) this.refuse(refusal)
      else if ((await this.hasSecrets()) && (await this.agrees())) await this.confirmSave()
    })
  }

  /** What is shown while it is sent. */
  protected readonly sendingText: string = '加载中...'

  /** Which of these users fill in, as the form stands. The others may change by themselves, or by documents. */
  protected filledIn(fields: readonly string[]): string[] {
    const open = this.rows.filter(({ enabled }) => enabled?.(this as never) ?? true)
    const besides = this.tabs.flatMap(tab => tab.fields ?? []).concat(Object.keys(this.own))
    // a row may show a part of its field only
    const rows = [...open.map(({ field }) => field.split('.')[0]!), ...besides].map(field => ({ field }))
    return fields.filter(field => rowFor(rows, field))
  }
  /** Looks at what is on the server of what this form began with; nothing comes once the user has been told why not. */
  protected async look(): Promise<Since | undefined> {
    if (this.isNew) return {}
    // a form that stands on this one takes the record as it is now: what a form makes of a record is then no difference
    const other = Object.create(toRaw(this)) as this
    const reply = await reading('加载中', () => other.load())
    const content = contentOf(reply)
    if (!content?.formData) {
      if (!this.left) tellFailure(reply, '保存失败', 3000)
      return undefined
    }
    other.take(content)
    const now = other.said
    const fields = Object.keys({ ...this.said, ...now })
    const known = [...this.known, this.said]
    if (!isOvertaken(fields, now, known)) return {}
    const take = () => {
      const { form, own } = this.changed
      this.take(content)
      Object.assign(this.form, form)
      Object.assign(this, own)
      this.known = [now]
    }
    return { asks: isOvertaken([...this.filledIn(fields), ...this.reasonsIn(now)], now, known), take }
  }
  /**
   * Nobody writes over what he hasn't seen. What goes out is the record as it is by now, with what this user has changed laid
   * over it.
   */
  private async lookFirst(): Promise<boolean> {
    const since = await this.look()
    if (!since || this.left) return false
    this.seenAt = Date.now()
    if (since.asks && !(await askToGoOn(CHANGED))) {
      // a session that has ended took the question with it
      if (!this.left) this.putAside()
      return false
    }
    since.take?.()
    return !this.isStale() || this.lookFirst()
  }

  /** Sends the record. What was entered stays on the screen until the server has taken it. */
  protected async confirmSave(): Promise<void> {
    if (!(await this.lookFirst()) || !(await this.mayGoAgain())) return
    // also that question may have stood open for minutes
    if (this.isStale() && !(await this.lookFirst())) return
    const reply = await this.sent(this.sendingText, () => this.send(this.body()))
    const done = isDone(reply)
    // without an answer the server may have taken it all the same
    if (!isRefused(reply)) this.known = [...this.known, this.said]
    if (done) this.unconfirmed = false
    if (this.left) return
    if (reply && done) await this.accepted(reply)
    else if (isRefused(reply)) tellFailure(reply, '保存失败', 3000)
    // a second one is worse than a second save
    else if (this.isNew) toastFailure(this.unanswered, 3000)
    else if (reply) toastFailure('保存没有收到结果', 3000)
  }

  /** The server has taken the record. */
  protected async accepted(_reply: ResponseEnvelope): Promise<void> {
    toastSuccess('保存成功', 3000)
    this.leave()
  }

  /** Waits for the task in which the server carries a save out, and leaves once that is done. */
  protected async follow(taskId: unknown, done?: string): Promise<void> {
    // until the outcome is known the server may hold the record, whatever becomes of the app
    this.unconfirmed = this.isNew
    const { code, msg, isClose } = (await this.outcome(String(taskId))) ?? {}
    if (this.left) return
    if (code === 2 || code === -1) this.unconfirmed = false
    if (code === 2) toastSuccess(done ?? (msg || '保存成功'))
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
    if (!(await this.mayLeave())) return
    if (this.unsaved) this.putAside()
    else this.leave()
  }
}
