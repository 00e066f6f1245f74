/** Stock, batches and storage locations. The initial stock is calculated from ids. Only the changes by documents are stored. */

import { defineDeskState } from '../protocol/desk-state.ts'
import type { Row } from '../protocol/http.ts'
import { roundTo, toNumber } from '../protocol/numbers.ts'
import { addDays, formatDay } from '../protocol/time.ts'
import { type Goods, getCatalogue } from './catalogue.ts'
import { findGoods, findGoodsByItemId, initialGoods } from './goods.ts'
import { findWarehouse, organisations, type Warehouse } from './master.ts'

/** Returns a number from 0 to 1 that looks random, but is always the same for the same values. */
function getStableRandom(...values: unknown[]): number {
  let hash = 2166136261
  for (const char of values.join('/')) hash = Math.imul(hash ^ char.charCodeAt(0), 16777619)
  return ((hash ^ (hash >>> 15)) >>> 0) / 4294967296
}

/** Returns the initial stock. One product in twelve is sold out. Weighed products have half a unit more, to test fractions. */
export function getInitialStock(goods: Goods, warehouseId: unknown): number {
  const random = getStableRandom(goods.goodsItemId, warehouseId ?? '')
  if (random < 1 / 12) return 0
  return Math.round(random * 400) + (goods.hasFresh ? 0.5 : 0)
}

/**
 * Returns the product whose stock counts: the base product of a package or price level, and otherwise the product itself. Some products of
 * the huge supplier have a `smallGoodsId` only because they are copies of packages. They have their own stock.
 */
const getBaseGoods = (goods: Goods): Goods =>
  (goods.ratio > 1 || goods.bigType === '1' ? findGoods(goods.smallGoodsId) : undefined) ?? goods

/** The stock changes by documents, in chronological order, by warehouse and product. They are in base units: bottles, not boxes. */
const stockChanges = defineDeskState(() => new Map<string, number[]>())
const getStockKey = (goods: Goods, warehouseId: unknown) => `${warehouseId}/${getBaseGoods(goods).id}`

/** Returns the stock before any document changed it. It is 0 for products that users have added. */
function getStockBeforeChanges(goods: Goods, warehouseId: unknown): number {
  const baseGoods = getBaseGoods(goods)
  return getCatalogue().goods.isAdded(baseGoods.id) ? 0 : getInitialStock(baseGoods, warehouseId)
}

/** Returns the stock in base units, such as bottles. It never falls below 0. */
export const getStockInBaseUnits = (goods: Goods, warehouseId: unknown): number =>
  (stockChanges().get(getStockKey(goods, warehouseId)) ?? []).reduce(
    (left, units) => Math.max(0, roundTo(left + units, 4)),
    getStockBeforeChanges(goods, warehouseId),
  )

/** Returns the total stock of one or more warehouses in the product's own unit, such as boxes. */
export const getStockInOwnUnit = (goods: Goods, ...warehouseIds: readonly unknown[]): number =>
  roundTo(warehouseIds.reduce<number>((sum, id) => sum + getStockInBaseUnits(goods, id), 0) / goods.ratio, 4)

/**
 * How a document changes the stock: products leave ("out"), the sent or accepted quantity arrives ("in", "accepted"), or the counted
 * quantity replaces the old stock ("counted").
 */
export type StockChange = 'out' | 'in' | 'accepted' | 'counted'

export function changeStock(lines: readonly Row[], warehouseId: unknown, change: StockChange): void {
  const addChanges = (getUnits: (line: Row, ratio: number) => number) => {
    for (const line of lines) {
      const goods = findGoodsByItemId(line.goodsItemId)
      if (!goods) continue
      const key = getStockKey(goods, warehouseId)
      stockChanges().set(key, [...(stockChanges().get(key) ?? []), getUnits(line, goods.ratio)])
    }
  }
  // the counted quantity replaces the old stock, so first remove all of it, or only the counted batch
  if (change === 'counted')
    addChanges((line, ratio) => -(line.batchId ? ratio * toNumber(line.batchStockCount) : Infinity))
  const sign = change === 'out' ? -1 : 1
  const counted = change === 'accepted' ? 'confirmCount' : 'count'
  addChanges((line, ratio) => sign * ratio * (toNumber(line[counted]) + toNumber(line.giftCount)))
}

