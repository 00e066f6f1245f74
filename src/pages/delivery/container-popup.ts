import { divide, multiply, roundHalfUp, subtract } from '@/common/calculate'
import { formatTwoToFourDecimals, toNumber } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import type { LineField, LineOwner } from '@/documents/goods/line-popup'
import { PricedPopup } from '@/documents/goods/priced-popup'
import { toast } from '@/platform/overlay'
import { type AmountFields, calculateUnitPrice } from '@/rules/amounts'
import { getKilogramsPerUnit, isWeighed } from '@/rules/weights'

/** The values in this popup. The quantities and `pricePerUnit` refer to the product's own unit, such as 1 kg. */
type ContainerField =
  | 'containerCount'
  | 'containerPrice'
  | 'amount'
  | 'quantityPerContainer'
  | 'grossWeight'
  | 'tareWeight'
  | 'totalQuantity'
  | 'totalGrossWeight'
  | 'totalTareWeight'
  | 'pricePerUnit'

/**
 * Whether the amount equals the number of containers × their price. Ignores a difference of up to one cent, because the amount may be the
 * sum of two amounts that were rounded separately.
 */
export function isMatchingAmount(amount: unknown, unitCount: unknown, unitPrice: unknown): boolean {
  const calculatedAmount = multiply(unitCount, unitPrice)
  return Math.abs(subtract(amount, calculatedAmount)) <= 0.01
}

/** Returns how much one purchase unit holds: 0.5 if a product kept in kg is bought in 斤 (half a kilogram). Undefined for containers. */
function getPurchaseUnitRatio({ purchaseUnit, unit }: GoodsLine): number | undefined {
  if (!purchaseUnit || purchaseUnit === unit) return 1

  const purchaseUnitWeight = getKilogramsPerUnit(purchaseUnit)
  const ownUnitWeight = getKilogramsPerUnit(unit)
  if (!purchaseUnitWeight || !ownUnitWeight) return undefined
  return divide(purchaseUnitWeight, ownUnitWeight)
}

/**
 * Returns how much one purchase unit holds by default, in the product's own unit. The purchase popup also uses this number as the default
 * gross weight. The result is 0 if a weighed product is bought in containers, because the user has to weigh the containers.
 */
export const getDefaultQuantityPerContainer = (line: GoodsLine): number =>
  isWeighed(line) ? (getPurchaseUnitRatio(line) ?? 0) : 1

const TARE_TOO_HIGH = '皮重不得大于毛重'
const NO_NET_WEIGHT = '皮重不能大于等于毛重'

/**
 * The popup for products that can be bought in containers, such as crates, at a price per container. One subclass edits what a buyer has
 * bought, the other one what the warehouse accepts. They store the same values in different fields of the line: see `fieldNames`.
 */
export abstract class ContainerPopup<Page extends LineOwner> extends PricedPopup<Page> {
  abstract get fieldNames(): Readonly<Record<ContainerField, LineField>>
  protected override get quantityPriceAmountFields(): readonly [AmountFields] {
    const { containerCount, containerPrice, amount } = this.fieldNames
    return [{ countField: containerCount, priceField: containerPrice, amountField: amount }]
  }
  override readonly canClearToZero = false
  override readonly hasCalculatePriceButton = false
  /** Does nothing, because the values are already recalculated whenever the user types. */
  override correctInconsistentValues(): void {}

  protected getRawValue(field: ContainerField): unknown {
    return this.goodMsg[this.fieldNames[field]]
  }
  protected getFieldAsNumber(field: ContainerField): number {
    return toNumber(this.getRawValue(field))
  }
  protected setFieldValue(field: ContainerField, value: unknown): void {
    Object.assign(this.goodMsg, { [this.fieldNames[field]]: value })
  }
  /**
   * Sets a calculated container price or container count with a fixed number of decimals. Contents and weights must be exact to the gram,
   * so they are formatted with `formatTwoToFourDecimals` instead.
   */
  protected setRoundedValue(field: ContainerField, value: number, decimals = 2): void {
    this.setFieldValue(field, roundHalfUp(value, decimals).toFixed(decimals))
  }

