import { $http, by200, isDone, isRefused, type Parameters, reading, sending, tellFailure } from '@/common/http'
import { sameId } from '@/common/ids'
import type { Numeric } from '@/common/number-format'
import { askToGoOn, Edit } from '@/forms/edit'
import type { FormRow } from '@/forms/form-row'
import { CHANGED, isOvertaken, saidBy } from '@/forms/said'
import { ask } from '@/platform/dialogs'
import type { Screen } from '@/platform/navigation'
import { toast, toastFailure, toastSuccess } from '@/platform/overlay'
import { fetchPayTypes, lookUp, type MemberCard, type PayType } from '../member-card'
import { markAnswered, markUnanswered, unansweredSince } from '../unanswered'

/** What is entered in the dialogs. A figure stays the text that was typed: "0" is one, an empty text none. */
export interface Fields {
  /** Puts on; false takes off. */
  increaseOrReduceFlag?: boolean
  merchantId?: string
  merchantName?: string
  payNo?: string
  payName?: string
  amount?: string
  giftAmount?: string
  giftPoint?: string
  /** What is given on top can't be changed. */
  isEditZero?: boolean
  remark?: string
  password?: string
  inSn?: string
  /** The card found for `inSn`. */
  inCard?: MemberCard
  inAmount?: string
  buyNum?: string
  /** The member's points at the chosen store, where they are known. */
  curPoint?: Numeric
  oldPassword?: string
  newPassword?: string
  confirmPassword?: string
  phone?: string
  name?: string
  gender?: string
  birthday?: string
  deposit?: string
  payAmount?: string
  /** What was typed is for another balance than the card has by now. */
  isOutdated?: boolean
}

/** Why something can't be sent, and the field to mend. */
type Refusal = readonly [message: string, field: string]

/** One thing that is done with a card: what is entered, checked and sent for it. */
export interface Operation {
  /** What it is called among the others, and in its dialog. */
  entry: string
  title: string
  icon: string
  /** The permission's action. */
  code: string
  shown?: (card: MemberCard) => boolean
  /** What its fields begin with. */
  fields?: (card: MemberCard) => Fields
  /** It replaces or ends what the server holds: it begins with what that is now, which is looked at again before it goes. */
  replaces?: boolean
  /** What it takes up again for the same card. A store and a way to pay, which are chosen, hold for other cards too. */
  keeps?: readonly (keyof Fields)[]
  /** What it needs before it opens, which false prevents, or once it has. */
  before?: (page: CardOperation) => Promise<boolean>
  opened?: (page: CardOperation) => unknown
  rows: (form: Fields) => readonly FormRow<CardOperation, Fields>[]
  check?: (form: Fields) => Refusal | undefined
  path: string
  json?: boolean
  body: (form: Fields, card: MemberCard) => Parameters
  /** What it changes on the card each time that it is sent. Where there is nothing, sending it again does no harm. */
  books?: (card: MemberCard) => readonly string[]
  /** What becomes of its fields where that has changed since the user read it. */
  anew?: Fields
  /** What is said when it is done, where that isn't the server's message; empty for nothing. */
  done?: (form: Fields) => string | undefined
}

const UNKNOWN = '保存没有收到结果，可能已经完成'

/**
 * An operation in its dialog. It belongs to the card that it was opened for. What it books is booked once: only an answer
 * of the server's own ends it, and without one the card is loaded anew, and the user asked, before anything is sent again.
 */
export class CardOperation extends Edit {
  form: Fields
  payTypes: readonly PayType[] = []
  /** When it was sent before and never answered. */
  private since = ''

  constructor(
    readonly operation: Operation,
    public card: MemberCard,
    /** Loads the card anew; nothing when it doesn't come. */
    private readonly reload: () => Promise<MemberCard | undefined>,
    { onLeave }: Pick<Screen, 'onLeave'>,
    kept: Fields = {},
  ) {
    super({ query: {}, onLeave })
    this.loading = 'done'
    this.form = { ...operation.fields?.(card), ...kept }
  }

  private get key(): string {
    return `${this.card.id}/${this.operation.entry}`
  }

  /** Takes what the user has entered. */
  set(fields: Fields): void {
    Object.assign(this.form, fields)
    this.unsaved = true
  }
  enter({ field, write }: FormRow<CardOperation, Fields>, value: unknown): void {
    if (write) write(this, value)
    else this.set({ [field]: value })
  }
  async selectDkRow(row: FormRow<CardOperation, Fields>): Promise<void> {
    const chosen = await row.pick?.(this)
    if (chosen) this.set(chosen)
  }

