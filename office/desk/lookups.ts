/** Endpoints for the pickers and for looking up products. */

import { current, type Goods, type Supplier } from '../company/catalogue.ts'
import { childCategories, findGoods, findGoodsItem, searchGoods } from '../company/goods.ts'
import {
  allSuppliers,
  brands,
  dealsWith,
  departments,
  employees,
  findOrganisation,
  findSupplier,
  findWarehouse,
  organisations,
  salesmen,
  warehouses,
} from '../company/master.ts'
import { adjustable, customerPrices } from '../company/records.ts'
import { batches, goodsRow, locations, ownCount, stockCount, storage } from '../company/stock.ts'
import { round } from '../protocol/figures.ts'
import { Refusal, type Row, Told } from '../protocol/http.ts'
import { paged } from '../protocol/search.ts'
import { answering, type Handler, type Part, type Routes } from './desk.ts'

const among = (wanted: unknown, value: unknown) => !wanted || String(wanted).split(',').includes(String(value))
const named = (word: unknown, row: { no?: unknown; name?: unknown }) =>
  !word || String(row.no ?? '').includes(String(word)) || String(row.name ?? '').includes(String(word))

/**
 * Converts a supplier for the picker, which expects the settlement method as a plain key. "base/suppliers/:id/update" sends key and text.
 */
const supplierRow = (one: Supplier) => ({ ...one, balanceMode: one.balanceMode.key })

const supplierPage = (query: Row) => {
  const found = allSuppliers().filter(
    one => named(query.keyword, one) && among(query.type, one.type.key) && among(query.state, one.state.key),
  )
  return paged(found.map(supplierRow), query)
}

const staffPage = (staff: typeof employees, query: Row) =>
  paged(
    staff.filter(one => named(query.keyword, one) && among(query.state, one.state.key)),
    query,
  )

const locationPage = (rows: readonly Row[], query: Row) => {
  const word = query.keyword ?? query.code ?? query['search.s.no_like,s.name_like']
  return paged(
    rows.filter(one => named(word, one)),
    query,
  )
}

/** Returns the stock of each product, in one warehouse or in all warehouses of the user's organisation. */
function stocks(query: Row, orgId: string): Row[] {
  const places = warehouses
    .filter(one => (query.warehouseId ? one.id === query.warehouseId : one.orgId === orgId))
    .map(({ id }) => id)
  return searchGoods(query).map(one => {
    const count = ownCount(one, ...places)
    const amount = round(count * one.stockCost)
    const supplierName = findSupplier(one.supplierIds[0])?.name
    return { ...one, supplierName, count, cost: one.stockCost, amount, noTaxAmount: round(amount / 1.13) }
  })
}

/**
 * Searches products for pickers and lookups. If the query wants products in stock but names no warehouse, each product comes with a
 * warehouse that has it.
 */
const selectGoods: Handler = ({ call: { params }, user }) => {
  // documents about prices, price tags and discounts need all prices of a product, and so does the search for a product that becomes a
  // package
  const type = String(params.type ?? (params.code || params.goodsId ? 'PRICE_TAG' : ''))
  if (/GOODS_ADJUST|POINT_CHANGE|PRICE_TAG|POP_PRICE|DISCOUNT_CODE/.test(type)) {
    const page = paged(searchGoods(params), params)
    const content = page.content.map(one => ({ ...one, ...adjustable(one) }))
    return { ...page, content }
  }
  const where = { ...params, supplierId: params.orderSupplierId ?? params.supplierId }
  const row = (one: Goods): Row => {
    const { stockCount, sysStockCount, ...others } = goodsRow(one, where)
    return {
      ...others,
      ...(params.returnStock ? { stockCount, sysStockCount } : {}),
      // in orders that a centre places for its stores, the cost is that of one small unit
      ...(type === 'SUPPLIER_DELIVERY' && !params.returnCentreSupplier
        ? { stockCost: Number((one.stockCost / (Number(one.ratio) || 1)).toFixed(4)) }
        : {}),
      ...(params.returnNewWholesalePrice || params.customerId ? customerPrices(one, params.customerId) : {}),
    }
  }
  if (params.goodsIdStr) {
    return String(params.goodsIdStr)
      .split(',')
      .flatMap(id => (current().goods.isDeleted(id) ? [] : (findGoods(id) ?? [])))
      .map(one => goodsRow(one, where))
  }
  const page = paged(searchGoods(params), params)
  if (!params.hasStock || params.warehouseId) return { ...page, content: page.content.map(row) }
  const content = page.content.map(one => {
    const lies = warehouses.find(({ id, orgId }) => orgId === (params.orgId ?? user.orgId) && stockCount(one, id) > 0)
    return { ...goodsRow(one, { warehouseId: lies?.id }), warehouseId: lies?.id, warehouseName: lies?.name }
  })
  return { ...page, content }
}

