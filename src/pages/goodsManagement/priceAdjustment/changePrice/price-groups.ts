import { definePickerWithCheckboxes } from '@/select-model/tick-picker'
import type { AdjustableField, PriceKindField } from '../adjustable-fields'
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
  value: PriceKindField
  /** The fields of the line popup for this kind of price. */
  popupFields: readonly PriceFieldDefinition[]
  pricesInLineList: readonly PriceInLineList[]
  mistakeChecks?: readonly MistakeCheck[]
}

const createForEachLevel = <T>(create: (level: 1 | 2 | 3) => T): T[] => [create(1), create(2), create(3)]
/** Returns the name of the field for a level of the member prices. The first level has no number: `vipPrice`, `vipPrice2`. */
const getMemberPriceField = <Field extends 'vipPrice' | 'vipPointVal' | 'vipPoint'>(field: Field, level: 1 | 2 | 3) =>
  (level === 1 ? field : `${field}${level}`) as AdjustableField

const getMemberPointsLabel = (level: 1 | 2 | 3) => `会员价${level === 1 ? '' : level}积分`

export const priceGroups: readonly PriceGroup[] = [
  {
    name: '调整进货价',
    value: 'havePurchasePrice',
    popupFields: [],
    pricesInLineList: [{ caption: '进货价：', field: 'purchasePrice' }],
    mistakeChecks: [missingPurchasePriceCheck, lowRetailPriceCheck],
  },
  {
    name: '调整零售价',
    value: 'haveSalePrice',
    popupFields: [
      defineUnformattedPriceField('现零售价（{old}）', 'price'),
      defineDeductionRateField('现扣点率（{old}）', 'pointVal'),
      defineDeductionRateField('现活动扣点率（{old}）', 'specialPointVal'),
    ],
    pricesInLineList: [{ caption: '零售价：', field: 'price' }],
    mistakeChecks: [missingRetailPriceCheck, lowRetailPriceCheck],
  },
  {
    name: '调整会员价',
    value: 'haveVipPrice',
    popupFields: createForEachLevel(level => [
      defineComparedPriceField(`现会员价${level}（{old}）`, getMemberPriceField('vipPrice', level)),
      defineDeductionRateField(`现会员扣点率${level}（{old}）`, getMemberPriceField('vipPointVal', level)),
    ]).flat(),
    pricesInLineList: memberPrices,
  },
  {
    name: '调整阶梯价',
    value: 'haveLadderPrice',
    popupFields: createForEachLevel(tier => [
      defineTierThresholdField(`现阶梯数量${tier}（{old}）`, `ladderCount${tier}`),
      defineComparedPriceField(`现阶梯价${tier}（{old}）`, `ladderPrice${tier}`),
      defineDeductionRateField(`现阶梯扣点率${tier}（{old}）`, `ladderPoint${tier}`),
    ]).flat(),
    pricesInLineList: createForEachLevel(tier => ({ caption: `阶梯价${tier}：`, field: `ladderPrice${tier}` })),
  },
  {
    name: '调整批发价',
    value: 'haveWholesalePrice',
    popupFields: createForEachLevel(level => [
      defineComparedPriceField(`现批发价${level}（{old}）`, `wholesalePrice${level}`),
      defineDeductionRateField(`现批发扣点率${level}（{old}）`, `wholesalePointVal${level}`),
    ]).flat(),
    pricesInLineList: createForEachLevel(level => ({ caption: `现批发价${level}：`, field: `wholesalePrice${level}` })),
  },
  {
    name: '调整配送价',
    value: 'haveDeliveryPrice',
    popupFields: createForEachLevel(level =>
      defineComparedPriceField(`现配送价${level}（{old}）`, `deliveryPrice${level}`),
    ),
    pricesInLineList: createForEachLevel(level => ({ caption: `现配送价${level}：`, field: `deliveryPrice${level}` })),
  },
  {
    name: '调整商城价',
    value: 'haveWxPrice',
    popupFields: [defineComparedPriceField('现商城价（{old}）', 'wxPrice')],
    pricesInLineList: [{ caption: '商城价：', field: 'wxPrice' }],
  },
  {
    name: '调整最低价',
    value: 'haveLowestPrice',
    popupFields: [defineUnformattedPriceField('现最低价（{old}）', 'lowestPrice')],
    pricesInLineList: [{ caption: '调整最低价：', field: 'lowestPrice' }],
  },
  {
    name: '调整积分',
    value: 'havePoint',
    popupFields: createForEachLevel(level =>
      defineComparedValueField(`${getMemberPointsLabel(level)}（{old}）`, getMemberPriceField('vipPoint', level)),
    ),
    pricesInLineList: createForEachLevel(level => ({
      caption: `${getMemberPointsLabel(level)}：`,
      field: getMemberPriceField('vipPoint', level),
    })),
  },
]

/** Lets the user tick the kinds of prices that a document changes. */
export const SelectPriceGroups = definePickerWithCheckboxes(({ chosen }: { chosen: readonly PriceGroup[] }) => ({
  title: '选择调价范围',
  rows: priceGroups,
  fields: [],
  initialDateRange: null,
  allowsMultiple: true,
  getKey: (row: PriceGroup) => row.value,
  chosen,
  getChoiceError: rows => (rows.length === 0 ? '请选择调价范围' : undefined),
}))
