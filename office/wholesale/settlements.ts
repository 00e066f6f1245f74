/**
 * Settlements: wholesale customers pay for their open sales and returns. They differ from other documents: the app also sends the whole
 * document for an approval, and each save and approval runs as a background task.
 */

import type { RequestContext, Routes, ServerPart } from '../desk/desk.ts'
import type { DocumentAccess, DocumentType, StoredDocument } from '../documents/document-type.ts'
import { pickInTurn, roundToCents } from '../documents/example-fields.ts'
import { addEnumTexts } from '../documents/header.ts'
import { RequestError, type Row } from '../protocol/http.ts'
import { toNumber } from '../protocol/numbers.ts'
import { isInDateRange } from '../protocol/search.ts'

const TYPE = 'WHOLESALE_SETTLEMENT'
const sumField = (lines: readonly Row[], field: string) =>
  roundToCents(lines.reduce((sum, line) => sum + toNumber(line[field]), 0))

const payments = ['现金', '银行转账', '微信支付', '支票'].map((name, i) => ({ no: `0${i + 1}`, name }))

/** Returns the amount of a sale or return. Returns are negative, except for some older ones without the minus sign. */
const getSignedAmount = ({ id, type, voucher }: StoredDocument) =>
  roundToCents(toNumber(voucher.amount) * (type === 'SL_WHOLESALE_REFUND' && Number(id) % 3 ? -1 : 1))

function createSettlementLine(stored: StoredDocument): Row {
  const { no, customerName, paidAmount, grantedAmount } = stored.voucher
  return {
    ...{ originOrderId: stored.id, no, customerName, totalAmount: getSignedAmount(stored) },
    ...{ type: stored.type === 'SL_WHOLESALE_SALE' ? 'SALE' : 'REFUND', paidAmount, giftAmount: grantedAmount },
  }
}
const getUnpaidAmount = (line: Row) =>
  roundToCents(toNumber(line.totalAmount) - toNumber(line.paidAmount) - toNumber(line.giftAmount))

/** Returns the sales and returns that aren't fully paid yet. */
const getUnpaidDocuments = (documents: DocumentAccess, matchesQuery: (voucher: Row) => boolean): Row[] =>
  ['SL_WHOLESALE_SALE', 'SL_WHOLESALE_REFUND']
    .flatMap(type => [...documents.getDocumentsOfType(type).values()])
    .filter(({ voucher }) => voucher.state === 'AUDIT' && matchesQuery(voucher))
    .map(createSettlementLine)
    .filter(line => getUnpaidAmount(line) !== 0)

const settlements: DocumentType = {
  prefix: 'PX',
  getExampleHeader(n, _, merchantId, documents) {
    const sales = [...documents.getDocumentsOfType('SL_WHOLESALE_SALE').values()].filter(
      ({ voucher }) => voucher.state === 'AUDIT',
    )
    const salesOfStore = sales.filter(({ voucher }) => voucher.merchantId === merchantId)
    const { customerId, customerName } = pickInTurn(salesOfStore.length > 0 ? salesOfStore : sales, n).voucher
    const { no, name } = pickInTurn(payments, n)
    return { customerId, customerName, payNo: no, payName: name, startTime: '2026-01-01', endTime: '2026-12-31' }
  },
  createExampleLines: (documents, { customerId }) =>
    getUnpaidDocuments(documents, voucher => voucher.customerId === customerId)
      .slice(0, 3)
      .map(line => ({ ...line, currentAmount: getUnpaidAmount(line), currentGiftAmount: 0 })),
  getOwnTotals: lines => ({
    orderAmount: sumField(lines, 'totalAmount'),
    payAmount: sumField(lines, 'currentAmount'),
    giftAmount: sumField(lines, 'currentGiftAmount'),
    unpaidMoney: roundToCents(
      lines.reduce(
        (sum, line) => sum + getUnpaidAmount(line) - toNumber(line.currentAmount) - toNumber(line.currentGiftAmount),
        0,
      ),
    ),
  }),
  beforeApproval({ details }, documents) {
    const sold = details.map(line => ({ line, stored: documents.getDocument(line.originOrderId, undefined) }))
    for (const { line, stored } of sold) {
      const settled = toNumber(line.currentAmount) + toNumber(line.currentGiftAmount)
      if (Math.abs(settled) > Math.abs(getUnpaidAmount(createSettlementLine(stored))))
        throw new RequestError(`单据【${line.no}】未付金额不足`)
    }
    for (const { line, stored } of sold) {
      const { paidAmount, grantedAmount } = stored.voucher
      stored.voucher.paidAmount = roundToCents(toNumber(paidAmount) + toNumber(line.currentAmount))
      stored.voucher.grantedAmount = roundToCents(toNumber(grantedAmount) + toNumber(line.currentGiftAmount))
    }
  },
}

