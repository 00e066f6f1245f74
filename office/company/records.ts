/** The record of a goods, with all that its form knows: made up from the goods until somebody saves it. */

import { pinyin } from 'pinyin-pro'
import { round } from '../protocol/figures.ts'
import { Refusal, type Row } from '../protocol/http.ts'
import { current, type Enumerated, type Goods } from './catalogue.ts'
import { findCustomer, ownPrice } from './customers.ts'
import { everyGoods, findCategory, findGoods, findShared, goods, goodsStates, goodsTypes, hasCode } from './goods.ts'
import { findSupplier, storeGroups } from './master.ts'

const levelled = (field: string, first: number, from: 0 | 1, count: number, value: (level: number) => number) =>
  Object.fromEntries(
    Array.from({ length: count }, (_, i) => [`${field}${i === 0 && from === 0 ? '' : i + 1}`, round(value(first + i))]),
  )

/** Prices, rates and points. `price` is what the goods sells for. */
function firstPrices(one: Goods): Row {
  const price = Number(one.salePrice)
  return {
    ...{ price, wxPrice: Number(one.wxPrice), lowestPrice: price, purchasePrice: one.purchasePrice },
    ...{ pointVal: 12, specialPointVal: 8 },
    ...levelled('vipPrice', 0, 0, 4, level => price * (0.95 - level * 0.02)),
    ...levelled('vipPointVal', 0, 0, 4, level => 10 - level),
    ...levelled('vipPoint', 1, 0, 3, level => 1000 * level),
    ...levelled('wholesalePrice', 0, 1, 4, level => one.purchasePrice * (1.15 - level * 0.02)),
    ...levelled('wholesalePointVal', 0, 1, 4, level => 8 - level),
    ...levelled('deliveryPrice', 0, 1, 4, level => one.purchasePrice * (1.05 + level * 0.01)),
    ...levelled('ladderCount', 1, 1, 3, level => level * 6),
    ...levelled('ladderPrice', 1, 1, 5, level => price * (1 - level * 0.03)),
    ...levelled('ladderPoint', 1, 1, 5, level => 12 - level),
  }
}

/** What documents for prices, rates and points show of a goods. */
export function adjustable(one: Goods): Row {
  const { prices, records } = current()
  const first = firstPrices(findShared(one.id) ?? one)
  const saved = records.get(one.id)
  return {
    ...(saved ? Object.fromEntries(Object.keys(first).map(field => [field, saved[field]])) : first),
    ...prices.get(one.id),
    ...{ goodsPurchasePrice: one.purchasePrice, stockCost: one.stockCost, smallGoodsId: one.smallGoodsId || 0 },
  }
}

/** Each kind of price and rate that a customer's plan can name, and as `price` his own. */
export function customerPrices(one: Goods, customerId?: unknown): Row {
  const { purchasePrice: _, pointVal: normalPointVal, ...prices } = adjustable(one)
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
  return { ...named, price: ownPrice({ ...one, ...named }, findCustomer(customerId)) }
}

/** Prices of a record, and what purchases and sales call them. */
const names = Object.entries({
  ...{ price: 'purchasePrice', purchasePrice: 'purchasePrice', salePrice: 'price' },
  ...{ vipPrice: 'vipPrice', wxPrice: 'wxPrice', wholesalePrice: 'wholesalePrice1', deliveryPrice: 'deliveryPrice1' },
})
const worth = (prices: Row): Partial<Goods> =>
  Object.fromEntries(names.flatMap(([name, field]) => (field in prices ? [[name, prices[field]]] : [])))

/** Gives a goods other prices, rates or points. */
export function changePrices(one: Goods, changed: Row): void {
  const { prices, goods } = current()
  prices.set(one.id, { ...prices.get(one.id), ...changed })
  goods.change({ ...one, ...worth(changed) })
}

/** Switches of a new goods. */
export const switchedOn = {
  ...{ hasDiscount: true, hasVipPrice: true, hasPoint: true, hasChangePrice: true, hasPromotion: true, hasGift: true },
  hasManageStock: true,
}
const switchedOff = {
  ...{ hasDeposit: false, season: false, hasUpdatePrice: false, hasNissin: false, hasRound: false, hasSkin: false },
  hasBigPack: false,
}

const firstRecords = new WeakMap<Goods, Row>()
function firstRecord(one: Goods): Row {
  const known = firstRecords.get(one) ?? makeRecord(one)
  firstRecords.set(one, known)
  return known
}

