/** What differs from one document type to the next. A type that isn't here works too, with no settings of its own. */

import { countTypes } from './counts.ts'
import type { Documents, Stored } from './documents.ts'
import { goods } from './goods.ts'
import { Refusal, type Row } from './http.ts'
import { ladderDocument } from './ladders.ts'
import { findOrganisation, findWarehouse, hugeSupplierId, suppliers } from './master.ts'
import { priceTypes } from './prices.ts'
import { tagTypes } from './tags.ts'
import { addDays, dayText } from './time.ts'

export interface DocumentType {
  /** Stands before the fifteen digits of a number. */
  prefix: string
  /** As the server keeps them: texts, but for lists. */
  settings?: Row
  /** Header fields of a new document beside the usual ones. */
  header?: (now: Date) => Row
  /** Header fields of the n-th example document beside the usual ones. */
  example?: (n: number, now: Date, merchantId: string, documents: Documents) => Row
  /** An example's lines, where they are no goods. */
  lines?: (documents: Documents) => Row[]
  /** Line fields of an example document beside the usual ones. */
  exampleLine?: (line: Row, n: number, voucher: Row) => Row
  /** Refuses an audit that the books don't allow, and enters in other documents what follows from it. */
  approve?: (stored: Stored, documents: Documents) => void
  /** Figures of the header that are worked out in a way of their own. */
  figures?: (lines: readonly Row[]) => Row
  /** What an approval writes into the header. */
  audited?: (voucher: Row) => Row
  /** What "voucher/vouchers/optionData" and a load bring for the screen's choices. */
  options?: Row
}

/** Texts of the enumerated header fields. They go out as {key, text} and come back as plain keys. */
export const enumerations: Record<string, Record<string, string>> = {
  state: { NOAUDIT: '未审核', AUDIT: '已审核', REVIEW: '审核中', REJECT: '已驳回', ZUOFEI: '已作废' },
  type: { PURCHASE_NORMAL: '普通订货' },
  paymentState: { NORMAL: '未对账', SETTLED_PARTIAL: '部分对账', SETTLED: '全部对账' },
  paymentSettleState: { NORMAL: '未结算', PAY_PARTIAL: '部分结清', PAYOFF: '已结清' },
  batchOut: { CK: '按仓库配置', BO: '按指定批次自由选择' },
  outBatchOut: { CK: '按仓库配置', BO: '按指定批次自由选择' },
  centreBatchOut: { CK: '按仓库配置', BO: '按指定批次自由选择' },
  confirmState: { NO: '未验收', RECHECK: '待复审', FINISH: '已验收' },
  statementState: { NORMAL: '未对账', SETTLED_PARTIAL: '部分对账', SETTLED: '全部对账', NO: '无需对账' },
  settleState: { NORMAL: '未结算', PAY_PARTIAL: '部分结算', PAYOFF: '已结清', NO: '无需结算' },
  batchOutWay: { XJXC: '先进先出', BO: '按指定批次自由选择' },
  warehouseBatchOutWay: { XJXC: '先进先出', BO: '按指定批次自由选择' },
  effectiveMode: { IMMEDIATELY: '立即生效', DELAYED: '延时生效' },
  planType: { TY: '停业盘点', YY: '营业盘点' },
  planRange: { ALL: '全场盘点', CATEGORY: '类别盘点' },
}

const ordinarySuppliers = suppliers.filter(one => one.state.key === 'NORMAL' && one.id !== hugeSupplierId).slice(0, 5)
const pick = <T>(list: readonly T[], n: number): T => list[n % list.length]!

const ofSupplier = (n: number) => ({ supplierId: pick(ordinarySuppliers, n).id })

const madeInStore = goods.filter(one => one.goodsType.key === 'NUMBER')

const settled = (n: number) => ({
  paymentState: pick(['NORMAL', 'SETTLED_PARTIAL', 'SETTLED'], n),
  paymentSettleState: pick(['NORMAL', 'PAY_PARTIAL', 'PAYOFF'], n),
})

/** An order is unused, used, or past its last day. */
const ordered = (n: number, now: Date) => ({
  ...ofSupplier(n),
  useState: n % 3 === 1 ? 1 : 0,
  validityTime: dayText(addDays(now, n % 3 === 2 ? -1 : 7)),
})

