import { type Numeric, toNumber } from '@/common/number-format'
import type { Prices, Rates } from '@/rules/goods-prices'
import { weightUnits } from '@/rules/weights'

/** A goods as the server keeps it. Fields that the form doesn't know go back as they came. */
export interface GoodsRecord extends Prices {
  id?: string
  no?: string
  /** The barcodes: joined by commas from the server, as the text of a list on the way to it. */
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

/** A further remark that the settings ask for. */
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

/** Goods that are weighed, counted or split at the scale: their numbers are typed where others are given. */
export const isScaled = (type = ''): boolean => ['WEIGH', 'NUMBER', 'SPLIT'].includes(type)
/** Goods made of others. */
export const isMade = (type = ''): boolean => ['SPLIT', 'MIXED', 'COMBINATION'].includes(type)
/** Goods that somebody else sells in the store: they have neither stock nor a purchase price. */
export const isForeign = (sellWay = ''): boolean => ['JOINT_VENTURE', 'LEASE'].includes(sellWay)

export const isWeightUnit = (unit = ''): boolean => weightUnits.includes(unit)

/** So long may a goods' number be where no setting says it. */
export const LONGEST = 16

/** How a goods gets its number: from the server, or from the user. `loaded` is the record as it came. */
export function numbering({ goodsNo = {} }: GoodsSettings, goodsType: string | undefined, loaded: GoodsRecord) {
  const mode = goodsNo.auto === true ? '1' : String(goodsNo.auto ?? '')
  const [least, most] = goodsNo.weight && isScaled(goodsType) ? [5, 5] : [1, toNumber(goodsNo.len) || LONGEST]
  // the number of a stored goods is final, and so is one that the server has sent along, if such a goods can have it
  const { length } = String(loaded.no ?? '')
  const given = loaded.id ? length > 0 : goodsNo.auto === 1 && length >= least && length <= most
  const typed = mode === '1' ? !given : mode === '2' && isScaled(goodsType)
  return {
    shown: ['0', '1', '2'].includes(mode),
    tested: mode === '1' || (mode === '2' && isScaled(goodsType)),
    typed,
    least,
    most,
  }
}

/** Whether such goods are kept in stock. */
export const keepsStock = ({ goodsType = '', sellWay }: GoodsRecord): boolean =>
  !['MIXED', 'COMBINATION'].includes(goodsType) && !isForeign(sellWay)

/** Whether such goods are bought, and delivered to stores. */
export const isBought = ({ goodsType, sellWay }: GoodsRecord): boolean =>
  goodsType !== 'COMBINATION' && !isForeign(sellWay)

export const noDelivery = { deliveryPrice1: 0, deliveryPrice2: 0, deliveryPrice3: 0 }
const noPrices = { purchasePrice: 0, ...noDelivery }

/**
 * By what a field is decided that can be entered all the same; nothing for all others. Most of them follow the type alone, but
 * not whether a goods is kept in stock.
 */
export function basisOf(field: string, { goodsType, sellWay }: GoodsRecord): string | undefined {
  if (field === 'hasManageStock') return `${goodsType} ${sellWay}`
  return ['no', 'unit', 'hasFresh', 'season'].includes(field) ? goodsType : undefined
}

/** What a goods' type and sell way decide of its other fields. With those that it was loaded with it stays as it is. */
export function followType(form: GoodsRecord, loaded: GoodsRecord): GoodsRecord {
  const { goodsType = '', sellWay, unit = '', applyGoodsId } = form
  const isNew = !loaded.id
  const isOtherType = goodsType !== loaded.goodsType
  const isOtherKind = sellWay !== loaded.sellWay
  const isDry = ['NORMAL', 'COMBINATION', 'SPLIT', 'MIXED', 'CODE'].includes(goodsType)
  const stock = keepsStock(form) ? { hasManageStock: true } : { hasManageStock: false, minStock: 0, maxStock: 0 }
  return {
    ...(isDry && (isNew || isOtherType) && { hasFresh: false }),
    ...((isOtherType || isOtherKind) && stock),
    ...(isForeign(sellWay) && isOtherKind && noPrices),
    ...(isMade(goodsType) && { sellWay: 'NORMAL' }),
    ...(goodsType === 'COMBINATION' && {
      ...noPrices,
      season: false,
      hasBigPack: false,
      supplierId: '',
      supplierName: '',
      brandId: '',
      brandName: '',
    }),
    // the unit that was applied for stays
    ...(goodsType === 'WEIGH' && isNew && !applyGoodsId && !isWeightUnit(unit.trim().toUpperCase()) && { unit: 'KG' }),
  }
}