  /** Whether the product is bought without a container: by its own unit, or by a unit of weight. */
  protected get isBoughtLoose(): boolean {
    return getPurchaseUnitRatio(this.goodMsg) !== undefined
  }
  protected get defaultQuantityPerContainer(): number {
    return getDefaultQuantityPerContainer(this.goodMsg)
  }

  /**
   * How much one container holds if the line doesn't say so: gross weight minus tare, or the default if the product isn't weighed or has no
   * gross weight yet.
   */
  protected get initialQuantityPerContainer(): number {
    const hasGrossWeight = isWeighed(this.goodMsg) && this.getFieldAsNumber('grossWeight') !== 0
    return hasGrossWeight ? this.netWeightPerContainer : this.defaultQuantityPerContainer
  }
  /** The gross weight of one container minus its tare. 0 if the tare exceeds the gross weight. */
  private get netWeightPerContainer(): number {
    return Math.max(subtract(this.getRawValue('grossWeight'), this.getRawValue('tareWeight')), 0)
  }

  private isWeightField(key: string): boolean {
    return key === this.fieldNames.grossWeight || key === this.fieldNames.tareWeight
  }
  /** The validation error of the weights: the tare exceeds the gross weight, or the net weight is missing or 0. */
  private get weightError(): string | undefined {
    if (!isWeighed(this.goodMsg)) return undefined
    if (this.getFieldAsNumber('tareWeight') > this.getFieldAsNumber('grossWeight')) return TARE_TOO_HIGH
    return this.getFieldAsNumber('quantityPerContainer') ? undefined : NO_NET_WEIGHT
  }

  /** Once the user has left both gross weight and tare, shows an error if they are wrong. */
  protected override onFocusMoved(leftField: string, newField: string): void {
    const hasLeftWeights = this.isWeightField(leftField) && !this.isWeightField(newField)
    const hasGrossWeight = this.getFieldAsNumber('grossWeight') !== 0
    if (hasLeftWeights && hasGrossWeight && this.weightError) toast(this.weightError)
  }

  /** Whether wrong or missing weights keep the user from submitting the line. Until the line has a quantity, they don't matter. */
  private get isBlockedByWeights(): boolean {
    return this.getFieldAsNumber('containerCount') !== 0 && this.weightError !== undefined
  }
  protected override checkAndCorrectLineValues(): string | undefined {
    return this.isBlockedByWeights ? this.weightError : undefined
  }

  /** If Enter fails because of wrong weights, the gross weight gets the focus, so that the user can correct it. */
  override async changeValue(text: string): Promise<GoodsLine | undefined> {
    const line = await super.changeValue(text)
    if (text === 'enter' && this.isBlockedByWeights) this.focusGrossWeight()
    return line
  }
  private focusGrossWeight(): void {
    const grossWeightField = this.visibleFields.find(({ key }) => key === this.fieldNames.grossWeight)
    if (grossWeightField) this.bindFocus(grossWeightField)
  }

  protected override recalculateFields(changed: LineField): void {
    this.recalculatePriceOrAmount(this.quantityPriceAmountFields[0], changed)
    if (this.isWeightField(changed)) this.calculateQuantityPerContainer()
    this.calculateTotals(changed)
  }

  /** Calculates how much a container holds from its weights, and then the price of the container. */
  protected calculateQuantityPerContainer(): void {
    this.setFieldValue('quantityPerContainer', formatTwoToFourDecimals(this.netWeightPerContainer))
    this.calculateContainerPrice()
  }

  /**
   * The price that the buyer is expected to pay for one product unit, such as 1 kg. If this price is known, the price of a container is
   * calculated from it.
   */
  protected expectedPurchasePrice: unknown
  /** Sets the expected price to the price in the line, unless the line already has an amount or a container price. */
  protected setExpectedPurchasePrice(): void {
    const { amount, unitPrice, price } = this.goodMsg
    const hasAmount = toNumber(amount) !== 0
    const hasContainerPrice = !this.isBoughtLoose && toNumber(unitPrice) !== 0
    if (!hasAmount && !hasContainerPrice) this.expectedPurchasePrice = price
  }

