import { type Numeric, toNumber } from '@/common/number-format'
import { getEnumKey } from '@/common/voucher'
import type { MarkupSettings, ProductPrices } from '@/rules/goods-prices'
import { weightUnits } from '@/rules/weights'

/** A product as the server stores it. A save also sends back the fields that the form doesn't know. */
export interface GoodsRecord extends ProductPrices {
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

/** An additional remark, such as the storage conditions. The settings define which remarks products have. */
export interface AttachRemark {
  key: string
  remark: string
}

export interface GoodsSettings extends MarkupSettings {
  /** `auto` says who sets product numbers: the server (0), the user (1), or the user only for weighed, counted and split products (2). */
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

/**
 * Whether products of this type are weighed, counted, or split off from another product. If `goodsNo.auto` is 2, users only type the
 * product numbers of such products.
 */
export const isWeighedOrCountedType = (goodsType = ''): boolean => ['WEIGH', 'NUMBER', 'SPLIT'].includes(goodsType)
export const isMadeFromOtherProducts = (type = ''): boolean => ['SPLIT', 'MIXED', 'COMBINATION'].includes(type)
/** Whether a third party sells the product in the store (joint venture or lease). Such products have no stock and no purchase price. */
export const isSoldByThirdParty = (sellWay = ''): boolean => ['JOINT_VENTURE', 'LEASE'].includes(sellWay)

/** Converts the product type and the supplier type, which the server sends as objects with a key and a text. */
export const convertTypesToKeys = (record: GoodsRecord): GoodsRecord => ({
  ...record,
  goodsType: getEnumKey(record.goodsType),
  sellWay: getEnumKey(record.sellWay),
})

export const isWeightUnit = (unit = ''): boolean => weightUnits.includes(unit)

/** Who sets the product numbers, as the setting `goodsNo.auto` says. */
export const numberingModes = { byServer: '0', byUser: '1', byUserIfWeighedOrCounted: '2' }

/** Maximum length of a product number (`no`) if the settings don't limit it. */
export const MAX_NUMBER_LENGTH = 16
/** Length of the numbers of weighed, counted and split products if the setting `goodsNo.weight` is on. */
export const FIXED_NUMBER_LENGTH = 5

/** Returns whether the field for the product number (`no`) is shown, validated and editable, and the number's allowed length. */
export function getProductNumberFieldRules(
  { goodsNo: numberSettings = {} }: GoodsSettings,
  goodsType: string | undefined,
  loadedProduct: GoodsRecord,
) {
  const lengths = getProductNumberLengths(numberSettings, goodsType)
  const mode = getNumberingMode(numberSettings)
  const isModeKnown = Object.values(numberingModes).includes(mode)
  const isSetByUser = isNumberSetByUser(mode, goodsType)
  const isLocked = isLoadedNumberLocked(loadedProduct, numberSettings, lengths)
  return { isShown: isModeKnown, isValidated: isSetByUser, isEditable: isSetByUser && !isLocked, ...lengths }
}

type NumberSettings = NonNullable<GoodsSettings['goodsNo']>
interface NumberLengths {
  minLength: number
  maxLength: number
}

/** Returns one of the `numberingModes`, or another text if the setting is missing or unknown. */
function getNumberingMode({ auto }: NumberSettings): string {
  // despite its name, `auto: true` means that the user sets the number
  return auto === true ? numberingModes.byUser : String(auto ?? '')
}

function isNumberSetByUser(mode: string, goodsType: string | undefined): boolean {
  if (mode === numberingModes.byUserIfWeighedOrCounted) return isWeighedOrCountedType(goodsType)
  return mode === numberingModes.byUser
}

function getProductNumberLengths({ len, weight }: NumberSettings, goodsType: string | undefined): NumberLengths {
  const hasFixedLength = weight && isWeighedOrCountedType(goodsType)
  if (hasFixedLength) return { minLength: FIXED_NUMBER_LENGTH, maxLength: FIXED_NUMBER_LENGTH }
  return { minLength: 1, maxLength: toNumber(len) || MAX_NUMBER_LENGTH }
}

/** Whether the user can't change the number that the server has sent: that of a stored product, or its suggestion for a new one. */
function isLoadedNumberLocked(
  { id, no }: GoodsRecord,
  settings: NumberSettings,
  { minLength, maxLength }: NumberLengths,
): boolean {
  // in the mode `byUserIfWeighedOrCounted`, users can always change the numbers that they set
  if (getNumberingMode(settings) !== numberingModes.byUser) return false

  const { length } = String(no ?? '')
  const isStoredProduct = Boolean(id)
  if (isStoredProduct) return length > 0

  // the server sends 1 if its suggestion is final, and "1" or true if the user can change it
  const isSuggestionFinal = settings.auto === 1
  return isSuggestionFinal && length >= minLength && length <= maxLength
}

/** Whether the product can have a stock, judging by its type and its supplier's type (`sellWay`). */
export const canHaveStock = ({ goodsType = '', sellWay }: GoodsRecord): boolean =>
  !['MIXED', 'COMBINATION'].includes(goodsType) && !isSoldByThirdParty(sellWay)

/** Whether the product is purchased from a supplier and delivered to stores. Other products have neither of these prices. */
export const hasPurchaseAndDeliveryPrices = ({ goodsType, sellWay }: GoodsRecord): boolean =>
  goodsType !== 'COMBINATION' && !isSoldByThirdParty(sellWay)

export const zeroDeliveryPrices = { deliveryPrice1: 0, deliveryPrice2: 0, deliveryPrice3: 0 }
const zeroPrices = { purchasePrice: 0, ...zeroDeliveryPrices }
/** The values of fields that combination products don't have. */
const valuesOfCombinationProducts = {
  ...zeroPrices,
  season: false,
  hasBigPack: false,
  supplierId: '',
  supplierName: '',
  brandId: '',
  brandName: '',
}

/**
 * Returns the types that determine the field's default value, as a text: the product type, such as "WEIGH", and for `hasManageStock` also
 * the supplier type, such as "WEIGH NORMAL". The result is undefined if the default is the same for all types.
 */
export function getTypesDeterminingDefault(field: string, { goodsType, sellWay }: GoodsRecord): string | undefined {
  if (field === 'hasManageStock') return `${goodsType} ${sellWay}`
  return ['no', 'unit', 'hasFresh', 'season'].includes(field) ? goodsType : undefined
}

/** Returns the values that a product gets because of its product type and supplier type, such as no stock for a leased product. */
export function getValuesForProductType(form: GoodsRecord, loadedProduct: GoodsRecord): GoodsRecord {
  const { goodsType = '', sellWay } = form
  const isNew = !loadedProduct.id
  const hasProductTypeChanged = goodsType !== loadedProduct.goodsType
  const hasSupplierTypeChanged = sellWay !== loadedProduct.sellWay

  // While its types are the loaded ones, a stored product keeps its own freshness and stock. Later rules override earlier ones.
  const values: GoodsRecord = {}
  if (hasProductTypeChanged || isNew) Object.assign(values, getFreshnessValues(form))
  if (hasProductTypeChanged || hasSupplierTypeChanged) Object.assign(values, getStockValues(form))
  if (hasSupplierTypeChanged && isSoldByThirdParty(sellWay)) Object.assign(values, zeroPrices)
  Object.assign(values, getValuesOfComposedProduct(form))
  if (isNew && needsWeightUnit(form)) values.unit = 'KG'
  return values
}
/** Returns `hasFresh: false` for types of products that usually aren't fresh food. */
function getFreshnessValues({ goodsType = '' }: GoodsRecord): Partial<GoodsRecord> {
  return ['NORMAL', 'COMBINATION', 'SPLIT', 'MIXED', 'CODE'].includes(goodsType) ? { hasFresh: false } : {}
}
/** Returns the values that all products have which are made from other products. */
function getValuesOfComposedProduct({ goodsType }: GoodsRecord): Partial<GoodsRecord> {
  if (!isMadeFromOtherProducts(goodsType)) return {}
  const values = { sellWay: 'NORMAL' }
  return goodsType === 'COMBINATION' ? { ...values, ...valuesOfCombinationProducts } : values
}
/** Returns the stock fields for the form's types. Products without a stock have no stock limits either. */
function getStockValues(form: GoodsRecord): Partial<GoodsRecord> {
  return canHaveStock(form) ? { hasManageStock: true } : { hasManageStock: false, minStock: 0, maxStock: 0 }
}
/** Whether a weighed product must get a unit of weight instead of its current unit, such as "box". */
function needsWeightUnit({ goodsType, unit = '', applyGoodsId }: GoodsRecord): boolean {
  // keep the unit if a store has entered it in its request for the product
  const isUnitEnteredByStore = Boolean(applyGoodsId)
  if (goodsType !== 'WEIGH' || isUnitEnteredByStore) return false
  return !isWeightUnit(unit.trim().toUpperCase())
}
