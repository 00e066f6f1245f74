import { loadWithSpinner } from '@/common/http'
import { isSameId } from '@/common/ids'
import { ReactiveObject } from '@/common/reactive-object'
import { getUserInfo } from '@/common/session'
import { pickFields } from '@/common/values'
import { openDialog } from '@/platform/dialogs'
import { push, type Screen } from '@/platform/navigation'
import { prepareToRepeatSuccessToast, toast, toastFailure } from '@/platform/overlay'
import { CARD_PERMISSIONS, fetchMemberCardDataOrShowError, type MemberCard, searchMemberCards } from '../member-card'
import CardDialog from './CardDialog.vue'
import { CardOperation, type DialogValues, type Operation } from './card-operation'
import { chooseCard } from './choose-card'
import DetailsCom from './DetailsCom.vue'

/** The fields for store and payment type. They keep their values for the next card, because they depend on where the user works. */
const STORE_AND_PAYMENT: readonly (keyof DialogValues)[] = ['merchantId', 'merchantName', 'payNo', 'payName']

/** The screen on which the user finds a member card and carries out operations on it, such as a recharge. */
export class MemberCardScreen extends ReactiveObject {
  keyword = ''
  member: MemberCard | undefined
  /**
   * Whether the last attempt to load the card failed. The values shown may then be out of date, so the next operation reloads the card
   * first.
   */
  hasLoadFailed = false
  private cardId: string
  /** Whether an operation is running or a dialog of this card is open. */
  private isBusy = false
  /** The number of searches so far. It shows whether a response belongs to the latest search. */
  private searchCount = 0
  /** For each operation, the card and the values of its last dialog. */
  private readonly keptValues = new Map<Operation, { cardId: string; fields: DialogValues }>()

  constructor(private readonly screen: Pick<Screen, 'query' | 'onLeave'>) {
    super()
    this.cardId = screen.query.id ?? ''
    if (this.cardId) void this.getData()
  }

  /** Whether the user has a permission for member cards. These permissions are in the user's data, not with the other permissions. */
  hasPermission(code: string): boolean {
    return code === '' || getUserInfo().permissions?.includes(CARD_PERMISSIONS + code) === true
  }

  /** Returns the operations that the user's permissions and the card's state allow. */
  getAvailableOperations(row: readonly Operation[]): readonly Operation[] {
    const { member } = this
    if (!member) return []
    return row.filter(({ permission, isShown }) => this.hasPermission(permission) && (isShown?.(member) ?? true))
  }

  private showCard(card: MemberCard): void {
    this.member = card
    this.cardId = card.id
    this.hasLoadFailed = false
  }

  /** Loads the shown card again, and returns it. Returns undefined if that fails, or if the user has found another card by then. */
  async getData(cardId = this.cardId): Promise<MemberCard | undefined> {
    const reply = await loadWithSpinner('正在加载...', () =>
      fetchMemberCardDataOrShowError<MemberCard>('member/member/fetchCardById', { cardId }),
    )
    const isCardStillShown = isSameId(cardId, this.cardId)
    if (!isCardStillShown) return undefined

    const card = reply?.content
    if (!card) {
      this.hasLoadFailed = true
      return undefined
    }
    this.showCard({ ...card, id: cardId })
    return this.member
  }

  /** Finds a card by its number or by the member's phone number, and shows it. */
  async findAndShowCard(): Promise<void> {
    const searchText = this.keyword.trim()
    // A search empties the field. So after a second tap on the search button, there is no text, and the card that was found stays.
    if (searchText) this.removeShownCard()

    const foundCards = await this.searchCards(searchText)
    if (!foundCards) return

    const hasUserTypedNextNumber = this.keyword.trim() !== searchText
    if (!hasUserTypedNextNumber) this.keyword = ''

    if (foundCards.length === 0) {
      this.showNothingFound(searchText)
      return
    }
    const card = await chooseCard(foundCards)
    if (card) this.showCard(card)
  }
  private showNothingFound(searchText: string): void {
    if (searchText) toastFailure('未查询到会员信息')
    else toast('请输入会员手机号或卡号')
  }

