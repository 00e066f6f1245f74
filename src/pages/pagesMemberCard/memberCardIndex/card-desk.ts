import { Behaviour } from '@/common/behaviour'
import { reading } from '@/common/http'
import { sameId } from '@/common/ids'
import { userInfo } from '@/common/session'
import { open } from '@/platform/dialogs'
import { push, type Screen } from '@/platform/navigation'
import { saidNow, toastFailure } from '@/platform/overlay'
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
  /** A card is being looked up, or something is done with the one that is shown. */
  private busy = false
  /** What is being looked up. */
  private searched = ''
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

  /** Does one thing at a time: no other card comes to the counter while something is done with this one. */
  private async alone(work: () => Promise<void>): Promise<void> {
    this.busy = true
    try {
      await work()
    } finally {
      this.busy = false
    }
  }

  /** Finds a card by its number, or the member's phone. */
  async search(): Promise<void> {
    const word = this.keyword.trim()
    if (this.busy) {
      // a second tap
      if (word === this.searched) return
      toastFailure(`未录入${word}`)
      // it would stand above another member's card
      this.keyword = ''
      return
    }
    this.searched = word
    await this.alone(async () => {
      const found = await reading('正在加载...', () => findCards(word))
      this.searched = ''
      if (!found) return
      this.keyword = ''
      if (found.length === 0) return toastFailure('未查询到会员信息')
      const card = found.length > 1 ? await open(MoreCard, { vipArray: found }) : found[0]
      if (card) this.show(card)
    })
  }

  /** Opens the dialog of an operation, and shows what it has made of the card. */
  async operate(operation: Operation): Promise<void> {
    if (!this.busy) await this.alone(() => this.carryOut(operation))
  }

  private async carryOut(operation: Operation): Promise<void> {
    const card = this.outdated || operation.replaces ? await this.getData() : this.member
    if (!card) return
    const before = this.kept.get(operation)
    const kept = before && only(before.fields, sameId(before.cardId, card.id) ? operation.keeps! : CHOSEN)
    const page = new CardOperation(operation, card, () => this.getData(card.id), this.screen, kept)
    if (operation.before && !(await operation.before(page))) return
    const answer = open(CardDialog, { page })
    void operation.opened?.(page)
    const done = await answer
    const { keeps } = operation
    if (keeps) this.kept.set(operation, { cardId: card.id, fields: only(page.form, keeps) })
    if (!done) return
    const repeat = saidNow('操作成功')
    if (!(await this.getData())) repeat()
  }

  async queryDetails(): Promise<void> {
    if (this.member) await open(DetailsCom, { member: this.member })
  }

  addMember(): void {
    void push('/pages/pagesMemberCard/memberCard/add')
  }
}
