/** Direct transfers between a distribution centre and its stores: deliveries and returns that no store has requested. */

import { findGoodsItem } from '../company/goods.ts'
import { findOrganisation } from '../company/master.ts'
import { stockCount } from '../company/stock.ts'
import type { Part } from '../desk/desk.ts'
import type { DocumentType, Stored } from '../documents/document-type.ts'
import { costs, money } from '../documents/example-fields.ts'
import { Refusal, type Row } from '../protocol/http.ts'

const lies = ({ goodsItemId }: Row, warehouseId: unknown) => {
  const one = findGoodsItem(goodsItemId)
  return one ? stockCount(one, warehouseId) : 0
}

/** Creates a check that a warehouse has enough stock of all products. */
const takenFrom =
  (warehouse: string) =>
  ({ voucher, details }: Stored) => {
    for (const line of details) {
      const count = Number(line.count) * (Number(line.ratio) || 1)
      if (count > lies(line, voucher[warehouse])) throw new Refusal(`商品【${line.name}】库存不足`)
    }
  }

const between = {
  example: (n: number, _: Date, merchantId: string) => {
    const centreId = findOrganisation(merchantId)?.centreId || '101'
    return { centreId, centreWarehouseId: `${centreId}${((n + 1) % 4) + 1}`, purchaseId: '3101' }
  },
  exampleLine: ({ count, deliveryPrice }: Row) => ({
    ...{ price: deliveryPrice, amount: money(Number(count) * Number(deliveryPrice)) },
  }),
  current: (line: Row, { centreWarehouseId, warehouseId }: Row) => ({
    stockCount: lies(line, centreWarehouseId),
    merchantStockCount: lies(line, warehouseId),
  }),
}

const types: Record<string, DocumentType> = {
  SL_DIRECT_DELIVERY: {
    prefix: 'ZP',
    ...between,
    settings: {
      settingBatchOut: 'XZ',
      directDeliveryUpdatePrice: 'true',
      directDeliveryUpdateAmount: 'true',
      deliveryOrderNegativeStock: 'false',
      voucherQualityPeriod: 'true',
      costList: costs(),
    },
    leaves: 'centreWarehouseId',
    approve: takenFrom('centreWarehouseId'),
    stock: { centreWarehouseId: 'out', warehouseId: 'in' },
  },
  SL_DIRECT_REFUND: {
    prefix: 'ZT',
    ...between,
    settings: {
      settingBatchOut: 'XZ',
      directRefundUpdatePrice: 'true',
      directRefundUpdateAmount: 'true',
      branchRefundNegativeStock: 'false',
      voucherQualityPeriod: 'false',
    },
    approve: takenFrom('warehouseId'),
    stock: { warehouseId: 'out', centreWarehouseId: 'in' },
  },
}

export const direct: Part = { types }