  /** Returns the cards that the server finds. Returns undefined after an error, or if a newer search has started. */
  private async searchCards(searchText: string): Promise<readonly MemberCard[] | undefined> {
    const searchNumber = ++this.searchCount
    const foundCards = await loadWithSpinner('正在加载...', () => searchMemberCards(searchText))
    const isLatestSearch = searchNumber === this.searchCount
    return isLatestSearch ? foundCards : undefined
  }

  /** Removes the previous card before a search. If the search takes a long time or fails, the user can't charge the wrong member. */
  private removeShownCard(): void {
    this.member = undefined
    this.cardId = ''
    this.hasLoadFailed = false
  }

  /** Runs an action with the shown card. If the user has typed another card's number, only shows that card. */
  private async runWithCard(action: (card: MemberCard) => Promise<unknown>): Promise<void> {
    const hasNewNumber = this.keyword.trim() !== ''
    if (hasNewNumber) return this.findAndShowCard()
    if (this.isBusy || !this.member) return

    this.isBusy = true
    try {
      await action(this.member)
    } finally {
      this.isBusy = false
    }
  }

  /** Opens the dialog for an operation, such as a recharge. After a success, the card is loaded again to show the new values. */
  startCardOperation(operation: Operation): Promise<void> {
    return this.runWithCard(member => this.openOperationDialog(operation, member))
  }

  /** Opens the dialog for an operation, and waits until it is closed. If the operation has succeeded, the card is loaded again. */
  private async openOperationDialog(operation: Operation, member: MemberCard): Promise<void> {
    const dialogState = await this.prepareOperation(operation, member)
    if (!dialogState) return

    const closing = openDialog(CardDialog, { page: dialogState })
    // load the remaining data while the user already sees the dialog
    void operation.loadAfterOpening?.(dialogState)
    const isDone = await closing

    this.rememberValuesForNextDialog(operation, dialogState)
    if (isDone) await this.reloadCardAfterSuccess(dialogState.card.id)
  }

  /** Prepares an operation for its dialog. Returns undefined if its data can't be loaded, or if another card is shown by then. */
  private async prepareOperation(operation: Operation, member: MemberCard): Promise<CardOperation | undefined> {
    const needsReload = this.hasLoadFailed || operation.needsCurrentCard
    const card = needsReload ? await this.getData() : member
    if (!card) return undefined

    const dialogState = new CardOperation({
      operation,
      card,
      reloadCard: () => this.getData(card.id),
      screen: this.screen,
      valuesFromLastDialog: this.getValuesFromLastDialog(operation, card),
    })
    if (operation.loadBeforeOpening) {
      const isDataLoaded = await operation.loadBeforeOpening(dialogState)
      if (!isDataLoaded) return undefined
    }

    const isCardStillShown = isSameId(card.id, this.cardId)
    return isCardStillShown ? dialogState : undefined
  }

  private async reloadCardAfterSuccess(cardId: string): Promise<void> {
    // If the card can't be loaded, the error message would replace the success message.
    const showSuccessAgain = prepareToRepeatSuccessToast('操作成功')
    await this.getData(cardId)
    if (this.hasLoadFailed) showSuccessAgain()
  }

  /** Remembers the values that the next dialog of this operation needs. */
  private rememberValuesForNextDialog(operation: Operation, { card, form }: CardOperation): void {
    const { keptFields } = operation
    if (keptFields) this.keptValues.set(operation, { cardId: card.id, fields: pickFields(form, keptFields) })
  }
  /** Returns the values that a dialog takes over from the last one of the same operation. For another card, only store and payment type. */
  private getValuesFromLastDialog(operation: Operation, card: MemberCard): DialogValues | undefined {
    const lastDialog = this.keptValues.get(operation)
    if (!lastDialog) return undefined
    const isSameCard = isSameId(lastDialog.cardId, card.id)
    return isSameCard ? lastDialog.fields : pickFields(lastDialog.fields, STORE_AND_PAYMENT)
  }

  openCardHistory(): Promise<void> {
    return this.runWithCard(member => openDialog(DetailsCom, { member }))
  }

  openNewCardForm(): void {
    void push('/pages/pagesMemberCard/memberCard/add')
  }
}
