/** Direct transfers between a distribution centre and its stores: deliveries and returns that no store has requested. */

import { findGoodsByItemId } from '../company/goods.ts'
import { findOrganisation } from '../company/master.ts'
import { getStockInBaseUnits } from '../company/stock.ts'
import type { ServerPart } from '../desk/desk.ts'
import type { DocumentType, StoredDocument } from '../documents/document-type.ts'
import { createExampleCosts, roundToCents } from '../documents/example-fields.ts'
import { RequestError, type Row } from '../protocol/http.ts'

const getStockOfLine = ({ goodsItemId }: Row, warehouseId: unknown) => {
  const goods = findGoodsByItemId(goodsItemId)
  return goods ? getStockInBaseUnits(goods, warehouseId) : 0
}

/**
 * Creates a function that checks whether a warehouse has enough stock of all products. `warehouseField` is the header field with the
 * warehouse.
 */
const createStockCheck =
  (warehouseField: string) =>
  ({ voucher, details }: StoredDocument) => {
    for (const line of details) {
      const count = Number(line.count) * (Number(line.ratio) || 1)
      if (count > getStockOfLine(line, voucher[warehouseField])) throw new RequestError(`商品【${line.name}】库存不足`)
    }
  }

const directProperties = {
  getExampleHeader: (n: number, _: Date, merchantId: string) => {
    const centreId = findOrganisation(merchantId)?.centreId || '101'
    return { centreId, centreWarehouseId: `${centreId}${((n + 1) % 4) + 1}`, purchaseId: '3101' }
  },
  getExampleLineFields: ({ count, deliveryPrice }: Row) => ({
    ...{ price: deliveryPrice, amount: roundToCents(Number(count) * Number(deliveryPrice)) },
  }),
  getCurrentLineFields: (line: Row, { centreWarehouseId, warehouseId }: Row) => ({
    stockCount: getStockOfLine(line, centreWarehouseId),
    merchantStockCount: getStockOfLine(line, warehouseId),
  }),
}

const types: Record<string, DocumentType> = {
  SL_DIRECT_DELIVERY: {
    prefix: 'ZP',
    ...directProperties,
    settings: {
      settingBatchOut: 'XZ',
      directDeliveryUpdatePrice: 'true',
      directDeliveryUpdateAmount: 'true',
      deliveryOrderNegativeStock: 'false',
      voucherQualityPeriod: 'true',
      costList: createExampleCosts(),
    },
    sourceWarehouseField: 'centreWarehouseId',
    beforeApproval: createStockCheck('centreWarehouseId'),
    stock: { centreWarehouseId: 'out', warehouseId: 'in' },
  },
  SL_DIRECT_REFUND: {
    prefix: 'ZT',
    ...directProperties,
    settings: {
      settingBatchOut: 'XZ',
      directRefundUpdatePrice: 'true',
      directRefundUpdateAmount: 'true',
      branchRefundNegativeStock: 'false',
      voucherQualityPeriod: 'false',
    },
    beforeApproval: createStockCheck('warehouseId'),
    stock: { warehouseId: 'out', centreWarehouseId: 'in' },
  },
}

export const direct: ServerPart = { types }
