import { formatTwoToFourDecimals, type Numeric, toNumber } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import type { Option } from '@/select-model'
import { definePickerWithCheckboxes } from '@/select-model/tick-picker'

/**
 * A collection of products (商品集合) that cost less if a customer buys more of them. Each quantity tier has a minimum quantity or amount, and
 * the price or discount that applies once it is reached.
 */
export interface LadderGroup extends GoodsLine {
  /** The products in the collection. With the type "SINGLE_LADDER", each product has its own prices. */
  details?: readonly GoodsLine[]
  goodsCount?: Numeric
}

interface ProductCollectionType extends Option {
  value: string
  text: string
  /** Caption of a tier's minimum quantity or amount. */
  thresholdLabel: string
  /** The caption in the list of lines, if it isn't `thresholdLabel`. */
  listLabel?: string
  /** What customers get in a tier: one price for all products, a discount, or a separate price for each product. */
  benefit: 'price' | 'discount' | 'pricePerProduct'
}

export const collectionTypes: readonly ProductCollectionType[] = [
  { value: 'LADDER', text: '统一阶梯价格', thresholdLabel: '阶梯数量', benefit: 'price' },
  { value: 'SINGLE_LADDER', text: '独立阶梯价格', thresholdLabel: '阶梯数量', benefit: 'pricePerProduct' },
  { value: 'COUNT_LADDER', text: '件数阶梯折扣', thresholdLabel: '阶梯件数', benefit: 'discount' },
  {
    value: 'AMOUNT_LADDER',
    text: '金额阶梯折扣',
    thresholdLabel: '阶梯金额',
    listLabel: '现阶梯金额',
    benefit: 'discount',
  },
]
export const getProductCollectionType = (key: unknown): ProductCollectionType =>
  collectionTypes.find(({ value }) => value === key) ?? (collectionTypes[3] as ProductCollectionType)

export type TierNumber = 1 | 2 | 3
/** Returns the numbers of the first `count` quantity tiers, at most three. */
export const getTierNumbers = (count: unknown): TierNumber[] => ([1, 2, 3] as const).slice(0, toNumber(count))

/** Formats the price and deduction rate that a product has in a quantity tier, such as "3.50 11.00%". */
export function formatPriceInTier(line: GoodsLine, tier: TierNumber): string {
  const price = formatTwoToFourDecimals(line[`ladderPrice${tier}`])
  const deductionRate = formatTwoToFourDecimals(line[`ladderPoint${tier}`])
  return `${price}\u00a0${deductionRate}%`
}

/** Lets the user tick collections of one type. `chosen` contains the collections that are already in the document. */
export const SelectCollections = definePickerWithCheckboxes(
  ({ type, orgId, chosen }: { type?: string; orgId?: string; chosen: readonly LadderGroup[] }) => ({
    title: '选择商品集合',
    url: 'goods/goodsLadderGroups/selectLadderGroups',
    pageParameters: { page: 'pageNumber', size: 'pageSize' },
    query: { orgId, type },
    fields: [{ textKey: 'keyword', placeholder: '请输入编号/名称' }],
    initialDateRange: null,
    allowsMultiple: true,
    getKey: (row: LadderGroup) => row.id,
    chosen,
    getChoiceError: rows => (rows.length === 0 ? '请选择阶梯集合' : undefined),
    totalLabel: '集合总数量：',
  }),
)