/** Returns the cost of one unit, which differs a little between organisations. */
const getUnitCost = (goods: Goods, { orgId }: Warehouse) =>
  roundTo(goods.stockCost * (1 + (organisations.findIndex(({ id }) => id === orgId) % 10) / 100), 4)

export function getBatches(goods: Goods, warehouseId: unknown, today: Date): Row[] {
  const stock = getStockInOwnUnit(goods, warehouseId)
  const warehouse = findWarehouse(warehouseId)
  if (!warehouse?.hasBatch || stock === 0) return []
  const first = Math.min(stock, 12.5)
  const second = Math.floor((stock - first) / 2)
  return [first, second, roundTo(stock - first - second, 4)]
    .filter(count => count > 0)
    .map((count, i) => {
      const day = formatDay(addDays(today, -3 * (i + 2)))
      return {
        id: `${warehouseId}${goods.goodsItemId}${i}`,
        batchNo: `PC${day.replace(/-/g, '').slice(2)}${warehouseId}${i + 1}`,
        count,
        price: roundTo(getUnitCost(goods, warehouse) * (1 + i * 0.03), 4),
        voucherId: `9${goods.goodsItemId}${i}`,
        voucherNo: `RK${day.replace(/-/g, '')}000000${i + 1}`,
        voucherType: 'SL_STORE_IN',
        // the oldest batch has no production date
        productTime: i === 2 ? '' : day,
        qualityPeriod: goods.qualityPeriod,
        supplierName: goods.supplierName,
      }
    })
}

const LOCATION_COUNT = 50

/** Returns the number of a product's location, from 10 to 49. Smaller numbers would be ambiguous: a search for "A1" also finds "A10". */
const getLocationNumber = (goods: Goods, warehouseId: unknown) =>
  10 + Math.floor(getStableRandom(warehouseId, goods.goodsId, 'location') * 40)

const createLocation = (warehouseId: unknown, n: number) => ({
  id: `${warehouseId}${100 + n}`,
  no: `KW${100 + n}`,
  name: `A${n}`,
})

/** Returns all locations of a warehouse. If a product is given, its two locations come first. */
export function getLocations(warehouseId: unknown, goodsId?: unknown): Row[] {
  const warehouse = findWarehouse(warehouseId)
  if (!warehouse?.locationManage) return []
  const goods = findGoods(goodsId)
  const home = goods ? getLocationNumber(goods, warehouseId) : 0
  const stock = goods ? getStockInOwnUnit(goods, warehouseId) : 0
  const atHome = Math.min(stock, Math.ceil(stock / 2))
  const createRow = (n: number) => {
    const holds = goods && (n === home || n === home + 1)
    return {
      ...createLocation(warehouseId, n),
      warehouseId: warehouse.id,
      warehouseName: warehouse.name,
      merchantId: warehouse.orgId,
      merchantName: warehouse.orgName,
      locationManage: warehouse.locationManage,
      areaName: `${'一二三四五'[Math.floor((n - 1) / 10)]}区`,
      state: { key: 'NORMAL', text: '正常' },
      goodsId: holds ? goods.goodsId : '',
      goodsNo: holds ? goods.no : '',
      goodsCode: holds ? goods.code : '',
      goodsName: holds ? goods.name : '',
      count: !holds ? 0 : n === home ? atHome : roundTo(stock - atHome, 4),
    }
  }
  const all = Array.from({ length: LOCATION_COUNT }, (_, i) => createRow(i + 1))
  return all.sort((a, b) => Number(b.goodsId !== '') - Number(a.goodsId !== ''))
}