function makeRecord(one: Goods): Row {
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
    ...{ ...firstPrices(one), hasLadder1: true, hasLadder2: true, hasLadder3: false },
    ...{ manufacturerName: `${brandName}制造有限公司`, manufacturerAddress: '杭州市余杭区云杉路18号' },
    ...{ placeOrigin: '浙江', level: '一级', productionLicense: `SC1063301${no}`, servicePhone: '400-800-0001' },
    ...{ inputTax: one.inputTax, outputTax: one.outputTax, taxCode: '1030201', taxName: one.categoryName, taxRate: 13 },
    ...{ attribute: '', spare4: '', attachRemark: JSON.stringify([{ key: '储存条件', remark: '阴凉干燥处' }]) },
    groupList: storeGroups,
    // the app knows nothing of these
    ...{ shelfFace: 3, abcClass: 'B', hasSeasonStock: true },
  }
}

/** What is stored of a goods: types, states and ways to sell are plain keys. */
export function recordOf(one: Goods): Row {
  const record = current().records.get(one.id) ?? firstRecord(findShared(one.id)!)
  return {
    ...record,
    ...current().prices.get(one.id),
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

/** An option by its key; the first where none is named. */
export function optionOf(list: readonly Enumerated[], key: unknown): Enumerated {
  const found = key ? list.find(one => one.key === key) : list[0]
  if (!found) throw new Refusal(`参数错误：${JSON.stringify(key)}`)
  return found
}

/** A record as it goes out. */
export const shown = ({ groupList: _, ...record }: Row): Row => ({
  ...record,
  ...Object.fromEntries(Object.entries(enumerations).map(([field, list]) => [field, optionOf(list, record[field])])),
})

const fields = Object.entries(firstRecord(goods[0]!))

/** A record is what was sent. The app sends no field that is off, 0 or empty, so whatever didn't come is just that. */
const completed = (sent: Row): Row => ({
  ...sent,
  ...Object.fromEntries(
    fields.map(([field, known]) => {
      const value = sent[field]
      if (typeof known === 'number') return [field, Number(value) || 0]
      if (typeof known === 'boolean') return [field, Boolean(value)]
      return [field, value || (Array.isArray(known) ? [] : '')]
    }),
  ),
})

/** Stores a record. What documents and look-ups know of the goods follows from it, and from what was known before. */
export function storeRecord(sent: Row, before: Partial<Goods>): Goods {
  const record = completed(sent)
  const { id, no, code, name, unit, goodsSpec, categoryId, brandId, brandName, img, hasFresh, qualityPeriod } = record
  const { purchasePrice, supplierId } = record
  const suppliers = (before.supplierIds ?? []).filter(one => supplierId || one !== before.supplierId)
  const one = {
    goodsItemId: current().newId(),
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
    ...worth(record),
    ...{ inputTax: record.inputTax, outputTax: record.outputTax },
    goodsType: optionOf(enumerations.goodsType, record.goodsType),
    state: optionOf(enumerations.state, record.state),
    sellWay: optionOf(enumerations.sellWay, record.sellWay),
  } as Goods
  if (before.id) current().goods.change(one)
  else current().goods.add(one)
  current().records.set(one.id, record)
  current().prices.delete(one.id)
  return one
}

/** A goods that is still there. */
export function existing(id: unknown): Goods {
  const one = findGoods(id)
  if (!one || current().goods.isDeleted(id)) throw new Refusal('商品不存在或已被删除')
  return one
}

// ---- numbers and barcodes ----

/** Barcodes come as the text of a list. */
export function codesOf(code: unknown): string[] {
  try {
    const codes = JSON.parse(String(code || '[]'))
    if (Array.isArray(codes)) return codes.map(String).filter(Boolean)
  } catch {}
  throw new Refusal('条码格式错误')
}

/** Numbers and barcodes belong to one goods, also while it lies in the recycle bin. */
export function checkFree(key: string, kind: '编号' | '条码', id?: unknown): void {
  const has = (one: Goods) => one.id !== id && (kind === '编号' ? one.no === key : hasCode(one, key))
  const other = everyGoods().find(has)
  if (other) throw new Refusal(`${kind}【${key}】已被商品【${other.name}】使用`)
  if (current().goods.deleted.some(has)) throw new Refusal(`${kind}【${key}】在回收站中已存在`)
}

export const nextNumber = (): string => String(210_000 + Number(current().newId()))

/** The number that a record gets: as it was typed, or the next one. The setting "goodsNo" decides. */
export function numberFor(record: Row, goodsNo: string, before?: Goods): string {
  const { auto, len, weight } = JSON.parse(goodsNo) as { auto: unknown; len: number; weight: boolean }
  const scaled = ['WEIGH', 'NUMBER', 'SPLIT'].includes(String(record.goodsType))
  const typed = String(auto) === '1' || auto === true || (String(auto) === '2' && scaled)
  if (!typed) return before?.no ?? nextNumber()
  const no = String(record.no ?? '')
  if (no === before?.no) return no
  const [least, most] = weight && scaled ? [5, 5] : [1, len]
  if (no.includes('_')) throw new Refusal('编号不允许存在下划线')
  if (no.length < least || no.length > most) throw new Refusal(`请输入最小长度为${least},最大长度为${most}的编号`)
  checkFree(no, '编号', before?.id)
  return no
}
