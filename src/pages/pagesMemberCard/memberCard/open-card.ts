import { $calculate } from '@/common/calculate'
import { DateHelper } from '@/common/date-helper'
import {
  $http,
  catchNoResponseError,
  isSuccess,
  loadWithSpinner,
  type RequestData,
  type ResponseEnvelope,
  showFailure,
  successBy200,
  successByStatus,
} from '@/common/http'
import { isSameId } from '@/common/ids'
import { type Numeric, toNumber } from '@/common/number-format'
import { getUserInfo } from '@/common/session'
import type { EnumValue } from '@/common/voucher'
import { ask, openDialog } from '@/platform/dialogs'
import { runWithSpinner, toast, toastFailure, toastSuccess } from '@/platform/overlay'
import { RecordEdit, type RecordReply, type ValidationError } from '@/records/record-edit'
import { type NamedRow, SelectCustomer } from '@/select-model'
import { fetchCardTypes, fetchMemberCardDataOrShowError, getGenderKey, type MemberCard } from '../member-card'
import { readUnansweredTimestamps, saveTimestampOrAskToSend, updateTimestampsAfterResponse } from '../unanswered'
import { createNewCardTabs } from './open-card-rows'
import { findRechargeAmountError, getValidityDates, type RechargeRule } from './recharge-rule'
import SelectCard from './SelectCard.vue'

/** The member's data. If the server knows the phone number, the form fills in these fields. */
interface MemberFields {
  name: string
  gender: string
  birthday: string
  /** The number of an identity document. */
  idCard: string
}

interface NewCard extends MemberFields {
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
type CardNumberSource = 'MANUAL' | 'PHONE' | 'RANDOM'

interface NewCardSettings {
  /** "true" if the user creates a new card by choosing its type and number. Otherwise, they choose a card from stock. */
  isFrontCreateCard?: string | boolean
  memberGenNo?: CardNumberSource
}

interface KnownMember {
  name?: string
  gender?: EnumValue
  birthday?: string
  /** The number of an identity document, not of a member card. */
  cardNo?: string
}
interface MemberLookupContent {
  member?: KnownMember
  memberCard?: MemberCard[]
}

const PHONE_LENGTH = 11
const MAX_ATTEMPTS = 10
const AMOUNT_PATTERN = /^([1-9]\d*|(0|[1-9]\d*)\.\d{1,2})$/

const createRandomCardNumber = () =>
  new DateHelper().format('YYYYMMDD') + String(Math.floor(Math.random() * 10_000)).padStart(4, '0')

/** Whether a card is being issued. All forms share this, because the user may close one form and open another during the request. */
let isCardBeingIssued = false

/**
 * Sends a request and waits for the response. `runBlocking` blocks the screen: use it after a tap. `runInBackground` lets the user go on
 * typing: use it for checks that start when the user leaves a field.
 */
type RequestRunner = <T>(request: () => Promise<T>) => Promise<T | undefined>
const runBlocking: RequestRunner = request => loadWithSpinner('加载中', request)
const runInBackground: RequestRunner = request => catchNoResponseError(request())

/** The form in which the user issues a card to a member, with the first recharge. */
export class NewCardForm extends RecordEdit<NewCard> {
  protected readonly recordsPath = 'member/member'
  protected override readonly sendingText = '处理中,请稍候...'
  isFrontCreateCard = true
  memberGenNo: CardNumberSource = 'MANUAL'
  /**
   * The member's data that was filled in for the current phone number, and the values that were in the fields before. These earlier values
   * are restored when the user enters another phone number.
   */
  private found: Readonly<Record<string, readonly [filled: string, before: string]>> = {}
  private ruleRequestCount = 0
  /** The timestamps of unanswered requests to issue a card for this phone number. */
  private unansweredTimestamps = ''
  /** The checks that started when the user left a field. A save waits for them. */
  private runningChecks: Promise<unknown> = Promise.resolve()
  /** The total that the user saw when the `runningChecks` started. Undefined once all checks are done. */
  private totalBeforeChecks: number | undefined

  get tabs() {
    return createNewCardTabs(this)
  }
  /** The key under which the app remembers unanswered requests to issue a card for this phone number. */
  private get requestKey(): string {
    return `+${this.form.phone}`
  }
  override get valuesOutsideForm(): Record<string, unknown> {
    return { found: this.found }
  }

  get totalToPay(): number {
    const { amount, currentDeposit, typeAmount } = this.form
    return $calculate.jia($calculate.jia(amount, currentDeposit), typeAmount)
  }

