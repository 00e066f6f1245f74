import {
  $http,
  isFailure,
  isSuccess,
  loadWithSpinner,
  type RequestData,
  sendWithSpinner,
  showFailure,
  treatStatus200AsSuccess,
} from '@/common/http'
import { isSameId } from '@/common/ids'
import type { Numeric } from '@/common/number-format'
import { pickFields } from '@/common/values'
import { convertFieldsToTexts, hasColleagueChange, RECORD_CHANGED } from '@/forms/colleague-changes'
import { askToContinueWithUnsavedChanges, BaseEditor } from '@/forms/edit'
import type { FormRow } from '@/forms/form-row'
import { ask } from '@/platform/dialogs'
import type { Screen } from '@/platform/navigation'
import { toast, toastFailure, toastSuccess } from '@/platform/overlay'
import { fetchMemberCardDataOrShowError, fetchPayTypes, type MemberCard, type PayType } from '../member-card'
import { UnansweredRequests } from '../unanswered'

/** The values that the user enters in the dialogs. Numbers are kept as strings, to distinguish a typed "0" from an empty field. */
export interface DialogValues {
  /** Whether to add money or points to the card. If false, they are deducted. */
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
  /** Whether the balance has changed since the user typed the amount to pay back. If so, they have to type the amount again. */
  isOutdated?: boolean
}

/** Why the operation can't be sent, and the field that the user has to correct. */
interface InputError {
  message: string
  field: string
}

/** An operation on a card, such as a recharge. Describes its button, its dialog and its request. */
export interface Operation {
  buttonLabel: string
  /** The title of its dialog. */
  title: string
  icon: string
  /** The permission code, without the prefix `CARD_PERMISSIONS`. */
  permission: string
  isShown?: (card: MemberCard) => boolean
  getInitialValues?: (card: MemberCard) => DialogValues
  /**
   * Whether the operation overwrites the member's data or cancels the card. If so, the card is loaded again before the dialog opens, and
   * checked for changes before the request is sent.
   */
  needsCurrentCard?: boolean
  /**
   * The fields that keep their values when the dialog is opened again for the same card. If it is opened for another card, only store and
   * payment type keep their values.
   */
  keptFields?: readonly (keyof DialogValues)[]
  /** Loads data that the dialog needs before it opens. If this returns false, the dialog doesn't open. */
  loadBeforeOpening?: (page: CardOperation) => Promise<boolean>
  /** Loads data after the dialog has opened, and again if it is unclear whether a request was carried out. */
  loadAfterOpening?: (page: CardOperation) => unknown
  getFormRows: (form: DialogValues) => readonly FormRow<CardOperation, DialogValues>[]
  findInputError?: (form: DialogValues) => InputError | undefined
  path: string
  isSentAsJson?: boolean
  createRequestBody: (form: DialogValues, card: MemberCard) => RequestData
  /**
   * Returns texts with the balance, points or validity that this operation changes, such as "储值余额：140.00". They show whether an earlier
   * request was carried out. Omit this function if it does no harm to carry out the operation twice.
   */
  getBalanceTexts?: (card: MemberCard) => readonly string[]
  /** New values for the dialog's fields if a value from `getBalanceTexts` has changed since the user saw it. */
  valuesAfterChange?: DialogValues
  /** Returns a success message that replaces the one from the server. With an empty string, no message is shown. */
  getSuccessMessage?: (form: DialogValues) => string | undefined
}

interface CardOperationOptions {
  operation: Operation
  card: MemberCard
  reloadCard: () => Promise<MemberCard | undefined>
  screen: Pick<Screen, 'onLeave'>
  valuesFromLastDialog: DialogValues | undefined
}

const UNKNOWN_OUTCOME = '未收到保存结果，可能已保存成功'

/**
 * The dialog for an operation on a member card, such as a recharge. If the server doesn't respond, the dialog stays open and reloads the
 * card. The user must confirm before a recharge, for example, is sent again, because the first request may have succeeded.
 */
export class CardOperation extends BaseEditor {
  readonly operation: Operation
  card: MemberCard
  /** Loads the card again. Returns undefined if that fails. */
  private readonly reloadCard: () => Promise<MemberCard | undefined>
  form: DialogValues
  payTypes: readonly PayType[] = []
  /** Earlier requests for this operation on this card that got no response. They are loaded before each new request. */
  private unansweredRequests: UnansweredRequests | undefined

