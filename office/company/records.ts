/** Product records, with all fields of the product form. Until a user saves a product, its record is generated. */

import { pinyin } from 'pinyin-pro'
import { RequestError, type Row } from '../protocol/http.ts'
import { roundTo } from '../protocol/numbers.ts'
import { type Enumerated, type Goods, getCatalogue } from './catalogue.ts'
import { calculateCustomerPrice, findCustomer } from './customers.ts'
import {
  findCategory,
  findGoods,
  findInitialGoods,
  getAllGoods,
  goodsStates,
  goodsTypes,
  hasBarcode,
  initialGoods,
} from './goods.ts'
import { findSupplier, storeGroups } from './master.ts'

/**
 * Creates the fields for several levels of a price, such as `vipPrice1`, `vipPrice2` and `vipPrice3`. If `firstNumber` is 0, the first name
 * has no number.
 */
const createLevelFields = (
  field: string,
  firstLevel: number,
  firstNumber: 0 | 1,
  count: number,
  getValue: (level: number) => number,
) =>
  Object.fromEntries(
    Array.from({ length: count }, (_, i) => [
      `${field}${i === 0 && firstNumber === 0 ? '' : i + 1}`,
      roundTo(getValue(firstLevel + i)),
    ]),
  )

/**
 * Returns a product's initial prices, deduction rates (the percentage of the sales that the store keeps) and points. `price` is the retail
 * price.
 */
function calculateInitialPrices(goods: Goods): Row {
  const price = Number(goods.salePrice)
  return {
    ...{ price, wxPrice: Number(goods.wxPrice), lowestPrice: price, purchasePrice: goods.purchasePrice },
    ...{ pointVal: 12, specialPointVal: 8 },
    ...createLevelFields('vipPrice', 0, 0, 4, level => price * (0.95 - level * 0.02)),
    ...createLevelFields('vipPointVal', 0, 0, 4, level => 10 - level),
    ...createLevelFields('vipPoint', 1, 0, 3, level => 1000 * level),
    ...createLevelFields('wholesalePrice', 0, 1, 4, level => goods.purchasePrice * (1.15 - level * 0.02)),
    ...createLevelFields('wholesalePointVal', 0, 1, 4, level => 8 - level),
    ...createLevelFields('deliveryPrice', 0, 1, 4, level => goods.purchasePrice * (1.05 + level * 0.01)),
    ...createLevelFields('ladderCount', 1, 1, 3, level => level * 6),
    ...createLevelFields('ladderPrice', 1, 1, 5, level => price * (1 - level * 0.03)),
    ...createLevelFields('ladderPoint', 1, 1, 5, level => 12 - level),
  }
}

const initialPrices = new WeakMap<Goods, Row>()
/** Returns the same as `calculateInitialPrices`. Remembers the result, because the examples of each desk need it thousands of times. */
function getInitialPrices(goods: Goods): Row {
  const prices = initialPrices.get(goods) ?? calculateInitialPrices(goods)
  initialPrices.set(goods, prices)
  return prices
}

/** Returns the current prices, deduction rates and points of a product, with the field names that price documents use. */
export function getCurrentPrices(goods: Goods): Row {
  const { prices, records } = getCatalogue()
  const initialPrices = getInitialPrices(findInitialGoods(goods.id) ?? goods)
  const saved = records.get(goods.id)
  return {
    ...(saved ? Object.fromEntries(Object.keys(initialPrices).map(field => [field, saved[field]])) : initialPrices),
    ...prices.get(goods.id),
    ...{ goodsPurchasePrice: goods.purchasePrice, stockCost: goods.stockCost, smallGoodsId: goods.smallGoodsId || 0 },
  }
}

/** Returns all prices and deduction rates that a price plan can refer to. `price` is what this customer pays. */
export function getPricesForCustomer(goods: Goods, customerId?: unknown): Row {
  const { purchasePrice: _, pointVal: normalPointVal, ...prices } = getCurrentPrices(goods)
  const allPrices: Row = {
    ...prices,
    normalPointVal,
    vipPrice1: prices.vipPrice,
    vipPoint1: prices.vipPoint,
    latestPrice: roundTo(Number(prices.wholesalePrice1) * 0.99),
    salePrice: goods.salePrice,
    costPrice: goods.stockCost,
    hasJoint: goods.sellWay.key === 'JOINT_VENTURE',
    ...{ pointType: null, pointVal: null },
  }
  return { ...allPrices, price: calculateCustomerPrice({ ...goods, ...allPrices }, findCustomer(customerId)) }
}

/** Pairs of field names for the same price: in the products that documents and lookups use, and in product records. */
const priceFieldPairs = Object.entries({
  ...{ price: 'purchasePrice', purchasePrice: 'purchasePrice', salePrice: 'price' },
  ...{ vipPrice: 'vipPrice', wxPrice: 'wxPrice', wholesalePrice: 'wholesalePrice1', deliveryPrice: 'deliveryPrice1' },
})
const toGoodsPrices = (prices: Row): Partial<Goods> =>
  Object.fromEntries(priceFieldPairs.flatMap(([name, field]) => (field in prices ? [[name, prices[field]]] : [])))

