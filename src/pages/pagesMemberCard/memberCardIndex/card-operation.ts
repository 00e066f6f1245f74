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

/** The values that the user enters in the dialogs. Numbers stay texts, to distinguish a typed "0" from an empty field. */
export interface Fields {
  /** Whether money or points are added to the card. If false, they are deducted. */
  increaseOrReduceFlag?: boolean
  merchantId?: string
  merchantName?: string
  payNo?: string
  payName?: string
  amount?: string
  giftAmount?: string
  giftPoint?: string
  /** Whether the bonus is read-only. The user has to enter a reason before they can change it. */
  isEditZero?: boolean
  remark?: string
  password?: string
  inSn?: string
  /** The card that was found for the number in `inSn`. */
  inCard?: MemberCard
  inAmount?: string
  buyNum?: string
  /** The member's points at the chosen store, if known. */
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
  /** Whether the balance has changed since the user typed the amount to pay back. They then have to type it again. */
  isOutdated?: boolean
}

/** A validation error, and the field in which the user can correct it. */
type Refusal = readonly [message: string, field: string]

/** An operation on a card, such as a recharge. Describes its button, its dialog and its request. */
export interface Operation {
  /** The label of its button. */
  entry: string
  /** The title of its dialog. */
  title: string
  icon: string
  /** The permission code, without the prefix `CARD_PERMISSIONS`. */
  code: string
  shown?: (card: MemberCard) => boolean
  /** Returns the initial values of the dialog. */
  fields?: (card: MemberCard) => Fields
  /**
   * Whether the operation overwrites the member's data or ends the card. The card is then loaded again before the dialog opens, and
   * checked for changes before the request is sent.
   */
  replaces?: boolean
  /** The fields that keep their values when the dialog is opened again for the same card. Store and payment type stay for any card. */
  keeps?: readonly (keyof Fields)[]
  /** Loads data that the dialog needs before it opens. If this returns false, the dialog doesn't open. */
  before?: (page: CardOperation) => Promise<boolean>
  /** Loads data after the dialog has opened, and again after a request without a response. */
  opened?: (page: CardOperation) => unknown
  rows: (form: Fields) => readonly FormRow<CardOperation, Fields>[]
  check?: (form: Fields) => Refusal | undefined
  path: string
  json?: boolean
  body: (form: Fields, card: MemberCard) => Parameters
  /**
   * Returns the values of the card that change each time the operation is carried out, such as the balance, as texts for the user. Not
   * needed if it does no harm to carry out the operation twice.
   */
  books?: (card: MemberCard) => readonly string[]
  /** New values for the fields, if the values from `getBookedValues` have changed since the user saw them. */
  anew?: Fields
  /** Returns the success message, if it isn't the one from the server. An empty text shows no message. */
  done?: (form: Fields) => string | undefined
}

const UNKNOWN = '保存没有收到结果，可能已经完成'

/**
 * The dialog in which the user carries out an operation on a card. It makes sure that nothing is booked twice: if the outcome of a request
 * is unknown, it stays open, loads the card again, and asks the user before it sends the request a second time.
 */
export class CardOperation extends Edit {
  form: Fields
  payTypes: readonly PayType[] = []
  /** The times at which this operation was sent for this card without a response. */
  private since = ''

  constructor(
    readonly operation: Operation,
    public card: MemberCard,
    /** Loads the card again. Returns undefined if that fails. */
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

  /** Stores values that the user has entered. */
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

  /** Loads the member's points at the chosen store. */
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

  /** Checks and sends the operation. Returns whether the server has carried it out. */
  async confirm(): Promise<boolean> {
    let done = false
    await this.submit(async () => {
      if (this.isComplete() && (await this.mayGo())) done = await this.carryOut()
    })
    return done
  }
  /** Whether the entered values are valid. If not, shows the error and leads the user to the field. */
  private isComplete(): boolean {
    const refusal = this.operation.check?.(this.form)
    if (!refusal) return true
    toast(refusal[0])
    this.pointed = refusal[1]
    return false
  }

  /**
   * Whether to send the operation. Asks the user if an earlier request without a response may already have been carried out, and checks
   * whether the card has changed.
   */
  private async mayGo(): Promise<boolean> {
    const { books, replaces, fields } = this.operation
    if (!books) return !replaces || !fields || this.keepsOthers(fields)
    this.since = await unansweredSince(this.key)
    if (this.since && !(await this.goesAgain(books))) return false
    // The question may have been open for minutes, so check the card again.
    const looks = replaces || this.since !== ''
    return (!looks || (await this.hasSeen(books))) && markUnanswered(this.key, this.since)
  }
  /** Loads the card and checks whether the user has seen its current balance, points or validity. If not, tells them the new values. */
  private async hasSeen(books: NonNullable<Operation['books']>): Promise<boolean> {
    const card = await this.reload()
    if (!card) return false
    const isSame = this.take(card)
    if (!isSame) toastFailure(`会员卡有变动，${books(card).join('，')}`, 3000)
    return isSame
  }
  /** Shows the reloaded card. Returns whether its values are still those that the user has seen. */
  private take(card: MemberCard): boolean {
    const { books, anew } = this.operation
    const [seen, now] = [this.card, card].map(one => books?.(one).join())
    this.card = card
    if (seen !== now) Object.assign(this.form, anew)
    return seen === now
  }
  /**
   * Prepares the member's data for being sent: fields that the user hasn't changed get their current values from the server. If a colleague
   * has changed any field since the user saw it, asks the user first. Returns false if the data must not be sent.
   */
  private async keepsOthers(fields: NonNullable<Operation['fields']>): Promise<boolean> {
    const seen = saidBy(fields(this.card))
    const card = await this.reload()
    if (!card) return false
    this.card = card
    const now = fields(card)
    const own = saidBy(this.form)
    this.set(Object.fromEntries(Object.entries(now).filter(([field]) => own[field] === seen[field])))
    // A new value can also be the user's own, from an earlier request without a response. Don't ask about that one.
    if (!isOvertaken(Object.keys(now), saidBy(now), [seen, own])) return true
    // The question may have been open for minutes, so check for changes again.
    return (await askToGoOn(CHANGED)) && this.keepsOthers(fields)
  }
  private async goesAgain(books: NonNullable<Operation['books']>): Promise<boolean> {
    // Without the card's current values, the user can't tell whether the earlier request was carried out.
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
