import { definePickerWithCheckboxes } from '@/select-model/tick-picker'
import type { AdjustableField } from '../adjustable-fields'
import {
  lowRetailPriceCheck,
  type MistakeCheck,
  memberPrices,
  missingPurchasePriceCheck,
  missingRetailPriceCheck,
  type PriceInLineList,
} from '../price-edit'
import {
  defineComparedPriceField,
  defineComparedValueField,
  defineDeductionRateField,
  defineTierThresholdField,
  defineUnformattedPriceField,
  type PriceFieldDefinition,
} from '../price-popup'

/** A kind of price that the user can choose to change in a document. */
export interface PriceGroup {
  name: string
  /** The header field that says whether the document changes this kind of price. Sent to the server. */
  value: string
  /** The fields of the line popup for this kind of price. */
  popupFields: readonly PriceFieldDefinition[]
  pricesInLineList: readonly PriceInLineList[]
  mistakeChecks?: readonly MistakeCheck[]
}

const createForEachLevel = <T>(create: (level: 1 | 2 | 3) => T): T[] => [create(1), create(2), create(3)]
/** Returns the name of the field for a level of the member prices. The first level has no number: `vipPrice`, `vipPrice2`. */
const getMemberPriceField = <Field extends 'vipPrice' | 'vipPointVal' | 'vipPoint'>(field: Field, level: 1 | 2 | 3) =>
  (level === 1 ? field : `${field}${level}`) as AdjustableField

export const priceGroups: readonly PriceGroup[] = [
  {
    name: '调整进货价',
    value: 'havePurchasePrice',
    popupFields: [],
    pricesInLineList: [['进货价：', 'purchasePrice']],
    mistakeChecks: [missingPurchasePriceCheck, lowRetailPriceCheck],
  },
  {
    name: '调整零售价',
    value: 'haveSalePrice',
    popupFields: [
      defineUnformattedPriceField('现零售价（', 'price'),
      defineDeductionRateField('现扣点率（', 'pointVal'),
      defineDeductionRateField('现活动扣点率（', 'specialPointVal'),
    ],
    pricesInLineList: [['零售价：', 'price']],
    mistakeChecks: [missingRetailPriceCheck, lowRetailPriceCheck],
  },
  {
    name: '调整会员价',
    value: 'haveVipPrice',
    popupFields: createForEachLevel(at => [
      defineComparedPriceField(`现会员价${at}（`, getMemberPriceField('vipPrice', at)),
      defineDeductionRateField(`现会员扣点率${at}（`, getMemberPriceField('vipPointVal', at)),
    ]).flat(),
    pricesInLineList: memberPrices,
  },
  {
    name: '调整阶梯价',
    value: 'haveLadderPrice',
    popupFields: createForEachLevel(at => [
      defineTierThresholdField(`现阶梯数量${at}（`, `ladderCount${at}`),
      defineComparedPriceField(`现阶梯价${at}（`, `ladderPrice${at}`),
      defineDeductionRateField(`现阶梯扣点率${at}（`, `ladderPoint${at}`),
    ]).flat(),
    pricesInLineList: createForEachLevel(at => [`阶梯价${at}：`, `ladderPrice${at}`] as const),
  },
  {
    name: '调整批发价',
    value: 'haveWholesalePrice',
    popupFields: createForEachLevel(at => [
      defineComparedPriceField(`现批发价${at}（`, `wholesalePrice${at}`),
      defineDeductionRateField(`现批发扣点率${at}（`, `wholesalePointVal${at}`),
    ]).flat(),
    pricesInLineList: createForEachLevel(at => [`现批发价${at}：`, `wholesalePrice${at}`] as const),
  },
  {
    name: '调整配送价',
    value: 'haveDeliveryPrice',
    popupFields: createForEachLevel(at => defineComparedPriceField(`现配送价${at}（`, `deliveryPrice${at}`)),
    pricesInLineList: createForEachLevel(at => [`现配送价${at}：`, `deliveryPrice${at}`] as const),
  },
  {
    name: '调整商城价',
    value: 'haveWxPrice',
    popupFields: [defineComparedPriceField('现商城价（', 'wxPrice')],
    pricesInLineList: [['商城价：', 'wxPrice']],
  },
  {
    name: '调整最低价',
    value: 'haveLowestPrice',
    popupFields: [defineUnformattedPriceField('现最低价（', 'lowestPrice')],
    pricesInLineList: [['调整最低价：', 'lowestPrice']],
  },
  {
    name: '调整积分',
    value: 'havePoint',
    popupFields: createForEachLevel(at =>
      defineComparedValueField(`会员价${at === 1 ? '' : at}积分（`, getMemberPriceField('vipPoint', at)),
    ),
    pricesInLineList: createForEachLevel(
      at => [`会员价${at === 1 ? '' : at}积分：`, getMemberPriceField('vipPoint', at)] as const,
    ),
  },
]

/** Lets the user tick the kinds of prices that a document changes. */
export const SelectPriceGroups = definePickerWithCheckboxes(({ chosen }: { chosen: readonly PriceGroup[] }) => ({
  title: '选择调价范围',
  rows: priceGroups,
  fields: [],
  preset: null,
  allowsMultiple: true,
  getKey: (row: PriceGroup) => row.value,
  chosen,
  getChoiceError: rows => (rows.length === 0 ? '请选择调价范围' : undefined),
}))