const because =
  (...reasons: string[]) =>
  (n: number) => ({ subName: pick(['何丽萍', '宋大伟'], n), subReason: pick(reasons, n) })

const costs = () => [
  { id: '1', name: '运输费', amount: '', inputTax: 9, hasCost: true },
  { id: '2', name: '装卸费', amount: '', inputTax: 6, hasCost: true },
  { id: '3', name: '招待费', amount: '', inputTax: 0, hasCost: false },
]

/** A collected line is delivered by a centre, or bought from a supplier; goods of mode 3 take turns. */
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

/** A supplier's goods for the store of a centre, at the centre's price; what came is not always what was ordered. */
const supplied = {
  example: (n: number, now: Date, merchantId: string) => ({
    ...ofSupplier(n),
    ...settled(n),
    centreId: findOrganisation(merchantId)?.centreId || '101',
    paymentTime: dayText(addDays(now, 7)),
  }),
  exampleLine: ({ count, deliveryPrice }: Row, n: number) => ({
    purchaseCount: Number(count) + (n % 3 === 2 ? 1 : 0),
    deliveryAmount: money(Number(deliveryPrice) * Number(count)),
  }),
}

const receivedOnce = ({ voucher }: Stored, documents: Documents) => {
  for (const { id } of JSON.parse(String(voucher.orderInfos || '[]'))) documents.openOrder(id).voucher.useState = 1
}

const returnedAtMost = ({ voucher, details }: Stored, documents: Documents) => {
  if (!voucher.storeInVoucherId) return
  const received = documents.find(voucher.storeInVoucherId, 'SL_SUPPLIER_DELIVERY_IN').details
  for (const { goodsItemId, name } of details) {
    const count = (lines: Row[]) =>
      lines.reduce((total, line) => total + (line.goodsItemId === goodsItemId ? Number(line.count) : 0), 0)
    if (count(details) > count(received)) throw new Refusal(`商品【${name}】的退货数量大于入库数量`)
  }
}

/** The store's centre, and one of the centre's warehouses. */
const fromCentre = (n: number, _: Date, merchantId: string) => {
  const centreId = findOrganisation(merchantId)?.centreId || '101'
  const states = { statementState: pick(['NORMAL', 'SETTLED'], n), settleState: pick(['NORMAL', 'PAYOFF'], n) }
  return { centreId, centreWarehouseId: `${centreId}${(n % 4) + 1}`, ...states }
}

/** Each of the stores' requests goes into one delivery, or one return, only. */
const answersOnce = ({ voucher }: Stored, documents: Documents) => {
  const requests = JSON.parse(String(voucher.applyVouchers || '[]')).map(({ id }: Row) => documents.openRequest(id))
  for (const request of requests) request.voucher.hasNoDelivery = false
}

const orderSettings = {
  priceSetting: 'NEW_PURCHASE_PRICE',
  purchaseOrderMerge: 'false',
  purchaseLockSupplierGoods: 'false',
  purchaseOrderUpdatePrice: 'true',
  purchaseOrderUpdateAmount: 'true',
}

