import { type Numeric, toNumber, whole } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import type { Option } from '@/select-model'
import { defineTickPicker } from '@/select-model/tick-picker'

/** Goods that share a ladder: from a quantity, a number of pieces or an amount on they cost less. */
export interface LadderGroup extends GoodsLine {
  /** Its goods; those of a "SINGLE_LADDER" have prices of their own. */
  details?: readonly GoodsLine[]
  goodsCount?: Numeric
}

interface LadderType extends Option {
  value: string
  text: string
  /** What a level begins at, and what it grants: a price, a discount, or what each goods says. */
  from: string
  /** What a line's card calls it, where that is another word. */
  onCard?: string
  grants: 'price' | 'discount' | 'own'
}

export const ladderTypes: readonly LadderType[] = [
  { value: 'LADDER', text: '统一阶梯价格', from: '阶梯数量', grants: 'price' },
  { value: 'SINGLE_LADDER', text: '独立阶梯价格', from: '阶梯数量', grants: 'own' },
  { value: 'COUNT_LADDER', text: '件数阶梯折扣', from: '阶梯件数', grants: 'discount' },
  { value: 'AMOUNT_LADDER', text: '金额阶梯折扣', from: '阶梯金额', onCard: '现阶梯金额', grants: 'discount' },
]
export const ladderType = (key: unknown): LadderType =>
  ladderTypes.find(({ value }) => value === key) ?? (ladderTypes[3] as LadderType)

export type Level = 1 | 2 | 3
/** The first levels, as many as the office works with. */
export const levelsOf = (count: unknown): Level[] => ([1, 2, 3] as const).slice(0, toNumber(count))

/** A goods' own price and rate at a level: "3.50 11.00%". */
export const ownWorth = (line: GoodsLine, level: Level): string =>
  `${whole(line[`ladderPrice${level}`])}\u00a0${whole(line[`ladderPoint${level}`])}%`

/** Lets the user tick groups of one type; `chosen` are those that the document has. */
export const SelectGroups = defineTickPicker(
  ({ type, orgId, chosen }: { type?: string; orgId?: string; chosen: readonly LadderGroup[] }) => ({
    title: '选择商品集合',
    url: 'goods/goodsLadderGroups/selectLadderGroups',
    pageNames: ['pageNumber', 'pageSize'],
    query: { orgId, type },
    fields: [{ key: 'keyword', placeholder: '请输入编号/名称' }],
    preset: null,
    many: true,
    same: (row: LadderGroup) => row.id,
    chosen,
    check: rows => (rows.length === 0 ? '请选择阶梯集合' : undefined),
    totalLabel: '集合总数量：',
  }),
)