  async loadPayTypes(): Promise<boolean> {
    const types = await reading('加载中', fetchPayTypes)
    this.payTypes = types ?? []
    return types !== undefined
  }

  /** Reads how many points the member has at the chosen store. */
  async loadPoints(): Promise<void> {
    const { merchantId } = this.form
    const { id: cardId, memberId } = this.card
    this.form.curPoint = undefined
    const query = { merchantId, cardId, memberId }
    const reply = await reading('加载中', () =>
      lookUp<{ curPoint?: Numeric }>('member/member/merchantRechargeInit', query),
    )
    if (sameId(merchantId, this.form.merchantId)) this.form.curPoint = reply?.content?.curPoint
  }

  /** Sends it. True once the server has carried it out. */
  async confirm(): Promise<boolean> {
    let done = false
    await this.submit(async () => {
      if (this.isComplete() && (await this.mayGo())) done = await this.carryOut()
    })
    return done
  }
  /** Otherwise the user is told what is missing, and led there. */
  private isComplete(): boolean {
    const refusal = this.operation.check?.(this.form)
    if (!refusal) return true
    toast(refusal[0])
    this.pointed = refusal[1]
    return false
  }

  /** Whether it is to be sent, although an earlier one may have been carried out. */
  private async mayGo(): Promise<boolean> {
    const { books, replaces, fields } = this.operation
    if (!books) return !replaces || !fields || this.keepsOthers(fields)
    this.since = await unansweredSince(this.key)
    if (this.since && !(await this.goesAgain(books))) return false
    // also that question may have stood open for minutes
    const looks = replaces || this.since !== ''
    return (!looks || (await this.hasSeen(books))) && markUnanswered(this.key, this.since)
  }
  /** Whether what it ends is still what the user saw as he entered his figures. Otherwise he is told. */
  private async hasSeen(books: NonNullable<Operation['books']>): Promise<boolean> {
    const card = await this.reload()
    if (!card) return false
    const isSame = this.take(card)
    if (!isSame) toastFailure(`会员卡有变动，${books(card).join('，')}`, 3000)
    return isSame
  }
  /** Shows the card as it is by now. True where it holds what the user has seen. */
  private take(card: MemberCard): boolean {
    const { books, anew } = this.operation
    const [seen, now] = [this.card, card].map(one => books?.(one).join())
    this.card = card
    if (seen !== now) Object.assign(this.form, anew)
    return seen === now
  }
  /** What others have changed since stays, but where the user has changed the same. He is asked, as with every record. */
  private async keepsOthers(fields: NonNullable<Operation['fields']>): Promise<boolean> {
    const seen = saidBy(fields(this.card))
    const card = await this.reload()
    if (!card) return false
    this.card = card
    const now = fields(card)
    const own = saidBy(this.form)
    this.set(Object.fromEntries(Object.entries(now).filter(([field]) => own[field] === seen[field])))
    // what it says by now may also be his own, sent before and never answered
    if (!isOvertaken(Object.keys(now), saidBy(now), [seen, own])) return true
    // the question may have stood open for minutes
    return (await askToGoOn(CHANGED)) && this.keepsOthers(fields)
  }
  private async goesAgain(books: NonNullable<Operation['books']>): Promise<boolean> {
    // who doesn't see what is on the card can't tell
    const card = await this.reload()
    if (!card) return false
    this.take(card)
    const question = [`上次${UNKNOWN}。`, `上次保存：${this.since}`, ...books(card), '是否再次保存?'].join('\n')
    return this.isComplete() && ask(question, { danger: true })
  }

  private async carryOut(): Promise<boolean> {
    const { path, json, body, books, done: said } = this.operation
    const sent = body(this.form, this.card)
    const reply = await sending('处理中,请稍候...', () =>
      by200(json ? $http.postJSON(path, sent) : $http.post(path, sent)),
    )
    if (books) markAnswered(this.key, this.since, reply)
    if (this.left) return false
    const done = isDone(reply)
    if (done) toastSuccess(said?.(this.form) ?? (reply?.message || '操作成功'))
    else if (isRefused(reply)) tellFailure(reply, '操作失败')
    else {
      this.take((await this.reload()) ?? this.card)
      await this.operation.opened?.(this)
      toastFailure(UNKNOWN, 3000)
    }
    return done
  }
}