  constructor({ operation, card, reloadCard, screen, valuesFromLastDialog }: CardOperationOptions) {
    super({ query: {}, onLeave: screen.onLeave })
    this.operation = operation
    this.card = card
    this.reloadCard = reloadCard
    this.loading = 'done'
    this.form = { ...this.getInitialValues(card), ...valuesFromLastDialog }
  }

  /** The key under which the app remembers unanswered requests for this operation on this card. */
  private get requestKey(): string {
    return `${this.card.id}/${this.operation.buttonLabel}`
  }

  /** Sets values that the user has entered. */
  setFields(fields: DialogValues): void {
    Object.assign(this.form, fields)
    this.hasUnsavedChanges = true
  }
  enterValue(row: FormRow<CardOperation, DialogValues>, value: unknown): void {
    if (row.setValue) row.setValue(this, value)
    else this.setFields({ [row.field]: value })
  }
  async selectDkRow(row: FormRow<CardOperation, DialogValues>): Promise<void> {
    const chosen = await row.openPicker?.(this)
    if (chosen) this.setFields(chosen)
  }

  async loadPayTypes(): Promise<boolean> {
    const types = await loadWithSpinner('加载中', fetchPayTypes)
    this.payTypes = types ?? []
    return types !== undefined
  }

  /** Loads the number of points that the member has at the chosen store. They stay empty if that fails. */
  async loadMemberPointsForStore(): Promise<void> {
    const { merchantId } = this.form
    const query = { merchantId, cardId: this.card.id, memberId: this.card.memberId }
    this.form.curPoint = undefined
    const reply = await loadWithSpinner('加载中', () =>
      fetchMemberCardDataOrShowError<{ curPoint?: Numeric }>('member/member/merchantRechargeInit', query),
    )
    const isStoreUnchanged = isSameId(merchantId, this.form.merchantId)
    if (isStoreUnchanged) this.form.curPoint = reply?.content?.curPoint
  }

  /** Checks and sends the operation. Returns whether the server has carried it out. */
  async validateAndSendOperation(): Promise<boolean> {
    const isDone = await this.submitIfReady(async () => {
      const shouldSend = this.validateInputOrShowError() && (await this.confirmSending())
      return shouldSend && this.sendOperationRequest()
    })
    return isDone === true
  }

  /** Returns whether the entered values are valid. If a value is invalid, the user sees the error and is led to the field. */
  private validateInputOrShowError(): boolean {
    const error = this.operation.findInputError?.(this.form)
    if (!error) return true
    toast(error.message)
    this.fieldToHighlight = error.field
    return false
  }

  /** Returns whether to send the operation. The user must confirm if this could do harm. */
  private async confirmSending(): Promise<boolean> {
    const { getBalanceTexts, needsCurrentCard } = this.operation
    const changesBalance = getBalanceTexts !== undefined
    if (changesBalance) return this.confirmBalanceChange()
    return needsCurrentCard ? this.mergeColleagueChanges() : true
  }

  /** Returns whether to send an operation that changes the card's balance, points or validity. It must not be carried out twice. */
  private async confirmBalanceChange(): Promise<boolean> {
    const requests = await UnansweredRequests.load(this.requestKey)
    this.unansweredRequests = requests
    const isConfirmed = await this.confirmSeenBalance(requests)
    return isConfirmed && requests.saveNewRequestOrAskToContinue()
  }
  /** Returns whether the user's decision still fits the card's balance. If earlier requests got no response, also asks for a decision. */
  private async confirmSeenBalance({ hasEarlierRequests, earlierTimes }: UnansweredRequests): Promise<boolean> {
    if (hasEarlierRequests && !(await this.askToRepeatOperation(earlierTimes))) return false

    // the user decides by the balance on the screen, for example how much to pay back when they cancel a card
    const dependsOnSeenBalance = hasEarlierRequests || this.operation.needsCurrentCard
    return dependsOnSeenBalance ? this.ensureCardUnchanged() : true
  }

  /** Asks whether to send an operation again. The card's current balance, points or validity show whether it was carried out. */
  private async askToRepeatOperation(earlierTimes: string): Promise<boolean> {
    const card = await this.reloadCard()
    if (!card) return false
    this.showReloadedCard(card)
    // the entered values may no longer be valid for the reloaded card
    if (!this.validateInputOrShowError()) return false

    const question = [
      `上次${UNKNOWN_OUTCOME}。`,
      `上次保存：${earlierTimes}`,
      ...this.getBalanceTexts(card),
      '是否再次保存?',
    ].join('\n')
    return ask(question, { isDestructive: true })
  }

