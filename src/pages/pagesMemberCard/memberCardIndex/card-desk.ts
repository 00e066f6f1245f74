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

/** What was chosen rather than typed: it belongs to the counter and not to the card. */
const CHOSEN: readonly (keyof Fields)[] = ['merchantId', 'merchantName', 'payNo', 'payName']

const only = (fields: Fields, names: readonly (keyof Fields)[]): Fields =>
  Object.fromEntries(names.map(name => [name, fields[name]]))

/** The counter for one member card: it is found, shown, and something is done with it. */
export class CardDesk extends Behaviour {
  keyword = ''
  member: MemberCard | undefined
  /** The card as shown is no longer what the server has: nothing is done with it before it has been loaded. */
  outdated = false
  private cardId: string
  /** Something is done with the card. */
  private busy = false
  /** Counts who was looked for: what was asked before says nothing of the last. */
  private searches = 0
  private readonly kept = new Map<Operation, { cardId: string; fields: Fields }>()

  constructor(private readonly screen: Pick<Screen, 'query' | 'onLeave'>) {
    super()
    this.cardId = screen.query.id ?? ''
    if (this.cardId) void this.getData()
  }

  /** The rights over cards are told with the user himself. */
  hasPermission(code: string): boolean {
    return code === '' || userInfo().permissions?.includes(CARD_PERMISSIONS + code) === true
  }

  /** What this user may do with the card as it is. */
  offered(row: readonly Operation[]): readonly Operation[] {
    const { member } = this
    return row.filter(({ code, shown }) => member && this.hasPermission(code) && (shown?.(member) ?? true))
  }

  private show(card: MemberCard): void {
    this.member = card
    this.cardId = card.id
    this.outdated = false
  }

  /** Loads a card anew, if it is still the one on the counter. Nothing comes when it doesn't arrive. */
  async getData(cardId = this.cardId): Promise<MemberCard | undefined> {
    const reply = await reading('正在加载...', () => lookUp<MemberCard>('member/member/fetchCardById', { cardId }))
    if (!sameId(cardId, this.cardId)) return undefined
    this.outdated = !reply?.content
    if (!reply?.content) return undefined
    this.show({ ...reply.content, id: cardId })
    return this.member
  }

  /**
   * Finds a card by its number, or the member's phone. Who was looked for last pays: until he is found, nobody else's card stands
   * here.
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
    // the next number may have been begun
    if (this.keyword.trim() === word) this.keyword = ''
    // after a second tap "none" would be read as said of the first one's member
    if (found.length === 0) return word ? toastFailure('未查询到会员信息') : toast('请输入会员手机号或卡号')
    const card = found.length > 1 ? await open(MoreCard, { vipArray: found }) : found[0]
    if (card) this.show(card)
  }

  /** Does one thing at a time with the card. A number that was only typed is the next member's: the user sees first who that is. */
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

  /** Opens the dialog of an operation, and shows what it has made of the card. */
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
    // the next member was scanned meanwhile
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
