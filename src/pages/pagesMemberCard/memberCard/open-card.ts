import { $calculate } from '@/common/calculate'
import { DateHelper } from '@/common/date-helper'
import {
  $http,
  by200,
  byStatus,
  isDone,
  type Parameters,
  type ResponseEnvelope,
  reading,
  settled,
  tellFailure,
} from '@/common/http'
import { sameId } from '@/common/ids'
import { type Numeric, toNumber } from '@/common/number-format'
import { userInfo } from '@/common/session'
import type { Enumerated } from '@/common/voucher'
import { ask, open } from '@/platform/dialogs'
import { masked, toast, toastFailure, toastSuccess } from '@/platform/overlay'
import { RecordEdit, type RecordReply, type Refusal } from '@/records/record-edit'
import { type NamedRow, SelectCustomer } from '@/select-model'
import { fetchCardTypes, genderKey, lookUp, type MemberCard } from '../member-card'
import { markAnswered, markUnanswered, unansweredSince } from '../unanswered'
import { openCardTabs } from './open-card-rows'
import { boundRefusal, type RechargeRule, validity } from './recharge-rule'
import SelectCard from './SelectCard.vue'

/** The data of a member that the server may find by the phone number. */
interface Person {
  name: string
  gender: string
  birthday: string
  /** The number of an identity document. */
  idCard: string
}

interface NewCard extends Person {
  merchantId: string
  merchantName: string
  phone: string
  /** The card's number. A card from stock also has an id (`cardId`). */
  sn: string
  cardId: string
  cardTypeId: string
  cardTypeName: string
  amount: Numeric
  giftAmount: number
  giftPoint: number
  minAmount: number
  maxAmount: number
  /** The price of the card's paid plan. */
  typeAmount: number
  currentDeposit: number
  startTime: string
  endTime: string
  password: string
  repass: string
  payName: string
  payNo: string
}

/** How a new card gets its number: the user types it, it is the member's phone number, or it is random. */
type Numbering = 'MANUAL' | 'PHONE' | 'RANDOM'

interface OpenSettings {
  /** "true" if the user creates a new card by choosing its type and number. Otherwise they choose a card from stock. */
  isFrontCreateCard?: string | boolean
  memberGenNo?: Numbering
}

interface KnownMember {
  member?: { name?: string; gender?: Enumerated; birthday?: string; cardNo?: string }
  memberCard?: MemberCard[]
}

const PHONE_LENGTH = 11
const MOST_DRAWS = 10
const AMOUNT = /^([1-9]\d*|(0|[1-9]\d*)\.\d{1,2})$/

const draw = () => new DateHelper().format('YYYYMMDD') + String(Math.floor(Math.random() * 10_000)).padStart(4, '0')

/** Whether a request for a new card is running. All forms share this, because the user may close one form and open another meanwhile. */
let underWay = false

/**
 * How to wait for a request. `waitBlocking` blocks the screen, for requests that the user has started with a tap. `waitInBackground`
 * doesn't, for checks of a field that the user has left: they may already be typing in the next one.
 */
type Wait = <T>(request: () => Promise<T>) => Promise<T | undefined>
const holding: Wait = request => reading('加载中', request)
const beside: Wait = request => settled(request())

/** The form in which the user issues a card to a member, with the first recharge. */
export class OpenCard extends RecordEdit<NewCard> {
  protected readonly path = 'member/member'
  protected override readonly sendingText = '处理中,请稍候...'
  isFrontCreateCard = true
  memberGenNo: Numbering = 'MANUAL'
  /**
   * The member's data that was filled in for the current phone number, and the values that it has replaced. These return when the user
   * types another phone number.
   */
  private found: Readonly<Record<string, readonly [filled: string, before: string]>> = {}
  private rules = 0
  /** The times at which a card for this phone number was sent without a response. */
  private since = ''
  /** The checks that started when the user left a field. A save waits for them. */
  private following: Promise<unknown> = Promise.resolve()
  /** The total that the user saw when these checks started. Undefined once they are done. */
  private seen: number | undefined

  get tabs() {
    return openCardTabs(this)
  }
  private get key(): string {
    return `+${this.form.phone}`
  }
  override get own(): Record<string, unknown> {
    return { found: this.found }
  }

