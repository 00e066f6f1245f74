import { fixed } from '@/common/calculate'
import { type Numeric, toNumber } from '@/common/number-format'
import { type GoodsLine, keyOf } from '@/common/voucher'
import { isSet } from '@/rules/amounts'
import { earned } from '@/rules/goods-prices'
import type { Option } from '@/select-model'

/** When new prices count: at once, or from a day on. */
export const modes = [
  { value: 'IMMEDIATELY', text: '立即生效' },
  { value: 'DELAYED', text: '延时生效' },
] as const satisfies Option[]

type Levelled = 'wholesalePrice' | 'wholesalePointVal' | 'deliveryPrice' | 'ladderCount' | 'ladderPrice' | 'ladderPoint'

/** What documents can change of a goods: its prices, rates and points, most of them by level. */
export type Adjusted =
  | 'price'
  | 'pointVal'
  | 'specialPointVal'
  | 'wxPrice'
  | 'lowestPrice'
  | 'purchasePrice'
  | 'deliveryPrice'
  | `vip${'Price' | 'PointVal' | 'Point'}${'' | 2 | 3 | 4}`
  | `${Levelled}${1 | 2 | 3 | 4 | 5}`

type Former<Field extends string> = `old${Capitalize<Field>}`

/** Where a line keeps what a value was before: `vipPrice2` was `oldVipPrice2`. */
export const former = <Field extends Adjusted>(field: Field) =>
  `old${field.charAt(0).toUpperCase()}${field.slice(1)}` as Former<Field>

/** A value of the first so many levels. */
export const levels = <Field extends Levelled>(field: Field, count: 1 | 2 | 3 | 4 | 5) =>
  ([1, 2, 3, 4, 5] as const).slice(0, count).map(level => `${field}${level}` as const)

/** Whether a goods of its own has a supplier who lives by a rate of what it sells for. */
export const isByRate = ({ sellWay, smallGoodsId }: GoodsLine) =>
  toNumber(smallGoodsId) === 0 && ['JOINT_VENTURE', 'CONSIGNMENT_POINT'].includes(keyOf(sellWay))

declare module '@/common/voucher' {
  interface GoodsLine extends Partial<Record<Adjusted | Former<Adjusted>, Numeric>> {
    /** The goods that a package is made of; 0 for a goods of its own. */
    smallGoodsId?: Numeric
    /** What the goods' own record says that it costs. */
    goodsPurchasePrice?: Numeric
    amountYuan?: Numeric
    updateMasterWay?: number
    supplierNo?: string
    supplierType?: string
  }
  interface VoucherHeader {
    /** Whether it is for all organisations; else for the chosen ones. */
    hasAll?: boolean
    orgRange?: Numeric
    effectiveMode?: string
    effectiveModeText?: string
    effectiveTime?: string
    /** Whether the goods' records take the new values over. */
    updateGoods?: boolean
    ladderGroupType?: string
    ladderGroupTypeText?: string
    havePurchasePrice?: boolean
  }
}

/**
 * By how many hundredths a price lies above what the goods costs: of the price ("margin"), or of the cost ("markup"). An
 * emptied price counts as what it was.
 */
export function priceFigure(line: GoodsLine, field: Adjusted, figure: 'margin' | 'markup'): number {
  const cost = isSet(line.purchasePrice) ? line.purchasePrice : line.oldPurchasePrice
  const price = isSet(line[field]) ? line[field] : line[former(field)]
  return fixed(earned(price, cost, figure === 'margin'), 0)
}
