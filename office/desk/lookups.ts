/** Endpoints for pickers and for looking up products. */

import { type Goods, getCatalogue, type Supplier } from '../company/catalogue.ts'
import { findGoods, findGoodsByItemId, getChildCategories, searchGoods } from '../company/goods.ts'
import {
  brands,
  canTransferTo,
  departments,
  employees,
  findOrganisation,
  findSupplier,
  findWarehouse,
  getAllSuppliers,
  organisations,
  salesmen,
  warehouses,
} from '../company/master.ts'
import { getCurrentPrices, getPricesForCustomer } from '../company/records.ts'
import {
  createGoodsRow,
  getBatches,
  getLocations,
  getOccupiedLocations,
  getStockInBaseUnits,
  getStockInOwnUnit,
} from '../company/stock.ts'
import { RequestError, type Row, SuccessReply } from '../protocol/http.ts'
import { roundTo } from '../protocol/numbers.ts'
import { paginate } from '../protocol/search.ts'
import { type Handler, type Routes, type ServerPart, withSuccessStatus } from './desk.ts'

const isIncluded = (wanted: unknown, value: unknown) => !wanted || String(wanted).split(',').includes(String(value))
const matchesWord = (word: unknown, row: { no?: unknown; name?: unknown }) =>
  !word || String(row.no ?? '').includes(String(word)) || String(row.name ?? '').includes(String(word))

/**
 * Converts a supplier to a row of the picker. There, the settlement method is only a key, and not key and text as in
 * "base/suppliers/:id/update".
 */
const toSupplierRow = (one: Supplier) => ({ ...one, balanceMode: one.balanceMode.key })

const getSupplierPage = (query: Row) => {
  const found = getAllSuppliers().filter(
    one =>
      matchesWord(query.keyword, one) && isIncluded(query.type, one.type.key) && isIncluded(query.state, one.state.key),
  )
  return paginate(found.map(toSupplierRow), query)
}

const getStaffPage = (staff: typeof employees, query: Row) =>
  paginate(
    staff.filter(one => matchesWord(query.keyword, one) && isIncluded(query.state, one.state.key)),
    query,
  )

const getLocationPage = (rows: readonly Row[], query: Row) => {
  const word = query.keyword ?? query.code ?? query['search.s.no_like,s.name_like']
  return paginate(
    rows.filter(one => matchesWord(word, one)),
    query,
  )
}

/** Returns the stock of each product that matches a query, in one warehouse or in all warehouses of the user's organisation. */
function getStockRows(query: Row, orgId: string): Row[] {
  const places = warehouses
    .filter(one => (query.warehouseId ? one.id === query.warehouseId : one.orgId === orgId))
    .map(({ id }) => id)
  return searchGoods(query).map(one => {
    const count = getStockInOwnUnit(one, ...places)
    const amount = roundTo(count * one.stockCost)
    const supplierName = findSupplier(one.supplierIds[0])?.name
    return { ...one, supplierName, count, cost: one.stockCost, amount, noTaxAmount: roundTo(amount / 1.13) }
  })
}

/**
 * Searches products for pickers and lookups. If the query asks for products in stock, but names no warehouse, each product contains a
 * warehouse of the organisation that has it in stock.
 */
