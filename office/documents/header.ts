/** Adds names, totals and the texts of enumerated fields to document headers. */

import { findCustomer } from '../company/customers.ts'
import { findEmployee, findOrganisation, findSupplier, findWarehouse } from '../company/master.ts'
import type { Row } from '../protocol/http.ts'
import { toNumber } from '../protocol/numbers.ts'
import type { EnumTexts } from './document-type.ts'

const batchWays = { XJXC: '先进先出', BO: '按指定批次自由选择' }

/** The texts of the enumerated header fields. Replies contain both key and text, but the app sends back only the key. */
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

export const sumValues = (values: number[]) => Number(values.reduce((total, value) => total + value, 0).toFixed(4))

/** Calculates the usual totals of a document. The amount doesn't include products that a distribution centre delivers. */
export function calculateTotals(details: Row[]): Row {
  const getAmount = (line: Row) =>
    String(line.goodsDeliveryMode) === '1' ? 0 : toNumber(line.amount ?? toNumber(line.price) * toNumber(line.count))
  const hasDeliveryAmount = details.some(line => 'deliveryAmount' in line)
  const hasTwoAmounts = details.some(line => 'outAmount' in line)
  return {
    count: sumValues(details.map(line => toNumber(line.count) + toNumber(line.giftCount))),
    detailCount: details.length,
    amount: sumValues(details.map(getAmount)),
    ...(hasDeliveryAmount ? { deliveryAmount: sumValues(details.map(line => toNumber(line.deliveryAmount))) } : {}),
    ...(hasTwoAmounts
      ? {
          outAmount: sumValues(details.map(line => toNumber(line.outAmount))),
          inAmount: sumValues(details.map(line => toNumber(line.inAmount))),
        }
      : {}),
  }
}

/** Adds the names that belong to the ids in a header, and whether its warehouses have locations and batches. */
export function addNames(voucher: Row, sourceWarehouseField?: string): Row {
  const header: Row = { ...voucher }
  if (Array.isArray(voucher.merchants)) {
    header.merchantNames = voucher.merchants.map(one => one.name).join('、')
    header.merchantName ||= header.merchantNames
  }
  const setName = (field: string, found: { name: string } | undefined) => {
    if (found) header[field] ||= found.name
  }
  setName('merchantName', findOrganisation(voucher.merchantId))
  setName('centreName', findOrganisation(voucher.centreId))
  setName('outMerchantName', findOrganisation(voucher.outMerchantId))
  setName('customerName', findCustomer(voucher.customerId))
  setName('salesmanName', findEmployee(voucher.salesmanId))
  setName('purchaseName', findEmployee(voucher.purchaseId))
  setName('supplierName', findSupplier(voucher.supplierId))
  if (voucher.supplierId) header.supplierType = findSupplier(voucher.supplierId)?.type

  const warehouse = findWarehouse(voucher.warehouseId)
  const centreWarehouse = findWarehouse(voucher.centreWarehouseId)
  const transferSource = findWarehouse(voucher.transferOutId)
  const transferTarget = findWarehouse(voucher.transferInId)
  const senderWarehouse = findWarehouse(voucher.outWarehouseId)
  setName('warehouseName', warehouse)
  setName('centreWarehouseName', centreWarehouse)
  setName('transferOutName', transferSource)
  setName('transferInName', transferTarget)
  setName('outWarehouseName', senderWarehouse)
  if (warehouse) header.locationManage = warehouse.locationManage
  if (centreWarehouse) {
    const { locationManage: centreLocationManage, hasBatch: centreHasBatch, batchOutWay } = centreWarehouse
    Object.assign(header, { centreLocationManage, centreHasBatch, centreWarehouseBatchOutWay: batchOutWay.key })
  }
  if (transferSource) header.outLocationManage = transferSource.locationManage
  if (transferTarget) header.inLocationManage = transferTarget.locationManage
  if (senderWarehouse) {
    const { locationManage: outLocationManage, hasBatch: outHasBatch, batchOutWay } = senderWarehouse
    Object.assign(header, { outLocationManage, outHasBatch, outWarehouseBatchOutWay: batchOutWay.key })
  }
  const sourceWarehouse =
    findWarehouse(sourceWarehouseField && voucher[sourceWarehouseField]) ?? transferSource ?? warehouse
  if (sourceWarehouse) {
    // `hasBatch` is about the store's warehouse, because `centreHasBatch` already tells whether the centre's warehouse has batches
    const { hasBatch } = sourceWarehouse === centreWarehouse && warehouse ? warehouse : sourceWarehouse
    Object.assign(header, { hasBatch, warehouseBatchOutWay: sourceWarehouse.batchOutWay.key })
  }
  return header
}

/** Returns a header in the format of the replies, in which enumerated fields contain both key and text. */
export function addEnumTexts(voucher: Row, ownTexts: EnumTexts = {}): Row {
  const header: Row = { ...voucher }
  for (const [field, texts] of Object.entries({ ...enumerations, ...ownTexts })) {
    const key = header[field]
    if (typeof key === 'string' && texts[key]) {
      header[field] = { key, text: texts[key] }
      delete header[`${field}Text`]
    }
  }
  return header
}
