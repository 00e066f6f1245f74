/** Documents between a distribution centre and its stores: requests for products, requests to return them, deliveries and returns. */

import { findGoodsByItemId } from '../company/goods.ts'
import { findOrganisation, headOfficeId } from '../company/master.ts'
import { createDocumentLine, getStockInBaseUnits } from '../company/stock.ts'
import type { Routes, ServerPart } from '../desk/desk.ts'
import type { DocumentAccess, DocumentType } from '../documents/document-type.ts'
import { createExampleCosts, pickInTurn } from '../documents/example-fields.ts'
import type { Row } from '../protocol/http.ts'
import { addDays, formatDay } from '../protocol/time.ts'

/** Common properties of both kinds of requests. Each request can be used for only one delivery or return. */
const requestProperties = {
  sideFields: { APPLY: 'merchantId', DELIVERY: 'centreId' },
  getApprovalFields: () => ({ hasNoDelivery: true, deliveryState: 'NO' }),
  sourceRules: {
    isAvailable: ({ hasNoDelivery }: Row) => Boolean(hasNoDelivery),
    getErrorMessage: (no: unknown) => `申请单【${no}】已被处理`,
    getSavedFields: ({ no }: Row) => ({ deliveryVouchers: no }),
    getApprovedFields: () => ({ hasNoDelivery: false, deliveryState: 'DELIVERY' }),
  },
}

/** Returns header fields for an example document: the store's distribution centre, one of its warehouses, and settlement states. */
const getExampleCentreFields = (n: number, _: Date, merchantId: string) => {
  const centreId = findOrganisation(merchantId)?.centreId || '101'
  const states = {
    statementState: pickInTurn(['NORMAL', 'SETTLED'], n),
    settleState: pickInTurn(['NORMAL', 'PAYOFF'], n),
  }
  return { centreId, centreWarehouseId: `${centreId}${(n % 4) + 1}`, ...states }
}

/**
 * Creates a function that returns the header fields of an example delivery or return. Except in documents of the head office, they come
 * from an open request of the given type.
 */
const createExampleHeaderFor =
  (type: string) => (n: number, now: Date, merchant: string, documents: DocumentAccess) => {
    const centreFields = getExampleCentreFields(n, now, merchant)
    if (merchant === headOfficeId) return centreFields
    const openRequests = [...documents.getDocumentsOfType(type).values()].filter(({ voucher }) => voucher.hasNoDelivery)
    const { id, no, centreId, centreWarehouseId, merchantId, warehouseId } = pickInTurn(openRequests, n).voucher
    return {
      ...centreFields,
      centreId,
      centreWarehouseId,
      merchantId,
      warehouseId,
      applyVouchers: JSON.stringify([{ id, no }]),
    }
  }

/** Returns the sorting state of an example request. For requests that are already being sorted, the app doesn't offer a delivery. */
const getExampleSortingState = (n: number) => {
  const handleState = pickInTurn(['NO', 'NO', 'NO', 'PICKING', 'FINISH', 'STORE_OUT'], Math.floor(n / 2))
  return { handleState, hasPickVoucher: handleState !== 'NO' }
}

const types: Record<string, DocumentType> = {
  SL_REQUIRE_APPLY: {
    prefix: 'YH',
    getInitialHeader: now => ({ applyType: '0', validTime: formatDay(addDays(now, 3)) }),
    getExampleHeader: (n, now, merchantId) => ({
      ...getExampleCentreFields(n, now, merchantId),
      platform: pickInTurn(['PC', 'XCX', 'VOUCHER'], n),
      ...getExampleSortingState(n),
    }),
    texts: { handleState: { NO: '未分拣', PICKING: '正在分拣', FINISH: '分拣完成', STORE_OUT: '出库完成' } },
    ...requestProperties,
  },
  SL_REFUND_APPLY: {
    prefix: 'TS',
    getInitialHeader: now => ({ validTime: formatDay(addDays(now, 3)) }),
    getExampleHeader: (n, now, merchantId) => ({
      ...getExampleCentreFields(n, now, merchantId),
      platform: pickInTurn(['PC', 'XCX'], n),
    }),
    ...requestProperties,
  },
  SL_DELIVERY: {
    prefix: 'PS',
    settings: {
      settingBatchOut: 'XZ',
      deliveryOrderUpdatePrice: 'true',
      deliveryOrderUpdateAmount: 'true',
      voucherQualityPeriod: 'true',
      costList: createExampleCosts(),
    },
    getInitialHeader: () => ({ confirmState: 'NO' }),
    steps: { confirm: { field: 'confirmState', fromStates: ['NO'], toState: 'FINISH', errorMessage: '配送单已验收' } },
    getExampleHeader: createExampleHeaderFor('SL_REQUIRE_APPLY'),
    getExampleLineFields: ({ count }) => ({ applyCount: count }),
    sourceField: 'applyVouchers',
    stock: { centreWarehouseId: 'out', warehouseId: 'accepted' },
  },
  SL_REFUND: {
    prefix: 'PT',
    settings: {
      settingBatchOut: 'XZ',
      deliveryOrderUpdatePrice: 'true',
      deliveryOrderUpdateAmount: 'true',
      voucherQualityPeriod: 'false',
    },
    getExampleHeader: createExampleHeaderFor('SL_REFUND_APPLY'),
    getExampleLineFields: ({ count }) => ({ requireCount: count }),
    sourceField: 'applyVouchers',
    stock: { warehouseId: 'out', centreWarehouseId: 'in' },
  },
}

/**
 * Adds up the lines of several requests. The result has one line for each product, with its delivery price and its stock in both
 * warehouses.
 */
function sumRequestLines(lines: readonly Row[], { centreWarehouseId, warehouseId }: Row): Row[] {
  const counts = new Map<unknown, number>()
  for (const { goodsItemId, count } of lines) counts.set(goodsItemId, (counts.get(goodsItemId) ?? 0) + Number(count))
  return [...counts].map(([goodsItemId, count]) => {
    const goods = findGoodsByItemId(goodsItemId)!
    const { locationId, locationName, locationNo, ...line } = createDocumentLine(
      { goodsItemId, count },
      { warehouseId: centreWarehouseId },
    )
    const price = Number(line.deliveryPrice)
    const amount = Number((price * count).toFixed(2))
    return { ...line, price, amount, merchantStockCount: getStockInBaseUnits(goods, warehouseId) }
  })
}

const routes: Routes = {
  'GET voucher/branchApplyVouchers/getSummaryGoodsByRequireIds': ({ call, desk }) => {
    const { voucherIds, centreWarehouseId, warehouseId } = call.params
    const requests = String(voucherIds ?? '')
      .split(',')
      .map(id => desk.documents.getAvailableDocument(id))
    return sumRequestLines(
      requests.flatMap(({ details }) => details),
      { centreWarehouseId, warehouseId },
    )
  },
}

export const requests: ServerPart = { types, routes }