/** Changes prices, deduction rates or points of a product. */
export function changePrices(goods: Goods, newPrices: Row): void {
  const catalogue = getCatalogue()
  catalogue.prices.set(goods.id, { ...catalogue.prices.get(goods.id), ...newPrices })
  catalogue.goods.changeEntry({ ...goods, ...toGoodsPrices(newPrices) })
}

/** Options that are switched on for a new product. */
export const optionsOnByDefault = {
  ...{ hasDiscount: true, hasVipPrice: true, hasPoint: true, hasChangePrice: true, hasPromotion: true, hasGift: true },
  hasManageStock: true,
}
const optionsOffByDefault = {
  ...{ hasDeposit: false, season: false, hasUpdatePrice: false, hasNissin: false, hasRound: false, hasSkin: false },
  hasBigPack: false,
}

const generatedRecords = new WeakMap<Goods, Row>()
function getGeneratedRecord(goods: Goods): Row {
  const known = generatedRecords.get(goods) ?? generateRecord(goods)
  generatedRecords.set(goods, known)
  return known
}

function generateRecord(goods: Goods): Row {
  const { id, no, code, name, unit, goodsSpec, brandId, brandName, img, hasFresh, qualityPeriod } = goods
  const sounds = pinyin(name, { toneType: 'none', type: 'array' })
  return {
    ...{ id, no, code, name, unit, goodsSpec, brandId, brandName, img, hasFresh, qualityPeriod },
    ...{ pinyin: sounds.join(''), spell: sounds.map(sound => sound[0]).join('') },
    ...{ brand: '', itemNo: `H${no}`, weight: Number(no) % 100 },
    ...{
      categoryId: goods.categoryId,
      supplierId: goods.supplierId,
      boxedNum: String(goods.boxedNum),
      goodsWeight: 0.5,
    },
    ...{ goodsType: goods.goodsType.key, state: goods.state.key, sellWay: goods.sellWay.key, status: 'ENABLED' },
    ...{
      ...optionsOnByDefault,
      ...optionsOffByDefault,
      minStock: 10,
      maxStock: 500,
      expireDay: Math.floor(Number(qualityPeriod) / 10),
    },
    ...{ ...getInitialPrices(goods), hasLadder1: true, hasLadder2: true, hasLadder3: false },
    ...{ manufacturerName: `${brandName}制造有限公司`, manufacturerAddress: '杭州市余杭区云杉路18号' },
    ...{ placeOrigin: '浙江', level: '一级', productionLicense: `SC1063301${no}`, servicePhone: '400-800-0001' },
    ...{
      inputTax: goods.inputTax,
      outputTax: goods.outputTax,
      taxCode: '1030201',
      taxName: goods.categoryName,
      taxRate: 13,
    },
    ...{ attribute: '', spare4: '', attachRemark: JSON.stringify([{ key: '储存条件', remark: '阴凉干燥处' }]) },
    groupList: storeGroups,
    // fields that the app's form doesn't show; a save has to contain them as well
    ...{ shelfFace: 3, abcClass: 'B', hasSeasonStock: true },
  }
}

/** Returns the record of a product. Enumerated fields, such as `state`, contain only the key and no text. */
export function getGoodsRecord(goods: Goods): Row {
  const record = getCatalogue().records.get(goods.id) ?? getGeneratedRecord(findInitialGoods(goods.id)!)
  return {
    ...record,
    ...getCatalogue().prices.get(goods.id),
    categoryName: findCategory(record.categoryId)?.name ?? '',
    supplierName: findSupplier(record.supplierId)?.name ?? '',
  }
}

const createOptions = (texts: Record<string, string>): readonly Enumerated[] =>
  Object.entries(texts).map(([key, text]) => ({ key, text }))

export const enumerations = {
  goodsType: Object.values(goodsTypes),
  state: Object.values(goodsStates),
  sellWay: createOptions({
    ...{ NORMAL: '购销', JOINT_VENTURE: '联营', CONSIGNMENT: '代销', CONSIGNMENT_POINT: '扣率代销', LEASE: '租赁' },
  }),
  status: createOptions({ ENABLED: '启用', DISABLED: '停用' }),
}

/** Returns the option with this key, or the first option if there is no key. Throws if the key is unknown. */
export function findOption(list: readonly Enumerated[], key: unknown): Enumerated {
  const option = key ? list.find(one => one.key === key) : list[0]
  if (!option) throw new RequestError(`参数错误：${JSON.stringify(key)}`)
  return option
}

/** Converts a record to the format of the replies, in which enumerated fields contain both key and text. */
export const toReplyRecord = ({ groupList: _, ...record }: Row): Row => ({
  ...record,
  ...Object.fromEntries(Object.entries(enumerations).map(([field, list]) => [field, findOption(list, record[field])])),
})

const recordFields = Object.entries(getGeneratedRecord(initialGoods[0]!))

