/** Orders, receipts and returns between a store and its suppliers. */

import { answering, type Part, type Routes } from '../desk/desk.ts'
import { type DocumentType, receivedOnce } from '../documents/document-type.ts'
import { costs, lasting, money, ofSupplier, pick, settled } from '../documents/example-fields.ts'
import { type Row, Told } from '../protocol/http.ts'
import { addDays, dayText } from '../protocol/time.ts'

const ordered = (n: number, now: Date) => ({ ...ofSupplier(n), ...lasting(n, now) })

/**
 * Adds the delivery mode to a line of a collective order: 1 if a distribution centre delivers the product, 2 if the store buys it from a
 * supplier. If the product allows both (3), the modes alternate.
 */
const collected = (line: Row, n: number) => {
  const goodsDeliveryMode = line.deliveryMode === 3 ? (n % 2) + 1 : line.deliveryMode
  if (goodsDeliveryMode === 2) return { goodsDeliveryMode }
  const price = Number(line.deliveryPrice)
  const centre = { centreId: '101', centreNo: '9001', centreName: '城北配送中心' }
  return { goodsDeliveryMode, ...centre, price, amount: money(price * Number(line.count)) }
}

const byCollecting = (prefix: string) => ({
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
      costList: costs(),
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
    example: (n, now) => ({ ...ofSupplier(n), ...settled(n), paymentTime: dayText(addDays(now, 7)) }),
    madeFrom: 'orderInfos',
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
    example: (n, now) => ({ ...ofSupplier(n), ...settled(n), paymentTime: dayText(addDays(now, 7)) }),
    stock: { warehouseId: 'out' },
  },
  SL_PURCHASE_ORDER: {
    prefix: 'DH',
    settings: orderSettings,
    header: () => ({ type: 'PURCHASE_NORMAL' }),
    example: ordered,
    taken: receivedOnce,
  },
  SL_PURCHASE_SUSTAINABLE_ORDER: {
    prefix: 'YX',
    settings: orderSettings,
    header: () => ({ type: 'PURCHASE_NORMAL' }),
    example: (n, now) => ({
      ...ordered(n, now),
      useCount: n % 3,
      lastStoreDate: n % 3 ? dayText(addDays(now, -n)) : '',
      storeVoucherNo: n % 3 ? 'RK202604010000021' : '',
    }),
  },
  SL_PURCHASE_COLLECT: {
    prefix: 'DC',
    settings: byCollecting('purchaseCollect'),
    example: n => ({ title: pick(['周末备货', '节前补货', '新品试销'], n) }),
    exampleLine: collected,
  },
  SL_REFUND_COLLECT: {
    prefix: 'TC',
    settings: { ...byCollecting('refundCollect'), purchaseStoreInGoodsAdd: 'false' },
    example: n => ({ title: pick(['临期退货', '滞销退货'], n) }),
    exampleLine: collected,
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
    example: n => ({ ...ofSupplier(n), title: pick(['厂家调价', '换季让利'], n) }),
    exampleLine: line => {
      const count = Number(line.count)
      const outPrice = Number(line.price)
      const inPrice = Number((outPrice * 0.9).toFixed(2))
      return { outPrice, inPrice, outAmount: money(outPrice * count), inAmount: money(inPrice * count) }
    },
  },
}

const routes: Routes = {
  ...answering(200, {
    'GET voucher/purchaseVouchers/getPurchaseDetailByIds': ({ call, desk }) =>
      String(call.params.orderIds ?? '')
        .split(',')
        .flatMap(id => desk.documents.open(id).details),
  }),

  'POST storeInOrders/saveAuditOrderByStoreIn': ({ call, desk }) => {
    const { details } = desk.documents.find(call.params.orderId, undefined)
    return new Told(`已调整${details.length}种商品的默认进货价`)
  },
}

export const purchasing: Part = { types, routes }
