import { $calculate, roundHalfUp } from '@/common/calculate'
import { formatExact, toNumber } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import type { LineField, LineOwner, PopupField } from '@/documents/goods/line-popup'
import { PricedPopup } from '@/documents/goods/priced-popup'
import { toast } from '@/platform/overlay'
import { type AmountFields, calculateUnitPrice } from '@/rules/amounts'
import { getKilograms, isWeighed } from '@/rules/weights'

/** The values of a line whose product is bought in containers. `ratio` is the content of one container, in the product's own unit. */
type ContainerField =
  ('unitCount' | 'unitPrice' | 'amount' | 'gross' | 'tare' | 'ratio') | ('count' | 'totalGross' | 'totalTare' | 'price')

/**
 * Whether the amount matches the number of containers and their price. Differences of up to one cent are rounding errors, for example if
 * two tasks were rounded separately.
 */
export const isMatchingAmount = (amount: unknown, unitCount: unknown, unitPrice: unknown): boolean =>
  Math.abs($calculate.jian(amount, $calculate.cheng(unitCount, unitPrice))) <= 0.01

/**
 * Returns how many of the product's own units one purchase unit is, for example 0.5 if kg are bought by the 斤. Undefined for a container.
 */
function getUnitRatio({ purchaseUnit, unit }: GoodsLine): number | undefined {
  if (!purchaseUnit || purchaseUnit === unit) return 1
  const [taken, own] = [purchaseUnit, unit].map(getKilograms)
  return taken && own && $calculate.chu(taken, own)
}
/** Returns the default content and weight of one purchase unit. 0 for a container of a weighed product, because it has to be weighed. */
export const getDefaultContent = (line: GoodsLine): number => (isWeighed(line) ? (getUnitRatio(line) ?? 0) : 1)

const TARE_TOO_HIGH = '皮重不得大于毛重'
const NO_NET_WEIGHT = '皮重不能大于等于毛重'

/**
 * The popup for products that are bought in containers, weighed or not, with a price per container. One subclass edits what was bought,
 * another one what has arrived. `fieldNames` says which fields of the line contain the values.
 */
export abstract class ContainerPopup<Page extends LineOwner> extends PricedPopup<Page> {
  abstract get fieldNames(): Readonly<Record<ContainerField, LineField>>
  protected override get costFields(): readonly [AmountFields] {
    const { unitCount, unitPrice, amount } = this.fieldNames
    return [[unitCount, unitPrice, amount]]
  }
  override readonly canClearToZero = false
  override readonly canCalculatePrice = false
  /** Does nothing, because the values are made to match while the user types. */
  override reconcileAmounts(): void {}

  protected getRawValue(figure: ContainerField): unknown {
    return this.goodMsg[this.fieldNames[figure]]
  }
  protected value(figure: ContainerField): number {
    return toNumber(this.getRawValue(figure))
  }
  protected put(figure: ContainerField, value: unknown): void {
    Object.assign(this.goodMsg, { [this.fieldNames[figure]]: value })
  }
  /**
   * Writes a calculated price or number of containers, with a fixed number of decimals. Contents and weights are written with `formatExact`
   * instead, because they have to be exact to the gram.
   */
  protected putCalculated(figure: ContainerField, value: number, decimals = 2): void {
    this.put(figure, roundHalfUp(value, decimals).toFixed(decimals))
  }

  /** Whether the product is bought without a container, by its own unit or by a unit of weight. */
  protected get isLoose(): boolean {
    return getUnitRatio(this.goodMsg) !== undefined
  }
  protected get defaultContent(): number {
    return getDefaultContent(this.goodMsg)
  }

  /** The content of one container: gross weight minus tare or, without a gross weight, the default. */
  protected get netContent(): number {
    const isKnown = isWeighed(this.goodMsg) && this.value('gross')
    return isKnown
      ? Math.max($calculate.jian(this.getRawValue('gross'), this.getRawValue('tare')), 0)
      : this.defaultContent
  }

