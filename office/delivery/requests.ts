/** Documents between a distribution centre and its stores: requests for products, requests to return them, deliveries and returns. */

import { findGoodsItem } from '../company/goods.ts'
import { findOrganisation, headOfficeId } from '../company/master.ts'
import { makeLine, stockCount } from '../company/stock.ts'
import type { Part, Routes } from '../desk/desk.ts'
import type { Books, DocumentType } from '../documents/document-type.ts'
import { costs, pick } from '../documents/example-fields.ts'
import type { Row } from '../protocol/http.ts'
import { addDays, dayText } from '../protocol/time.ts'

/** Common properties of both kinds of requests. Each request can be used for only one delivery or return. */
const request = {
  sides: { APPLY: 'merchantId', DELIVERY: 'centreId' },
  audited: () => ({ hasNoDelivery: true, deliveryState: 'NO' }),
  taken: {
    isOpen: ({ hasNoDelivery }: Row) => Boolean(hasNoDelivery),
    refusal: (no: unknown) => `申请单【${no}】已被处理`,
    saved: ({ no }: Row) => ({ deliveryVouchers: no }),
    approved: () => ({ hasNoDelivery: false, deliveryState: 'DELIVERY' }),
  },
}

/** Returns the store's distribution centre and one of the centre's warehouses, for an example document. */
const fromCentre = (n: number, _: Date, merchantId: string) => {
  const centreId = findOrganisation(merchantId)?.centreId || '101'
  const states = { statementState: pick(['NORMAL', 'SETTLED'], n), settleState: pick(['NORMAL', 'PAYOFF'], n) }
  return { centreId, centreWarehouseId: `${centreId}${(n % 4) + 1}`, ...states }
}

/** Creates the header of an example delivery or return. It belongs to an open request, except for the head office. */
const asked = (type: string) => (n: number, now: Date, merchant: string, books: Books) => {
  const own = fromCentre(n, now, merchant)
  if (merchant === headOfficeId) return own
  const open = [...books.ofType(type).values()].filter(({ voucher }) => voucher.hasNoDelivery)
  const { id, no, centreId, centreWarehouseId, merchantId, warehouseId } = pick(open, n).voucher
  return { ...own, centreId, centreWarehouseId, merchantId, warehouseId, applyVouchers: JSON.stringify([{ id, no }]) }
}

/** Returns the sorting state of an example request. Requests that are already being sorted can't be used for a delivery. */
const picked = (n: number) => {
  const handleState = pick(['NO', 'NO', 'NO', 'PICKING', 'FINISH', 'STORE_OUT'], Math.floor(n / 2))
  return { handleState, hasPickVoucher: handleState !== 'NO' }
}

const types: Record<string, DocumentType> = {
  SL_REQUIRE_APPLY: {
    prefix: 'YH',
    header: now => ({ applyType: '0', validTime: dayText(addDays(now, 3)) }),
    example: (n, now, merchantId) => ({
      ...fromCentre(n, now, merchantId),
      platform: pick(['PC', 'XCX', 'VOUCHER'], n),
      ...picked(n),
    }),
    texts: { handleState: { NO: '未分拣', PICKING: '正在分拣', FINISH: '分拣完成', STORE_OUT: '出库完成' } },
    ...request,
  },
  SL_REFUND_APPLY: {
    prefix: 'TS',
    header: now => ({ validTime: dayText(addDays(now, 3)) }),
    example: (n, now, merchantId) => ({ ...fromCentre(n, now, merchantId), platform: pick(['PC', 'XCX'], n) }),
    ...request,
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
    steps: { confirm: { field: 'confirmState', from: ['NO'], to: 'FINISH', refusal: '配送单已验收' } },
    example: asked('SL_REQUIRE_APPLY'),
    exampleLine: ({ count }) => ({ applyCount: count }),
    madeFrom: 'applyVouchers',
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
    example: asked('SL_REFUND_APPLY'),
    exampleLine: ({ count }) => ({ requireCount: count }),
    madeFrom: 'applyVouchers',
    stock: { warehouseId: 'out', centreWarehouseId: 'in' },
  },
}

/** Adds up the lines of several requests. The result has one line for each product, with the delivery price and the stock on both sides. */
function summed(lines: readonly Row[], { centreWarehouseId, warehouseId }: Row): Row[] {
  const counts = new Map<unknown, number>()
  for (const { goodsItemId, count } of lines) counts.set(goodsItemId, (counts.get(goodsItemId) ?? 0) + Number(count))
  return [...counts].map(([goodsItemId, count]) => {
    const goods = findGoodsItem(goodsItemId)!
    const { locationId, locationName, locationNo, ...line } = makeLine(
      { goodsItemId, count },
      { warehouseId: centreWarehouseId },
    )
    const price = Number(line.deliveryPrice)
    const amount = Number((price * count).toFixed(2))
    return { ...line, price, amount, merchantStockCount: stockCount(goods, warehouseId) }
  })
}

const routes: Routes = {
  'GET voucher/branchApplyVouchers/getSummaryGoodsByRequireIds': ({ call, desk }) => {
    const { voucherIds, centreWarehouseId, warehouseId } = call.params
    const requests = String(voucherIds ?? '')
      .split(',')
      .map(id => desk.documents.open(id))
    return summed(
      requests.flatMap(({ details }) => details),
      { centreWarehouseId, warehouseId },
    )
  },
}

export const requests: Part = { types, routes }
