import { DateHelper, type DateValue } from '@/common/date-helper'
import { formatAmount, formatExactPrice, formatTwoToFourDecimals, HIDDEN_PRICE, toNumber } from '@/common/number-format'
import { isPriceHidden, type PriceKind } from '@/common/session'
import { type EnumValue, getEnumKey } from '@/common/voucher'
import { deliveryModes } from '@/rules/delivery-mode'
import { goodsStates } from '../goods-states'

/** A record from the server: the product itself, or its data in one organisation. */
export type DetailRow = Record<string, unknown>

/** A fact about a row: its label, and its value as a text (`text`) or as yes or no (`isTrue`). */
export interface Info {
  label: string
  text?: (row: DetailRow) => unknown
  isTrue?: (row: DetailRow) => boolean
  /** Whether the fact takes up the whole width. */
  wide?: boolean
}

interface InfoSection {
  title?: string
  infos: readonly Info[]
}

/** A tab with a product's data in each organisation. Its rows are loaded from `path` and filtered by the search fields in `filters`. */
export interface DetailTab {
  text: string
  path: string
  filters: readonly ('orgId' | 'supplierId' | 'warehouseId')[]
  /** Returns the title of a row. Without this function, the title is the row's organisation. */
  getTitle?: (row: DetailRow) => unknown
  /** The field that distinguishes rows of the same organisation, such as the supplier's name. */
  distinguishingField?: string
  /** The most important fact, which is also shown while the row is collapsed. */
  mainInfo?: Info
  sections: readonly InfoSection[]
}

export const getEnumText = (enumValue: unknown) => (enumValue as EnumValue | undefined)?.text || '--'

const createLabelledText = (label: string, field: string): Info => ({ label, text: row => row[field] })
const createFullWidthLabelledText = (label: string, field: string): Info => ({
  ...createLabelledText(label, field),
  wide: true,
})
const createLabelledQuantity = (label: string, field: string): Info => ({
  label,
  text: row => formatTwoToFourDecimals(row[field]),
})
const createLabelledAmount = (label: string, field: string, kind: PriceKind): Info => ({
  label,
  text: row => formatAmount(row[field], kind),
})
const createLabelledPrice = (label: string, field: string, kind: PriceKind | null = null): Info => ({
  label,
  text: row => formatExactPrice(row[field], kind),
})
const createLabelledYesNoValue = (label: string, field: string): Info => ({ label, isTrue: row => row[field] === true })
const createLabelledYesNoValues = (labels: Record<string, string>) =>
  Object.entries(labels).map(([field, label]) => createLabelledYesNoValue(label, field))
/** Creates the facts for the three levels of a price. `firstSuffix` is the end of the field name for level 1: "1" or an empty string. */
const createLabelledPriceLevels = (label: string, field: string, kind?: PriceKind, firstSuffix = '1') =>
  [firstSuffix, '2', '3'].map((suffix, index) => createLabelledPrice(`${label}${index + 1}`, field + suffix, kind))
const createLabelledTextFromFields = (
  label: string,
  firstField: string,
  secondField: string,
  separator: string,
): Info => ({
  label,
  text: row => `${row[firstField] ?? ''}${separator}${row[secondField] ?? ''}`,
})

export const goodsFlags = [
  createLabelledYesNoValues({
    hasFresh: '生鲜',
    hasVipPrice: '会员',
    hasDeposit: '寄存',
    hasGift: '赠送',
    hasUpdatePrice: '改价',
    hasRound: '凑增',
  }),
  createLabelledYesNoValues({
    hasDiscount: '折扣',
    hasPoint: '积分',
    season: '议价',
    hasNissin: '日清',
    hasSkin: '去皮',
  }),
]

const modes = [...deliveryModes, { value: 3, text: '配送+自采' }]

