import { $calculate, rounded } from '@/common/calculate'
import { toNumber, whole } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import type { LineField, LineOwner, PopupField } from '@/documents/goods/line-popup'
import { PricedPopup } from '@/documents/goods/priced-popup'
import { toast } from '@/platform/overlay'
import { type Cost, priceFor } from '@/rules/amounts'
import { isWeighed, kilogramsIn } from '@/rules/weights'

/** The values of a line whose product is bought in containers. `ratio` is the content of one container, in the product's own unit. */
type Figure =
  ('unitCount' | 'unitPrice' | 'amount' | 'gross' | 'tare' | 'ratio') | ('count' | 'totalGross' | 'totalTare' | 'price')

/**
 * Whether the amount matches the number of containers and their price. Differences of up to one cent are rounding errors, for example if
 * two tasks were rounded separately.
 */
export const isWorth = (amount: unknown, unitCount: unknown, unitPrice: unknown): boolean =>
  Math.abs($calculate.jian(amount, $calculate.cheng(unitCount, unitPrice))) <= 0.01

/**
 * Returns how many of the product's own units one purchase unit is, for example 0.5 if kg are bought by the 斤. Undefined for a container.
 */
function looseIn({ purchaseUnit, unit }: GoodsLine): number | undefined {
  if (!purchaseUnit || purchaseUnit === unit) return 1
  const [taken, own] = [purchaseUnit, unit].map(kilogramsIn)
  return taken && own && $calculate.chu(taken, own)
}
/** Returns the default content and weight of one purchase unit. 0 for a container of a weighed product, because it has to be weighed. */
export const unsaidIn = (line: GoodsLine): number => (isWeighed(line) ? (looseIn(line) ?? 0) : 1)

const TOO_HEAVY = '皮重不得大于毛重'
const EMPTY = '皮重不能大于等于毛重'

/**
 * The popup for products that are bought in containers, weighed or not, with a price per container. One subclass edits what was bought,
 * another one what has arrived. `fieldNames` says which fields of the line contain the values.
 */
export abstract class ContainerPopup<Page extends LineOwner> extends PricedPopup<Page> {
  abstract get names(): Readonly<Record<Figure, LineField>>
  protected override get costs(): readonly [Cost] {
    const { unitCount, unitPrice, amount } = this.names
    return [[unitCount, unitPrice, amount]]
  }
  override readonly emptyIsNone = false
  override readonly agrees = false
  /** Does nothing, because the values are made to match while the user types. */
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
  /**
   * Writes a calculated price or number of containers, with a fixed number of decimals. Contents and weights are written with `formatExact`
   * instead, because they have to be exact to the gram.
   */
  protected work(figure: Figure, value: number, decimals = 2): void {
    this.put(figure, rounded(value, decimals).toFixed(decimals))
  }

  /** Whether the product is bought without a container, by its own unit or by a unit of weight. */
  protected get isLoose(): boolean {
    return looseIn(this.goodMsg) !== undefined
  }
  protected get unsaid(): number {
    return unsaidIn(this.goodMsg)
  }

  /** The content of one container: gross weight minus tare or, without a gross weight, the default. */
  protected get net(): number {
    const isKnown = isWeighed(this.goodMsg) && this.value('gross')
    return isKnown ? Math.max($calculate.jian(this.raw('gross'), this.raw('tare')), 0) : this.unsaid
  }

  private isWeight(key: string): boolean {
    return key === this.names.gross || key === this.names.tare
  }
  /** The validation error of the weights: the tare exceeds the gross weight, or nobody has entered the weight or the content. */
  private get wrongWeight(): string | undefined {
    if (!isWeighed(this.goodMsg)) return undefined
    if (this.value('tare') > this.value('gross')) return TOO_HEAVY
    return this.value('ratio') ? undefined : EMPTY
  }

  /** Compares gross weight and tare when the user leaves these two fields for another one. */
  override bindFocus(field: PopupField): void {
    const before = this.focusKey
    super.bindFocus(field)
    const isDone = this.isWeight(before) && !this.isWeight(this.focusKey) && this.value('gross')
    if (isDone && this.wrongWeight) toast(this.wrongWeight)
  }

  /** The weights are only checked if the line has a quantity. */
  protected override ownRefusal(): string | undefined {
    return this.value('unitCount') ? this.wrongWeight : undefined
  }

  /** If Enter has failed because of the weights, focuses the gross weight, because the user will type it next. */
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

  /** The expected price of one of the product's own units, if the price of a container is calculated from it. */
  protected asked: unknown
  /** Takes that expected price from the line, unless the product was already bought or its container has a price. */
  protected askByContent(): void {
    const { amount, unitPrice, price } = this.goodMsg
    if (!toNumber(amount) && (this.isLoose || !toNumber(unitPrice))) this.asked = price
  }

  /** Calculates the price of a container from its content, unless the user has typed a price or an amount. */
  protected priceContent(): void {
    const isSaid = this.names.unitPrice in this.said || this.names.amount in this.said
    if (!toNumber(this.asked) || isSaid || this.value('ratio') <= 0) return
    this.work('unitPrice', $calculate.cheng(this.asked, this.raw('ratio')), this.decimals)
    this.put('amount', this.worth())
  }

  /** Calculates the total gross weight and the total tare of all containers. */
  protected weighAll(): void {
    if (!isWeighed(this.goodMsg)) return
    this.put('totalGross', whole($calculate.cheng(this.raw('unitCount'), this.raw('gross'))))
    this.put('totalTare', whole($calculate.cheng(this.raw('unitCount'), this.raw('tare'))))
  }

  /** Whether the price of one of the product's own units is saved as it was. By default that is so if the price is hidden from the user. */
  protected get keepsPrice(): boolean {
    return this.blind
  }

  /** Calculates the total content of the containers, the total weights, and the price of one of the product's own units. */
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
