import { add, divide, multiply, roundHalfUp } from '@/common/calculate'
import { isSameId } from '@/common/ids'
import { type Numeric, toNumber } from '@/common/number-format'
import { pickFields } from '@/common/values'
import { type EnumValue, type GoodsLine, getEnumKey } from '@/common/voucher'
import { parseJson } from '@/platform/storage'
import { isSameNumber } from '@/rules/amounts'

/** The product fields for each kind of price that a price plan can use. If there are several fields, the first one that isn't 0 applies. */
const priceFields: Record<string, readonly string[]> = {
  LATEST_PRICE: ['latestPrice'],
  WHOLESALE_PRICE1: ['wholesalePrice1'],
  WHOLESALE_PRICE2: ['wholesalePrice2'],
  WHOLESALE_PRICE3: ['wholesalePrice3'],
  WHOLESALE_PRICE4: ['wholesalePrice4'],
  MEMBER_PRICE1: ['vipPrice1'],
  MEMBER_PRICE2: ['vipPrice2'],
  MEMBER_PRICE3: ['vipPrice3'],
  MEMBER_PRICE4: ['vipPrice4'],
  NEW_PURCHASE_PRICE: ['newPurchasePrice'],
  NEW_PURCHASE_COST_PRICE: ['newPurchaseCostPrice'],
  PURCHASE_PRICE: ['purchasePrice'],
  SALE_PRICE: ['salePrice'],
  COST_PRICE: ['stockCost', 'costPrice'],
}

/** The product fields for each kind of deduction rate (扣点率): the percentage of a joint venture's sales that the store keeps. */
const deductionRateFields: Record<string, readonly string[]> = {
  NORMAL_POINT: ['normalPointVal'],
  SPECIAL_POINT: ['specialPointVal'],
  WHOLESALE_PRICE1: ['wholesalePointVal1'],
  WHOLESALE_PRICE2: ['wholesalePointVal2'],
  WHOLESALE_PRICE3: ['wholesalePointVal3'],
  WHOLESALE_PRICE4: ['wholesalePointVal4'],
  MEMBER_PRICE1: ['vipPoint1'],
  MEMBER_PRICE2: ['vipPoint2'],
  MEMBER_PRICE3: ['vipPoint3'],
  MEMBER_PRICE4: ['vipPoint4'],
}

function getFirstNonZeroValue(goods: GoodsLine, fields: readonly string[] = []): number {
  const values = fields.map(field => toNumber((goods as Record<string, unknown>)[field]))
  return values.find(value => value !== 0) ?? 0
}

/** The kind of price and the kind of deduction rate that apply to a product, and the surcharge on the price. */
interface PriceRule {
  /** A key of `priceFields`, such as "WHOLESALE_PRICE1". Empty if the rule has none. */
  priceKind: string
  /** A key of `deductionRateFields`. */
  deductionRateKind: string
  /** The surcharge: an amount if `addPriceType` is "ADD", a percentage if it is "RATE". */
  calcValue?: Numeric
  addPriceType?: string
  /** How the price is rounded after the surcharge: a key of `roundingDecimals`. */
  wipeType?: string
}

/** The rule for the brand with this `id`, or for a quantity tier: all quantities from `start` to `end`, both included. */
interface PlanRule extends PriceRule {
  id?: unknown
  start?: Numeric
  end?: Numeric
}

export interface CustomerPricePlan {
  /** The percentage of the plan's price that the customer pays: with 95, a price of 10.00 becomes 9.50. */
  discount: Numeric
  type: string
  defaultRule: PriceRule
  /** The rules for each quantity tier (type "LADDER") or brand (type "BRAND"). */
  rules: readonly PlanRule[]
}

export interface PricePlanReply {
  customer?: { discount?: Numeric; employeeId?: string; employeeName?: string }
  plan?: {
    id?: string
    name?: string
    type?: EnumValue
    appoint?: EnumValue
    pointType?: EnumValue
    ladder?: string
  } & Omit<PriceRule, 'priceKind' | 'deductionRateKind'>
}