const organisationSections: readonly InfoSection[] = [
  {
    title: '机构属性',
    infos: [
      createFullWidthLabelledText('供应商', 'supplierName'),
      { label: '经销方式', text: row => getEnumText(row.sellWay) },
      {
        label: '配送模式',
        text: row => modes.find(({ value }) => value === toNumber(row.deliveryMode))?.text,
      },
      createLabelledPrice('进货价', 'purchasePrice', 'PURCHASE_PRICE'),
      createLabelledPrice('零售价', 'price'),
      createLabelledPrice('最低售价', 'lowestPrice'),
      createLabelledPrice('商城价', 'wxPrice'),
      ...createLabelledPriceLevels('会员价', 'vipPrice', undefined, ''),
      ...createLabelledPriceLevels('阶梯价', 'ladderPrice'),
      ...createLabelledPriceLevels('配送价', 'deliveryPrice', 'DELIVERY_PRICE'),
    ],
  },
  {
    title: '机构商品购买所需积分',
    infos: ['vipPoint', 'vipPoint2', 'vipPoint3'].map((field, index) =>
      createLabelledText(`会员价${index + 1}兑换`, field),
    ),
  },
  {
    title: '机构商品属性',
    infos: [
      { label: '商品状态', text: row => goodsStates.find(({ key }) => key === getEnumKey(row.state))?.text },
      createLabelledYesNoValue('管理库存', 'hasManageStock'),
      createLabelledText('最低库存', 'minStock'),
      createLabelledText('最高库存', 'maxStock'),
      ...createLabelledYesNoValues({
        hasPromotion: '启用促销',
        hasChangePrice: '前台改价',
        allowUpdatePrice: '调整零售价',
        allowUpdatePurchasePrice: '调整进货价',
      }),
    ],
  },
  {
    title: '日销统计',
    infos: [
      createLabelledYesNoValue('日销统计', 'daySaleSummary'),
      createLabelledText('统计天数', 'saleDay'),
      createLabelledTextFromFields('安全销售天数', 'minSaleDay', 'maxSaleDay', ' / '),
      createLabelledTextFromFields('安全库存数', 'minSafeStock', 'maxSafeStock', ' / '),
    ],
  },
  {
    title: '滞销统计',
    infos: [createLabelledYesNoValue('滞销统计', 'zeroSale'), createLabelledText('统计天数', 'zeroDay')],
  },
]

const purchaseSections: readonly InfoSection[] = Object.entries({
  new: '最后采购信息',
  max: '最高采购信息',
  min: '最低采购信息',
}).map(([which, title]) => ({
  title,
  infos: [
    createLabelledPrice('采购进价', `${which}PurchaseCostPrice`, 'PURCHASE_PRICE'),
    createLabelledQuantity('采购数量', `${which}PurchaseCount`),
    {
      label: '采购日期',
      wide: true,
      text(row) {
        const date = row[`${which}PurchaseDate`]
        return date ? new DateHelper(date as DateValue).format('YYYY-MM-DD HH:mm:ss') : ''
      },
    },
    createFullWidthLabelledText('单据编号', `${which}PurchaseVoucherNo`),
  ],
}))

export const detailTabs: readonly DetailTab[] = [
  {
    text: '机构属性',
    path: 'goods/goods/getGoodsDetail',
    filters: ['orgId'],
    mainInfo: createLabelledPrice('零售价', 'price'),
    sections: organisationSections,
  },
  {
    text: '供应商信息',
    path: 'goods/goods/getGoodsSupplierDetail',
    filters: ['orgId'],
    distinguishingField: 'supplierName',
    sections: [
      {
        title: '供应商信息',
        infos: [
          createFullWidthLabelledText('供应商', 'supplierName'),
          { label: '类型', text: row => getEnumText(row.branchType) },
        ],
      },
      ...purchaseSections,
    ],
  },
  {
    text: '采购信息',
    path: 'goods/goods/getGoodsPurchaseDetail',
    filters: ['orgId', 'supplierId'],
    sections: purchaseSections,
  },
  {
    text: '库存信息',
    path: 'goods/goods/getGoodsStockInfo',
    filters: ['orgId', 'warehouseId'],
    distinguishingField: 'warehouseName',
    mainInfo: createLabelledQuantity('库存数量', 'count'),
    sections: [
      {
        infos: [
          {
            label: '仓库',
            wide: true,
            text({ warehouseNo, warehouseName }) {
              const number = warehouseNo ? `(${warehouseNo})` : ''
              return `${number}${warehouseName ?? ''}`
            },
          },
        ],
      },
      {
        title: '库存信息',
        infos: [
          createLabelledQuantity('库存数量', 'count'),
          // Delivery prices are based on the average cost, so users who may not see these prices may not see the cost either.
          {
            label: '成本均价',
            text: ({ cost }) => (isPriceHidden('DELIVERY_PRICE') ? HIDDEN_PRICE : formatExactPrice(cost, 'COST_PRICE')),
          },
          createLabelledAmount('库存金额', 'amount', 'COST_PRICE'),
          createLabelledAmount('库存金额（未税）', 'noTaxAmount', 'COST_PRICE'),
          createLabelledQuantity('订货未审核数量', 'dhCount'),
          createLabelledQuantity('退货未审核数量', 'thCount'),
        ],
      },
    ],
  },
  {
    text: '活动信息',
    path: 'goods/goods/getGoodsActivityDetails',
    filters: ['orgId'],
    getTitle: row => (row.hasAllMerchant ? '全部机构' : row.merchantNames),
    sections: [
      {
        infos: [
          { ...createLabelledTextFromFields('活动日期', 'startTime', 'endTime', ' ~ '), wide: true },
          createFullWidthLabelledText('活动单号', 'activityNo'),
          createFullWidthLabelledText('活动名称', 'activityName'),
          { label: '活动类型', text: row => (row.activityType as EnumValue | undefined)?.text },
          createLabelledText('所属档期', 'scheduleName'),
          createFullWidthLabelledText('活动描述', 'detailRemark'),
        ],
      },
    ],
  },
]