const selectGoods: Handler = ({ call: { params }, user }) => {
  // all prices are needed by documents about prices, price tags and discounts, and by the search for a product that becomes a package
  const type = String(params.type ?? (params.code || params.goodsId ? 'PRICE_TAG' : ''))
  if (/GOODS_ADJUST|POINT_CHANGE|PRICE_TAG|POP_PRICE|DISCOUNT_CODE/.test(type)) {
    const page = paginate(searchGoods(params), params)
    const content = page.content.map(one => ({ ...one, ...getCurrentPrices(one) }))
    return { ...page, content }
  }
  const scope = { ...params, supplierId: params.orderSupplierId ?? params.supplierId }
  const row = (goods: Goods): Row => {
    const { stockCount, sysStockCount, ...others } = createGoodsRow(goods, scope)
    return {
      ...others,
      ...(params.returnStock ? { stockCount, sysStockCount } : {}),
      // when a centre orders products for its stores, the cost is that of one base unit: a bottle, not a box
      ...(type === 'SUPPLIER_DELIVERY' && !params.returnCentreSupplier
        ? { stockCost: Number((goods.stockCost / (Number(goods.ratio) || 1)).toFixed(4)) }
        : {}),
      ...(params.returnNewWholesalePrice || params.customerId ? getPricesForCustomer(goods, params.customerId) : {}),
    }
  }
  if (params.goodsIdStr) {
    return String(params.goodsIdStr)
      .split(',')
      .flatMap(id => (getCatalogue().goods.isDeleted(id) ? [] : (findGoods(id) ?? [])))
      .map(one => createGoodsRow(one, scope))
  }
  const page = paginate(searchGoods(params), params)
  if (!params.hasStock || params.warehouseId) return { ...page, content: page.content.map(row) }
  const content = page.content.map(one => {
    const warehouseWithStock = warehouses.find(
      ({ id, orgId }) => orgId === (params.orgId ?? user.orgId) && getStockInBaseUnits(one, id) > 0,
    )
    return {
      ...createGoodsRow(one, { warehouseId: warehouseWithStock?.id }),
      warehouseId: warehouseWithStock?.id,
      warehouseName: warehouseWithStock?.name,
    }
  })
  return { ...page, content }
}

