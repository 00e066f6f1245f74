import { $calculate, rounded } from '@/common/calculate'
import { toNumber, whole } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import type { LineField, LineOwner, PopupField } from '@/documents/goods/line-popup'
import { PricedPopup } from '@/documents/goods/priced-popup'
import { toast } from '@/platform/overlay'
import { type Cost, priceFor } from '@/rules/amounts'
import { isWeighed, kilogramsIn } from '@/rules/weights'

/** What is known of goods that are bought by the container; `ratio` is how much of them each one holds. */
type Figure =
  ('unitCount' | 'unitPrice' | 'amount' | 'gross' | 'tare' | 'ratio') | ('count' | 'totalGross' | 'totalTare' | 'price')

/** Whether an amount is what so many containers cost. Cents make no other price, nor do those that two tasks have each rounded. */
export const isWorth = (amount: unknown, unitCount: unknown, unitPrice: unknown): boolean =>
  Math.abs($calculate.jian(amount, $calculate.cheng(unitCount, unitPrice))) <= 0.01

/** How much of the goods' own unit one of those bought is: 0.5 for 斤 of goods in kg; nothing for a container. */
function looseIn({ purchaseUnit, unit }: GoodsLine): number | undefined {
  if (!purchaseUnit || purchaseUnit === unit) return 1
  const [taken, own] = [purchaseUnit, unit].map(kilogramsIn)
  return taken && own && $calculate.chu(taken, own)
}
/** What one holds, and weighs, until somebody says it: a container on the scales nothing. */
export const unsaidIn = (line: GoodsLine): number => (isWeighed(line) ? (looseIn(line) ?? 0) : 1)

const TOO_HEAVY = '皮重不得大于毛重'
const EMPTY = '皮重不能大于等于毛重'

/**
 * The popup of goods that are bought by the container, at a price for each, and go over the scales or don't. What was bought
 * and what has come are told alike, under names of their own.
 */
export abstract class ContainerPopup<Page extends LineOwner> extends PricedPopup<Page> {
  abstract get names(): Readonly<Record<Figure, LineField>>
  /** What so many containers cost. */
  protected override get costs(): readonly [Cost] {
    const { unitCount, unitPrice, amount } = this.names
    return [[unitCount, unitPrice, amount]]
  }
  override readonly emptyIsNone = false
  override readonly agrees = false
  /** The figures agree as they are typed. */
  override settle(): void {}

  protected raw(figure: Figure): unknown {
    return this.goodMsg[this.names[figure]]
  }
  protected value(figure: Figure): number {
    return toNumber(this.raw(figure))
  }
  protected put(figure: Figure, value: unknown): void {
    Object.assign(this.goodMsg, { [this.names[figure]]: value })
  }
  /** Writes a price or a number of containers that was worked out. What they hold and weigh is told to the gram. */
  protected work(figure: Figure, value: number, decimals = 2): void {
    this.put(figure, rounded(value, decimals).toFixed(decimals))
  }

  /** Goods by themselves, in no container. */
  protected get isLoose(): boolean {
    return looseIn(this.goodMsg) !== undefined
  }
  protected get unsaid(): number {
    return unsaidIn(this.goodMsg)
  }

  /** What one holds: what it weighs without its tare, where that is known. */
  protected get net(): number {
    const isKnown = isWeighed(this.goodMsg) && this.value('gross')
    return isKnown ? Math.max($calculate.jian(this.raw('gross'), this.raw('tare')), 0) : this.unsaid
  }

  private isWeight(key: string): boolean {
    return key === this.names.gross || key === this.names.tare
  }
  /** What is wrong with a full container: it weighs less than an empty one, or nobody has said what it weighs or holds. */
  private get wrongWeight(): string | undefined {
    if (!isWeighed(this.goodMsg)) return undefined
    if (this.value('tare') > this.value('gross')) return TOO_HEAVY
    return this.value('ratio') ? undefined : EMPTY
  }

  /** Gross and tare are compared once the user is done with both. */
  override bindFocus(field: PopupField): void {
    const before = this.focusKey
    super.bindFocus(field)
    const isDone = this.isWeight(before) && !this.isWeight(this.focusKey) && this.value('gross')
    if (isDone && this.wrongWeight) toast(this.wrongWeight)
  }

  /** Goods that none were bought of may still lack their weight. */
  protected override ownRefusal(): string | undefined {
    return this.value('unitCount') ? this.wrongWeight : undefined
  }

  /** A full container with a wrong weight hasn't been weighed: its weight is what is typed next. */
  override async changeValue(text: string): Promise<GoodsLine | undefined> {
    const line = await super.changeValue(text)
    const gross = this.figures.find(({ key }) => key === this.names.gross)
    if (text === 'enter' && gross && this.value('unitCount') && this.wrongWeight) this.bindFocus(gross)
    return line
  }

  protected override recompute(changed: LineField): void {
    this.follow(this.costs[0], changed)
    if (this.isWeight(changed)) this.weigh()
    this.derive(changed)
  }

  protected weigh(): void {
    this.put('ratio', whole(Math.max($calculate.jian(this.raw('gross'), this.raw('tare')), 0)))
    this.priceContent()
  }

  /** What goods are to cost by their own weight, where that says what a container of them does. */
  protected asked: unknown
  /** That is so until somebody has bought them, or has named the price of a container. */
  protected askByContent(): void {
    const { amount, unitPrice, price } = this.goodMsg
    if (!toNumber(amount) && (this.isLoose || !toNumber(unitPrice))) this.asked = price
  }

  /** A container that holds more costs as much more, unless the user has said what is paid for one. */
  protected priceContent(): void {
    const isSaid = this.names.unitPrice in this.said || this.names.amount in this.said
    if (!toNumber(this.asked) || isSaid || this.value('ratio') <= 0) return
    this.work('unitPrice', $calculate.cheng(this.asked, this.raw('ratio')), this.decimals)
    this.put('amount', this.worth())
  }

  /** What all containers weigh, full and empty. */
  protected weighAll(): void {
    if (!isWeighed(this.goodMsg)) return
    this.put('totalGross', whole($calculate.cheng(this.raw('unitCount'), this.raw('gross'))))
    this.put('totalTare', whole($calculate.cheng(this.raw('unitCount'), this.raw('tare'))))
  }

  /** Whether what one of the goods costs goes out as it was. */
  protected get keepsPrice(): boolean {
    return this.blind
  }

  /** Works out what the containers hold, and what that costs. */
  protected derive(changed?: LineField): void {
    this.put('count', whole($calculate.cheng(this.raw('unitCount'), this.raw('ratio'))))
    this.weighAll()
    if (this.keepsPrice) return
    const { unitPrice, amount } = this.names
    const tellPrice = (worth: Figure, of: Figure) => {
      if (this.value(of)) this.put('price', priceFor(this.raw(worth), this.raw(of), this.decimals))
    }
    if (!this.value('count')) {
      if (changed === unitPrice || changed === amount) tellPrice('unitPrice', 'ratio')
    } else if (isWorth(this.raw('amount'), this.raw('unitCount'), this.raw('unitPrice')))
      tellPrice('unitPrice', 'ratio')
    else if (this.value('amount')) tellPrice('amount', 'count')
  }
}