  get total(): number {
    const { amount, currentDeposit, typeAmount } = this.form
    return $calculate.jia($calculate.jia(amount, currentDeposit), typeAmount)
  }

  protected override load(): Promise<ResponseEnvelope<RecordReply<NewCard>>> {
    return by200($http.get(`${this.path}/initOpenCard`))
  }

  protected take({ isFrontCreateCard, memberGenNo }: RecordReply<NewCard> & OpenSettings): void {
    this.isFrontCreateCard = String(isFrontCreateCard) === 'true'
    this.memberGenNo = memberGenNo ?? 'MANUAL'
    const { merchantId = '', merchantName = '' } = userInfo()
    this.form = {
      merchantId,
      merchantName,
      payName: '现金',
      payNo: '101',
      phone: '',
      name: '',
      gender: '男',
      birthday: '',
      idCard: '',
      sn: '',
      cardId: '',
      cardTypeId: '',
      cardTypeName: '',
      currentDeposit: 0,
      typeAmount: 0,
      amount: 0,
      giftAmount: 0,
      giftPoint: 0,
      minAmount: 0,
      maxAmount: 0,
      startTime: '',
      endTime: '',
      password: '',
      repass: '',
    }
  }

  // ---- the member ----

  setPhone(phone: string): void {
    // If the phone number is also the card's number, remove that, too.
    const sn = this.isFrontCreateCard && this.memberGenNo === 'PHONE' ? '' : this.form.sn
    this.set({ phone, sn })
  }

  /** Restores the fields that were filled in for the previous phone number, unless the user has changed them since. */
  private forgetMember(): void {
    const { form, found } = this
    const same = Object.entries(found).filter(([field, [filled]]) => form[field as keyof NewCard] === filled)
    this.set(Object.fromEntries(same.map(([field, [, before]]) => [field, before])))
    this.found = {}
  }

  /** Fills in the member's data if the server knows the phone number. */
  async findMember(): Promise<void> {
    this.forgetMember()
    const before = { ...this.form }
    const { phone } = before
    if (phone.length !== PHONE_LENGTH) return toast('请输入正确手机号')
    const reply = await lookUp<KnownMember>(`${this.path}/fetchByPhone`, { phone }, byStatus)
    if (!reply || phone !== this.form.phone) return
    const { member, memberCard = [] } = reply.content ?? {}
    if (String(userInfo().xjlEnable) === 'true' && memberCard.length > 0) {
      toastFailure('此会员已存在会员卡')
      return this.setPhone('')
    }
    if (!member) return
    const { name, gender, birthday, cardNo: idCard } = member
    const known: Partial<Person> = { name, gender: gender?.text, birthday, idCard }
    // Keep what the user has entered during the request, and fields for which the server has no value.
    const fields = (Object.keys(known) as (keyof Person)[]).filter(
      field => known[field] && this.form[field] === before[field],
    )
    this.found = Object.fromEntries(fields.map(field => [field, [known[field]!, before[field]]]))
    this.set(Object.fromEntries(fields.map(field => [field, known[field]])))
  }

  // ---- the card ----

  async pickType(): Promise<undefined> {
    const types = await reading('加载中', fetchCardTypes)
    if (!types) return
    const { cardTypeName: chosen } = this.form
    const type = await open(SelectCustomer, { title: '卡类型', valueList: types, labelProp: 'name', chosen })
    if (!type) return
    const { id: cardTypeId, name: cardTypeName } = type as NamedRow
    await this.takeCard({ cardTypeId, cardTypeName })
  }

  /** Lets the user choose a card from stock. */
  async pickCard(): Promise<undefined> {
    const card = await open(SelectCard, {})
    if (!card) return
    const { id: cardId, sn = '', cardTypeId = '', cardTypeName = '', deposit } = card
    const currentDeposit = toNumber(deposit)
    await this.takeCard({ cardId, sn, cardTypeId, cardTypeName, currentDeposit, startTime: '', endTime: '' })
  }

