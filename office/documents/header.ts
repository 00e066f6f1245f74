/** Adds names, totals and the texts of enumerated fields to document headers. */

import { findCustomer } from '../company/customers.ts'
import { findEmployee, findOrganisation, findSupplier, findWarehouse } from '../company/master.ts'
import { toNumber } from '../protocol/figures.ts'
import type { Row } from '../protocol/http.ts'
import type { EnumTexts } from './document-type.ts'

const batchWays = { XJXC: '先进先出', BO: '按指定批次自由选择' }

/** The texts of the enumerated header fields. Replies contain {key, text}, but the app sends back only the key. */
export const enumerations: EnumTexts = {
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
  deliveryState: { NO: '未配货', DELIVERY: '已配货', EXPIRE: '已过期' },
  handleState: { NO: '未处理', PICKING: '正在处理', FINISH: '处理完成' },
  batchOutWay: batchWays,
  warehouseBatchOutWay: batchWays,
  outWarehouseBatchOutWay: batchWays,
  effectiveMode: { IMMEDIATELY: '立即生效', DELAYED: '延时生效' },
  planType: { TY: '停业盘点', YY: '营业盘点' },
  planRange: { ALL: '全场盘点', CATEGORY: '类别盘点' },
}

export const sum = (values: number[]) => Number(values.reduce((total, value) => total + value, 0).toFixed(4))

/** Calculates the usual totals of a document. Products that a distribution centre delivers don't count towards the amount. */
export function calculateTotals(details: Row[]): Row {
  const amountOf = (line: Row) =>
    String(line.goodsDeliveryMode) === '1' ? 0 : toNumber(line.amount ?? toNumber(line.price) * toNumber(line.count))
  const delivered = details.some(line => 'deliveryAmount' in line)
  const twoSided = details.some(line => 'outAmount' in line)
  return {
    count: sum(details.map(line => toNumber(line.count) + toNumber(line.giftCount))),
    detailCount: details.length,
    amount: sum(details.map(amountOf)),
    ...(delivered ? { deliveryAmount: sum(details.map(line => toNumber(line.deliveryAmount))) } : {}),
    ...(twoSided
      ? {
          outAmount: sum(details.map(line => toNumber(line.outAmount))),
          inAmount: sum(details.map(line => toNumber(line.inAmount))),
        }
      : {}),
  }
}

/** Adds the names for the ids in a header, and how its warehouses manage locations and batches. */
export function addNames(voucher: Row, leaves?: string): Row {
  const named: Row = { ...voucher }
  if (Array.isArray(voucher.merchants)) {
    named.merchantNames = voucher.merchants.map(one => one.name).join('、')
    named.merchantName ||= named.merchantNames
  }
  const name = (field: string, found: { name: string } | undefined) => {
    if (found) named[field] ||= found.name
  }
  name('merchantName', findOrganisation(voucher.merchantId))
  name('centreName', findOrganisation(voucher.centreId))
  name('outMerchantName', findOrganisation(voucher.outMerchantId))
  name('customerName', findCustomer(voucher.customerId))
  name('salesmanName', findEmployee(voucher.salesmanId))
  name('purchaseName', findEmployee(voucher.purchaseId))
  name('supplierName', findSupplier(voucher.supplierId))
  if (voucher.supplierId) named.supplierType = findSupplier(voucher.supplierId)?.type

  const warehouse = findWarehouse(voucher.warehouseId)
  const ofCentre = findWarehouse(voucher.centreWarehouseId)
  const out = findWarehouse(voucher.transferOutId)
  const into = findWarehouse(voucher.transferInId)
  const ofSender = findWarehouse(voucher.outWarehouseId)
  name('warehouseName', warehouse)
  name('centreWarehouseName', ofCentre)
  name('transferOutName', out)
  name('transferInName', into)
  name('outWarehouseName', ofSender)
  if (warehouse) named.locationManage = warehouse.locationManage
  if (ofCentre) {
    const { locationManage: centreLocationManage, hasBatch: centreHasBatch, batchOutWay } = ofCentre
    Object.assign(named, { centreLocationManage, centreHasBatch, centreWarehouseBatchOutWay: batchOutWay.key })
  }
  if (out) named.outLocationManage = out.locationManage
  if (into) named.inLocationManage = into.locationManage
  if (ofSender) {
    const { locationManage: outLocationManage, hasBatch: outHasBatch, batchOutWay } = ofSender
    Object.assign(named, { outLocationManage, outHasBatch, outWarehouseBatchOutWay: batchOutWay.key })
  }
  const source = findWarehouse(leaves && voucher[leaves]) ?? out ?? warehouse
  if (source) {
    // `centreHasBatch` says whether the centre's warehouse has batches, so `hasBatch` is about the store's warehouse
    const { hasBatch } = source === ofCentre && warehouse ? warehouse : source
    Object.assign(named, { hasBatch, warehouseBatchOutWay: source.batchOutWay.key })
  }
  return named
}

/** Returns a header in the format of the replies: enumerated fields contain key and text. */
export function addEnumTexts(voucher: Row, own: EnumTexts = {}): Row {
  const shown: Row = { ...voucher }
  for (const [field, texts] of Object.entries({ ...enumerations, ...own })) {
    const key = shown[field]
    if (typeof key === 'string' && texts[key]) {
      shown[field] = { key, text: texts[key] }
      delete shown[`${field}Text`]
    }
  }
  return shown
}
