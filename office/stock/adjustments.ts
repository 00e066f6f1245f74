/**
 * Stock adjustments. They differ from other documents: the app also sends the whole document for an approval, each save and approval runs
 * as a background task, and prices and amounts have other field names.
 */

import { searchGoods } from '../company/goods.ts'
import { findWarehouse } from '../company/master.ts'
import { changeStock, createGoodsRow } from '../company/stock.ts'
import type { RequestContext, Routes, ServerPart } from '../desk/desk.ts'
import type { DocumentType } from '../documents/document-type.ts'
import { pickInTurn } from '../documents/example-fields.ts'
import { addEnumTexts } from '../documents/header.ts'
import type { Row } from '../protocol/http.ts'
import { paginate } from '../protocol/search.ts'

const TYPE = 'SL_STORE_ADJUST'
const kinds = [
  { type: 'ADDSTORE', text: '盘盈入库', orderType: 1, storeType: 1 },
  { type: 'MINUSSTORE', text: '盘亏出库', orderType: 2, storeType: 1 },
  { type: 'GIFTOUT', text: '赠品出库', orderType: 2, storeType: 2 },
]

const toReplyLine = ({ price, amount, ...line }: Row): Row => ({ ...line, priceYuan: price, amountYuan: amount })
const toStoredLine = ({ priceYuan, amountYuan, ...line }: Row): Row => ({
  ...line,
  price: priceYuan,
  amount: amountYuan,
})

const toReplyHeader = (voucher: Row): Row => ({
  ...addEnumTexts(voucher),
  type: { key: voucher.type, text: kinds.find(({ type }) => type === voucher.type)?.text },
  createMerchantName: voucher.merchantName,
  stockCount: voucher.count,
  amountYuan: voucher.amount,
})

function saveAdjustment({ call, desk, user }: RequestContext): Row {
  const { detailList = [], state, ...voucher } = call.body as Row & { detailList?: Row[] }
  const merchantId = voucher.merchantId ?? findWarehouse(voucher.warehouseId)?.orgId
  const stored = desk.documents.saveDocument(TYPE, { ...voucher, merchantId }, detailList.map(toStoredLine), user)
  if (state === 'AUDIT') desk.documents.approveOrReject(stored, user, 1, '')
  return { order: addEnumTexts(stored.voucher), details: stored.details.map(toReplyLine) }
}

const types: Record<string, DocumentType> = {
  [TYPE]: {
    prefix: 'TZ',
    getInitialHeader: () => ({ merchantId: '111' }),
    getExampleHeader: n => ({ type: pickInTurn(['ADDSTORE', 'MINUSSTORE', 'GIFTOUT'], n) }),
    getExampleLineFields: line => ({ sysStockCount: line.stockCount }),
    beforeApproval: ({ voucher, details }) =>
      changeStock(details, voucher.warehouseId, voucher.type === 'ADDSTORE' ? 'in' : 'out'),
  },
}

const routes: Routes = {
  'GET stocks/storeAdjustOrders/indexSearchData': () => ({
    storeOrderTypes: kinds.map(({ type: key, text }) => ({ key, text })),
  }),
  'GET stocks/storeAdjustOrders/queryList': ({ call: { params }, desk }) => {
    const page = desk.documents.getPage({ ...params, voucherType: TYPE })
    return {
      ...page,
      content: (page.content as Row[]).map(row => toReplyHeader(desk.documents.getDocument(row.id, TYPE).voucher)),
    }
  },
  'GET stocks/storeAdjustOrders/create': ({ call: { params }, desk, user }) => {
    const stored = params.id ? desk.documents.getDocument(params.id, TYPE) : undefined
    const { orderPrefix, voucher, details } = desk.documents.getEditorContent(TYPE, stored, user)
    const detailList = (details as Row[]).map(toReplyLine)
    return { storeOutInOrder: voucher, storeOrderTypes: kinds, detailList, orderPrefix }
  },
  'POST stocks/storeAdjustOrders/create': context =>
    context.desk.startTask({ on: 'save', polls: 0, code: 2, msg: '' }, () => saveAdjustment(context)),
  'DELETE stocks/storeAdjustOrders/:id': ({ desk }, id) => {
    desk.documents.deleteDocument(desk.documents.getDocument(id, TYPE))
    return null
  },
  'GET goods/getOutGoodss': ({ call: { params } }) =>
    paginate(
      searchGoods({ keyword: params.keyword }).map(one => createGoodsRow(one, params)),
      params,
    ),
}

export const stockAdjustments: ServerPart = { types, routes }
