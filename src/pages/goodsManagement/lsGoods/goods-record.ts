import { type Numeric, toNumber } from '@/common/number-format'
import type { Prices, Rates } from '@/rules/goods-prices'
import { weightUnits } from '@/rules/weights'

/** A product as the server stores it. A save also sends back the fields that the form doesn't know. */
export interface GoodsRecord extends Prices {
  id?: string
  no?: string
  /** The barcodes. The server sends them separated by commas, but expects them as a JSON list. */
  code?: string
  name?: string
  pinyin?: string
  spell?: string
  unit?: string
  categoryId?: string
  categoryName?: string
  brandId?: string
  brandName?: string
  goodsType?: string
  goodTypeName?: string
  sellWay?: string
  sellWayText?: string
  state?: string
  stateText?: string
  supplierId?: string | number
  supplierName?: string
  hasChain?: unknown
  hasFresh?: boolean
  hasManageStock?: boolean
  hasBigPack?: boolean
  season?: boolean
  minStock?: Numeric
  maxStock?: Numeric
  qualityPeriod?: Numeric
  expireDay?: Numeric
  img?: string
  attachRemark?: AttachRemark[]
  applyGoodsId?: string
  [field: string]: unknown
}

/** An additional remark. The settings define which ones products have. */
export interface AttachRemark {
  key: string
  remark: string
}

export interface GoodsSettings extends Rates {
  goodsNo?: { auto?: unknown; len?: number; weight?: unknown }
  goodsCodeValid?: unknown
  goodsCodeValidRule?: unknown
  barcodeRuleValidationFailed?: boolean
  goodsShowRate?: string
  goodsValidPrice?: boolean
  goodsInputTax?: Numeric
  goodsOutputTax?: Numeric
  goodsAttachRemark?: boolean
  goodsAttachRemarkName?: { name: string }[]
  goodsLadderLevel?: number
  goodsCloudSearch?: boolean
  [key: string]: unknown
}

/** Whether products of this type are weighed, counted or split at a scale. A setting lets users enter the numbers of only these. */
export const isScaleType = (type = ''): boolean => ['WEIGH', 'NUMBER', 'SPLIT'].includes(type)
/** Whether products of this type are made from other products. */
export const isMadeFromOthers = (type = ''): boolean => ['SPLIT', 'MIXED', 'COMBINATION'].includes(type)
/** Whether a third party sells the product in the store (joint venture or lease). Such products have no stock and no purchase price. */
export const isSoldByThirdParty = (sellWay = ''): boolean => ['JOINT_VENTURE', 'LEASE'].includes(sellWay)

export const isWeightUnit = (unit = ''): boolean => weightUnits.includes(unit)

/** Maximum length of a product's number if the settings don't contain one. */
export const MAX_NUMBER_LENGTH = 16

/** Determines whether the user or the server sets a product's number, and how long it may be. `loaded` is the record from the server. */
export function getNumbering({ goodsNo = {} }: GoodsSettings, goodsType: string | undefined, loaded: GoodsRecord) {
  const mode = goodsNo.auto === true ? '1' : String(goodsNo.auto ?? '')
  const [least, most] =
    goodsNo.weight && isScaleType(goodsType) ? [5, 5] : [1, toNumber(goodsNo.len) || MAX_NUMBER_LENGTH]
  // The number of a stored product can't be changed. Nor can one that the server has sent for a new product, if its length is valid.
  const { length } = String(loaded.no ?? '')
  const isFinal = loaded.id ? length > 0 : goodsNo.auto === 1 && length >= least && length <= most
  const typed = mode === '1' ? !isFinal : mode === '2' && isScaleType(goodsType)
  return {
    shown: ['0', '1', '2'].includes(mode),
    tested: mode === '1' || (mode === '2' && isScaleType(goodsType)),
    typed,
    least,
    most,
  }
}

/** Whether the product has a stock, judging by its type and its supplier's type (`sellWay`). */
export const isStockManaged = ({ goodsType = '', sellWay }: GoodsRecord): boolean =>
  !['MIXED', 'COMBINATION'].includes(goodsType) && !isSoldByThirdParty(sellWay)

/** Whether the product is purchased from a supplier and delivered to stores. */
export const isPurchased = ({ goodsType, sellWay }: GoodsRecord): boolean =>
  goodsType !== 'COMBINATION' && !isSoldByThirdParty(sellWay)

export const zeroDeliveryPrices = { deliveryPrice1: 0, deliveryPrice2: 0, deliveryPrice3: 0 }
const zeroPrices = { purchasePrice: 0, ...zeroDeliveryPrices }

/**
 * Some fields get their value from the product type, but the user can still change them. For such a field, returns the type that determines
 * its value; for `hasManageStock`, this includes the supplier type. Returns undefined for all other fields.
 */
export function getDecidingTypes(field: string, { goodsType, sellWay }: GoodsRecord): string | undefined {
  if (field === 'hasManageStock') return `${goodsType} ${sellWay}`
  return ['no', 'unit', 'hasFresh', 'season'].includes(field) ? goodsType : undefined
}

/**
 * Returns the fields that the product type and the supplier type determine; all others keep their values. The stock fields, for example,
 * are only determined if one of the two types differs from that in `loaded`.
 */
export function getFieldsForType(form: GoodsRecord, loaded: GoodsRecord): GoodsRecord {
  const { goodsType = '', sellWay, unit = '', applyGoodsId } = form
  const isNew = !loaded.id
  const isOtherType = goodsType !== loaded.goodsType
  const isOtherKind = sellWay !== loaded.sellWay
  const isDry = ['NORMAL', 'COMBINATION', 'SPLIT', 'MIXED', 'CODE'].includes(goodsType)
  const stock = isStockManaged(form) ? { hasManageStock: true } : { hasManageStock: false, minStock: 0, maxStock: 0 }
  return {
    ...(isDry && (isNew || isOtherType) && { hasFresh: false }),
    ...((isOtherType || isOtherKind) && stock),
    ...(isSoldByThirdParty(sellWay) && isOtherKind && zeroPrices),
    ...(isMadeFromOthers(goodsType) && { sellWay: 'NORMAL' }),
    ...(goodsType === 'COMBINATION' && {
      ...zeroPrices,
      season: false,
      hasBigPack: false,
      supplierId: '',
      supplierName: '',
      brandId: '',
      brandName: '',
    }),
    // Keep the unit that the application for a new product asks for.
    ...(goodsType === 'WEIGH' && isNew && !applyGoodsId && !isWeightUnit(unit.trim().toUpperCase()) && { unit: 'KG' }),
  }
}
