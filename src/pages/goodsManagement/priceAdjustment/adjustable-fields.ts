import { roundLikeToFixed } from '@/common/calculate'
import { type Numeric, toNumber } from '@/common/number-format'
import { type GoodsLine, getEnumKey } from '@/common/voucher'
import { isEntered } from '@/rules/amounts'
import { calculateProfitRate } from '@/rules/goods-prices'
import type { Option } from '@/select-model'

/** When new prices take effect: immediately, or on a later date. */
export const effectiveModes = [
  { value: 'IMMEDIATELY', text: '立即生效' },
  { value: 'DELAYED', text: '延时生效' },
] as const satisfies Option[]

/** Values of the header field `orgRange`: the document applies either to chosen organisations or to all. */
export const CHOSEN_ORGANISATIONS = 1
export const ALL_ORGANISATIONS = 2

type MultiLevelValue =
  'wholesalePrice' | 'wholesalePointVal' | 'deliveryPrice' | 'ladderCount' | 'ladderPrice' | 'ladderPoint'

/**
 * The product fields that price adjustments can change: prices, points, deduction rates, and the minimum quantities for lower prices. Most
 * of them have several levels. A deduction rate (扣点率) is the percentage of the sales that the store keeps.
 */
export type AdjustableField =
  | 'price'
  | 'pointVal'
  | 'specialPointVal'
  | 'wxPrice'
  | 'lowestPrice'
  | 'purchasePrice'
  | 'deliveryPrice'
  | `vip${'Price' | 'PointVal' | 'Point'}${'' | 2 | 3 | 4}`
  | `${MultiLevelValue}${1 | 2 | 3 | 4 | 5}`

/** The header fields that tell the server which kinds of prices a document changes. */
export type PriceKindField =
  `have${'Purchase' | 'Sale' | 'Vip' | 'Ladder' | 'Wholesale' | 'Delivery' | 'Wx' | 'Lowest'}Price` | 'havePoint'

type OldField<Field extends string> = `old${Capitalize<Field>}`

/** Returns the field in which a line stores the old value: `oldVipPrice2` for `vipPrice2`. */
export const getOldField = <Field extends AdjustableField>(field: Field) =>
  `old${field.charAt(0).toUpperCase()}${field.slice(1)}` as OldField<Field>

/** Returns the fields for the first `count` levels of a value, such as `ladderPrice1` and `ladderPrice2`. */
export const getLevelFields = <Field extends MultiLevelValue>(field: Field, count: 1 | 2 | 3 | 4 | 5) =>
  ([1, 2, 3, 4, 5] as const).slice(0, count).map(level => `${field}${level}` as const)

/**
 * Whether the product's supplier gets a share of the sales instead of a fixed price. Always false for packages and grades (see
 * `smallGoodsId`).
 */
export function hasDeductionRate({ sellWay, smallGoodsId }: GoodsLine): boolean {
  const isPackageOrGrade = toNumber(smallGoodsId) !== 0
  return !isPackageOrGrade && ['JOINT_VENTURE', 'CONSIGNMENT_POINT'].includes(getEnumKey(sellWay))
}

declare module '@/common/voucher' {
  interface GoodsLine extends Partial<Record<AdjustableField | OldField<AdjustableField>, Numeric>> {
    /** The id of the base product, if this product is a package (24 bottles) or a grade (second-class apples). Otherwise 0. */
    smallGoodsId?: Numeric
    /** The purchase price in the product's master data. */
    goodsPurchasePrice?: Numeric
    amountYuan?: Numeric
    updateMasterWay?: number
    supplierNo?: string
    supplierType?: string
  }
  interface VoucherHeader extends Partial<Record<PriceKindField, boolean>> {
    /** Whether the document applies to all organisations. Otherwise it applies to the chosen ones. */
    hasAll?: boolean
    orgRange?: Numeric
    effectiveMode?: string
    effectiveModeText?: string
    effectiveTime?: string
    /** Whether the new values are also written to the products' master data. */
    updateGoods?: boolean
    ladderGroupType?: string
    ladderGroupTypeText?: string
  }
}

/**
 * Returns the profit as a whole percentage of the price ("margin") or of the purchase price ("markup"). Where the line has no new price,
 * uses the old one.
 */
export function calculateProfitPercent(
  line: GoodsLine,
  priceField: AdjustableField,
  profitKind: 'margin' | 'markup',
): number {
  const cost = isEntered(line.purchasePrice) ? line.purchasePrice : line.oldPurchasePrice
  const price = isEntered(line[priceField]) ? line[priceField] : line[getOldField(priceField)]
  return roundLikeToFixed(calculateProfitRate(price, cost, profitKind === 'margin'), 0)
}