  private isWeightField(key: string): boolean {
    return key === this.fieldNames.gross || key === this.fieldNames.tare
  }
  /** The validation error of the weights: the tare exceeds the gross weight, or the net weight is missing or 0. */
  private get weightError(): string | undefined {
    if (!isWeighed(this.goodMsg)) return undefined
    if (this.value('tare') > this.value('gross')) return TARE_TOO_HIGH
    return this.value('ratio') ? undefined : NO_NET_WEIGHT
  }

  /** Compares gross weight and tare when the user leaves these two fields for another one. */
  override bindFocus(field: PopupField): void {
    const before = this.focusKey
    super.bindFocus(field)
    const isDone = this.isWeightField(before) && !this.isWeightField(this.focusKey) && this.value('gross')
    if (isDone && this.weightError) toast(this.weightError)
  }

  /** The weights are only checked if the line has a quantity. */
  protected override getOwnError(): string | undefined {
    return this.value('unitCount') ? this.weightError : undefined
  }

  /** If Enter has failed because of the weights, focuses the gross weight, because the user will type it next. */
  override async changeValue(text: string): Promise<GoodsLine | undefined> {
    const line = await super.changeValue(text)
    const gross = this.visibleFields.find(({ key }) => key === this.fieldNames.gross)
    if (text === 'enter' && gross && this.value('unitCount') && this.weightError) this.bindFocus(gross)
    return line
  }

  protected override recompute(changed: LineField): void {
    this.recalculateCost(this.costFields[0], changed)
    if (this.isWeightField(changed)) this.calculateContent()
    this.calculateTotals(changed)
  }

  protected calculateContent(): void {
    this.put('ratio', formatExact(Math.max($calculate.jian(this.getRawValue('gross'), this.getRawValue('tare')), 0)))
    this.calculateContainerPrice()
  }

  /** The expected price of one of the product's own units, if the price of a container is calculated from it. */
  protected expectedPrice: unknown
  /** Takes that expected price from the line, unless the product was already bought or its container has a price. */
  protected initExpectedPrice(): void {
    const { amount, unitPrice, price } = this.goodMsg
    if (!toNumber(amount) && (this.isLoose || !toNumber(unitPrice))) this.expectedPrice = price
  }

  /** Calculates the price of a container from its content, unless the user has typed a price or an amount. */
  protected calculateContainerPrice(): void {
    const isTyped = this.fieldNames.unitPrice in this.typedValues || this.fieldNames.amount in this.typedValues
    if (!toNumber(this.expectedPrice) || isTyped || this.value('ratio') <= 0) return
    this.putCalculated('unitPrice', $calculate.cheng(this.expectedPrice, this.getRawValue('ratio')), this.decimals)
    this.put('amount', this.calculateAmount())
  }

  /** Calculates the total gross weight and the total tare of all containers. */
  protected calculateTotalWeights(): void {
    if (!isWeighed(this.goodMsg)) return
    this.put('totalGross', formatExact($calculate.cheng(this.getRawValue('unitCount'), this.getRawValue('gross'))))
    this.put('totalTare', formatExact($calculate.cheng(this.getRawValue('unitCount'), this.getRawValue('tare'))))
  }

  /** Whether the price of one of the product's own units is saved as it was. By default that is so if the price is hidden from the user. */
  protected get keepsPrice(): boolean {
    return this.isPriceHidden
  }

  /** Calculates the total content of the containers, the total weights, and the price of one of the product's own units. */
  protected calculateTotals(changed?: LineField): void {
    this.put('count', formatExact($calculate.cheng(this.getRawValue('unitCount'), this.getRawValue('ratio'))))
    this.calculateTotalWeights()
    if (this.keepsPrice) return
    const { unitPrice, amount } = this.fieldNames
    const setPrice = (worth: ContainerField, of: ContainerField) => {
      if (this.value(of))
        this.put('price', calculateUnitPrice(this.getRawValue(worth), this.getRawValue(of), this.decimals))
    }
    if (!this.value('count')) {
      if (changed === unitPrice || changed === amount) setPrice('unitPrice', 'ratio')
    } else if (
      isMatchingAmount(this.getRawValue('amount'), this.getRawValue('unitCount'), this.getRawValue('unitPrice'))
    )
      setPrice('unitPrice', 'ratio')
    else if (this.value('amount')) setPrice('amount', 'count')
  }
}
