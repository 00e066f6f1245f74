import type { Numeric } from '@/common/number-format'
import { parseJson } from '@/platform/storage'
import type { Prices, Rates } from '@/rules/goods-prices'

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
  goodsCodeValidRule?: string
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

const plain = ['goodsShowRate', 'goodsCodeValidRule']

/** The settings of goods come as texts of JSON, but for two; one of them may be such a text twice over. */
export function readSettings(settings: Record<string, unknown> = {}): GoodsSettings {
  const read: GoodsSettings = Object.fromEntries(
    Object.entries(settings).map(([key, value]) => [
      key,
      plain.includes(key) || typeof value !== 'string' ? value : parseJson(value),
    ]),
  )
  if (typeof read.goodsCodeValid === 'string') read.goodsCodeValid = parseJson(read.goodsCodeValid)
  return read
}

/** Goods that are weighed, counted or split at the scale: their numbers are typed where others are given. */
export const isScaled = (type = ''): boolean => ['WEIGH', 'NUMBER', 'SPLIT'].includes(type)
/** Goods made of others. */
export const isMade = (type = ''): boolean => ['SPLIT', 'MIXED', 'COMBINATION'].includes(type)
/** Goods that somebody else sells in the store: they have neither stock nor a purchase price. */
export const isForeign = (sellWay = ''): boolean => ['JOINT_VENTURE', 'LEASE'].includes(sellWay)

const weightUnits = ['公斤', '斤', 'KG', 'kg', 'g', 'G', '千克', '市斤', '克', '500克', '500G', '500g']
export const isWeightUnit = (unit = ''): boolean => weightUnits.includes(unit)

/** How a goods gets its number: from the server, or from the user. `loaded` is the record as it came. */
export function numbering({ goodsNo = {} }: GoodsSettings, type: string | undefined, loaded: GoodsRecord) {
  const mode = goodsNo.auto === true ? '1' : String(goodsNo.auto ?? '')
  const [least, most] = goodsNo.weight && isScaled(type) ? [5, 5] : [1, goodsNo.len ?? 0]
  // a number that the server has sent along is final, and so is that of a stored goods
  const given = Boolean(loaded.no) && (goodsNo.auto === 1 || Boolean(loaded.id))
  const typed = mode === '1' ? !given : mode === '2' && isScaled(type)
  return {
    shown: ['0', '1', '2'].includes(mode),
    tested: mode === '1' || (mode === '2' && isScaled(type)),
    typed,
    least,
    most,
  }
}

/** What a goods' type and sell way decide of its other fields. */
export function followType(
  { goodsType = '', sellWay = '', unit = '' }: GoodsRecord,
  isNew: boolean,
): Partial<GoodsRecord> {
  const keepsStock = goodsType !== 'MIXED' && goodsType !== 'COMBINATION' && !isForeign(sellWay)
  const weighed = ['公斤', '千克', 'KG', 'G', '克', '斤'].includes(unit.trim().toUpperCase())
  return {
    ...(['NORMAL', 'COMBINATION', 'SPLIT', 'MIXED', 'CODE'].includes(goodsType) && { hasFresh: false }),
    ...(keepsStock ? { hasManageStock: true } : { hasManageStock: false, minStock: 0, maxStock: 0 }),
    ...(isMade(goodsType) && { sellWay: 'NORMAL' }),
    ...(goodsType === 'COMBINATION' && {
      season: false,
      hasBigPack: false,
      purchasePrice: 0,
      supplierId: '',
      supplierName: '',
      brandId: '',
      brandName: '',
      deliveryPrice1: 0,
      deliveryPrice2: 0,
      deliveryPrice3: 0,
    }),
    ...(goodsType === 'WEIGH' && isNew && !weighed && { unit: 'KG' }),
  }
}
