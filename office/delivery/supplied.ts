/** Orders, receipts and returns of products that a supplier delivers directly to a store, and not through its distribution centre. */

import { findOrganisation } from '../company/master.ts'
import type { ServerPart } from '../desk/desk.ts'
import {
  type DocumentAccess,
  type DocumentType,
  orderSourceRules,
  type StoredDocument,
} from '../documents/document-type.ts'
import {
  createExampleCosts,
  getExamplePaymentStates,
  getExampleSupplier,
  getExampleValidity,
  roundToCents,
} from '../documents/example-fields.ts'
import { RequestError, type Row } from '../protocol/http.ts'
import { addDays, formatDay } from '../protocol/time.ts'

/**
 * Fields of the example documents. Amounts use the delivery price of the distribution centre. In some lines, the ordered quantity differs
 * from the received one.
 */
const exampleProperties = {
  getExampleHeader: (n: number, now: Date, merchantId: string) => ({
    ...getExampleSupplier(n),
    ...getExamplePaymentStates(n),
    centreId: findOrganisation(merchantId)?.centreId || '101',
    paymentTime: formatDay(addDays(now, 7)),
  }),
  getExampleLineFields: ({ count, deliveryPrice }: Row, n: number) => ({
    purchaseCount: Number(count) + (n % 3 === 2 ? 1 : 0),
    deliveryAmount: roundToCents(Number(deliveryPrice) * Number(count)),
  }),
}

const checkReturnedCounts = ({ voucher, details }: StoredDocument, documents: DocumentAccess) => {
  if (!voucher.storeInVoucherId) return
  const received = documents.getDocument(voucher.storeInVoucherId, 'SL_SUPPLIER_DELIVERY_IN').details
  for (const { goodsItemId, name } of details) {
    const count = (lines: Row[]) =>
      lines.reduce((total, line) => total + (line.goodsItemId === goodsItemId ? Number(line.count) : 0), 0)
    if (count(details) > count(received)) throw new RequestError(`商品【${name}】的退货数量大于入库数量`)
  }
}

const types: Record<string, DocumentType> = {
  SL_SUPPLIER_DELIVER_PURCHASE: {
    prefix: 'GD',
    settings: { priceSetting: 'NEW_PURCHASE_PRICE', purchaseOrderUpdatePrice: 'true' },
    getInitialHeader: () => ({ type: 'PURCHASE_NORMAL' }),
    ...exampleProperties,
    getExampleHeader: (n, now, merchantId) => ({
      ...exampleProperties.getExampleHeader(n, now, merchantId),
      ...getExampleValidity(n, now),
    }),
    sourceRules: orderSourceRules,
  },
  SL_SUPPLIER_DELIVERY_IN: {
    prefix: 'GR',
    settings: { priceSetting: 'NEW_PURCHASE_PRICE', costList: createExampleCosts(), voucherQualityPeriod: 'true' },
    ...exampleProperties,
    sourceField: 'orderInfos',
    stock: { warehouseId: 'in' },
  },
  SL_SUPPLIER_DELIVERY_OUT: {
    prefix: 'GC',
    settings: { priceSetting: 'STOCK_COST', settingBatchOut: 'XZ', storeoutLockSupplierGoods: 'false' },
    ...exampleProperties,
    beforeApproval: checkReturnedCounts,
    stock: { warehouseId: 'out' },
  },
}

export const supplied: ServerPart = { types }