  protected override fetchRecord(): Promise<ResponseEnvelope<RecordReply<NewCard>>> {
    return successBy200($http.get(`${this.recordsPath}/initOpenCard`))
  }

  protected fillForm({ isFrontCreateCard, memberGenNo }: RecordReply<NewCard> & NewCardSettings): void {
    this.isFrontCreateCard = String(isFrontCreateCard) === 'true'
    this.memberGenNo = memberGenNo ?? 'MANUAL'
    const { merchantId = '', merchantName = '' } = getUserInfo()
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
    // If the phone number serves as the card's number, the old card number is no longer valid.
    const sn = this.isFrontCreateCard && this.memberGenNo === 'PHONE' ? '' : this.form.sn
    this.setFields({ phone, sn })
  }

  /** Gives the automatically filled fields their earlier values back, except those that the user has changed since. */
  private undoMemberAutofill(): void {
    const earlierValues: Record<string, string> = {}
    for (const [field, [filled, before]] of Object.entries(this.found)) {
      const isUnchanged = this.form[field as keyof NewCard] === filled
      if (isUnchanged) earlierValues[field] = before
    }
    this.setFields(earlierValues)
    this.found = {}
  }

  /** Fills in the member's data if the server knows the phone number. */
  async fillInMember(): Promise<void> {
    this.undoMemberAutofill()
    const formBefore = { ...this.form }
    const { phone } = formBefore
    if (phone.length !== PHONE_LENGTH) return toast('请输入正确手机号')

    const path = `${this.recordsPath}/fetchByPhone`
    const reply = await fetchMemberCardDataOrShowError<MemberLookupContent>(path, { phone }, successByStatus)
    if (!reply || phone !== this.form.phone) return

    const { member, memberCard = [] } = reply.content ?? {}
    const isLimitedToOneCard = String(getUserInfo().xjlEnable) === 'true'
    if (isLimitedToOneCard && memberCard.length > 0) {
      toastFailure('此会员已存在会员卡')
      this.setPhone('')
      return
    }
    if (member) this.fillInMemberFields(member, formBefore)
  }

  /** Fills in the fields for which the server has a value, except those that the user has changed since `formBefore`. */
  private fillInMemberFields(member: KnownMember, formBefore: NewCard): void {
    const { name, gender, birthday, cardNo } = member
    const knownValues = { name, gender: gender?.text, birthday, idCard: cardNo }
    const newValues: Partial<MemberFields> = {}
    const found: Record<string, readonly [filled: string, before: string]> = {}
    for (const field of Object.keys(knownValues) as (keyof MemberFields)[]) {
      const value = knownValues[field]
      const isUnchanged = this.form[field] === formBefore[field]
      if (!value || !isUnchanged) continue
      newValues[field] = value
      found[field] = [value, formBefore[field]]
    }
    this.found = found
    this.setFields(newValues)
  }

  // ---- the card ----

  async chooseCardType(): Promise<undefined> {
    const types = await loadWithSpinner('加载中', fetchCardTypes)
    if (!types) return
    const chosen = this.form.cardTypeName
    const type = await openDialog(SelectCustomer, { title: '卡类型', valueList: types, labelProp: 'name', chosen })
    if (!type) return
    const { id, name } = type as NamedRow
    await this.applyCardChoice({ cardTypeId: id, cardTypeName: name })
  }

  async chooseCardFromStock(): Promise<undefined> {
    const card = await openDialog(SelectCard, {})
    if (!card) return
    const { id, sn = '', cardTypeId = '', cardTypeName = '', deposit } = card
    await this.applyCardChoice({
      cardId: id,
      sn,
      cardTypeId,
      cardTypeName,
      currentDeposit: toNumber(deposit),
      startTime: '',
      endTime: '',
    })
  }

  /** Sets the chosen card or card type. If the choice has changed, the amount is reset to the new minimum. */
  private async applyCardChoice(card: Partial<NewCard>): Promise<void> {
    const { cardId, cardTypeId, amount } = this.form
    const isSame = isSameId(card.cardId, cardId) && isSameId(card.cardTypeId, cardTypeId)
    const replacesEarlierChoice = !isSame && cardTypeId
    // Reset the amount here, because `loadRechargeRule` only sets the new minimum if the card already has a number.
    this.setFields(replacesEarlierChoice ? { ...card, amount: 0 } : card)

    const hasNoAmount = toNumber(amount) === 0
    await this.loadRechargeRule(!isSame || hasNoAmount)
  }