const states = {
  NOAUDIT: { key: 'NORMAL', text: '未审核' },
  AUDIT: { key: 'CHECKED', text: '已审核' },
}
const toReplyHeader = (voucher: Row): Row => {
  const row = addEnumTexts(voucher)
  return { ...row, state: states[voucher.state as keyof typeof states] ?? row.state }
}

function saveSettlement({ call, desk, user }: RequestContext, id?: string): Row {
  const { details = [], state, ...voucher } = call.body as Row & { details?: Row[] }
  if (!voucher.merchantId) throw new RequestError('请选择组织机构')
  const lines = details.map(line => ({
    ...createSettlementLine(desk.documents.getDocument(line.originOrderId, undefined)),
    ...line,
  }))
  const stored = desk.documents.saveDocument(TYPE, { ...voucher, id }, lines, user)
  if (state === 'CHECKED') desk.documents.approveOrReject(stored, user, 1, '')
  return { order: toReplyHeader(stored.voucher), details: stored.details }
}

/** Starts a background task that saves a settlement. Without a prepared task from a test, it finishes at the first poll. */
const startSaveTask = (context: RequestContext, id?: string) => {
  const { desk, call } = context
  const preparedTask = desk.takePreparedTask((call.body as Row).state === 'CHECKED' ? 'audit' : 'save')
  return desk.startTask(preparedTask ?? { on: 'save', polls: 0, code: 2, msg: '' }, () => saveSettlement(context, id))
}

/** Loads a settlement. If it isn't approved yet, its lines are updated with the payments from other settlements. */
function loadSettlement({ desk: { documents } }: RequestContext, id: string): Row {
  const { voucher, details } = documents.getDocument(id, TYPE)
  const current = (line: Row) => ({
    ...line,
    ...createSettlementLine(documents.getDocument(line.originOrderId, undefined)),
  })
  return {
    orderPrefix: 'PX',
    order: toReplyHeader(voucher),
    details: voucher.state === 'AUDIT' ? details : details.map(current),
  }
}

const routes: Routes = {
  'GET wholesale/settleOrders/queryPayList': () => payments,
  'GET ls/wholesale/saleOrder/queryNoSettleOrders': ({ call: { params }, desk }) =>
    getUnpaidDocuments(
      desk.documents,
      voucher =>
        voucher.customerId === params.customerId &&
        (!params.merchantId || voucher.merchantId === params.merchantId) &&
        isInDateRange(voucher.operatorTime, params),
    ),
  'GET ls/wholesale/settleOrders/queryOrders': ({ call: { params }, desk }) => {
    const state = { NORMAL: 'NOAUDIT', CHECKED: 'AUDIT' }[String(params.state)] ?? ''
    const page = desk.documents.getPage({ ...params, state, stateText: '', voucherType: TYPE })
    return {
      ...page,
      content: (page.content as Row[]).map(row => toReplyHeader(desk.documents.getDocument(row.id, TYPE).voucher)),
    }
  },
  'GET ls/wholesale/settleOrders/create': () => ({ orderPrefix: 'PX', order: { state: states.NOAUDIT, remark: '' } }),
  'GET ls/wholesale/settleOrders/:id/update': loadSettlement,
  'POST ls/wholesale/settleOrders/create': context => startSaveTask(context),
  'POST ls/wholesale/settleOrders/:id/update': (context, id) => startSaveTask(context, id),
  'DELETE ls/wholesale/settleOrders/:id': ({ desk }, id) => {
    desk.documents.deleteDocument(desk.documents.getDocument(id, TYPE))
    return null
  },
}

export const customerSettlements: ServerPart = { types: { [TYPE]: settlements }, routes }