const routes: Routes = {
  /**
   * Returns the delivery scheme between a centre and a store. The first centre (101) limits requests to its stock, the second one accepts
   * all requests. Franchise stores have no scheme for direct transfers.
   */
  'GET delivery/deliverySchemes/getMerchantCanRequire': ({ call: { params } }) => {
    const isDirect = String(params.voucherType).startsWith('SL_DIRECT')
    if (isDirect && findOrganisation(params.merchantId)?.branchType.key === 'JOIN') return { scheme: null }
    return { scheme: { settings: JSON.stringify({ validStockCountSubmitRequireOrder: params.centreId !== '101' }) } }
  },

  'GET organization/branchs/getOrganizations': ({ call: { params } }) =>
    paged(
      organisations.filter(
        one =>
          named(params.keyword, one) &&
          among(params.orgType, one.orgType) &&
          among(params.centreId, one.centreId) &&
          (!params.hasTransfer || dealsWith(one, params.orgId)) &&
          among(params.state, one.state.key),
      ),
      params,
    ),

  'GET base/warehouses': ({ call: { params } }) =>
    paged(
      warehouses.filter(
        one =>
          named(params.keyword, one) &&
          among(params.orgId, one.orgId) &&
          among(params.hasLocationManage, one.locationManage) &&
          (!params.hasTake || one.hasTake),
      ),
      params,
    ),

  /** The list for a store contains the distribution centre's employees only if the app asks for them. */
  'GET base/employees': ({ call: { params } }) =>
    staffPage(
      employees.filter(
        one => among(params.type, one.type) && (!one.ofCentre || !params.merchantId || params.includeCentre),
      ),
      params,
    ),
  'GET base/salesmans': ({ call: { params } }) => staffPage(salesmen, params),
  'GET goods/goodsBrands': ({ call: { params } }) => paged(brands, params),
  'GET goods/goodsDepartments': ({ call: { params } }) =>
    paged(
      departments.filter(one => named(params.name, one)),
      params,
    ),

  'GET base/suppliers/querySupplierList': ({ call }) => supplierPage(call.params),
  'GET dayDistribution/storeInOrders/getChainSupplier': ({ call }) => supplierPage(call.params),
  'GET chainDayDistribution/storeInOrders/getChainSupplier': ({ call }) => supplierPage(call.params),
  'GET base/suppliers/:id/update': (_, id) => {
    const formData = findSupplier(id)
    if (!formData) throw new Refusal('供应商不存在')
    return { formData }
  },
  /** Returns the suppliers of a product. Some screens send the product's `goodsItemId` as `goodsId`. */
  'GET goods/goodsSuppliers/selectGoodsSuppliers': ({ call: { params } }) => {
    const one = findGoodsItem(params.goodsId) ?? findGoods(params.goodsId)
    if (!one) return []
    return one.supplierIds.map((id, i) => {
      const supplier = findSupplier(id)!
      const { no, name, type, state } = supplier
      const purchasePrice = Number((one.purchasePrice * (1 + i * 0.05)).toFixed(2))
      const known = { supplierId: id, supplierNo: no, supplierName: name, supplierType: type }
      const contact = i ? {} : { supplierLinker: '周经理', supplierPhone: `1380571${no}` }
      return { ...known, ...contact, no, type, state, purchasePrice }
    })
  },

  'GET goods/goodsCategorys/getCategoryTree': ({ call }) => childCategories(String(call.params.parentId ?? '')),

  // lookups by code check only `success`, so their status can be 200
  'GET goods/goods/selectGoods': context =>
    new Told('操作成功', selectGoods(context), context.call.params.word ? 200 : 2000),
  /** The store's own distribution centre comes first. */
  'GET goods/goods/selectGoodsCentres': ({ call: { params } }) => {
    const one = findGoodsItem(params.goodsId)
    if (!one) return []
    const own = findOrganisation(params.orgId)?.centreId
    return organisations
      .filter(org => org.orgType === '2')
      .sort((a, b) => Number(b.id === own) - Number(a.id === own))
      .map(({ id, no, name }, i) => ({
        centreId: id,
        centreNo: no,
        centreName: name,
        deliveryPrice: Number((Number(one.deliveryPrice) * (1 + i * 0.02)).toFixed(2)),
      }))
  },

  'GET stock/stockBatchs/getGoodsStockBatchs': ({ call: { params }, desk }) => {
    const one = findGoodsItem(params.goodsId)
    const { merchantId, warehouseId } = params
    const isThere = !merchantId || findWarehouse(warehouseId)?.orgId === merchantId
    return one && isThere ? batches(one, warehouseId, desk.now()) : []
  },
  ...answering(200, {
    'GET base/warehouseStorageSpaces/getGoodsStorageSpaces': ({ call: { params } }) =>
      locationPage(locations(params.warehouseId, params.goodsId), params),
  }),
  'GET base/warehouseStorageSpaces': ({ call: { params } }) => {
    const { goodsId, goodsName, 'search.s.merchant_id_eq': orgId, 'search.s.warehouse_id_eq': warehouseId } = params
    const wanted = goodsId ? [findGoods(goodsId)!] : goodsName ? searchGoods({ word: goodsName }) : undefined
    const places = warehouses.filter(
      one => (!warehouseId || one.id === warehouseId) && (!orgId || one.orgId === orgId) && one.locationManage,
    )
    return locationPage(
      places.flatMap(({ id }) => storage(id, wanted)),
      params,
    )
  },
  'GET base/warehouseStorageSpaces/queryStorageGoods': ({ call: { params } }) =>
    paged(
      searchGoods(params).map(one => goodsRow(one, params)),
      params,
    ),
  'GET stock/stocks': ({ call: { params }, user }) => {
    const rows = stocks(params, user.orgId)
    const total = (key: string) => round(rows.reduce((sum, row) => sum + Number(row[key]), 0))
    const sum = { count: total('count'), amount: total('amount'), noTaxAmount: total('noTaxAmount') }
    return { ...paged(rows, params), addition: { sum } }
  },
}

export const lookups: Part = { routes }
