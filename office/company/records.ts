/** Product records, with all fields of the product form. Until somebody saves a product, its record is generated. */

import { pinyin } from 'pinyin-pro'
import { round } from '../protocol/figures.ts'
import { RequestError, type Row } from '../protocol/http.ts'
import { type Enumerated, type Goods, getCatalogue } from './catalogue.ts'
import { calculateCustomerPrice, findCustomer } from './customers.ts'
import {
  findCategory,
  findGoods,
  findInitialGoods,
  getAllGoods,
  goodsStates,
  goodsTypes,
  hasCode,
  initialGoods,
} from './goods.ts'
import { findSupplier, storeGroups } from './master.ts'

const createLevelFields = (
  field: string,
  first: number,
  from: 0 | 1,
  count: number,
  value: (level: number) => number,
) =>
  Object.fromEntries(
    Array.from({ length: count }, (_, i) => [`${field}${i === 0 && from === 0 ? '' : i + 1}`, round(value(first + i))]),
  )

/** Returns a product's initial prices, deduction rates and points. `price` is the retail price. */
function getInitialPrices(one: Goods): Row {
  const price = Number(one.salePrice)
  return {
    ...{ price, wxPrice: Number(one.wxPrice), lowestPrice: price, purchasePrice: one.purchasePrice },
    ...{ pointVal: 12, specialPointVal: 8 },
    ...createLevelFields('vipPrice', 0, 0, 4, level => price * (0.95 - level * 0.02)),
    ...createLevelFields('vipPointVal', 0, 0, 4, level => 10 - level),
    ...createLevelFields('vipPoint', 1, 0, 3, level => 1000 * level),
    ...createLevelFields('wholesalePrice', 0, 1, 4, level => one.purchasePrice * (1.15 - level * 0.02)),
    ...createLevelFields('wholesalePointVal', 0, 1, 4, level => 8 - level),
    ...createLevelFields('deliveryPrice', 0, 1, 4, level => one.purchasePrice * (1.05 + level * 0.01)),
    ...createLevelFields('ladderCount', 1, 1, 3, level => level * 6),
    ...createLevelFields('ladderPrice', 1, 1, 5, level => price * (1 - level * 0.03)),
    ...createLevelFields('ladderPoint', 1, 1, 5, level => 12 - level),
  }
}

/** Returns the current prices, deduction rates and points of a product, as documents about them need them. */
export function getCurrentPrices(one: Goods): Row {
  const { prices, records } = getCatalogue()
  const first = getInitialPrices(findInitialGoods(one.id) ?? one)
  const saved = records.get(one.id)
  return {
    ...(saved ? Object.fromEntries(Object.keys(first).map(field => [field, saved[field]])) : first),
    ...prices.get(one.id),
    ...{ goodsPurchasePrice: one.purchasePrice, stockCost: one.stockCost, smallGoodsId: one.smallGoodsId || 0 },
  }
}

/** Returns all prices and deduction rates that a customer's price plan can refer to. `price` is the customer's own price. */
export function getPricesForCustomer(one: Goods, customerId?: unknown): Row {
  const { purchasePrice: _, pointVal: normalPointVal, ...prices } = getCurrentPrices(one)
  const named: Row = {
    ...prices,
    normalPointVal,
    vipPrice1: prices.vipPrice,
    vipPoint1: prices.vipPoint,
    latestPrice: round(Number(prices.wholesalePrice1) * 0.99),
    salePrice: one.salePrice,
    costPrice: one.stockCost,
    hasJoint: one.sellWay.key === 'JOINT_VENTURE',
    ...{ pointType: null, pointVal: null },
  }
  return { ...named, price: calculateCustomerPrice({ ...one, ...named }, findCustomer(customerId)) }
}

/** Price fields of products in documents and lookups, each with the corresponding field of the product record. */
const priceFieldPairs = Object.entries({
  ...{ price: 'purchasePrice', purchasePrice: 'purchasePrice', salePrice: 'price' },
  ...{ vipPrice: 'vipPrice', wxPrice: 'wxPrice', wholesalePrice: 'wholesalePrice1', deliveryPrice: 'deliveryPrice1' },
})
const toGoodsPrices = (prices: Row): Partial<Goods> =>
  Object.fromEntries(priceFieldPairs.flatMap(([name, field]) => (field in prices ? [[name, prices[field]]] : [])))

