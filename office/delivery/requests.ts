/** Between a centre and its stores: what these ask for or send back, and what is delivered. */

import { findGoodsItem } from '../company/goods.ts'
import { findOrganisation } from '../company/master.ts'
import { makeLine, stockCount } from '../company/stock.ts'
import type { Part, Routes } from '../desk/desk.ts'
import type { Books, DocumentType, Stored } from '../documents/document-type.ts'
import { costs, pick } from '../documents/example-fields.ts'
import { Refusal, type Row } from '../protocol/http.ts'
import { addDays, dayText } from '../protocol/time.ts'

/** A store's request that no delivery has taken up. */
function openRequest(books: Books, id: unknown): Stored {
  const request = books.find(id, undefined)
  if (!request.voucher.hasNoDelivery) throw new Refusal(`申请单【${request.voucher.no}】已被处理`)
  return request
}

/** The store's centre, and one of the centre's warehouses. */
const fromCentre = (n: number, _: Date, merchantId: string) => {
  const centreId = findOrganisation(merchantId)?.centreId || '101'
  const states = { statementState: pick(['NORMAL', 'SETTLED'], n), settleState: pick(['NORMAL', 'PAYOFF'], n) }
  return { centreId, centreWarehouseId: `${centreId}${(n % 4) + 1}`, ...states }
}

/** Each of the stores' requests goes into one delivery, or one return, only. */
const answersOnce = ({ voucher }: Stored, books: Books) => {
  const requests = JSON.parse(String(voucher.applyVouchers || '[]')).map(({ id }: Row) => openRequest(books, id))
  for (const request of requests) request.voucher.hasNoDelivery = false
}

const types: Record<string, DocumentType> = {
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
}

/** One line for each goods of several requests, at the centre's price, with what lies on either side. */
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
      .map(id => openRequest(desk.documents, id))
    return summed(
      requests.flatMap(({ details }) => details),
      { centreWarehouseId, warehouseId },
    )
  },
}

export const requests: Part = { types, routes }