/**
 * Returns the locations of the wanted products. Without `wantedGoods`, returns all locations, each with one product that it holds, if any.
 */
export function getOccupiedLocations(warehouseId: unknown, wantedGoods?: readonly Goods[]): Row[] {
  if (wantedGoods)
    return wantedGoods.flatMap(one => getLocations(warehouseId, one.goodsId).filter(row => row.goodsId !== ''))
  const goodsByLocation = new Map(
    initialGoods.map(one => [createLocation(warehouseId, getLocationNumber(one, warehouseId)).id, one]),
  )
  return getLocations(warehouseId).map(row => {
    const one = goodsByLocation.get(String(row.id))
    return one ? (getLocations(warehouseId, one.goodsId).find(({ id }) => id === row.id) ?? row) : row
  })
}

const getLocationFields = (goods: Goods, warehouseId: unknown, prefix = '') => {
  const manage = findWarehouse(warehouseId)?.locationManage
  const location = manage
    ? createLocation(warehouseId, getLocationNumber(goods, warehouseId))
    : { id: '', no: '', name: '' }
  const field = (name: string) => (prefix ? `${prefix}L${name.slice(1)}` : name)
  return {
    [field('locationId')]: location.id,
    [field('locationNo')]: location.no,
    [field('locationName')]: location.name,
  }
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

/**
 * Returns a product's stock, cost and location in the other warehouse of a document, such as the sender's. The field names have a prefix,
 * as in `outStockCount`.
 */
function getOtherSideFields(goods: Goods, { centreWarehouseId, outWarehouseId }: DocumentWarehouses): Row {
  const sender = findWarehouse(outWarehouseId)
  const outStockCount = sender && getStockInBaseUnits(goods, sender.id)
  const outStockCost = sender && getUnitCost(goods, sender)
  return {
    ...(centreWarehouseId ? { centreStockCount: getStockInBaseUnits(goods, centreWarehouseId) } : {}),
    ...(sender && {
      ...{ outStockCount, outStockCost, realOutStockCount: outStockCount, realStockCost: outStockCost },
      ...getLocationFields(goods, sender.id, 'out'),
    }),
  }
}

/** Returns a product with its stock and location in a document's warehouse, and whether the document's supplier sells it. */
export function createGoodsRow(goods: Goods, voucher: DocumentWarehouses): Row {
  const count = getStockInBaseUnits(goods, voucher.warehouseId)
  return {
    ...goods,
    stockCount: count,
    sysStockCount: count,
    ...(voucher.centreId ? { centreCount: getStockInBaseUnits(goods, `${voucher.centreId}1`) } : {}),
    ...getOtherSideFields(goods, voucher),
    hasSupplierGoods: !voucher.supplierId || goods.supplierIds.includes(String(voucher.supplierId)),
    ...(voucher.warehouseInId
      ? { ...getLocationFields(goods, voucher.warehouseInId), ...getLocationFields(goods, voucher.warehouseId, 'out') }
      : getLocationFields(goods, voucher.warehouseId)),
  }
}

/** Creates a document line. `givenFields` only needs the product's `goodsItemId` and a quantity. */
export function createDocumentLine(givenFields: Row, voucher: Row): Row {
  const goods = findGoodsByItemId(givenFields.goodsItemId)
  const warehouseId = voucher.transferOutId ?? voucher.warehouseId
  const { supplierId, centreId, centreWarehouseId, outWarehouseId } = voucher
  const row = goods
    ? createGoodsRow(goods, { warehouseId, supplierId, centreId, centreWarehouseId, outWarehouseId })
    : {}
  const price = givenFields.price ?? row.purchasePrice
  const amount = roundTo(Number(givenFields.count ?? 0) * Number(price ?? 0))
  return { ...row, giftCount: 0, price, amount, ...givenFields }
}
