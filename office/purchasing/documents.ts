/** Orders, receipts and returns between a store and its suppliers. */

import { type Routes, type ServerPart, withSuccessStatus } from '../desk/desk.ts'
import { type DocumentType, orderSourceRules } from '../documents/document-type.ts'
import {
  createExampleCosts,
  getExamplePaymentStates,
  getExampleSupplier,
  getExampleValidity,
  pickInTurn,
  roundToCents,
} from '../documents/example-fields.ts'
import { type Row, SuccessReply } from '../protocol/http.ts'
import { addDays, formatDay } from '../protocol/time.ts'

const getExampleOrderHeader = (n: number, now: Date) => ({ ...getExampleSupplier(n), ...getExampleValidity(n, now) })

/**
 * Returns the delivery mode for a line of a collective order or return: 1 for products from a distribution centre, 2 for products from a
 * supplier. If a product allows both (3), the modes alternate.
 */
const getExampleDeliveryFields = (line: Row, n: number) => {
  const goodsDeliveryMode = line.deliveryMode === 3 ? (n % 2) + 1 : line.deliveryMode
  if (goodsDeliveryMode === 2) return { goodsDeliveryMode }
  const price = Number(line.deliveryPrice)
  const centre = { centreId: '101', centreNo: '9001', centreName: '城北配送中心' }
  return { goodsDeliveryMode, ...centre, price, amount: roundToCents(price * Number(line.count)) }
}

const createCollectiveOrderSettings = (prefix: string) => ({
  [`${prefix}DeliveryModeSetting`]: '2',
  [`${prefix}UpdatePrice`]: 'true',
  [`${prefix}UpdateAmount`]: 'true',
})

const orderSettings = {
  priceSetting: 'NEW_PURCHASE_PRICE',
  purchaseOrderMerge: 'false',
  purchaseLockSupplierGoods: 'false',
  purchaseOrderUpdatePrice: 'true',
  purchaseOrderUpdateAmount: 'true',
}

const types: Record<string, DocumentType> = {
  SL_STORE_IN: {
    prefix: 'RK',
    settings: {
      priceSetting: 'NEW_PURCHASE_PRICE',
      supPriceSetting: '',
      costList: createExampleCosts(),
      storeInOrderMerge: 'false',
      storeInLockSupplierGoods: 'false',
      storeInOrderPurchaseGoodsAdd: 'false',
      storeInOrderPurchaseGoodsDelete: 'false',
      purchaseStoreInGtPurchaseCount: 'false',
      storeInOrderChangePurchasePrice: 'true',
      storeInOrderUpdatePrice: 'true',
      storeInOrderUpdateAmount: 'true',
      improveNormalEnable: 'true',
      improveNormalOrderPrice: '10',
      improveWeighEnable: 'true',
      improveWeighOrderPrice: '5e1',
      voucherQualityPeriod: 'true',
    },
    getExampleHeader: (n, now) => ({
      ...getExampleSupplier(n),
      ...getExamplePaymentStates(n),
      paymentTime: formatDay(addDays(now, 7)),
    }),
    sourceField: 'orderInfos',
    stock: { warehouseId: 'in' },
  },
  SL_STORE_OUT: {
    prefix: 'TH',
    settings: {
      priceSetting: 'STOCK_COST',
      settingBatchOut: 'XZ',
      storeOutOrderMerge: 'false',
      storeoutLockSupplierGoods: 'false',
      storeOutOrderInGoodsAdd: 'false',
      storeOutOrderInGoodsDelete: 'true',
      storeOutOrderUpdatePrice: 'true',
      storeOutOrderUpdateAmount: 'true',
    },
    getExampleHeader: (n, now) => ({
      ...getExampleSupplier(n),
      ...getExamplePaymentStates(n),
      paymentTime: formatDay(addDays(now, 7)),
    }),
    stock: { warehouseId: 'out' },
  },
  SL_PURCHASE_ORDER: {
    prefix: 'DH',
    settings: orderSettings,
    getInitialHeader: () => ({ type: 'PURCHASE_NORMAL' }),
    getExampleHeader: getExampleOrderHeader,
    sourceRules: orderSourceRules,
  },
  SL_PURCHASE_SUSTAINABLE_ORDER: {
    prefix: 'YX',
    settings: orderSettings,
    getInitialHeader: () => ({ type: 'PURCHASE_NORMAL' }),
    getExampleHeader: (n, now) => ({
      ...getExampleOrderHeader(n, now),
      useCount: n % 3,
      lastStoreDate: n % 3 ? formatDay(addDays(now, -n)) : '',
      storeVoucherNo: n % 3 ? 'RK202604010000021' : '',
    }),
  },
  SL_PURCHASE_COLLECT: {
    prefix: 'DC',
    settings: createCollectiveOrderSettings('purchaseCollect'),
    getExampleHeader: n => ({ title: pickInTurn(['周末备货', '节前补货', '新品试销'], n) }),
    getExampleLineFields: getExampleDeliveryFields,
  },
  SL_REFUND_COLLECT: {
    prefix: 'TC',
    settings: { ...createCollectiveOrderSettings('refundCollect'), purchaseStoreInGoodsAdd: 'false' },
    getExampleHeader: n => ({ title: pickInTurn(['临期退货', '滞销退货'], n) }),
    getExampleLineFields: getExampleDeliveryFields,
  },
  SL_HIGH_RETURN_LOW_ADVANCE: {
    prefix: 'GT',
    settings: {
      priceSetting: 'NEW_PURCHASE_PRICE',
      settingBatchOut: 'XZ',
      storeinLockSupplierGoods: 'false',
      storeInOrderChangePurchasePrice: 'true',
      updatePrice: 'true',
      updateAmount: 'true',
      voucherQualityPeriod: 'false',
    },
    getExampleHeader: n => ({ ...getExampleSupplier(n), title: pickInTurn(['厂家调价', '换季让利'], n) }),
    getExampleLineFields: line => {
      const count = Number(line.count)
      const outPrice = Number(line.price)
      const inPrice = Number((outPrice * 0.9).toFixed(2))
      return { outPrice, inPrice, outAmount: roundToCents(outPrice * count), inAmount: roundToCents(inPrice * count) }
    },
  },
}

const routes: Routes = {
  ...withSuccessStatus(200, {
    'GET voucher/purchaseVouchers/getPurchaseDetailByIds': ({ call, desk }) =>
      String(call.params.orderIds ?? '')
        .split(',')
        .flatMap(id => desk.documents.getAvailableDocument(id).details),
  }),

  'POST storeInOrders/saveAuditOrderByStoreIn': ({ call, desk }) => {
    const { details } = desk.documents.getDocument(call.params.orderId, undefined)
    return new SuccessReply(`已调整${details.length}种商品的默认进货价`)
  },
}

export const purchasing: ServerPart = { types, routes }