/** A rule as the server sends it. The kind of price is in `price` for a quantity tier, and in `type` for a brand. */
type ServerPlanRule = Omit<PlanRule, 'priceKind' | 'deductionRateKind'> & {
  price?: string
  type?: string
  pointType?: string
}

const createPlanRule = ({ price, type, pointType, ...rule }: ServerPlanRule): PlanRule => ({
  ...rule,
  priceKind: price || type || '',
  deductionRateKind: pointType ?? '',
})

/** Converts the server's response to a price plan. */
export function createPricePlanFromReply({ customer, plan }: PricePlanReply): CustomerPricePlan {
  const { type, appoint, pointType, ladder: rulesAsJson } = plan ?? {}
  const surcharge = pickFields(plan ?? {}, ['calcValue', 'addPriceType', 'wipeType'])
  const rules = parseJson<ServerPlanRule[]>(rulesAsJson)
  return {
    // 0 means that nobody has entered a discount
    discount: toNumber(customer?.discount) || 100,
    type: getEnumKey(type),
    defaultRule: { ...surcharge, priceKind: getEnumKey(appoint), deductionRateKind: getEnumKey(pointType) },
    rules: Array.isArray(rules) ? rules.map(createPlanRule) : [],
  }
}

/** Returns the price plan for orders: without surcharges, and with the last rule for a brand instead of the first. */
export function adaptPricePlanForOrders({ discount, type, defaultRule, rules }: CustomerPricePlan): CustomerPricePlan {
  const removeSurcharge = (rule: PlanRule): PlanRule => ({ ...rule, calcValue: 0 })
  const newRules = rules.map(removeSurcharge)
  // the first rule that matches a brand applies
  if (type === 'BRAND') newRules.reverse()
  return { discount, type, defaultRule: removeSurcharge(defaultRule), rules: newRules }
}

const roundingDecimals: Record<string, number> = { FEN_ROUND: 2, JIAO_ROUND: 1, YUN_ROUND: 0 }

/** Rounds a price. One that would become 0 stays as it is, because 0 would make the product free. */
const roundButNotToZero = (price: number, decimals: number): number => roundHalfUp(price, decimals) || price

/** Adds the rule's surcharge to a price, and rounds the result if the rule says so. Without a surcharge, the price isn't rounded. */
function addSurcharge(price: number, { calcValue, addPriceType, wipeType: roundingMode = '' }: PriceRule): number {
  const surcharge = toNumber(calcValue)
  if (surcharge === 0) return price

  let newPrice = price
  if (addPriceType === 'ADD') {
    newPrice = add(price, surcharge)
  } else if (addPriceType === 'RATE') {
    // a surcharge of 5 % multiplies the price by 1.05
    const factor = add(1, divide(surcharge, 100))
    newPrice = multiply(price, factor)
  }
  // a negative surcharge can't make the price negative
  newPrice = Math.max(0, newPrice)

  const decimals = roundingDecimals[roundingMode]
  return decimals === undefined ? newPrice : roundButNotToZero(newPrice, decimals)
}

/** Returns the tier for a quantity. Quantities below or above all tiers have none. */
function findTier(tiers: readonly PlanRule[], quantity: number): PlanRule | undefined {
  return findTierContaining(tiers, quantity) ?? findTierBelowGap(tiers, quantity)
}

/** Returns the tier that contains a quantity. If there are several, the last one applies. */
function findTierContaining(tiers: readonly PlanRule[], quantity: number): PlanRule | undefined {
  const lastTierFirst = [...tiers].reverse()
  return lastTierFirst.find(tier => toNumber(tier.start) <= quantity && quantity <= getUpperLimit(tier))
}