export const documentTypes: Record<string, DocumentType> = {
  ...countTypes,
  ...priceTypes,
  ...tagTypes,
  SL_STORE_ADJUST: {
    prefix: 'TZ',
    header: () => ({ merchantId: '111' }),
    example: n => ({ type: pick(['ADDSTORE', 'MINUSSTORE', 'GIFTOUT'], n) }),
    exampleLine: line => ({ sysStockCount: line.stockCount }),
  },
  SL_LADDER_GROUP_ADJUST_PRICE: ladderDocument,

  // Purchasing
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
  },
  SL_PURCHASE_ORDER: {
    prefix: 'DH',
    settings: orderSettings,
    header: () => ({ type: 'PURCHASE_NORMAL' }),
    example: ordered,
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

  // Supplied to a store in the place of its centre
  SL_SUPPLIER_DELIVER_PURCHASE: { prefix: 'GD', ...supplied },
  SL_SUPPLIER_DELIVERY_IN: {
    prefix: 'GR',
    settings: { priceSetting: 'NEW_PURCHASE_PRICE', costList: costs(), voucherQualityPeriod: 'true' },
    ...supplied,
    approve: receivedOnce,
  },
  SL_SUPPLIER_DELIVERY_OUT: {
    prefix: 'GC',
    settings: { priceSetting: 'STOCK_COST', settingBatchOut: 'XZ', storeoutLockSupplierGoods: 'false' },
    ...supplied,
    approve: returnedAtMost,
  },

  // Between a centre and its stores
  SL_REQUIRE_APPLY: {
    prefix: 'YH',
    header: now => ({ applyType: '0', validTime: dayText(addDays(now, 3)) }),
    example: (n, now, merchantId) => ({
      ...fromCentre(n, now, merchantId),
      platform: pick(['PC', 'XCX', 'VOUCHER'], n),
    }),
    audited: () => ({ hasNoDelivery: true }),
  },
  SL_REFUND_APPLY: {
    prefix: 'TS',
    header: now => ({ validTime: dayText(addDays(now, 3)) }),
    example: (n, now, merchantId) => ({ ...fromCentre(n, now, merchantId), platform: pick(['PC', 'XCX'], n) }),
    audited: () => ({ hasNoDelivery: true }),
  },
  SL_DELIVERY: {
    prefix: 'PS',
    settings: {
      settingBatchOut: 'XZ',
      deliveryOrderUpdatePrice: 'true',
      deliveryOrderUpdateAmount: 'true',
      voucherQualityPeriod: 'true',
      costList: costs(),
    },
    header: () => ({ confirmState: 'NO' }),
    example: fromCentre,
    exampleLine: ({ count }) => ({ applyCount: count }),
    approve: answersOnce,
  },
  SL_REFUND: {
    prefix: 'PT',
    settings: {
      settingBatchOut: 'XZ',
      deliveryOrderUpdatePrice: 'true',
      deliveryOrderUpdateAmount: 'true',
      voucherQualityPeriod: 'false',
    },
    example: fromCentre,
    exampleLine: ({ count }) => ({ requireCount: count }),
    approve: answersOnce,
  },

  // Stock
  SL_OTHER_IN: { prefix: 'QR', settings: { voucherQualityPeriod: 'true' }, example: because('赠品入库', '样品归还') },
  SL_BAO_YI_IN: { prefix: 'BY', settings: { voucherQualityPeriod: 'false' }, example: because('盘点多出', '计量误差') },
  SL_OTHER_OUT: { prefix: 'QC', settings: { settingBatchOut: 'CK' }, example: because('样品外借', '促销赠送') },
  SL_BAO_SUN_OUT: {
    prefix: 'BS',
    settings: { settingBatchOut: 'XZ', storeInOrderChangePurchasePrice: 'false' },
    example: because('包装破损', '过期变质'),
  },
  SL_LING_YONG_OUT: { prefix: 'LY', settings: { settingBatchOut: 'BO' }, example: because('门店自用', '办公领用') },
  SL_TRANSFER: {
    prefix: 'DB',
    settings: { settingBatchOut: 'CK', voucherQualityPeriod: 'false', costList: costs() },
    example: (n, _, merchantId) => ({
      warehouseId: undefined,
      transferOutId: `${merchantId}${(n % 4) + 1}`,
      transferInId: `${merchantId}${((n + 1) % 4) + 1}`,
    }),
  },
  SL_STOCK_INIT: {
    prefix: 'CS',
    settings: { voucherQualityPeriod: 'true', purchaseStoreInGoodsAdd: 'false' },
    example: n => ({ subName: '何丽萍', subReason: pick(['系统导入', '人工盘点'], n) }),
  },
  SL_STOCK_GOODS_PROCESS: {
    prefix: 'JG',
    settings: { settingBatchOut: 'CK', purchaseStoreInGoodsAdd: 'false' },
    example: n => {
      const { goodsId, goodsItemId, no, name, code, goodsSpec, unit } = pick(madeInStore, n)
      return { goodsId, goodsItemId, goodsNo: no, goodsName: name, goodsCode: code, goodsSpec, unit, goodsCount: n + 5 }
    },
    exampleLine: (_, __, { warehouseId }) => ({ warehouseId, warehouseName: findWarehouse(warehouseId)!.name }),
  },
}

const money = (value: number) => Number(value.toFixed(2))
