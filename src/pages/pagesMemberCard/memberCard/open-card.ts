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

/** What the server may know of a member by his phone. */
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
  /** The card's number, and the id of one that was made before. */
  sn: string
  cardId: string
  cardTypeId: string
  cardTypeName: string
  amount: Numeric
  giftAmount: number
  giftPoint: number
  minAmount: number
  maxAmount: number
  /** What the card's plan costs. */
  typeAmount: number
  currentDeposit: number
  startTime: string
  endTime: string
  password: string
  repass: string
  payName: string
  payNo: string
}

/** How new cards get their numbers: typed, from the phone, or drawn. */
type Numbering = 'MANUAL' | 'PHONE' | 'RANDOM'

interface OpenSettings {
  /** The text "true": cards are made here; else they are taken from stock. */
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

/** A card is on its way to being opened, in whichever screen. */
let underWay = false

/** What the user has tapped for holds the screen; what follows on a field that he has left doesn't keep him from the next. */
type Wait = <T>(request: () => Promise<T>) => Promise<T | undefined>
const holding: Wait = request => reading('加载中', request)
const beside: Wait = request => settled(request())

/** Gives a member a card, with its first recharge. */
export class OpenCard extends RecordEdit<NewCard> {
  protected readonly path = 'member/member'
  protected override readonly sendingText = '处理中,请稍候...'
  isFrontCreateCard = true
  memberGenNo: Numbering = 'MANUAL'
  /** What the last phone has filled in, and what it has taken the place of: that comes back with the next one. */
  private found: Readonly<Record<string, readonly [filled: string, before: string]>> = {}
  private rules = 0
  /** When a card was sent for this phone before and never answered. */
  private since = ''
  /** What follows on a field that has just been left: a save waits for it. */
  private following: Promise<unknown> = Promise.resolve()
  /** What the card came to when that field was left; nothing once what follows has come. */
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
    // the card's number was the other phone's
    const sn = this.isFrontCreateCard && this.memberGenNo === 'PHONE' ? '' : this.form.sn
    this.set({ phone, sn })
  }

  /** Takes back what the look-up of another phone has filled in and nobody has changed since. */
  private forgetMember(): void {
    const { form, found } = this
    const same = Object.entries(found).filter(([field, [filled]]) => form[field as keyof NewCard] === filled)
    this.set(Object.fromEntries(same.map(([field, [, before]]) => [field, before])))
    this.found = {}
  }

  /** Fills in whom the server knows by this phone. */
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
    // what has been entered meanwhile stays, and what the server doesn't know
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

  /** Takes a card that was made before. */
  async pickCard(): Promise<undefined> {
    const card = await open(SelectCard, {})
    if (!card) return
    const { id: cardId, sn = '', cardTypeId = '', cardTypeName = '', deposit } = card
    const currentDeposit = toNumber(deposit)
    await this.takeCard({ cardId, sn, cardTypeId, cardTypeName, currentDeposit, startTime: '', endTime: '' })
  }

  /** Another card, or another type of it, begins with an amount of its own; the same one keeps what was typed. */
  private async takeCard(card: Partial<NewCard>): Promise<void> {
    const { cardId, cardTypeId, amount } = this.form
    const isSame = sameId(card.cardId, cardId) && sameId(card.cardTypeId, cardTypeId)
    // what it begins with may only come with its number
    this.set(isSame || !cardTypeId ? card : { ...card, amount: 0 })
    await this.queryRule(!isSame || toNumber(amount) === 0)
  }

  /** Whether a number belongs to a card already; nothing when that can't be learned. */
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

  /** Gives the card a number that is free. */
  async makeNumber(): Promise<undefined> {
    const sn = await this.freeNumber()
    if (sn !== undefined) await this.takeNumber(sn)
  }

  /** The card may have its type already; an amount that was typed before stays. */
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

  /** What the card brings and costs follows from its number, store and amount: what is shown is what will be booked. */
  async renewRule(wait = holding, fresh = false): Promise<void> {
    if (this.form.sn && this.form.cardTypeId) await this.queryRule(fresh, wait)
  }

  /** Asks what the card and the amount bring; a fresh amount begins at the least that is allowed. */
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
    // what is given on top was told for the amount before
    return begins && minAmount !== query.amount ? this.queryRule(false, wait) : true
  }

  // ---- saving ----

  /** Lets a save wait for what follows on the field that was left for it. */
  afterwards(work: () => Promise<unknown>): Promise<unknown> {
    this.seen = this.total
    const following = Promise.all([this.following, work()]).finally(() => {
      if (following === this.following) this.seen = undefined
    })
    this.following = following
    return following
  }

  override async saveGoods(): Promise<void> {
    // the tap that saves leaves the last field, too: nobody has seen yet what follows on that
    const { seen = this.total } = this
    const { phone, sn } = this.form
    await masked('加载中', () => this.following)
    // what was refused has gone from its field, and the user knows why
    if (phone !== this.form.phone) return this.lead('phone')
    if (sn !== this.form.sn) return this.lead('sn')
    // what is wrong by now says more than a sum that has changed with it
    const refusal = this.refusal() ?? this.changedFrom(seen)
    if (refusal) this.refuse(refusal)
    else await super.saveGoods()
  }
  /** Nobody pays what he hasn't seen. */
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

  /** What the card brings may have changed since it was shown, and its bounds and its price with it. */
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
   * The last card for this phone may have been opened, whichever form was filled in for it; and so may the one that this form
   * sent for a phone that was put right since.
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
