/** Stock, batches and storage locations. They are calculated from ids, so only the changes made by documents are stored. */

import { round, toNumber } from '../protocol/figures.ts'
import type { Row } from '../protocol/http.ts'
import { deskState } from '../protocol/kept.ts'
import { addDays, formatDay } from '../protocol/time.ts'
import { type Goods, getCatalogue } from './catalogue.ts'
import { findGoods, findGoodsItem, initialGoods } from './goods.ts'
import { findWarehouse, organisations, type Warehouse } from './master.ts'

/** Returns a number from 0 to 1 that looks random, but is always the same for the same values. */
function getStableRandom(...words: unknown[]): number {
  let hash = 2166136261
  for (const char of words.join('/')) hash = Math.imul(hash ^ char.charCodeAt(0), 16777619)
  return ((hash ^ (hash >>> 15)) >>> 0) / 4294967296
}

/**
 * Returns the stock with which every desk starts. One product in twelve is sold out; fresh products have half a unit more, to test
 * fractions.
 */
export function getInitialStock(one: Goods, warehouseId: unknown): number {
  const part = getStableRandom(one.goodsItemId, warehouseId ?? '')
  if (part < 1 / 12) return 0
  return Math.round(part * 400) + (one.hasFresh ? 0.5 : 0)
}

/**
 * Returns the product whose stock is used: packages and price levels share the stock of their small product. Some products of the huge
 * supplier have a `smallGoodsId` because they are copies, but they aren't packages.
 */
const getSmallGoods = (one: Goods): Goods =>
  (one.ratio > 1 || one.bigType === '1' ? findGoods(one.smallGoodsId) : undefined) ?? one

/** Changes of the stock by documents, in small units and in their order, by warehouse and product. */
const stockChanges = deskState(() => new Map<string, number[]>())
const getStockKey = (one: Goods, warehouseId: unknown) => `${warehouseId}/${getSmallGoods(one).id}`

/** Returns the stock before any document changed it. Products that were added on this desk start with 0. */
function getStockBeforeChanges(one: Goods, warehouseId: unknown): number {
  const small = getSmallGoods(one)
  return getCatalogue().goods.isAdded(small.id) ? 0 : getInitialStock(small, warehouseId)
}

/** Returns the stock in small units. It never falls below 0. */
export const getStockCount = (one: Goods, warehouseId: unknown): number =>
  (stockChanges().get(getStockKey(one, warehouseId)) ?? []).reduce(
    (left, units) => Math.max(0, round(left + units, 4)),
    getStockBeforeChanges(one, warehouseId),
  )

/** Returns the stock in one or several warehouses, in the product's own unit: boxes are counted as boxes, not as pieces. */
export const getCountInOwnUnit = (one: Goods, ...warehouseIds: readonly unknown[]): number =>
  round(warehouseIds.reduce<number>((sum, id) => sum + getStockCount(one, id), 0) / one.ratio, 4)

/** What a document does to the stock: remove products, add the sent or the accepted quantity, or replace the stock by what was counted. */
export type StockChange = 'out' | 'in' | 'accepted' | 'counted'

export function moveStock(lines: readonly Row[], warehouseId: unknown, move: StockChange): void {
  const addChanges = (units: (line: Row, ratio: number) => number) => {
    for (const line of lines) {
      const one = findGoodsItem(line.goodsItemId)
      if (!one) continue
      const place = getStockKey(one, warehouseId)
      stockChanges().set(place, [...(stockChanges().get(place) ?? []), units(line, one.ratio)])
    }
  }
  // a count replaces the old stock, so first remove all of it, or only the batch that was counted
  if (move === 'counted')
    addChanges((line, ratio) => -(line.batchId ? ratio * toNumber(line.batchStockCount) : Infinity))
  const sign = move === 'out' ? -1 : 1
  const counted = move === 'accepted' ? 'confirmCount' : 'count'
  addChanges((line, ratio) => sign * ratio * (toNumber(line[counted]) + toNumber(line.giftCount)))
}

/** Returns the cost of a small unit, which differs a little between organisations. */
const getUnitCost = (one: Goods, { orgId }: Warehouse) =>
  round(one.stockCost * (1 + (organisations.findIndex(({ id }) => id === orgId) % 10) / 100), 4)

export function getBatches(one: Goods, warehouseId: unknown, today: Date): Row[] {
  const stock = getCountInOwnUnit(one, warehouseId)
  const warehouse = findWarehouse(warehouseId)
  if (!warehouse?.hasBatch || stock === 0) return []
  const first = Math.min(stock, 12.5)
  const second = Math.floor((stock - first) / 2)
  return [first, second, round(stock - first - second, 4)]
    .filter(count => count > 0)
    .map((count, i) => {
      const day = formatDay(addDays(today, -3 * (i + 2)))
      return {
        id: `${warehouseId}${one.goodsItemId}${i}`,
        batchNo: `PC${day.replace(/-/g, '').slice(2)}${warehouseId}${i + 1}`,
        count,
        price: round(getUnitCost(one, warehouse) * (1 + i * 0.03), 4),
        voucherId: `9${one.goodsItemId}${i}`,
        voucherNo: `RK${day.replace(/-/g, '')}000000${i + 1}`,
        voucherType: 'SL_STORE_IN',
        // the oldest batch has no production date
        productTime: i === 2 ? '' : day,
        qualityPeriod: one.qualityPeriod,
        supplierName: one.supplierName,
      }
    })
}

const LOCATIONS = 50

/**
 * Returns the number of a product's location, from 10 to 49. Smaller numbers would be ambiguous in a search, because "A1" is part of "A10".
 */