  /** Sets the chosen card or card type. If it is a different one, the amount starts again at its minimum. Otherwise the amount stays. */
  private async takeCard(card: Partial<NewCard>): Promise<void> {
    const { cardId, cardTypeId, amount } = this.form
    const isSame = sameId(card.cardId, cardId) && sameId(card.cardTypeId, cardTypeId)
    // Reset the amount now, because the new minimum can't be loaded before the card has a number.
    this.set(isSame || !cardTypeId ? card : { ...card, amount: 0 })
    await this.queryRule(!isSame || toNumber(amount) === 0)
  }

  /** Returns whether another card already has this number, or undefined if the request fails. */
  private async isTaken(no: string, wait = holding): Promise<boolean | undefined> {
    const reply = await wait(() => by200($http.get(`${this.path}/fetchCardBySn`, { no })))
    if (isDone(reply)) return reply?.content != null
    tellFailure(reply, '查询失败')
    return undefined
  }

  async checkTyped(): Promise<void> {
    const { sn } = this.form
    const taken = sn !== '' && (await this.isTaken(sn, beside))
    if (sn !== this.form.sn) return
    if (taken) toastFailure('此卡号已被使用，请输入其他卡号')
    await this.takeNumber(taken ? '' : sn, beside)
  }

  /** Gives the card a number that no other card has. */
  async makeNumber(): Promise<undefined> {
    const sn = await this.freeNumber()
    if (sn !== undefined) await this.takeNumber(sn)
  }

  /** Sets the card's number, and loads the recharge rule if the type is known. An amount that the user has already typed stays. */
  private async takeNumber(sn: string, wait = holding): Promise<void> {
    this.set({ sn })
    await this.renewRule(wait, toNumber(this.form.amount) === 0)
  }

  private async freeNumber(): Promise<string | undefined> {
    const { phone } = this.form
    if (this.memberGenNo === 'PHONE') {
      if (phone.length !== PHONE_LENGTH) toast('请输入正确手机号')
      else if (await this.isTaken(phone)) toastFailure('此手机号已注册会员卡，请勿重复注册')
      else return phone
      return ''
    }
    for (let draws = 0; draws < MOST_DRAWS; draws++) {
      const sn = draw()
      const taken = await this.isTaken(sn)
      if (taken === undefined) return undefined
      if (!taken) return sn
    }
    toastFailure('卡号生成失败，请重试')
    return undefined
  }

  // ---- the recharge ----

  async checkAmount(): Promise<void> {
    if (!AMOUNT.test(String(this.form.amount))) {
      this.set({ amount: 0 })
      toast('请输入正确充值金额')
    }
    await this.renewRule(beside)
  }

  /** Loads the recharge rule again after a change of number, store or amount, so that the form shows what will be booked. */
  async renewRule(wait = holding, fresh = false): Promise<void> {
    if (this.form.sn && this.form.cardTypeId) await this.queryRule(fresh, wait)
  }

  /**
   * Loads the recharge rule, which sets the bonus, the limits, the price and the validity. With `shouldResetAmount`, the amount becomes the
   * allowed minimum. Returns false if that fails, or if a newer request has replaced this one.
   */
  async queryRule(fresh: boolean, wait = holding): Promise<boolean> {
    const { merchantId, cardId, cardTypeId, amount, sn } = this.form
    if (!sn) {
      toast('请选择会员卡')
      return false
    }
    const asked = ++this.rules
    const query = { merchantId, cardId, cardTypeId, amount: toNumber(amount) }
    const reply = await wait(() => by200($http.get<RechargeRule>(`${this.path}/getRechargeRule`, query)))
    if (!reply || asked !== this.rules) return false
    if (!isDone(reply)) {
      this.set({ giftAmount: 0, giftPoint: 0 })
      tellFailure(reply, '查询失败')
      return false
    }
    const rule = reply.content ?? {}
    const minAmount = toNumber(rule.minAmount)
    const begins = fresh && amount === this.form.amount
    this.set({
      giftAmount: toNumber(rule.giftMoney),
      giftPoint: toNumber(rule.giftPoint),
      minAmount,
      maxAmount: toNumber(rule.maxAmount),
      typeAmount: rule.hasPayPlan ? toNumber(rule.amount) : 0,
      ...(begins ? { amount: minAmount } : {}),
      ...validity(rule),
    })
    // The bonus is still the one for the previous amount, so load the rule again.
    return begins && minAmount !== query.amount ? this.queryRule(false, wait) : true
  }

