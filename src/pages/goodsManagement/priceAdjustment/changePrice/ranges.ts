import { defineTickPicker } from '@/select-model/tick-picker'
import type { Adjusted } from '../adjusted'
import { belowCost, type CardPrice, type Doubt, freeOfCharge, freeOfCost, memberPrices } from '../price-edit'
import { changed, levelFrom, type PriceRow, plain, priced, rate } from '../price-popup'

/** A kind of price that the user can choose to change. */
export interface Range {
  name: string
  /** The header field that says whether the document changes this kind of price. */
  value: string
  /** The fields of the line popup, and the prices on a line's card. */
  popup: readonly PriceRow[]
  card: readonly CardPrice[]
  doubts?: readonly Doubt[]
}

const three = <T>(make: (level: 1 | 2 | 3) => T): T[] => [make(1), make(2), make(3)]
/** Returns the field for a level of the member prices. The first level has no number: `vipPrice`, `vipPrice2`. */
const member = <Field extends 'vipPrice' | 'vipPointVal' | 'vipPoint'>(field: Field, level: 1 | 2 | 3) =>
  (level === 1 ? field : `${field}${level}`) as Adjusted

export const ranges: readonly Range[] = [
  {
    name: '调整进货价',
    value: 'havePurchasePrice',
    popup: [],
    card: [['进货价：', 'purchasePrice']],
    doubts: [freeOfCost, belowCost],
  },
  {
    name: '调整零售价',
    value: 'haveSalePrice',
    popup: [plain('现零售价（', 'price'), rate('现扣点率（', 'pointVal'), rate('现活动扣点率（', 'specialPointVal')],
    card: [['零售价：', 'price']],
    doubts: [freeOfCharge, belowCost],
  },
  {
    name: '调整会员价',
    value: 'haveVipPrice',
    popup: three(at => [
      priced(`现会员价${at}（`, member('vipPrice', at)),
      rate(`现会员扣点率${at}（`, member('vipPointVal', at)),
    ]).flat(),
    card: memberPrices,
  },
  {
    name: '调整阶梯价',
    value: 'haveLadderPrice',
    popup: three(at => [
      levelFrom(`现阶梯数量${at}（`, `ladderCount${at}`),
      priced(`现阶梯价${at}（`, `ladderPrice${at}`),
      rate(`现阶梯扣点率${at}（`, `ladderPoint${at}`),
    ]).flat(),
    card: three(at => [`阶梯价${at}：`, `ladderPrice${at}`] as const),
  },
  {
    name: '调整批发价',
    value: 'haveWholesalePrice',
    popup: three(at => [
      priced(`现批发价${at}（`, `wholesalePrice${at}`),
      rate(`现批发扣点率${at}（`, `wholesalePointVal${at}`),
    ]).flat(),
    card: three(at => [`现批发价${at}：`, `wholesalePrice${at}`] as const),
  },
  {
    name: '调整配送价',
    value: 'haveDeliveryPrice',
    popup: three(at => priced(`现配送价${at}（`, `deliveryPrice${at}`)),
    card: three(at => [`现配送价${at}：`, `deliveryPrice${at}`] as const),
  },
  {
    name: '调整商城价',
    value: 'haveWxPrice',
    popup: [priced('现商城价（', 'wxPrice')],
    card: [['商城价：', 'wxPrice']],
  },
  {
    name: '调整最低价',
    value: 'haveLowestPrice',
    popup: [plain('现最低价（', 'lowestPrice')],
    card: [['调整最低价：', 'lowestPrice']],
  },
  {
    name: '调整积分',
    value: 'havePoint',
    popup: three(at => changed(`会员价${at === 1 ? '' : at}积分（`, member('vipPoint', at))),
    card: three(at => [`会员价${at === 1 ? '' : at}积分：`, member('vipPoint', at)] as const),
  },
]

/** Lets the user tick the kinds of prices that a document changes. */
export const SelectOrange = defineTickPicker(({ chosen }: { chosen: readonly Range[] }) => ({
  title: '选择调价范围',
  rows: ranges,
  fields: [],
  preset: null,
  many: true,
  same: (row: Range) => row.value,
  chosen,
  check: rows => (rows.length === 0 ? '请选择调价范围' : undefined),
}))
