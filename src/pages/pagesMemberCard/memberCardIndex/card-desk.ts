import { Behaviour } from '@/common/behaviour'
import { reading } from '@/common/http'
import { sameId } from '@/common/ids'
import { userInfo } from '@/common/session'
import { open } from '@/platform/dialogs'
import { push, type Screen } from '@/platform/navigation'
import { saidNow, toast, toastFailure } from '@/platform/overlay'
import { CARD_PERMISSIONS, findCards, lookUp, type MemberCard } from '../member-card'
import CardDialog from './CardDialog.vue'
import { CardOperation, type Fields, type Operation } from './card-operation'
import DetailsCom from './DetailsCom.vue'
import MoreCard from './MoreCard.vue'

/** The fields for store and payment type. They keep their values for the next card, because they depend on where the user works. */
const CHOSEN: readonly (keyof Fields)[] = ['merchantId', 'merchantName', 'payNo', 'payName']

const only = (fields: Fields, names: readonly (keyof Fields)[]): Fields =>
  Object.fromEntries(names.map(name => [name, fields[name]]))

/** The screen on which the user finds a member card and carries out operations on it, such as a recharge. */
export class CardDesk extends Behaviour {
  keyword = ''
  member: MemberCard | undefined
  /** Whether the last attempt to load the card has failed, so that the shown values may be old. The next operation loads it first. */
  outdated = false
  private cardId: string
  /** Whether an operation is running or a dialog of this card is open. */
  private busy = false
  /** The number of searches so far, to ignore the response to an earlier search. */
  private searches = 0
  private readonly kept = new Map<Operation, { cardId: string; fields: Fields }>()

  constructor(private readonly screen: Pick<Screen, 'query' | 'onLeave'>) {
    super()
    this.cardId = screen.query.id ?? ''
    if (this.cardId) void this.getData()
  }

  /** Whether the user has a permission for cards. The server sends these with the user's data, separately from the other permissions. */
  hasPermission(code: string): boolean {
    return code === '' || userInfo().permissions?.includes(CARD_PERMISSIONS + code) === true
  }

  /** Returns the operations that the user's permissions and the card's state allow. */
  offered(row: readonly Operation[]): readonly Operation[] {
    const { member } = this
    return row.filter(({ code, shown }) => member && this.hasPermission(code) && (shown?.(member) ?? true))
  }

  private show(card: MemberCard): void {
    this.member = card
    this.cardId = card.id
    this.outdated = false
  }

  /** Loads the card again and shows it. Returns undefined if that fails, or if the screen shows another card by then. */
  async getData(cardId = this.cardId): Promise<MemberCard | undefined> {
    const reply = await reading('正在加载...', () => lookUp<MemberCard>('member/member/fetchCardById', { cardId }))
    if (!sameId(cardId, this.cardId)) return undefined
    this.outdated = !reply?.content
    if (!reply?.content) return undefined
    this.show({ ...reply.content, id: cardId })
    return this.member
  }

  /**
   * Finds a card by its number or by the member's phone number. Removes the previous card at once, so that the user can't charge the wrong
   * member if the search takes long or fails.
   */
  async search(): Promise<void> {
    const search = ++this.searches
    const word = this.keyword.trim()
    if (word) {
      this.member = undefined
      this.cardId = ''
      this.outdated = false
    }
    const found = await reading('正在加载...', () => findCards(word))
    if (!found || search !== this.searches) return
    // Keep the text if the user has already begun to type the next number.
    if (this.keyword.trim() === word) this.keyword = ''
    // The field is empty if the user has tapped the button twice. "Not found" would then look like the result of the first search.
    if (found.length === 0) return word ? toastFailure('未查询到会员信息') : toast('请输入会员手机号或卡号')
    const card = found.length > 1 ? await open(MoreCard, { vipArray: found }) : found[0]
    if (card) this.show(card)
  }

  /**
   * Runs one action at a time with the shown card. If the user has typed another number without searching for it, searches for that card
   * instead: the action is probably meant for it, and the user must see it first.
   */
  private async withCard(work: (card: MemberCard) => Promise<unknown>): Promise<void> {
    if (this.keyword.trim()) return this.search()
    if (this.busy || !this.member) return
    this.busy = true
    try {
      await work(this.member)
    } finally {
      this.busy = false
    }
  }

  /** Opens the dialog of an operation. When it has been carried out, loads the card again to show the new values. */
  operate(operation: Operation): Promise<void> {
    return this.withCard(member => this.carryOut(operation, member))
  }

  private async carryOut(operation: Operation, member: MemberCard): Promise<void> {
    const card = this.outdated || operation.replaces ? await this.getData() : member
    if (!card) return
    const before = this.kept.get(operation)
    const kept = before && only(before.fields, sameId(before.cardId, card.id) ? operation.keeps! : CHOSEN)
    const page = new CardOperation(operation, card, () => this.getData(card.id), this.screen, kept)
    if (operation.before && !(await operation.before(page))) return
    // The next member's card was scanned in the meantime.
    if (!sameId(card.id, this.cardId)) return
    const answer = open(CardDialog, { page })
    void operation.opened?.(page)
    const done = await answer
    const { keeps } = operation
    if (keeps) this.kept.set(operation, { cardId: card.id, fields: only(page.form, keeps) })
    if (!done) return
    const repeat = saidNow('操作成功')
    await this.getData(card.id)
    if (this.outdated) repeat()
  }

  queryDetails(): Promise<void> {
    return this.withCard(member => open(DetailsCom, { member }))
  }

  addMember(): void {
    void push('/pages/pagesMemberCard/memberCard/add')
  }
}
