import { add } from '@/common/calculate'
import { DateHelper } from '@/common/date-helper'
import {
  $http,
  catchNoResponseError,
  isSuccess,
  loadWithSpinner,
  type RequestData,
  type ResponseEnvelope,
  showFailure,
  treatStatus200AsSuccess,
} from '@/common/http'
import { isSameId } from '@/common/ids'
import { type Numeric, toNumber } from '@/common/number-format'
import { getUserInfo } from '@/common/session'
import { pickFields } from '@/common/values'
import type { EnumValue } from '@/common/voucher'
import { ask, openDialog } from '@/platform/dialogs'
import { runWithSpinner, toast, toastFailure, toastSuccess } from '@/platform/overlay'
import { RecordEdit, type RecordReply, type ValidationError } from '@/records/record-edit'
import { chooseOption, type NamedRow } from '@/select-model'
import {
  fetchCardTypes,
  fetchMemberCardDataOrShowError,
  getGenderKey,
  type MemberCard,
  treatContentWithoutStatusAsSuccess,
} from '../member-card'
import { UnansweredRequests } from '../unanswered'
import { createNewCardTabs } from './open-card-rows'
import { convertRuleToCardFields, findRechargeAmountError, type RechargeRule } from './recharge-rule'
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

/** Whether another card already has a number. "unknown" if the server hasn't answered the question. */
type NumberState = 'free' | 'taken' | 'unknown'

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
/** For each field that was filled in automatically: the value that was filled in, and the one that was in the field before. */
type AutofilledFields = Partial<Record<keyof MemberFields, readonly [filledValue: string, valueBefore: string]>>

interface MemberLookupContent {
  member?: KnownMember
  memberCard?: MemberCard[]
}

