import { $calculate } from '@/common/calculate'
import { DateHelper } from '@/common/date-helper'
import {
  $http,
  catchNoResponse,
  isSuccess,
  loadWithMask,
  type RequestData,
  type ResponseEnvelope,
  showFailure,
  successBy200,
  successByStatus,
} from '@/common/http'
import { isSameId } from '@/common/ids'
import { type Numeric, toNumber } from '@/common/number-format'
import { userInfo } from '@/common/session'
import type { Enumerated } from '@/common/voucher'
import { ask, open } from '@/platform/dialogs'
import { runWithMask, toast, toastFailure, toastSuccess } from '@/platform/overlay'
import { RecordEdit, type RecordReply, type ValidationError } from '@/records/record-edit'
import { type NamedRow, SelectCustomer } from '@/select-model'
import { fetchCardTypes, getGenderKey, loadResponse, type MemberCard } from '../member-card'
import { markAnswered, markUnanswered, readUnansweredTimes } from '../unanswered'
import { createCardTabs } from './open-card-rows'
import { findAmountError, getValidity, type RechargeRule } from './recharge-rule'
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
const MAX_ATTEMPTS = 10
const AMOUNT_PATTERN = /^([1-9]\d*|(0|[1-9]\d*)\.\d{1,2})$/

const createRandomNumber = () =>
  new DateHelper().format('YYYYMMDD') + String(Math.floor(Math.random() * 10_000)).padStart(4, '0')

/** Whether a request for a new card is running. All forms share this, because the user may close one form and open another meanwhile. */
let isRequestRunning = false

/**
 * How to wait for a request. `waitBlocking` blocks the screen, for requests that the user has started with a tap. `waitInBackground`
 * doesn't, for checks of a field that the user has left: they may already be typing in the next one.
 */
type WaitFunction = <T>(request: () => Promise<T>) => Promise<T | undefined>
const waitBlocking: WaitFunction = request => loadWithMask('加载中', request)
const waitInBackground: WaitFunction = request => catchNoResponse(request())

/** The form in which the user issues a card to a member, with the first recharge. */
export class NewCardForm extends RecordEdit<NewCard> {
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
  private unansweredTimes = ''
  /** The checks that started when the user left a field. A save waits for them. */
  private runningChecks: Promise<unknown> = Promise.resolve()
  /** The total that the user saw when these checks started. Undefined once they are done. */
  private totalBeforeChecks: number | undefined

  get tabs() {
    return createCardTabs(this)
  }
  private get key(): string {
    return `+${this.form.phone}`
  }
  override get extraValues(): Record<string, unknown> {
    return { found: this.found }
  }

  get total(): number {
    const { amount, currentDeposit, typeAmount } = this.form
    return $calculate.jia($calculate.jia(amount, currentDeposit), typeAmount)
  }

  protected override load(): Promise<ResponseEnvelope<RecordReply<NewCard>>> {
    return successBy200($http.get(`${this.path}/initOpenCard`))
  }