/** For a quantity that no tier contains: returns the lower tier if it is between two, such as 9.5 between "up to 9" and "from 10". */
function findTierBelowGap(tiers: readonly PlanRule[], quantity: number): PlanRule | undefined {
  const limitsBelow = tiers.map(getUpperLimit).filter(limit => limit < quantity)
  const hasTierAbove = tiers.some(({ start }) => quantity < toNumber(start))
  if (limitsBelow.length === 0 || !hasTierAbove) return undefined

  const endOfLowerTier = Math.max(...limitsBelow)
  return findTierContaining(tiers, endOfLowerTier)
}

/** Returns the highest quantity of a tier. The highest tier may have no end. */
const getUpperLimit = ({ end }: PlanRule): number => toNumber(end) || Number.POSITIVE_INFINITY

/** Returns the rule that the price plan has for a product's brand, if any. */
function findBrandRule({ type, rules }: CustomerPricePlan, { brandId }: GoodsLine): PlanRule | undefined {
  if (type !== 'BRAND' || !brandId) return undefined
  // each rule for a brand has the brand's id
  return rules.find(({ id }) => isSameId(id, brandId))
}

/** Returns the price and deduction rate that the plan has for a product, if any. Quantity tiers are ignored. */
export function calculatePlanPrices(plan: CustomerPricePlan, product: GoodsLine): Partial<GoodsLine> {
  return calculatePricesByRule(plan, product, findBrandRule(plan, product))
}

/** Returns the price and deduction rate that the plan has for a line, if any. Prices for quantity tiers are rounded to cents. */
export function calculatePlanPricesForLine(plan: CustomerPricePlan, line: GoodsLine): Partial<GoodsLine> {
  const hasQuantityTiers = plan.type === 'LADDER'
  if (!hasQuantityTiers || line.count === undefined) return calculatePlanPrices(plan, line)

  const tier = findTier(plan.rules, toNumber(line.count))
  const prices = calculatePricesByRule(plan, line, tier)
  const hasPlanPrice = prices.price !== undefined
  return hasPlanPrice ? { ...prices, price: roundButNotToZero(toNumber(prices.price), 2) } : prices
}

/** Calculates the price and deduction rate of a product. Without a special rule, the plan's default rule applies. */
function calculatePricesByRule(
  plan: CustomerPricePlan,
  goods: GoodsLine,
  specialRule: PlanRule | undefined,
): Partial<GoodsLine> {
  const rule = specialRule?.priceKind ? specialRule : plan.defaultRule
  if (!rule.priceKind) return {}

  const deductionRate = getDeductionRate(goods, rule)
  const priceBeforeSurcharge = getFirstNonZeroValue(goods, priceFields[rule.priceKind])
  if (priceBeforeSurcharge === 0) return deductionRate

  const { discount } = plan
  const priceBeforeDiscount = addSurcharge(priceBeforeSurcharge, rule)
  const price = multiply(priceBeforeDiscount, divide(discount, 100))
  return { referPrice: priceBeforeDiscount, price, discount, ...deductionRate }
}

/** Returns the line fields for the deduction rate that the rule chooses from the product's rates. */
const getDeductionRate = (goods: GoodsLine, { deductionRateKind }: PriceRule): Partial<GoodsLine> => ({
  pointType: deductionRateKind,
  pointVal: getFirstNonZeroValue(goods, deductionRateFields[deductionRateKind]),
})

/**
 * Returns the price of a new line if the price plan has none for its product. This is the price that the server returned for the customer,
 * or else the retail price.
 */
export function getFallbackPriceFields(goods: GoodsLine): Partial<GoodsLine> {
  const price = getFirstNonZeroValue(goods, ['price', 'salePrice'])
  return { referPrice: price, price, discount: 100 }
}

/** Whether a line's product is free: its price is 0, although it has a reference price. It stays free for any quantity and customer. */
export const isFreeProduct = ({ price, referPrice }: GoodsLine): boolean =>
  isSameNumber(price, 0) && toNumber(referPrice) !== 0

/** Returns a price as a percentage of the reference price. */
export const calculateDiscountPercentage = (price: unknown, referPrice: unknown): number =>
  roundHalfUp(multiply(divide(price, referPrice), 100), 2)