/** Changes prices, deduction rates or points of a product. */
export function changePrices(one: Goods, changed: Row): void {
  const { prices, goods } = getCatalogue()
  prices.set(one.id, { ...prices.get(one.id), ...changed })
  goods.change({ ...one, ...toGoodsPrices(changed) })
}

/** Options that are switched on for a new product. */
export const switchedOn = {
  ...{ hasDiscount: true, hasVipPrice: true, hasPoint: true, hasChangePrice: true, hasPromotion: true, hasGift: true },
  hasManageStock: true,
}
const switchedOff = {
  ...{ hasDeposit: false, season: false, hasUpdatePrice: false, hasNissin: false, hasRound: false, hasSkin: false },
  hasBigPack: false,
}

const generatedRecords = new WeakMap<Goods, Row>()
function getGeneratedRecord(one: Goods): Row {
  const known = generatedRecords.get(one) ?? generateRecord(one)
  generatedRecords.set(one, known)
  return known
}

function generateRecord(one: Goods): Row {
  const { id, no, code, name, unit, goodsSpec, brandId, brandName, img, hasFresh, qualityPeriod } = one
  const sounds = pinyin(name, { toneType: 'none', type: 'array' })
  return {
    ...{ id, no, code, name, unit, goodsSpec, brandId, brandName, img, hasFresh, qualityPeriod },
    ...{ pinyin: sounds.join(''), spell: sounds.map(sound => sound[0]).join('') },
    ...{ brand: '', itemNo: `H${no}`, weight: Number(no) % 100 },
    ...{ categoryId: one.categoryId, supplierId: one.supplierId, boxedNum: String(one.boxedNum), goodsWeight: 0.5 },
    ...{ goodsType: one.goodsType.key, state: one.state.key, sellWay: one.sellWay.key, status: 'ENABLED' },
    ...{
      ...switchedOn,
      ...switchedOff,
      minStock: 10,
      maxStock: 500,
      expireDay: Math.floor(Number(qualityPeriod) / 10),
    },
    ...{ ...getInitialPrices(one), hasLadder1: true, hasLadder2: true, hasLadder3: false },
    ...{ manufacturerName: `${brandName}制造有限公司`, manufacturerAddress: '杭州市余杭区云杉路18号' },
    ...{ placeOrigin: '浙江', level: '一级', productionLicense: `SC1063301${no}`, servicePhone: '400-800-0001' },
    ...{ inputTax: one.inputTax, outputTax: one.outputTax, taxCode: '1030201', taxName: one.categoryName, taxRate: 13 },
    ...{ attribute: '', spare4: '', attachRemark: JSON.stringify([{ key: '储存条件', remark: '阴凉干燥处' }]) },
    groupList: storeGroups,
    // fields that the app doesn't know
    ...{ shelfFace: 3, abcClass: 'B', hasSeasonStock: true },
  }
}

/** Returns the record of a product. Enumerated fields such as the state contain plain keys. */
export function getRecord(one: Goods): Row {
  const record = getCatalogue().records.get(one.id) ?? getGeneratedRecord(findInitialGoods(one.id)!)
  return {
    ...record,
    ...getCatalogue().prices.get(one.id),
    categoryName: findCategory(record.categoryId)?.name ?? '',
    supplierName: findSupplier(record.supplierId)?.name ?? '',
  }
}

const options = (texts: Record<string, string>): readonly Enumerated[] =>
  Object.entries(texts).map(([key, text]) => ({ key, text }))

export const enumerations = {
  goodsType: Object.values(goodsTypes),
  state: Object.values(goodsStates),
  sellWay: options({
    ...{ NORMAL: '购销', JOINT_VENTURE: '联营', CONSIGNMENT: '代销', CONSIGNMENT_POINT: '扣率代销', LEASE: '租赁' },
  }),
  status: options({ ENABLED: '启用', DISABLED: '停用' }),
}

/** Returns the option with the given key. Without a key, returns the first option. */
export function findOption(list: readonly Enumerated[], key: unknown): Enumerated {
  const found = key ? list.find(one => one.key === key) : list[0]
  if (!found) throw new RequestError(`参数错误：${JSON.stringify(key)}`)
  return found
}