/** The fields of a new card, before the user has entered anything. The first payment type is cash. */
const EMPTY_CARD: NewCard = {
  merchantId: '',
  merchantName: '',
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

const memberFields: readonly (keyof MemberFields)[] = ['name', 'gender', 'birthday', 'idCard']

const PHONE_LENGTH = 11
const MAX_ATTEMPTS = 10
const AMOUNT_PATTERN = /^([1-9]\d*|(0|[1-9]\d*)\.\d{1,2})$/

const createRandomCardNumber = () =>
  new DateHelper().format('YYYYMMDD') + String(Math.floor(Math.random() * 10_000)).padStart(4, '0')

/** Whether a card is being issued. All forms share this, because the user may close one form and open another during the request. */
let isCardBeingIssued = false

/**
 * Sends a request and waits for the response. `runWithScreenBlocked` is for requests after a tap. `runInBackground` lets the user go on
 * typing: use it for checks that start when the user leaves a field.
 */
type RequestRunner = <T>(request: () => Promise<T>) => Promise<T | undefined>
const runWithScreenBlocked: RequestRunner = request => loadWithSpinner('加载中', request)
const runInBackground: RequestRunner = request => catchNoResponseError(request())

interface RuleLoadingOptions {
  /** Whether to set the recharge amount to the minimum that the rule allows. */
  shouldSetMinimumAmount?: boolean
  runRequest?: RequestRunner
}

/** The form in which the user issues a card to a member, with the first recharge. */
export class NewCardForm extends RecordEdit<NewCard> {
  protected readonly recordsPath = 'member/member'
  protected override readonly sendingText = '处理中,请稍候...'
  isFrontCreateCard = true
  memberGenNo: CardNumberSource = 'MANUAL'
  /** The `autofilledFields`. Drafts contain `found`, so its name and format must stay. */
  private found: AutofilledFields = {}
  private ruleRequestCount = 0
  /** Earlier requests to issue a card for this phone number that got no response. They are loaded before each save. */
  private unansweredRequests: UnansweredRequests | undefined
  /** The checks that started when the user left a field. A save waits for them. */
  private runningChecks: Promise<unknown> = Promise.resolve()
  /** The total when the user last left a field. Undefined if no check is running. */
  private totalBeforeChecks: number | undefined
  /** The total that the user has seen. Running checks may already have changed it. */
  private get totalSeenByUser(): number {
    return this.totalBeforeChecks ?? this.totalToPay
  }

  get tabs() {
    return createNewCardTabs(this)
  }
  /**
   * The member's data that was filled in for the current phone number, and the values that were in the fields before. These earlier values
   * are restored when the user enters another phone number.
   */
  private get autofilledFields(): AutofilledFields {
    return this.found
  }
  private set autofilledFields(fields: AutofilledFields) {
    this.found = fields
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
    return add(add(amount, currentDeposit), typeAmount)
  }
  private get hasAmount(): boolean {
    return toNumber(this.form.amount) !== 0
  }

  protected override fetchRecord(): Promise<ResponseEnvelope<RecordReply<NewCard>>> {
    return treatStatus200AsSuccess($http.get(`${this.recordsPath}/initOpenCard`))
  }

  /** Applies the merchant's settings for new cards, and empties the form. The user's own store is preselected. */
  protected fillForm({ isFrontCreateCard, memberGenNo }: RecordReply<NewCard> & NewCardSettings): void {
    this.isFrontCreateCard = String(isFrontCreateCard) === 'true'
    this.memberGenNo = memberGenNo ?? 'MANUAL'
    const { merchantId = '', merchantName = '' } = getUserInfo()
    this.form = { ...EMPTY_CARD, merchantId, merchantName }
  }

  // ---- the member ----

  setPhone(phone: string): void {
    // If the phone number serves as the card's number, the old card number is no longer valid.
    const sn = this.isFrontCreateCard && this.memberGenNo === 'PHONE' ? '' : this.form.sn
    this.setFields({ phone, sn })
  }

  /** Restores the values that the fields had before the member's data was filled in. Fields that the user has changed since stay. */
  private undoMemberAutofill(): void {
    const earlierValues: Partial<MemberFields> = {}
    for (const [name, [filledValue, valueBefore]] of Object.entries(this.autofilledFields)) {
      const field = name as keyof MemberFields
      const isUnchanged = this.form[field] === filledValue
      if (isUnchanged) earlierValues[field] = valueBefore
    }
    this.setFields(earlierValues)
    this.autofilledFields = {}
  }

  /** Fills in the data of the member with the entered phone number. Removes the number if the member can't get another card. */
  async lookUpMemberByPhone(): Promise<void> {
    this.undoMemberAutofill()
    const { phone } = this.form
    if (phone.length !== PHONE_LENGTH) return toast('请输入正确手机号')

    // fields that the user changes during the request stay as they are
    const formBeforeRequest = { ...this.form }
    const path = `${this.recordsPath}/fetchByPhone`
    const reply = await fetchMemberCardDataOrShowError<MemberLookupContent>(
      path,
      { phone },
      treatContentWithoutStatusAsSuccess,
    )
    const hasPhoneChanged = phone !== this.form.phone
    if (!reply || hasPhoneChanged) return

    const { member, memberCard: existingCards = [] } = reply.content ?? {}
    const allowsOnlyOneCard = String(getUserInfo().xjlEnable) === 'true'
    if (allowsOnlyOneCard && existingCards.length > 0) {
      toastFailure('此会员已存在会员卡')
      this.setPhone('')
      return
    }
    if (member) this.fillInMemberFields(member, formBeforeRequest)
  }

  /** Fills in the member's data, except in fields that the user has changed during the request. */
  private fillInMemberFields(member: KnownMember, formBeforeRequest: NewCard): void {
    const knownValues: Partial<MemberFields> = {
      name: member.name,
      gender: member.gender?.text,
      birthday: member.birthday,
      idCard: member.cardNo,
    }
    const isUntouched = (field: keyof MemberFields) => this.form[field] === formBeforeRequest[field]
    const fieldsToFillIn = memberFields.filter(field => knownValues[field] && isUntouched(field))

    // `undoMemberAutofill` needs the new values and those before
    this.autofilledFields = Object.fromEntries(
      fieldsToFillIn.map(field => [field, [knownValues[field], formBeforeRequest[field]]]),
    )
    this.setFields(pickFields(knownValues, fieldsToFillIn))
  }

  // ---- the card ----

  /** Lets the user choose the type of a new card. */
  async chooseCardType(): Promise<void> {
    const types = await loadWithSpinner('加载中', fetchCardTypes)
    if (!types) return

    const chosen = this.form.cardTypeName
    const type = await chooseOption({ title: '卡类型', valueList: types, labelProp: 'name', chosen })
    if (!type) return
    const { id, name } = type as NamedRow
    await this.applyCardChoice({ cardTypeId: id, cardTypeName: name })
  }

  /** Lets the user choose a card that the merchant has in stock. It already has a number and a type. */
  async chooseCardFromStock(): Promise<void> {
    const card = await openDialog(SelectCard, {})
    if (!card) return
    const { id, sn = '', cardTypeId = '', cardTypeName = '', deposit } = card
    await this.applyCardChoice({
      cardId: id,
      sn,
      cardTypeId,
      cardTypeName,
      currentDeposit: toNumber(deposit),
      // `applyCardChoice` loads the recharge rule, which contains the new card's validity
      startTime: '',
      endTime: '',
    })
  }

  /** Puts the chosen card or card type into the form, and loads its recharge rule. */
  private async applyCardChoice(card: Partial<NewCard>): Promise<void> {
    const { cardId: previousId, cardTypeId: previousTypeId } = this.form
    const isSameCard = isSameId(card.cardId, previousId) && isSameId(card.cardTypeId, previousTypeId)
    const replacesOtherCard = !isSameCard && Boolean(previousTypeId)
    // the amount was entered for the other card
    this.setFields(replacesOtherCard ? { ...card, amount: 0 } : card)

    const keepsAmount = isSameCard && this.hasAmount
    await this.loadRechargeRule({ shouldSetMinimumAmount: !keepsAmount })
  }

  /** Asks the server whether another card already has this number. If the request fails, the result is "unknown". */
  private async checkNumberOrShowError(no: string, runRequest = runWithScreenBlocked): Promise<NumberState> {
    const reply = await runRequest(() =>
      treatStatus200AsSuccess($http.get(`${this.recordsPath}/fetchCardBySn`, { no })),
    )
    if (isSuccess(reply)) return reply?.content == null ? 'free' : 'taken'
    showFailure(reply, '查询失败')
    return 'unknown'
  }

  /** Removes the card number that the user has typed if another card already has it. Otherwise, loads the card's recharge rule. */
  async applyTypedCardNumber(): Promise<void> {
    const { sn } = this.form
    const isTaken = sn !== '' && (await this.checkNumberOrShowError(sn, runInBackground)) === 'taken'
    // a number that the user has typed in the meantime is checked separately
    const hasNumberChanged = sn !== this.form.sn
    if (hasNumberChanged) return

    if (isTaken) {
      toastFailure('此卡号已被使用，请输入其他卡号')
      this.setFields({ sn: '' })
      return
    }
    // loads nothing if the number is empty
    await this.setNumberAndLoadRechargeRule(sn, runInBackground)
  }

  /** Gives the card a new number: the member's phone number or a random one, depending on the merchant's settings. */
  async generateCardNumber(): Promise<void> {
    if (this.memberGenNo === 'PHONE') {
      await this.usePhoneAsCardNumber()
      return
    }
    const sn = await this.findFreeNumberOrShowError()
    if (sn !== undefined) await this.setNumberAndLoadRechargeRule(sn)
  }

  /** Sets the card's number, and loads the recharge rule if the type is known. An amount that the user has already typed stays. */
  private async setNumberAndLoadRechargeRule(sn: string, runRequest = runWithScreenBlocked): Promise<void> {
    this.setFields({ sn })
    await this.loadRuleIfCardIsChosen({ shouldSetMinimumAmount: !this.hasAmount, runRequest })
  }

  /** Makes the member's phone number the card's number. If it is invalid or another card has it, the card gets no number. */
  private async usePhoneAsCardNumber(): Promise<void> {
    const { phone } = this.form
    if (phone.length !== PHONE_LENGTH) {
      toast('请输入正确手机号')
      this.setFields({ sn: '' })
      return
    }

    // if the check fails, the number is used anyway
    const isTaken = (await this.checkNumberOrShowError(phone)) === 'taken'
    if (isTaken) {
      toastFailure('此手机号已注册会员卡，请勿重复注册')
      this.setFields({ sn: '' })
      return
    }
    await this.setNumberAndLoadRechargeRule(phone)
  }

  /** Returns a random card number that no card has yet. If that fails, the user sees the reason, and the result is undefined. */
  private async findFreeNumberOrShowError(): Promise<string | undefined> {
    for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
      const sn = createRandomCardNumber()
      const numberState = await this.checkNumberOrShowError(sn)
      if (numberState === 'unknown') return undefined
      if (numberState === 'free') return sn
    }
    toastFailure('卡号生成失败，请重试')
    return undefined
  }

  // ---- the recharge ----

  /** Replaces an invalid recharge amount with 0, and loads the recharge rule again, because the bonus depends on the amount. */
  async resetInvalidAmountAndReloadRule(): Promise<void> {
    const isValid = AMOUNT_PATTERN.test(String(this.form.amount))
    if (!isValid) {
      this.setFields({ amount: 0 })
      toast('请输入正确充值金额')
    }
    await this.loadRuleIfCardIsChosen({ runRequest: runInBackground })
  }

  /** Loads the recharge rule if the card's number and type are known. Call this after a change on which the rule depends. */
  async loadRuleIfCardIsChosen(options?: RuleLoadingOptions): Promise<void> {
    const { sn, cardTypeId } = this.form
    if (sn && cardTypeId) await this.loadRechargeRule(options)
  }

  /** Loads the recharge rule, and puts its values into the form, such as the bonus. Returns false if there is no rule to use. */
  async loadRechargeRule(options: RuleLoadingOptions = {}): Promise<boolean> {
    const { shouldSetMinimumAmount = false, runRequest = runWithScreenBlocked } = options
    const { sn, amount: amountBeforeRequest } = this.form
    if (!sn) {
      toast('请选择会员卡')
      return false
    }

    const rule = await this.loadRuleOrRemoveBonus(runRequest)
    if (!rule) return false

    const ruleFields = convertRuleToCardFields(rule)
    const { minAmount } = ruleFields
    // an amount that the user has typed during the request stays
    const usesMinimum = shouldSetMinimumAmount && this.form.amount === amountBeforeRequest
    this.setFields(usesMinimum ? { ...ruleFields, amount: minAmount } : ruleFields)

    // the bonus depends on the amount, so load it for the new one
    const isNewAmount = usesMinimum && minAmount !== toNumber(amountBeforeRequest)
    return isNewAmount ? this.loadRechargeRule({ runRequest }) : true
  }

  /**
   * Loads the recharge rule for the form's values. If the server reports an error, the bonus is removed. The result is then undefined. It
   * is also undefined without a response, or if a newer request has started.
   */
  private async loadRuleOrRemoveBonus(runRequest: RequestRunner): Promise<RechargeRule | undefined> {
    const requestNumber = ++this.ruleRequestCount
    const { merchantId, cardId, cardTypeId, amount } = this.form
    const query = { merchantId, cardId, cardTypeId, amount: toNumber(amount) }
    const reply = await runRequest(() =>
      treatStatus200AsSuccess($http.get<RechargeRule>(`${this.recordsPath}/getRechargeRule`, query)),
    )
    const isLatestRequest = requestNumber === this.ruleRequestCount
    if (!reply || !isLatestRequest) return undefined
    if (isSuccess(reply)) return reply.content ?? {}

    this.setFields({ giftAmount: 0, giftPoint: 0 })
    showFailure(reply, '查询失败')
    return undefined
  }

  // ---- saving ----

  /** Runs the check of a field that the user has left, for example by tapping the save button. A save waits for these checks. */
  async runFieldCheck(check: () => Promise<unknown>): Promise<void> {
    // if the check changes the total, `saveGoods` must show the new one before it saves
    this.totalBeforeChecks = this.totalToPay
    const checksSoFar = Promise.all([this.runningChecks, check()])
    this.runningChecks = checksSoFar
    await checksSoFar

    // if the user has left another field in the meantime, its check is still running
    const isNewerCheckRunning = this.runningChecks !== checksSoFar
    if (!isNewerCheckRunning) this.totalBeforeChecks = undefined
  }

  /** Saves the card after the running checks of its fields. Stops if they have changed something that the user must see first. */
  override async saveGoods(): Promise<void> {
    const { totalSeenByUser } = this
    const fieldClearedByCheck = await this.waitForChecksAndFindClearedField()
    if (fieldClearedByCheck) {
      // the check has already told the user what is wrong
      this.scrollToField(fieldClearedByCheck)
      return
    }

    const error = this.findFormError() ?? this.findErrorIfTotalChanged(totalSeenByUser)
    if (error) this.showError(error)
    else await super.saveGoods()
  }
  /** Waits for the running checks. If one has removed an invalid phone number or card number, returns its field. */
  private async waitForChecksAndFindClearedField(): Promise<'phone' | 'sn' | undefined> {
    const { phone, sn } = this.form
    await runWithSpinner('加载中', () => this.runningChecks)
    if (phone !== this.form.phone) return 'phone'
    return sn === this.form.sn ? undefined : 'sn'
  }
  /** Returns a message with the new total if it differs from the one that the user has seen. To accept it, the user saves again. */
  private findErrorIfTotalChanged(seenTotal: number): ValidationError | undefined {
    return seenTotal === this.totalToPay ? undefined : { message: `金额小计：${this.totalToPay}`, field: 'total' }
  }

  protected override findFormError(): ValidationError | undefined {
    const { merchantId, phone, sn, amount, password, repass, payNo } = this.form
    if (!merchantId) return { message: '请选择开卡门店', field: 'merchantName' }
    if (phone.length !== PHONE_LENGTH) return { message: '手机号长度有误', field: 'phone' }
    if (!/^\d+$/.test(phone)) return { message: '手机号必须是纯数字', field: 'phone' }
    if (!sn) return { message: '请选择会员卡', field: 'sn' }
    const amountError = findRechargeAmountError(toNumber(amount), this.form)
    if (amountError) return { message: amountError, field: 'amount' }
    if (password !== repass) return { message: '两次密码不一致', field: 'repass' }
    return payNo ? undefined : { message: '请选择付款方式', field: 'payName' }
  }

  /** Loads the recharge rule again before the save, because bonus, limits and price may have changed since the form showed them. */
  protected override async ensureReadyToSave(): Promise<boolean> {
    const seenTotal = this.totalToPay
    const isRuleLoaded = await this.loadRechargeRule()
    if (!isRuleLoaded) return false
    // another form, which the user has closed, may still be waiting for the response to its save
    if (isCardBeingIssued) return false

    const error = this.findFormError() ?? this.findErrorIfTotalChanged(seenTotal)
    if (!error) return true
    this.showError(error)
    return false
  }

  /** Creates the body of the request that issues the card. The server expects the card's number and type under two names each. */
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
   * Asks whether to send the request if an earlier one got no response, because that one may have issued a card. The phone then remembers
   * the new request, in case it gets no response either.
   */
  protected override async askAboutPossibleDuplicate(): Promise<boolean> {
    const requests = await UnansweredRequests.load(this.requestKey)
    this.unansweredRequests = requests

    // without requests for this phone number, the base class asks if this form has sent one for another number
    const shouldSend = requests.hasEarlierRequests
      ? await this.askToSendAgain(requests.earlierTimes)
      : await super.askAboutPossibleDuplicate()
    if (!shouldSend) return false
    return requests.saveNewRequestOrAskToContinue()
  }
  private askToSendAgain(earlierTimes: string): Promise<boolean> {
    const question = `上次${this.unknownOutcomeMessage}。\n上次保存：${earlierTimes}\n是否再次保存?`
    return ask(question, { isDestructive: true })
  }

  /** Issues the card. Until the response arrives, `isCardBeingIssued` prevents all forms from issuing another one. */
  protected override async sendRecord(body: RequestData): Promise<ResponseEnvelope> {
    const { unansweredRequests } = this
    isCardBeingIssued = true
    try {
      const reply = await treatStatus200AsSuccess($http.postJSON(`${this.recordsPath}/openCard`, body))
      unansweredRequests?.forgetAnsweredRequest(reply)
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