  /** The expected price of a container: 100.00 if it holds 20 kg at 5.00. Undefined if its content or the price of 1 kg is unknown. */
  private get expectedContainerPrice(): number | undefined {
    const quantityPerContainer = this.getFieldAsNumber('quantityPerContainer')
    const pricePerUnit = toNumber(this.expectedPurchasePrice)
    const areBothKnown = quantityPerContainer > 0 && pricePerUnit !== 0
    return areBothKnown ? multiply(pricePerUnit, quantityPerContainer) : undefined
  }
  private get hasTypedPriceOrAmount(): boolean {
    const { containerPrice, amount } = this.fieldNames
    return containerPrice in this.typedValues || amount in this.typedValues
  }
  /** Sets the container's price to the expected one, and calculates the amount. A price or an amount that the user has typed stays. */
  protected calculateContainerPrice(): void {
    const { expectedContainerPrice } = this
    if (expectedContainerPrice === undefined || this.hasTypedPriceOrAmount) return

    this.setRoundedValue('containerPrice', expectedContainerPrice, this.decimals)
    this.setFieldValue('amount', this.calculateAmountFromPrice())
  }

  protected calculateTotalWeights(): void {
    if (!isWeighed(this.goodMsg)) return
    this.setFieldValue('totalGrossWeight', this.multiplyByContainerCount('grossWeight'))
    this.setFieldValue('totalTareWeight', this.multiplyByContainerCount('tareWeight'))
  }
  private multiplyByContainerCount(field: ContainerField): string {
    return formatTwoToFourDecimals(multiply(this.getRawValue('containerCount'), this.getRawValue(field)))
  }

  /**
   * Whether to keep the server's price for one product unit, such as 1 kg, instead of recalculating it. By default, only if prices are
   * hidden from the user.
   */
  protected get shouldKeepLoadedPrice(): boolean {
    return this.isPriceHidden
  }

  /** Calculates the total content and weights of all containers, and the price of one product unit, such as 1 kg. */
  protected calculateTotals(changed?: LineField): void {
    this.setFieldValue('totalQuantity', this.multiplyByContainerCount('quantityPerContainer'))
    this.calculateTotalWeights()
    if (!this.shouldKeepLoadedPrice) this.calculatePricePerUnit(changed)
  }

  /** Calculates the price of one product unit. Without a quantity, the loaded price stays until the user types another price or an amount. */
  private calculatePricePerUnit(changed?: LineField): void {
    const hasQuantity = this.getFieldAsNumber('totalQuantity') !== 0
    const isNewPriceOrAmount = changed === this.fieldNames.containerPrice || changed === this.fieldNames.amount
    if (hasQuantity) this.calculatePricePerUnitFromTotals()
    else if (isNewPriceOrAmount) this.calculatePricePerUnitFromContainer()
  }
  /** Calculates the price of one product unit from that of a container: 5.00 if a crate with 20 kg costs 100.00. */
  private calculatePricePerUnitFromContainer(): void {
    this.setPricePerUnitFrom({ total: 'containerPrice', dividedBy: 'quantityPerContainer' })
  }
  /** Calculates the price of one product unit from the amount, if that differs: 4.75 if two such crates cost only 190.00. */
  private calculatePricePerUnitFromTotals(): void {
    const hasAmount = this.getFieldAsNumber('amount') !== 0
    if (this.isAmountMatchingContainerPrice) this.calculatePricePerUnitFromContainer()
    else if (hasAmount) this.setPricePerUnitFrom({ total: 'amount', dividedBy: 'totalQuantity' })
  }
  private get isAmountMatchingContainerPrice(): boolean {
    const { amount, containerCount, containerPrice } = this.fieldNames
    return isMatchingAmount(this.goodMsg[amount], this.goodMsg[containerCount], this.goodMsg[containerPrice])
  }
  /** Sets the price of one product unit to `total` ÷ `dividedBy`. The price stays as it is if `dividedBy` is 0. */
  private setPricePerUnitFrom({ total, dividedBy }: Record<'total' | 'dividedBy', ContainerField>): void {
    if (!this.getFieldAsNumber(dividedBy)) return
    const price = calculateUnitPrice(this.getRawValue(total), this.getRawValue(dividedBy), this.decimals)
    this.setFieldValue('pricePerUnit', price)
  }
}