/** Converts a record to the format of the replies: enumerated fields contain key and text. */
export const toReplyRecord = ({ groupList: _, ...record }: Row): Row => ({
  ...record,
  ...Object.fromEntries(Object.entries(enumerations).map(([field, list]) => [field, findOption(list, record[field])])),
})

const recordFields = Object.entries(getGeneratedRecord(initialGoods[0]!))

/** Adds the fields that the app doesn't send because they are off, 0 or empty. Earlier values of these fields aren't kept. */
const addMissingFields = (sent: Row): Row => ({
  ...sent,
  ...Object.fromEntries(
    recordFields.map(([field, known]) => {
      const value = sent[field]
      if (typeof known === 'number') return [field, Number(value) || 0]
      if (typeof known === 'boolean') return [field, Boolean(value)]
      return [field, value || (Array.isArray(known) ? [] : '')]
    }),
  ),
})

/**
 * Saves a product record, and updates the product that documents and lookups use. Values that aren't in the record, such as `ratio`, come
 * from `before`.
 */
export function saveRecord(sent: Row, before: Partial<Goods>): Goods {
  const record = addMissingFields(sent)
  const { id, no, code, name, unit, goodsSpec, categoryId, brandId, brandName, img, hasFresh, qualityPeriod } = record
  const { purchasePrice, supplierId } = record
  const suppliers = (before.supplierIds ?? []).filter(one => supplierId || one !== before.supplierId)
  const one = {
    goodsItemId: getCatalogue().newId(),
    ...{ ratio: 1, bigType: '0', smallGoodsId: '', enableSelect: true, noArrival: 0, deliveryMode: 3 },
    ...{ newPurchasePrice: purchasePrice, cost: purchasePrice, stockCost: purchasePrice, activityPrice: -1 },
    ...before,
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
  if (before.id) getCatalogue().goods.change(one)
  else getCatalogue().goods.add(one)
  getCatalogue().records.set(one.id, record)
  getCatalogue().prices.delete(one.id)
  return one
}

/** Finds a product, and throws if it was deleted. */
export function findExistingGoods(id: unknown): Goods {
  const one = findGoods(id)
  if (!one || getCatalogue().goods.isDeleted(id)) throw new RequestError('商品不存在或已被删除')
  return one
}

// ---- numbers and barcodes ----

/** Parses the barcodes of a product. The app sends them as a JSON list. */
export function parseBarcodes(code: unknown): string[] {
  try {
    const codes = JSON.parse(String(code || '[]'))
    if (Array.isArray(codes)) return codes.map(String).filter(Boolean)
  } catch {}
  throw new RequestError('条码格式错误')
}

/** Throws if another product has the number or barcode, even if that product was deleted. */
export function checkUnused(key: string, kind: '编号' | '条码', id?: unknown): void {
  const has = (one: Goods) => one.id !== id && (kind === '编号' ? one.no === key : hasCode(one, key))
  const other = getAllGoods().find(has)
  if (other) throw new RequestError(`${kind}【${key}】已被商品【${other.name}】使用`)
  if (getCatalogue().goods.deleted.some(has)) throw new RequestError(`${kind}【${key}】在回收站中已存在`)
}

export const nextNumber = (): string => String(210_000 + Number(getCatalogue().newId()))

/** Returns the number for a product. The setting "goodsNo" decides whether the user types it or the server generates it. */
export function getGoodsNumber(record: Row, goodsNo: string, before?: Goods): string {
  const { auto, len, weight } = JSON.parse(goodsNo) as { auto: unknown; len: number; weight: boolean }
  const scaled = ['WEIGH', 'NUMBER', 'SPLIT'].includes(String(record.goodsType))
  const typed = String(auto) === '1' || auto === true || (String(auto) === '2' && scaled)
  if (!typed) return before?.no ?? nextNumber()
  const no = String(record.no ?? '')
  if (no === before?.no) return no
  const [least, most] = weight && scaled ? [5, 5] : [1, len]
  if (no.includes('_')) throw new RequestError('编号不允许存在下划线')
  if (no.length < least || no.length > most) throw new RequestError(`请输入最小长度为${least},最大长度为${most}的编号`)
  checkUnused(no, '编号', before?.id)
  return no
}