  protected fillForm({ isFrontCreateCard, memberGenNo }: RecordReply<NewCard> & OpenSettings): void {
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
  private restoreMemberFields(): void {
    const { form, found } = this
    const same = Object.entries(found).filter(([field, [filled]]) => form[field as keyof NewCard] === filled)
    this.set(Object.fromEntries(same.map(([field, [, before]]) => [field, before])))
    this.found = {}
  }

  /** Fills in the member's data if the server knows the phone number. */
  async findMember(): Promise<void> {
    this.restoreMemberFields()
    const before = { ...this.form }
    const { phone } = before
    if (phone.length !== PHONE_LENGTH) return toast('请输入正确手机号')
    const reply = await loadResponse<KnownMember>(`${this.path}/fetchByPhone`, { phone }, successByStatus)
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
    const types = await loadWithMask('加载中', fetchCardTypes)
    if (!types) return
    const { cardTypeName: chosen } = this.form
    const type = await open(SelectCustomer, { title: '卡类型', valueList: types, labelProp: 'name', chosen })
    if (!type) return
    const { id: cardTypeId, name: cardTypeName } = type as NamedRow
    await this.setCard({ cardTypeId, cardTypeName })
  }

  /** Lets the user choose a card from stock. */
  async pickCard(): Promise<undefined> {
    const card = await open(SelectCard, {})
    if (!card) return
    const { id: cardId, sn = '', cardTypeId = '', cardTypeName = '', deposit } = card
    const currentDeposit = toNumber(deposit)
    await this.setCard({ cardId, sn, cardTypeId, cardTypeName, currentDeposit, startTime: '', endTime: '' })
  }

  /** Sets the chosen card or card type. If it is a different one, the amount starts again at its minimum. Otherwise the amount stays. */
  private async setCard(card: Partial<NewCard>): Promise<void> {
    const { cardId, cardTypeId, amount } = this.form
    const isSame = isSameId(card.cardId, cardId) && isSameId(card.cardTypeId, cardTypeId)
    // Reset the amount now, because the new minimum can't be loaded before the card has a number.
    this.set(isSame || !cardTypeId ? card : { ...card, amount: 0 })
    await this.loadRule(!isSame || toNumber(amount) === 0)
  }

  /** Returns whether another card already has this number, or undefined if the request fails. */
  private async isNumberTaken(no: string, wait = waitBlocking): Promise<boolean | undefined> {
    const reply = await wait(() => successBy200($http.get(`${this.path}/fetchCardBySn`, { no })))
    if (isSuccess(reply)) return reply?.content != null
    showFailure(reply, '查询失败')
    return undefined
  }

  async checkTypedNumber(): Promise<void> {
    const { sn } = this.form
    const taken = sn !== '' && (await this.isNumberTaken(sn, waitInBackground))
    if (sn !== this.form.sn) return
    if (taken) toastFailure('此卡号已被使用，请输入其他卡号')
    await this.setNumber(taken ? '' : sn, waitInBackground)
  }

  /** Gives the card a number that no other card has. */
  async generateNumber(): Promise<undefined> {
    const sn = await this.findFreeNumber()
    if (sn !== undefined) await this.setNumber(sn)
  }

  /** Sets the card's number, and loads the recharge rule if the type is known. An amount that the user has already typed stays. */
  private async setNumber(sn: string, wait = waitBlocking): Promise<void> {
    this.set({ sn })
    await this.updateRule(wait, toNumber(this.form.amount) === 0)
  }

  private async findFreeNumber(): Promise<string | undefined> {
    const { phone } = this.form
    if (this.memberGenNo === 'PHONE') {
      if (phone.length !== PHONE_LENGTH) toast('请输入正确手机号')
      else if (await this.isNumberTaken(phone)) toastFailure('此手机号已注册会员卡，请勿重复注册')
      else return phone
      return ''
    }
    for (let draws = 0; draws < MAX_ATTEMPTS; draws++) {
      const sn = createRandomNumber()
      const taken = await this.isNumberTaken(sn)
      if (taken === undefined) return undefined
      if (!taken) return sn
    }
    toastFailure('卡号生成失败，请重试')
    return undefined
  }

  // ---- the recharge ----

  async checkAmount(): Promise<void> {
    if (!AMOUNT_PATTERN.test(String(this.form.amount))) {
      this.set({ amount: 0 })
      toast('请输入正确充值金额')
    }
    await this.updateRule(waitInBackground)
  }

  /** Loads the recharge rule again after a change of number, store or amount, so that the form shows what will be booked. */
  async updateRule(wait = waitBlocking, shouldResetAmount = false): Promise<void> {
    if (this.form.sn && this.form.cardTypeId) await this.loadRule(shouldResetAmount, wait)
  }

  /**
   * Loads the recharge rule, which sets the bonus, the limits, the price and the validity. With `shouldResetAmount`, the amount becomes the
   * allowed minimum. Returns false if that fails, or if a newer request has replaced this one.
   */
  async loadRule(shouldResetAmount: boolean, wait = waitBlocking): Promise<boolean> {
    const { merchantId, cardId, cardTypeId, amount, sn } = this.form
    if (!sn) {
      toast('请选择会员卡')
      return false
    }
    const asked = ++this.rules
    const query = { merchantId, cardId, cardTypeId, amount: toNumber(amount) }
    const reply = await wait(() => successBy200($http.get<RechargeRule>(`${this.path}/getRechargeRule`, query)))
    if (!reply || asked !== this.rules) return false
    if (!isSuccess(reply)) {
      this.set({ giftAmount: 0, giftPoint: 0 })
      showFailure(reply, '查询失败')
      return false
    }
    const rule = reply.content ?? {}
    const minAmount = toNumber(rule.minAmount)
    const resetsAmount = shouldResetAmount && amount === this.form.amount
    this.set({
      giftAmount: toNumber(rule.giftMoney),
      giftPoint: toNumber(rule.giftPoint),
      minAmount,
      maxAmount: toNumber(rule.maxAmount),
      typeAmount: rule.hasPayPlan ? toNumber(rule.amount) : 0,
      ...(resetsAmount ? { amount: minAmount } : {}),
      ...getValidity(rule),
    })
    // The bonus is still the one for the previous amount, so load the rule again.
    return resetsAmount && minAmount !== query.amount ? this.loadRule(false, wait) : true
  }

  // ---- saving ----

  /** Runs the checks of a field that the user has left. A save waits for them, because the tap on its button may have left the field. */
  runFieldCheck(work: () => Promise<unknown>): Promise<unknown> {
    this.totalBeforeChecks = this.total
    const following = Promise.all([this.runningChecks, work()]).finally(() => {
      if (following === this.runningChecks) this.totalBeforeChecks = undefined
    })
    this.runningChecks = following
    return following
  }

  override async saveGoods(): Promise<void> {
    // If this tap has also left a field, the checks of that field may change the total. Remember the total that the user has seen.
    const { totalBeforeChecks = this.total } = this
    const { phone, sn } = this.form
    await runWithMask('加载中', () => this.runningChecks)
    // If a check has removed an invalid number, the user has already seen the reason. Just lead them to the field.
    if (phone !== this.form.phone) return this.leadToField('phone')
    if (sn !== this.form.sn) return this.leadToField('sn')
    // If the new values are invalid, show that instead of the changed total: it is more helpful.
    const refusal = this.findError() ?? this.findTotalChange(totalBeforeChecks)
    if (refusal) this.showError(refusal)
    else await super.saveGoods()
  }
  /** Returns a message with the new total if it differs from the one that the user has seen. They have to save again to accept it. */
  private findTotalChange(seen: number): ValidationError | undefined {
    return seen === this.total ? undefined : [`金额小计：${this.total}`, 'total']
  }

  protected override findError(): ValidationError | undefined {
    const { merchantId, phone, sn, amount, password, repass, payNo } = this.form
    if (!merchantId) return ['请选择开卡门店', 'merchantName']
    if (phone.length !== PHONE_LENGTH) return ['手机号长度有误', 'phone']
    if (!/^\d+$/.test(phone)) return ['手机号必须是纯数字', 'phone']
    if (!sn) return ['请选择会员卡', 'sn']
    const outside = findAmountError(toNumber(amount), this.form)
    if (outside) return [outside, 'amount']
    if (password !== repass) return ['两次密码不一致', 'repass']
    return payNo ? undefined : ['请选择付款方式', 'payName']
  }

  /** Loads the recharge rule again before the save, because bonus, limits and price may have changed since the form showed them. */
  protected override async confirmBeforeSave(): Promise<boolean> {
    const { total } = this
    if (!(await this.loadRule(false)) || isRequestRunning) return false
    const refusal = this.findError() ?? this.findTotalChange(total)
    if (refusal) this.showError(refusal)
    return !refusal
  }

  protected override body(): RequestData {
    const { phone, name, birthday, gender, cardId, cardTypeId, amount, currentDeposit, sn } = this.form
    const { giftAmount, giftPoint, password, repass, payNo, payName, merchantId } = this.form
    return {
      phone,
      name,
      birthday,
      gender: getGenderKey(gender),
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
  protected override async maySaveAgain(): Promise<boolean> {
    this.unansweredTimes = await readUnansweredTimes(this.key)
    const question = `上次${this.unknownOutcomeMessage}。\n上次保存：${this.unansweredTimes}\n是否再次保存?`
    const goes = await (this.unansweredTimes ? ask(question, { danger: true }) : super.maySaveAgain())
    return goes && markUnanswered(this.key, this.unansweredTimes)
  }

  protected override async send(body: RequestData): Promise<ResponseEnvelope> {
    const { key, unansweredTimes } = this
    isRequestRunning = true
    try {
      const reply = await successBy200($http.postJSON(`${this.path}/openCard`, body))
      markAnswered(key, unansweredTimes, reply)
      return reply
    } finally {
      isRequestRunning = false
    }
  }

  protected override async handleSaved({ message }: ResponseEnvelope): Promise<void> {
    toastSuccess(message || '保存成功')
    this.leave()
  }
}
