/** Details of a product in each organisation. Apart from the stock and the product record, they are calculated from ids. */

import { type Goods, getCatalogue } from '../company/catalogue.ts'
import { findSupplier, type Organisation, organisations, warehouses } from '../company/master.ts'
import { findExistingGoods, getGoodsRecord, toReplyRecord } from '../company/records.ts'
import { getStockInOwnUnit } from '../company/stock.ts'
import type { RequestContext, Routes, ServerPart } from '../desk/desk.ts'
import type { Row } from '../protocol/http.ts'
import { roundTo } from '../protocol/numbers.ts'
import { addDays, formatTime } from '../protocol/time.ts'

/** Returns the organisation that the query asks for, or all organisations. Leaves out closed ones. */
const getOrganisations = ({ params }: RequestContext['call']) =>
  organisations.filter(({ id, state }) => state.key === 'NORMAL' && (!params.orgId || id === params.orgId))

const getOrganisationFields = ({ id, no, name, branchType }: Organisation) => ({
  merchantId: id,
  merchantNo: no,
  merchantName: name,
  branchType,
})

/** Returns a number below 100 that is always the same for a product and an organisation or warehouse. */
const getStableNumber = (goods: Goods, { id }: { id: string }) => (Number(goods.id) * 7 + Number(id) * 13) % 100

/** Returns the settings that each organisation can change for a product. */
const getOrganisationSettings = (goods: Goods, org: Organisation): Row => {
  const n = getStableNumber(goods, org)
  return {
    ...{ deliveryMode: (n % 3) + 1, allowUpdatePrice: n % 5 === 0, allowUpdatePurchasePrice: false },
    ...{ daySaleSummary: true, saleDay: 30, minSaleDay: 3, maxSaleDay: 15, minSafeStock: n % 20, maxSafeStock: 60 + n },
    ...{ zeroSale: n % 3 === 0, zeroDay: 60 },
  }
}

/**
 * Returns the latest, the most expensive and the cheapest purchase of a product by an organisation. One organisation in ten has no
 * purchases. Products that users have added have none at all.
 */
function getPurchases(goods: Goods, org: Organisation, now: Date, priceFactor = 1): Row {
  const n = getStableNumber(goods, org)
  if (n % 10 === 9 || getCatalogue().goods.isAdded(goods.id)) return {}
  const kinds = [
    ['new', 1.02, n % 7],
    ['max', 1.1, 40 + n],
    ['min', 0.94, 150 + n],
  ] as const
  return Object.fromEntries(
    kinds.flatMap(([kind, factor, days]) => {
      const day = formatTime(addDays(now, -days - 1))
      return [
        [`${kind}PurchaseCostPrice`, roundTo(goods.purchasePrice * factor * priceFactor)],
        [`${kind}PurchaseCount`, 12 * ((n + days) % 9) + 12],
        [`${kind}PurchaseDate`, day],
        [`${kind}PurchaseVoucherNo`, `RK${day.slice(0, 10).replace(/-/g, '')}${org.no}${n}`],
      ]
    }),
  )
}

const createOption = (key: string, text: string) => ({ key, text })
/** Promotions. The id of a product decides to which of them it belongs. */
const promotions = [
  { activityName: '周末特价', activityType: createOption('PZJTJ', '直接特价'), from: -2, days: 5, scheduleName: '' },
  {
    activityName: '春季满减',
    activityType: createOption('PMJ', '满减'),
    from: -10,
    days: 30,
    scheduleName: '春季档期',
  },
  {
    activityName: '会员日折扣',
    activityType: createOption('PZJZK', '直接折扣'),
    from: 3,
    days: 1,
    scheduleName: '会员日',
  },
]

const routes: Routes = {
  'GET goods/goods/getGoodsDetail': ({ call }) => {
    const goods = findExistingGoods(call.params.goodsId)
    const record = toReplyRecord(getGoodsRecord(goods))
    const extendList = getOrganisations(call).map(org => ({
      ...record,
      ...getOrganisationSettings(goods, org),
      ...getOrganisationFields(org),
    }))
    return { goods: { ...record, spec: record.goodsSpec }, extendList }
  },

  'GET goods/goods/getGoodsSupplierDetail': ({ call, desk }) => {
    const goods = findExistingGoods(call.params.goodsId)
    return getOrganisations(call).flatMap(org =>
      goods.supplierIds.map((id, i) => ({
        ...{ ...getOrganisationFields(org), supplierId: id, supplierName: findSupplier(id)?.name },
        ...getPurchases(goods, org, desk.now(), 1 + i * 0.05),
      })),
    )
  },

  'GET goods/goods/getGoodsPurchaseDetail': ({ call, desk }) => {
    const goods = findExistingGoods(call.params.goodsId)
    const { supplierId } = call.params
    const supplierIndex = supplierId ? goods.supplierIds.indexOf(String(supplierId)) : 0
    if (supplierIndex < 0) return []
    return getOrganisations(call).map(org => ({
      ...getOrganisationFields(org),
      ...getPurchases(goods, org, desk.now(), 1 + supplierIndex * 0.05),
    }))
  },

  'GET goods/goods/getGoodsStockInfo': ({ call }) => {
    const goods = findExistingGoods(call.params.goodsId)
    const { warehouseId } = call.params
    return getOrganisations(call).flatMap(org =>
      warehouses
        .filter(
          ({ id, orgId, state }) => orgId === org.id && state.key === 'NORMAL' && (!warehouseId || id === warehouseId),
        )
        .map(({ id, no, name }) => {
          const count = getStockInOwnUnit(goods, id)
          const amount = roundTo(count * goods.stockCost)
          return {
            ...{ ...getOrganisationFields(org), warehouseId: id, warehouseNo: no, warehouseName: name },
            ...{ count, cost: goods.stockCost, amount, noTaxAmount: roundTo(amount / 1.13) },
            ...{
              dhCount: getStableNumber(goods, { id }) % 4 === 0 ? 24 : 0,
              thCount: getStableNumber(goods, { id }) % 9 === 0 ? 2 : 0,
            },
          }
        }),
    )
  },

  'GET goods/goods/getGoodsActivityDetails': ({ call, desk }) => {
    const goods = findExistingGoods(call.params.goodsId)
    const stores = organisations.slice(0, 2)
    return promotions.flatMap(({ from, days, ...activity }, i) => {
      const hasAllMerchant = i !== 0
      const { orgId } = call.params
      if (Number(goods.id) % (i + 2) === 1 || (orgId && !hasAllMerchant && !stores.some(({ id }) => id === orgId)))
        return []
      const start = formatTime(addDays(desk.now(), from)).slice(0, 10)
      return {
        ...{
          ...activity,
          hasAllMerchant,
          merchantNames: hasAllMerchant ? '' : stores.map(({ name }) => name).join('，'),
        },
        activityNo: `CX${start.replace(/-/g, '')}000${i + 1}`,
        startTime: `${start} 00:00:00`,
        endTime: `${formatTime(addDays(desk.now(), from + days)).slice(0, 10)} 23:59:59`,
        detailRemark: `${goods.name}${activity.activityType.text}`,
      }
    })
  },
}

export const goodsDetail: ServerPart = { routes }
