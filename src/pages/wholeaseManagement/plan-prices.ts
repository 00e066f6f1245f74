import { $calculate, rounded } from '@/common/calculate'
import { sameId } from '@/common/ids'
import { type Numeric, toNumber } from '@/common/number-format'
import { type Enumerated, type GoodsLine, keyOf } from '@/common/voucher'
import { parseJson } from '@/platform/storage'
import { sameFigure } from '@/rules/amounts'

/** The fields of a goods that hold the prices which a plan can name; the first that is filled counts. */
const prices: Record<string, readonly string[]> = {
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

/** The same for the point rates, in percent. */
const points: Record<string, readonly string[]> = {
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

function held(goods: GoodsLine, fields: readonly string[] = []): number {
  const values = fields.map(field => toNumber((goods as Record<string, unknown>)[field]))
  return values.find(value => value !== 0) ?? 0
}

/** Which of a goods' prices counts, and what comes on top of it. */
interface PriceRule {
  price: string
  point: string
  calcValue?: Numeric
  addPriceType?: string
  wipeType?: string
}

/** The rule for a brand, or for a quantity: both ends of its range belong to it. */
interface PlanRow extends PriceRule {
  id?: unknown
  start?: Numeric
  end?: Numeric
}

/** What a customer pays. */
export interface CustomerPlan {
  /** In hundredths of what the plan says. */
  discount: Numeric
  type: string
  own: PriceRule
  /** Of a plan by quantity ("LADDER") or by brand ("BRAND"). */
  rows: readonly PlanRow[]
}

/** A customer's plan as the server tells it. */
export interface PlanReply {
  customer?: { discount?: Numeric; employeeId?: string; employeeName?: string }
  plan?: {
    id?: string
    name?: string
    type?: Enumerated
    appoint?: Enumerated
    pointType?: Enumerated
    ladder?: string
  } & Omit<PriceRule, 'price' | 'point'>
}

/** A row names its price as `price` where it is for a quantity, and as `type` where it is for a brand. */
type SentRow = Omit<PlanRow, 'point'> & { type?: string; pointType?: string }

export function planFrom({ customer, plan }: PlanReply): CustomerPlan {
  const { type, appoint, pointType, ladder, calcValue, addPriceType, wipeType } = plan ?? {}
  const rows = parseJson<SentRow[]>(ladder)
  return {
    // nobody has entered a discount of 0
    discount: toNumber(customer?.discount) || 100,
    type: keyOf(type),
    own: { price: keyOf(appoint), point: keyOf(pointType), calcValue, addPriceType, wipeType },
    rows: (Array.isArray(rows) ? rows : []).map(row => ({
      ...row,
      price: row.price || row.type || '',
      point: row.pointType ?? '',
    })),
  }
}

/**
 * What an order form makes of a plan: it takes prices as the goods have them, with nothing on top, and of several rows for
 * one brand the last.
 */
export function forOrders({ discount, type, own, rows }: CustomerPlan): CustomerPlan {
  const bare = (row: PlanRow): PlanRow => ({ ...row, calcValue: 0 })
  const bareRows = rows.map(bare)
  return { discount, type, own: bare(own), rows: type === 'BRAND' ? bareRows.reverse() : bareRows }
}

const wipes: Record<string, number> = { FEN_ROUND: 2, JIAO_ROUND: 1, YUN_ROUND: 0 }

/** A goods' price with what comes on top of it. It is rounded only where something does. */
function raised(price: number, { calcValue, addPriceType, wipeType = '' }: PriceRule): number {
  const added = toNumber(calcValue)
  if (added === 0) return price
  let sum = price
  if (addPriceType === 'ADD') sum = $calculate.jia(price, added)
  if (addPriceType === 'RATE') sum = $calculate.cheng(price, $calculate.jia(1, $calculate.chu(added, 100)))
  const decimals = wipes[wipeType]
  const whole = Math.max(0, sum)
  // rounding gives nothing away
  return decimals === undefined ? whole : rounded(whole, decimals) || whole
}

/**
 * The step of a ladder that a quantity is on: of several the last. One that lies between two steps, as 9.5 does between "to 9"
 * and "from 10", is still on the lower one; beyond them all it is on none. A step may have no end.
 */
function stepFor(rows: readonly PlanRow[], quantity: number): PlanRow | undefined {
  const endOf = ({ end }: PlanRow) => toNumber(end) || Number.POSITIVE_INFINITY
  const lastFirst = [...rows].reverse()
  const on = (count: number) => lastFirst.find(row => toNumber(row.start) <= count && count <= endOf(row))
  const isBelowOne = rows.some(({ start }) => quantity < toNumber(start))
  const passed = rows.map(endOf).filter(end => end < quantity)
  return on(quantity) ?? (isBelowOne ? on(Math.max(...passed)) : undefined)
}

/** The rule for a goods: that of its quantity, which is known later, or of its brand, or else the plan's own. */
function ruleFor({ type, own, rows }: CustomerPlan, { brandId }: GoodsLine, count?: Numeric): PriceRule {
  const row =
    type === 'LADDER' && count !== undefined
      ? stepFor(rows, toNumber(count))
      : type === 'BRAND' && brandId
        ? rows.find(({ id }) => sameId(id, brandId))
        : undefined
  return row?.price ? row : own
}

/**
 * What a goods costs by a plan, and the points that it earns: no price where the plan names none that anybody has entered.
 * One for a quantity has two decimals, unless they make nothing of it; any other is as exact as it comes.
 */
export function planPrices(plan: CustomerPlan, goods: GoodsLine, count?: Numeric): Partial<GoodsLine> {
  const rule = ruleFor(plan, goods, count)
  if (!rule.price) return {}
  const earned = { pointType: rule.point, pointVal: held(goods, points[rule.point]) }
  const named = held(goods, prices[rule.price])
  if (named === 0) return earned
  const { discount } = plan
  const referPrice = raised(named, rule)
  const price = $calculate.cheng(referPrice, $calculate.chu(discount, 100))
  return { referPrice, price: count === undefined ? price : rounded(price, 2) || price, discount, ...earned }
}

/** What new goods cost where no plan says it: what they were looked up at for the customer, or else what everybody pays. */
export function lookedUp(goods: GoodsLine): Partial<GoodsLine> {
  const price = held(goods, ['price', 'salePrice'])
  return { referPrice: price, price, discount: 100 }
}

/** Whether a line gives away what others pay for: it is free, however many there are, and whoever gets them. */
export const isGiven = ({ price, referPrice }: GoodsLine): boolean => sameFigure(price, 0) && toNumber(referPrice) !== 0

/** Of a price, how many hundredths another one is. */
export const discountOf = (price: unknown, referPrice: unknown): number =>
  rounded($calculate.cheng($calculate.chu(price, referPrice), 100), 2)