const getLocationNumber = (one: Goods, warehouseId: unknown) =>
  10 + Math.floor(getStableRandom(warehouseId, one.goodsId, 'location') * 40)

const createLocation = (warehouseId: unknown, n: number) => ({
  id: `${warehouseId}${100 + n}`,
  no: `KW${100 + n}`,
  name: `A${n}`,
})

/** Returns all locations of a warehouse. If a product is given, the two locations that hold it come first. */
export function getLocations(warehouseId: unknown, goodsId?: unknown): Row[] {
  const warehouse = findWarehouse(warehouseId)
  if (!warehouse?.locationManage) return []
  const one = findGoods(goodsId)
  const home = one ? getLocationNumber(one, warehouseId) : 0
  const stock = one ? getCountInOwnUnit(one, warehouseId) : 0
  const atHome = Math.min(stock, Math.ceil(stock / 2))
  const place = (n: number) => {
    const holds = one && (n === home || n === home + 1)
    return {
      ...createLocation(warehouseId, n),
      warehouseId: warehouse.id,
      warehouseName: warehouse.name,
      merchantId: warehouse.orgId,
      merchantName: warehouse.orgName,
      locationManage: warehouse.locationManage,
      areaName: `${'一二三四五'[Math.floor((n - 1) / 10)]}区`,
      state: { key: 'NORMAL', text: '正常' },
      goodsId: holds ? one.goodsId : '',
      goodsNo: holds ? one.no : '',
      goodsCode: holds ? one.code : '',
      goodsName: holds ? one.name : '',
      count: !holds ? 0 : n === home ? atHome : round(stock - atHome, 4),
    }
  }
  const all = Array.from({ length: LOCATIONS }, (_, i) => place(i + 1))
  return all.sort((a, b) => Number(b.goodsId !== '') - Number(a.goodsId !== ''))
}

/**
 * Returns the locations that hold the wanted products. Without wanted products, returns all locations, each with one product that it holds.
 */
export function getOccupiedLocations(warehouseId: unknown, wanted?: readonly Goods[]): Row[] {
  if (wanted) return wanted.flatMap(one => getLocations(warehouseId, one.goodsId).filter(row => row.goodsId !== ''))
  const held = new Map(
    initialGoods.map(one => [createLocation(warehouseId, getLocationNumber(one, warehouseId)).id, one]),
  )
  return getLocations(warehouseId).map(row => {
    const one = held.get(String(row.id))
    return one ? (getLocations(warehouseId, one.goodsId).find(({ id }) => id === row.id) ?? row) : row
  })
}

const locationFields = (one: Goods, warehouseId: unknown, prefix = '') => {
  const manage = findWarehouse(warehouseId)?.locationManage
  const found = manage ? createLocation(warehouseId, getLocationNumber(one, warehouseId)) : { id: '', no: '', name: '' }
  const field = (name: string) => (prefix ? `${prefix}L${name.slice(1)}` : name)
  return { [field('locationId')]: found.id, [field('locationNo')]: found.no, [field('locationName')]: found.name }
}

/** The warehouses, supplier and distribution centre of a document. */
interface DocumentWarehouses {
  warehouseId?: unknown
  warehouseInId?: unknown
  supplierId?: unknown
  centreId?: unknown
  centreWarehouseId?: unknown
  /** The warehouse of another store, which sends the products. */
  outWarehouseId?: unknown
}

/** Returns the stock, cost and location in the warehouse at the other side of a document. These fields have names of their own. */
function getOtherSideFields(one: Goods, { centreWarehouseId, outWarehouseId }: DocumentWarehouses): Row {
  const sender = findWarehouse(outWarehouseId)
  const outStockCount = sender && getStockCount(one, sender.id)
  const outStockCost = sender && getUnitCost(one, sender)
  return {
    ...(centreWarehouseId ? { centreStockCount: getStockCount(one, centreWarehouseId) } : {}),
    ...(sender && {
      ...{ outStockCount, outStockCost, realOutStockCount: outStockCount, realStockCost: outStockCost },
      ...locationFields(one, sender.id, 'out'),
    }),
  }
}

/**
 * Returns a product with the values that depend on a document's warehouse and supplier: stock, location, and whether the supplier sells it.
 */
export function createGoodsRow(one: Goods, where: DocumentWarehouses): Row {
  const count = getStockCount(one, where.warehouseId)
  return {
    ...one,
    stockCount: count,
    sysStockCount: count,
    ...(where.centreId ? { centreCount: getStockCount(one, `${where.centreId}1`) } : {}),
    ...getOtherSideFields(one, where),
    hasSupplierGoods: !where.supplierId || one.supplierIds.includes(String(where.supplierId)),
    ...(where.warehouseInId
      ? { ...locationFields(one, where.warehouseInId), ...locationFields(one, where.warehouseId, 'out') }
      : locationFields(one, where.warehouseId)),
  }
}

/** Creates a document line. `given` needs only the product's `goodsItemId` and a quantity. */
export function createLine(given: Row, voucher: Row): Row {
  const one = findGoodsItem(given.goodsItemId)
  const warehouseId = voucher.transferOutId ?? voucher.warehouseId
  const { supplierId, centreId, centreWarehouseId, outWarehouseId } = voucher
  const row = one ? createGoodsRow(one, { warehouseId, supplierId, centreId, centreWarehouseId, outWarehouseId }) : {}
  const price = given.price ?? row.purchasePrice
  const amount = round(Number(given.count ?? 0) * Number(price ?? 0))
  return { ...row, giftCount: 0, price, amount, ...given }
}
