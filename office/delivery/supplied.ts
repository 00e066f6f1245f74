/** Orders, receipts and returns of products that a supplier delivers to a store in place of its distribution centre. */

import { findOrganisation } from '../company/master.ts'
import type { Part } from '../desk/desk.ts'
import { type Books, type DocumentType, receivedOnce, type Stored } from '../documents/document-type.ts'
import { costs, lasting, money, ofSupplier, settled } from '../documents/example-fields.ts'
import { Refusal, type Row } from '../protocol/http.ts'
import { addDays, dayText } from '../protocol/time.ts'

/** Example fields. Amounts use the centre's delivery price, and in some lines the ordered quantity differs from the received one. */
const examples = {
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

const returnedAtMost = ({ voucher, details }: Stored, books: Books) => {
  if (!voucher.storeInVoucherId) return
  const received = books.find(voucher.storeInVoucherId, 'SL_SUPPLIER_DELIVERY_IN').details
  for (const { goodsItemId, name } of details) {
    const count = (lines: Row[]) =>
      lines.reduce((total, line) => total + (line.goodsItemId === goodsItemId ? Number(line.count) : 0), 0)
    if (count(details) > count(received)) throw new Refusal(`商品【${name}】的退货数量大于入库数量`)
  }
}

const types: Record<string, DocumentType> = {
  SL_SUPPLIER_DELIVER_PURCHASE: {
    prefix: 'GD',
    settings: { priceSetting: 'NEW_PURCHASE_PRICE', purchaseOrderUpdatePrice: 'true' },
    header: () => ({ type: 'PURCHASE_NORMAL' }),
    ...examples,
    example: (n, now, merchantId) => ({ ...examples.example(n, now, merchantId), ...lasting(n, now) }),
    taken: receivedOnce,
  },
  SL_SUPPLIER_DELIVERY_IN: {
    prefix: 'GR',
    settings: { priceSetting: 'NEW_PURCHASE_PRICE', costList: costs(), voucherQualityPeriod: 'true' },
    ...examples,
    madeFrom: 'orderInfos',
    stock: { warehouseId: 'in' },
  },
  SL_SUPPLIER_DELIVERY_OUT: {
    prefix: 'GC',
    settings: { priceSetting: 'STOCK_COST', settingBatchOut: 'XZ', storeoutLockSupplierGoods: 'false' },
    ...examples,
    approve: returnedAtMost,
    stock: { warehouseId: 'out' },
  },
}

export const supplied: Part = { types }