  /** Returns whether another card already has this number, or undefined if the request fails. */
  private async isNumberTakenOrShowError(no: string, runRequest = runBlocking): Promise<boolean | undefined> {
    const reply = await runRequest(() => successBy200($http.get(`${this.recordsPath}/fetchCardBySn`, { no })))
    if (isSuccess(reply)) return reply?.content != null
    showFailure(reply, '查询失败')
    return undefined
  }

  /** Uses the number that the user has typed. If another card has it, a message appears, and the field is emptied. */
  async applyTypedCardNumber(): Promise<void> {
    const { sn } = this.form
    const isTaken = sn !== '' && (await this.isNumberTakenOrShowError(sn, runInBackground))
    if (sn !== this.form.sn) return
    if (isTaken) toastFailure('此卡号已被使用，请输入其他卡号')
    await this.setCardNumber(isTaken ? '' : sn, runInBackground)
  }

  /** Gives the card a number that no other card has: the member's phone number or a random one. */
  async generateCardNumber(): Promise<undefined> {
    const usesPhone = this.memberGenNo === 'PHONE'
    const sn = usesPhone ? await this.getUsablePhoneOrShowError() : await this.findFreeNumberOrShowError()
    if (sn !== undefined) await this.setCardNumber(sn)
  }

  /** Sets the card's number, and loads the recharge rule if the type is known. An amount that the user has already typed stays. */
  private async setCardNumber(sn: string, runRequest = runBlocking): Promise<void> {
    this.setFields({ sn })
    await this.reloadRechargeRule(runRequest, toNumber(this.form.amount) === 0)
  }

  /** Returns the phone number. If it can't be the card's number, the user sees the reason, and the result is an empty string. */
  private async getUsablePhoneOrShowError(): Promise<string> {
    const { phone } = this.form
    if (phone.length !== PHONE_LENGTH) {
      toast('请输入正确手机号')
      return ''
    }
    const isTaken = await this.isNumberTakenOrShowError(phone)
    if (isTaken) {
      toastFailure('此手机号已注册会员卡，请勿重复注册')
      return ''
    }
    return phone
  }

  private async findFreeNumberOrShowError(): Promise<string | undefined> {
    for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
      const sn = createRandomCardNumber()
      const isTaken = await this.isNumberTakenOrShowError(sn)
      if (isTaken === undefined) return undefined
      if (!isTaken) return sn
    }
    toastFailure('卡号生成失败，请重试')
    return undefined
  }

  // ---- the recharge ----

  async resetInvalidAmountAndReloadRule(): Promise<void> {
    if (!AMOUNT_PATTERN.test(String(this.form.amount))) {
      this.setFields({ amount: 0 })
      toast('请输入正确充值金额')
    }
    await this.reloadRechargeRule(runInBackground)
  }

  /** Loads the recharge rule again after the card number, store or amount has changed, so that the form shows what will be booked. */
  async reloadRechargeRule(runRequest = runBlocking, shouldResetAmount = false): Promise<void> {
    if (this.form.sn && this.form.cardTypeId) await this.loadRechargeRule(shouldResetAmount, runRequest)
  }

  /**
   * Loads the recharge rule, which sets the bonus, the limits, the price and the validity. With `shouldResetAmount`, the amount becomes the
   * allowed minimum. Returns false if loading fails, or if a newer request has replaced this one.
   */
  async loadRechargeRule(shouldResetAmount: boolean, runRequest = runBlocking): Promise<boolean> {
    const { merchantId, cardId, cardTypeId, amount, sn } = this.form
    if (!sn) {
      toast('请选择会员卡')
      return false
    }

    const requestNumber = ++this.ruleRequestCount
    const query = { merchantId, cardId, cardTypeId, amount: toNumber(amount) }
    const reply = await runRequest(() =>
      successBy200($http.get<RechargeRule>(`${this.recordsPath}/getRechargeRule`, query)),
    )
    if (!reply || requestNumber !== this.ruleRequestCount) return false
    if (!isSuccess(reply)) {
      this.setFields({ giftAmount: 0, giftPoint: 0 })
      showFailure(reply, '查询失败')
      return false
    }

    const rule = reply.content ?? {}
    const minAmount = toNumber(rule.minAmount)
    const fields: Partial<NewCard> = {
      giftAmount: toNumber(rule.giftMoney),
      giftPoint: toNumber(rule.giftPoint),
      minAmount,
      maxAmount: toNumber(rule.maxAmount),
      typeAmount: rule.hasPayPlan ? toNumber(rule.amount) : 0,
      ...getValidityDates(rule),
    }
    // Keep an amount that the user has typed during the request.
    const resetsAmount = shouldResetAmount && amount === this.form.amount
    if (resetsAmount) fields.amount = minAmount
    this.setFields(fields)

    // The bonus is still the one for the previous amount, so load the rule again.
    const isBonusOutdated = resetsAmount && minAmount !== query.amount
    return isBonusOutdated ? this.loadRechargeRule(false, runRequest) : true
  }