  // ---- saving ----

  /** Runs the checks of a field that the user has left. A save waits for them, because the tap on its button may have left the field. */
  afterwards(work: () => Promise<unknown>): Promise<unknown> {
    this.seen = this.total
    const following = Promise.all([this.following, work()]).finally(() => {
      if (following === this.following) this.seen = undefined
    })
    this.following = following
    return following
  }

  override async saveGoods(): Promise<void> {
    // If this tap has also left a field, the checks of that field may change the total. Remember the total that the user has seen.
    const { seen = this.total } = this
    const { phone, sn } = this.form
    await masked('加载中', () => this.following)
    // If a check has removed an invalid number, the user has already seen the reason. Just lead them to the field.
    if (phone !== this.form.phone) return this.lead('phone')
    if (sn !== this.form.sn) return this.lead('sn')
    // If the new values are invalid, show that instead of the changed total: it is more helpful.
    const refusal = this.refusal() ?? this.changedFrom(seen)
    if (refusal) this.refuse(refusal)
    else await super.saveGoods()
  }
  /** Returns a message with the new total if it differs from the one that the user has seen. They have to save again to accept it. */
  private changedFrom(seen: number): Refusal | undefined {
    return seen === this.total ? undefined : [`金额小计：${this.total}`, 'total']
  }

  protected override refusal(): Refusal | undefined {
    const { merchantId, phone, sn, amount, password, repass, payNo } = this.form
    if (!merchantId) return ['请选择开卡门店', 'merchantName']
    if (phone.length !== PHONE_LENGTH) return ['手机号长度有误', 'phone']
    if (!/^\d+$/.test(phone)) return ['手机号必须是纯数字', 'phone']
    if (!sn) return ['请选择会员卡', 'sn']
    const outside = boundRefusal(toNumber(amount), this.form)
    if (outside) return [outside, 'amount']
    if (password !== repass) return ['两次密码不一致', 'repass']
    return payNo ? undefined : ['请选择付款方式', 'payName']
  }

  /** Loads the recharge rule again before the save, because bonus, limits and price may have changed since the form showed them. */
  protected override async agrees(): Promise<boolean> {
    const { total } = this
    if (!(await this.queryRule(false)) || underWay) return false
    const refusal = this.refusal() ?? this.changedFrom(total)
    if (refusal) this.refuse(refusal)
    return !refusal
  }

  protected override body(): Parameters {
    const { phone, name, birthday, gender, cardId, cardTypeId, amount, currentDeposit, sn } = this.form
    const { giftAmount, giftPoint, password, repass, payNo, payName, merchantId } = this.form
    return {
      phone,
      name,
      birthday,
      gender: genderKey(gender),
      cardId,
      cardTypeId,
      amount: toNumber(amount),
      deposit: currentDeposit,
      no: sn,
      sn,
      giftAmount,
      giftPoint,
      password,
      repass,
      typeId: cardTypeId,
      payNo,
      payName,
      merchantId,
    }
  }

  /**
   * Asks the user before sending, if an earlier request without a response may already have issued a card. That can be a request for this
   * phone number from any form, or one from this form for a phone number that was corrected since.
   */
  protected override async mayGoAgain(): Promise<boolean> {
    this.since = await unansweredSince(this.key)
    const question = `上次${this.unanswered}。\n上次保存：${this.since}\n是否再次保存?`
    const goes = await (this.since ? ask(question, { danger: true }) : super.mayGoAgain())
    return goes && markUnanswered(this.key, this.since)
  }

  protected override async send(body: Parameters): Promise<ResponseEnvelope> {
    const { key, since } = this
    underWay = true
    try {
      const reply = await by200($http.postJSON(`${this.path}/openCard`, body))
      markAnswered(key, since, reply)
      return reply
    } finally {
      underWay = false
    }
  }

  protected override async accepted({ message }: ResponseEnvelope): Promise<void> {
    toastSuccess(message || '保存成功')
    this.leave()
  }
}