  /** Returns whether the card's balance, points or validity are the same on the server. If not, the user sees the new values. */
  private async ensureCardUnchanged(): Promise<boolean> {
    const card = await this.reloadCard()
    if (!card) return false
    const isUnchanged = this.showReloadedCard(card)
    if (!isUnchanged) toastFailure(`会员卡有变动，${this.getBalanceTexts(card).join('，')}`, 3000)
    return isUnchanged
  }

  private getBalanceTexts(card: MemberCard): readonly string[] {
    return this.operation.getBalanceTexts?.(card) ?? []
  }

  /** Shows the reloaded card. Returns whether its balance, points or validity are the same as before. */
  private showReloadedCard(card: MemberCard): boolean {
    const isUnchanged = this.getBalanceTexts(card).join() === this.getBalanceTexts(this.card).join()
    this.card = card
    if (!isUnchanged) Object.assign(this.form, this.operation.valuesAfterChange)
    return isUnchanged
  }

  /** Adds colleagues' changes to the member's data before it is sent, and asks the user to confirm them. Returns whether to send it. */
  private async mergeColleagueChanges(): Promise<boolean> {
    const seen = this.getInitialValues(this.card)
    const card = await this.reloadCard()
    if (!card) return false
    this.card = card

    const current = this.getInitialValues(card)
    const { hasColleagueChanges, valuesToUpdate } = compareWithServer({ seen, entered: this.form, current })
    this.setFields(valuesToUpdate)
    if (!hasColleagueChanges) return true

    const isConfirmed = await askToContinueWithUnsavedChanges(RECORD_CHANGED)
    // the question may have been open for minutes, so look for changes again
    return isConfirmed && this.mergeColleagueChanges()
  }

  /** Returns the values with which the dialog opens for a card. */
  private getInitialValues(card: MemberCard): DialogValues {
    return this.operation.getInitialValues?.(card) ?? {}
  }

  /** Sends the operation, and shows the outcome. Returns whether it has succeeded and the user hasn't left the screen. */
  private async sendOperationRequest(): Promise<boolean> {
    const { path, isSentAsJson, createRequestBody } = this.operation
    const body = createRequestBody(this.form, this.card)
    const sendBody = () => (isSentAsJson ? $http.postJSON(path, body) : $http.post(path, body))
    const reply = await sendWithSpinner('处理中,请稍候...', () => treatStatus200AsSuccess(sendBody()))
    this.unansweredRequests?.forgetAnsweredRequest(reply)
    if (this.isScreenClosed) return false

    const hasSucceeded = isSuccess(reply)
    if (hasSucceeded) this.showSuccessMessage(reply?.message)
    else if (isFailure(reply)) showFailure(reply, '操作失败')
    else await this.showCardAfterUnknownOutcome()
    return hasSucceeded
  }
  private showSuccessMessage(serverMessage: string | undefined): void {
    const operationMessage = this.operation.getSuccessMessage?.(this.form)
    toastSuccess(operationMessage ?? (serverMessage || '操作成功'))
  }

  /** Loads the card's current values, so that the user can see whether the operation was carried out. */
  private async showCardAfterUnknownOutcome(): Promise<void> {
    const card = await this.reloadCard()
    if (card) this.showReloadedCard(card)
    await this.operation.loadAfterOpening?.(this)
    toastFailure(UNKNOWN_OUTCOME, 3000)
  }
}

interface MemberDataVersions {
  /** The values with which the dialog opened. */
  seen: DialogValues
  /** The values in the dialog's fields. */
  entered: DialogValues
  /** The values on the server. */
  current: DialogValues
}
/** Returns whether colleagues have changed the member's data, and the current values of the fields that the user hasn't changed. */
function compareWithServer({ seen, entered, current }: MemberDataVersions) {
  const seenTexts = convertFieldsToTexts(seen)
  const enteredTexts = convertFieldsToTexts(entered)
  const fields = Object.keys(current) as (keyof DialogValues)[]
  const untouchedFields = fields.filter(field => enteredTexts[field] === seenTexts[field])
  return {
    // an earlier request may have saved the entered values, so these aren't a colleague's
    hasColleagueChanges: hasColleagueChange(fields, convertFieldsToTexts(current), [seenTexts, enteredTexts]),
    valuesToUpdate: pickFields(current, untouchedFields),
  }
}