/** Sets all missing fields to false, 0 or empty, because the app doesn't send such values. The previous values are lost. */
const addMissingFields = (sentRecord: Row): Row => ({
  ...sentRecord,
  ...Object.fromEntries(
    recordFields.map(([field, exampleValue]) => {
      const value = sentRecord[field]
      if (typeof exampleValue === 'number') return [field, Number(value) || 0]
      if (typeof exampleValue === 'boolean') return [field, Boolean(value)]
      return [field, value || (Array.isArray(exampleValue) ? [] : '')]
    }),
  ),
})

/**
 * Saves a product record, and updates the product that documents and lookups use. Values that aren't in the record, such as `ratio`, come
 * from `previousGoods`.
 */
export function saveGoodsRecord(sentRecord: Row, previousGoods: Partial<Goods>): Goods {
  const record = addMissingFields(sentRecord)
  const { id, no, code, name, unit, goodsSpec, categoryId, brandId, brandName, img, hasFresh, qualityPeriod } = record
  const { purchasePrice, supplierId } = record
  const suppliers = (previousGoods.supplierIds ?? []).filter(one => supplierId || one !== previousGoods.supplierId)
  const one = {
    goodsItemId: getCatalogue().createId(),
    ...{ ratio: 1, bigType: '0', smallGoodsId: '', enableSelect: true, noArrival: 0, deliveryMode: 3 },
    ...{ newPurchasePrice: purchasePrice, cost: purchasePrice, stockCost: purchasePrice, activityPrice: -1 },
    ...previousGoods,
    ...{ id, goodsId: id, no, code, name, unit, goodsSpec, spec: goodsSpec, img, hasFresh, qualityPeriod },
    ...{ categoryId, categoryName: findCategory(categoryId)?.name, brandId, brandName, supplierId },
    ...{
      supplierName: findSupplier(supplierId)?.name,
      supplierIds: [...new Set([supplierId, ...suppliers])].filter(Boolean),
    },
    ...{ hasManageStock: record.hasManageStock, boxedNum: Number(record.boxedNum) || 1 },
    ...toGoodsPrices(record),
    ...{ inputTax: record.inputTax, outputTax: record.outputTax },
    goodsType: findOption(enumerations.goodsType, record.goodsType),
    state: findOption(enumerations.state, record.state),
    sellWay: findOption(enumerations.sellWay, record.sellWay),
  } as Goods
  if (previousGoods.id) getCatalogue().goods.changeEntry(one)
  else getCatalogue().goods.addEntry(one)
  getCatalogue().records.set(one.id, record)
  getCatalogue().prices.delete(one.id)
  return one
}

/** Finds a product. Throws if it doesn't exist or was deleted. */
export function findExistingGoods(id: unknown): Goods {
  const goods = findGoods(id)
  if (!goods || getCatalogue().goods.isDeleted(id)) throw new RequestError('商品不存在或已被删除')
  return goods
}

// ---- numbers and barcodes ----

/** Parses the barcodes of a product, which the app sends as a JSON list. */
export function parseBarcodes(code: unknown): string[] {
  try {
    const codes = JSON.parse(String(code || '[]'))
    if (Array.isArray(codes)) return codes.map(String).filter(Boolean)
  } catch {}
  throw new RequestError('条码格式错误')
}

/** Throws if another product already uses the number or barcode, even if that product was deleted. */
export function requireUnusedCode(key: string, kind: '编号' | '条码', id?: unknown): void {
  const has = (goods: Goods) => goods.id !== id && (kind === '编号' ? goods.no === key : hasBarcode(goods, key))
  const other = getAllGoods().find(has)
  if (other) throw new RequestError(`${kind}【${key}】已被商品【${other.name}】使用`)
  if (getCatalogue().goods.deletedEntries.some(has)) throw new RequestError(`${kind}【${key}】在回收站中已存在`)
}

export const createGoodsNumber = (): string => String(210_000 + Number(getCatalogue().createId()))

/** Returns the number for a product. The setting `goodsNo` decides whether users type the number or the server generates it. */
export function chooseGoodsNumber(record: Row, goodsNo: string, previousGoods?: Goods): string {
  const { auto, len, weight } = JSON.parse(goodsNo) as { auto: unknown; len: number; weight: boolean }
  const isForScales = ['WEIGH', 'NUMBER', 'SPLIT'].includes(String(record.goodsType))
  const isTypedByUser = String(auto) === '1' || auto === true || (String(auto) === '2' && isForScales)
  if (!isTypedByUser) return previousGoods?.no ?? createGoodsNumber()
  const no = String(record.no ?? '')
  if (no === previousGoods?.no) return no
  const [minLength, maxLength] = weight && isForScales ? [5, 5] : [1, len]
  if (no.includes('_')) throw new RequestError('编号不允许存在下划线')
  if (no.length < minLength || no.length > maxLength)
    throw new RequestError(`请输入最小长度为${minLength},最大长度为${maxLength}的编号`)
  requireUnusedCode(no, '编号', previousGoods?.id)
  return no
}
