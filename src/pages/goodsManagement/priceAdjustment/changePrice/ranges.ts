import { defineTickPicker } from '@/select-model/tick-picker'
import type { AdjustableField } from '../adjusted'
import {
  type CardPrice,
  type LineCheck,
  memberPrices,
  noPurchasePrice,
  noRetailPrice,
  retailBelowPurchasePrice,
} from '../price-edit'
import { changedPriceRow, changedValueRow, type PriceRow, plainPriceRow, rateRow, thresholdRow } from '../price-popup'

/** A kind of price that the user can choose to change in a document. */
export interface PriceGroup {
  name: string
  /** The header field that says whether the document changes this kind of price. Sent to the server. */
  value: string
  /** The fields of the line popup for this kind of price. */
  popupRows: readonly PriceRow[]
  /** The prices that the list of lines shows. */
  cardPrices: readonly CardPrice[]
  lineChecks?: readonly LineCheck[]
}

const mapLevels = <T>(create: (level: 1 | 2 | 3) => T): T[] => [create(1), create(2), create(3)]
/** Returns the name of the field for a level of the member prices. The first level has no number: `vipPrice`, `vipPrice2`. */
const member = <Field extends 'vipPrice' | 'vipPointVal' | 'vipPoint'>(field: Field, level: 1 | 2 | 3) =>
  (level === 1 ? field : `${field}${level}`) as AdjustableField

export const priceGroups: readonly PriceGroup[] = [
  {
    name: '调整进货价',
    value: 'havePurchasePrice',
    popupRows: [],
    cardPrices: [['进货价：', 'purchasePrice']],
    lineChecks: [noPurchasePrice, retailBelowPurchasePrice],
  },
  {
    name: '调整零售价',
    value: 'haveSalePrice',
    popupRows: [
      plainPriceRow('现零售价（', 'price'),
      rateRow('现扣点率（', 'pointVal'),
      rateRow('现活动扣点率（', 'specialPointVal'),
    ],
    cardPrices: [['零售价：', 'price']],
    lineChecks: [noRetailPrice, retailBelowPurchasePrice],
  },
  {
    name: '调整会员价',
    value: 'haveVipPrice',
    popupRows: mapLevels(at => [
      changedPriceRow(`现会员价${at}（`, member('vipPrice', at)),
      rateRow(`现会员扣点率${at}（`, member('vipPointVal', at)),
    ]).flat(),
    cardPrices: memberPrices,
  },
  {
    name: '调整阶梯价',
    value: 'haveLadderPrice',
    popupRows: mapLevels(at => [
      thresholdRow(`现阶梯数量${at}（`, `ladderCount${at}`),
      changedPriceRow(`现阶梯价${at}（`, `ladderPrice${at}`),
      rateRow(`现阶梯扣点率${at}（`, `ladderPoint${at}`),
    ]).flat(),
    cardPrices: mapLevels(at => [`阶梯价${at}：`, `ladderPrice${at}`] as const),
  },
  {
    name: '调整批发价',
    value: 'haveWholesalePrice',
    popupRows: mapLevels(at => [
      changedPriceRow(`现批发价${at}（`, `wholesalePrice${at}`),
      rateRow(`现批发扣点率${at}（`, `wholesalePointVal${at}`),
    ]).flat(),
    cardPrices: mapLevels(at => [`现批发价${at}：`, `wholesalePrice${at}`] as const),
  },
  {
    name: '调整配送价',
    value: 'haveDeliveryPrice',
    popupRows: mapLevels(at => changedPriceRow(`现配送价${at}（`, `deliveryPrice${at}`)),
    cardPrices: mapLevels(at => [`现配送价${at}：`, `deliveryPrice${at}`] as const),
  },
  {
    name: '调整商城价',
    value: 'haveWxPrice',
    popupRows: [changedPriceRow('现商城价（', 'wxPrice')],
    cardPrices: [['商城价：', 'wxPrice']],
  },
  {
    name: '调整最低价',
    value: 'haveLowestPrice',
    popupRows: [plainPriceRow('现最低价（', 'lowestPrice')],
    cardPrices: [['调整最低价：', 'lowestPrice']],
  },
  {
    name: '调整积分',
    value: 'havePoint',
    popupRows: mapLevels(at => changedValueRow(`会员价${at === 1 ? '' : at}积分（`, member('vipPoint', at))),
    cardPrices: mapLevels(at => [`会员价${at === 1 ? '' : at}积分：`, member('vipPoint', at)] as const),
  },
]

/** Lets the user tick the kinds of prices that a document changes. */
export const SelectPriceGroups = defineTickPicker(({ chosen }: { chosen: readonly PriceGroup[] }) => ({
  title: '选择调价范围',
  rows: priceGroups,
  fields: [],
  preset: null,
  allowsMultiple: true,
  getKey: (row: PriceGroup) => row.value,
  chosen,
  check: rows => (rows.length === 0 ? '请选择调价范围' : undefined),
}))