const routes: Routes = {
  /**
   * Returns the delivery scheme, which contains the rules between a distribution centre and a store. Stores can't request more than the
   * first centre (101) has in stock. The second centre has no such limit. Franchised stores have no scheme for direct transfers.
   */
  'GET delivery/deliverySchemes/getMerchantCanRequire': ({ call: { params } }) => {
    const isDirect = String(params.voucherType).startsWith('SL_DIRECT')
    if (isDirect && findOrganisation(params.merchantId)?.branchType.key === 'JOIN') return { scheme: null }
    return { scheme: { settings: JSON.stringify({ validStockCountSubmitRequireOrder: params.centreId !== '101' }) } }
  },

  'GET organization/branchs/getOrganizations': ({ call: { params } }) =>
    paginate(
      organisations.filter(
        one =>
          matchesWord(params.keyword, one) &&
          isIncluded(params.orgType, one.orgType) &&
          isIncluded(params.centreId, one.centreId) &&
          (!params.hasTransfer || canTransferTo(one, params.orgId)) &&
          isIncluded(params.state, one.state.key),
      ),
      params,
    ),

  'GET base/warehouses': ({ call: { params } }) =>
    paginate(
      warehouses.filter(
        one =>
          matchesWord(params.keyword, one) &&
          isIncluded(params.orgId, one.orgId) &&
          isIncluded(params.hasLocationManage, one.locationManage) &&
          (!params.hasTake || one.hasTake),
      ),
      params,
    ),

  /** Returns employees. If the app asks for those of a store, the distribution centre's employees are only included on request. */
  'GET base/employees': ({ call: { params } }) =>
    getStaffPage(
      employees.filter(
        one => isIncluded(params.type, one.type) && (!one.ofCentre || !params.merchantId || params.includeCentre),
      ),
      params,
    ),
  'GET base/salesmans': ({ call: { params } }) => getStaffPage(salesmen, params),
  'GET goods/goodsBrands': ({ call: { params } }) => paginate(brands, params),
  'GET goods/goodsDepartments': ({ call: { params } }) =>
    paginate(
      departments.filter(one => matchesWord(params.name, one)),
      params,
    ),

  'GET base/suppliers/querySupplierList': ({ call }) => getSupplierPage(call.params),
  'GET dayDistribution/storeInOrders/getChainSupplier': ({ call }) => getSupplierPage(call.params),
  'GET chainDayDistribution/storeInOrders/getChainSupplier': ({ call }) => getSupplierPage(call.params),
  'GET base/suppliers/:id/update': (_, id) => {
    const formData = findSupplier(id)
    if (!formData) throw new RequestError('供应商不存在')
    return { formData }
  },
  /** Returns the suppliers of a product. Some screens send `goodsItemId` as `goodsId`, so the handler accepts both ids. */
  'GET goods/goodsSuppliers/selectGoodsSuppliers': ({ call: { params } }) => {
    const goods = findGoodsByItemId(params.goodsId) ?? findGoods(params.goodsId)
    if (!goods) return []
    return goods.supplierIds.map((id, i) => {
      const supplier = findSupplier(id)!
      const { no, name, type, state } = supplier
      const purchasePrice = Number((goods.purchasePrice * (1 + i * 0.05)).toFixed(2))
      const known = { supplierId: id, supplierNo: no, supplierName: name, supplierType: type }
      const contact = i ? {} : { supplierLinker: '周经理', supplierPhone: `1380571${no}` }
      return { ...known, ...contact, no, type, state, purchasePrice }
    })
  },

  'GET goods/goodsCategorys/getCategoryTree': ({ call }) => getChildCategories(String(call.params.parentId ?? '')),

  // when the app looks up a code, it only checks `success`, so the status can be 200
  'GET goods/goods/selectGoods': context =>
    new SuccessReply('操作成功', selectGoods(context), context.call.params.word ? 200 : 2000),
  /** Returns the distribution centres that can deliver a product, starting with the store's own. */
  'GET goods/goods/selectGoodsCentres': ({ call: { params } }) => {
    const goods = findGoodsByItemId(params.goodsId)
    if (!goods) return []
    const ownCentreId = findOrganisation(params.orgId)?.centreId
    return organisations
      .filter(org => org.orgType === '2')
      .sort((a, b) => Number(b.id === ownCentreId) - Number(a.id === ownCentreId))
      .map(({ id, no, name }, i) => ({
        centreId: id,
        centreNo: no,
        centreName: name,
        deliveryPrice: Number((Number(goods.deliveryPrice) * (1 + i * 0.02)).toFixed(2)),
      }))
  },

  'GET stock/stockBatchs/getGoodsStockBatchs': ({ call: { params }, desk }) => {
    const goods = findGoodsByItemId(params.goodsId)
    const { merchantId, warehouseId } = params
    const isThere = !merchantId || findWarehouse(warehouseId)?.orgId === merchantId
    return goods && isThere ? getBatches(goods, warehouseId, desk.now()) : []
  },
  ...withSuccessStatus(200, {
    'GET base/warehouseStorageSpaces/getGoodsStorageSpaces': ({ call: { params } }) =>
      getLocationPage(getLocations(params.warehouseId, params.goodsId), params),
  }),
  'GET base/warehouseStorageSpaces': ({ call: { params } }) => {
    const { goodsId, goodsName, 'search.s.merchant_id_eq': orgId, 'search.s.warehouse_id_eq': warehouseId } = params
    const wantedGoods = goodsId ? [findGoods(goodsId)!] : goodsName ? searchGoods({ word: goodsName }) : undefined
    const places = warehouses.filter(
      one => (!warehouseId || one.id === warehouseId) && (!orgId || one.orgId === orgId) && one.locationManage,
    )
    return getLocationPage(
      places.flatMap(({ id }) => getOccupiedLocations(id, wantedGoods)),
      params,
    )
  },
  'GET base/warehouseStorageSpaces/queryStorageGoods': ({ call: { params } }) =>
    paginate(
      searchGoods(params).map(one => createGoodsRow(one, params)),
      params,
    ),
  'GET stock/stocks': ({ call: { params }, user }) => {
    const rows = getStockRows(params, user.orgId)
    const total = (key: string) => roundTo(rows.reduce((sum, row) => sum + Number(row[key]), 0))
    const sum = { count: total('count'), amount: total('amount'), noTaxAmount: total('noTaxAmount') }
    return { ...paginate(rows, params), addition: { sum } }
  },
}

export const lookups: ServerPart = { routes }