  // ---- saving ----

  /** Runs the checks of a field that the user has left. A save waits for them, because the tap on the save button may have started them. */
  runFieldCheck(check: () => Promise<unknown>): Promise<unknown> {
    this.totalBeforeChecks = this.totalToPay
    const allChecks = Promise.all([this.runningChecks, check()]).finally(() => {
      if (allChecks === this.runningChecks) this.totalBeforeChecks = undefined
    })
    this.runningChecks = allChecks
    return allChecks
  }

  override async saveGoods(): Promise<void> {
    // Tapping the save button can start field checks that change the total, so remember the total that the user has seen.
    const { totalBeforeChecks = this.totalToPay } = this
    const { phone, sn } = this.form
    await runWithSpinner('加载中', () => this.runningChecks)

    // If a check has removed an invalid number, the user has already seen the reason. Just lead them to the field.
    if (phone !== this.form.phone) return this.scrollToField('phone')
    if (sn !== this.form.sn) return this.scrollToField('sn')

    // An error in the new values is more helpful than a message about the changed total, so show the error first.
    const error = this.findFormError() ?? this.findErrorIfTotalChanged(totalBeforeChecks)
    if (error) this.showError(error)
    else await super.saveGoods()
  }
  /** Returns a message with the new total if it differs from the one that the user has seen. To accept it, the user saves again. */
  private findErrorIfTotalChanged(seenTotal: number): ValidationError | undefined {
    return seenTotal === this.totalToPay ? undefined : [`金额小计：${this.totalToPay}`, 'total']
  }

  protected override findFormError(): ValidationError | undefined {
    const { merchantId, phone, sn, amount, password, repass, payNo } = this.form
    if (!merchantId) return ['请选择开卡门店', 'merchantName']
    if (phone.length !== PHONE_LENGTH) return ['手机号长度有误', 'phone']
    if (!/^\d+$/.test(phone)) return ['手机号必须是纯数字', 'phone']
    if (!sn) return ['请选择会员卡', 'sn']
    const amountError = findRechargeAmountError(toNumber(amount), this.form)
    if (amountError) return [amountError, 'amount']
    if (password !== repass) return ['两次密码不一致', 'repass']
    return payNo ? undefined : ['请选择付款方式', 'payName']
  }

  /** Loads the recharge rule again before the save, because bonus, limits and price may have changed since the form showed them. */
  protected override async askBeforeSave(): Promise<boolean> {
    const seenTotal = this.totalToPay
    const isRuleLoaded = await this.loadRechargeRule(false)
    if (!isRuleLoaded || isCardBeingIssued) return false

    const error = this.findFormError() ?? this.findErrorIfTotalChanged(seenTotal)
    if (!error) return true
    this.showError(error)
    return false
  }

  protected override createRequestBody(): RequestData {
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
   * Returns whether to send the request. Asks the user first if an earlier request got no response, because it may have issued a card. This
   * applies to requests for the same phone number, and to those that this form sent before the user corrected the phone number.
   */
  protected override async askToSaveAgain(): Promise<boolean> {
    this.unansweredTimestamps = await readUnansweredTimestamps(this.requestKey)
    const question = `上次${this.unknownOutcomeMessage}。\n上次保存：${this.unansweredTimestamps}\n是否再次保存?`
    const hasUnansweredRequest = this.unansweredTimestamps !== ''
    const shouldSend = hasUnansweredRequest
      ? await ask(question, { isDestructive: true })
      : await super.askToSaveAgain()
    if (!shouldSend) return false
    return saveTimestampOrAskToSend(this.requestKey, this.unansweredTimestamps)
  }

  protected override async sendRecord(body: RequestData): Promise<ResponseEnvelope> {
    const { requestKey, unansweredTimestamps } = this
    isCardBeingIssued = true
    try {
      const reply = await successBy200($http.postJSON(`${this.recordsPath}/openCard`, body))
      updateTimestampsAfterResponse(requestKey, unansweredTimestamps, reply)
      return reply
    } finally {
      isCardBeingIssued = false
    }
  }

  protected override async finishSuccessfulSave({ message }: ResponseEnvelope): Promise<void> {
    toastSuccess(message || '保存成功')
    this.closeAndDeleteDraft()
  }
}
