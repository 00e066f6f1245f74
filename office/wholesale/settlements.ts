/**
 * Settlements: wholesale customers pay for their open sales and returns. They differ from other documents: the app also sends the whole
 * document for an approval, and each save and approval runs as a background task.
 */

import type { Context, Routes, ServerPart } from '../desk/desk.ts'
import type { DocumentAccess, DocumentType, StoredDocument } from '../documents/document-type.ts'
import { pickInTurn, roundToCents } from '../documents/example-fields.ts'
import { addEnumTexts } from '../documents/header.ts'
import { toNumber } from '../protocol/figures.ts'
import { RequestError, type Row } from '../protocol/http.ts'
import { isInDateRange } from '../protocol/search.ts'

const TYPE = 'WHOLESALE_SETTLEMENT'
const total = (lines: readonly Row[], field: string) =>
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
const getOpenAmount = (line: Row) =>
  roundToCents(toNumber(line.totalAmount) - toNumber(line.paidAmount) - toNumber(line.giftAmount))

/** Returns the sales and returns that aren't fully paid yet. */
const openDocuments = (documents: DocumentAccess, matchesQuery: (voucher: Row) => boolean): Row[] =>
  ['SL_WHOLESALE_SALE', 'SL_WHOLESALE_REFUND']
    .flatMap(type => [...documents.ofType(type).values()])
    .filter(({ voucher }) => voucher.state === 'AUDIT' && matchesQuery(voucher))
    .map(createSettlementLine)
    .filter(line => getOpenAmount(line) !== 0)

const settlements: DocumentType = {
  prefix: 'PX',
  getExampleHeader(n, _, merchantId, documents) {
    const sales = [...documents.ofType('SL_WHOLESALE_SALE').values()].filter(({ voucher }) => voucher.state === 'AUDIT')
    const salesOfStore = sales.filter(({ voucher }) => voucher.merchantId === merchantId)
    const { customerId, customerName } = pickInTurn(salesOfStore.length > 0 ? salesOfStore : sales, n).voucher
    const { no, name } = pickInTurn(payments, n)
    return { customerId, customerName, payNo: no, payName: name, startTime: '2026-01-01', endTime: '2026-12-31' }
  },
  createExampleLines: (documents, { customerId }) =>
    openDocuments(documents, voucher => voucher.customerId === customerId)
      .slice(0, 3)
      .map(line => ({ ...line, currentAmount: getOpenAmount(line), currentGiftAmount: 0 })),
  getOwnTotals: lines => ({
    orderAmount: total(lines, 'totalAmount'),
    payAmount: total(lines, 'currentAmount'),
    giftAmount: total(lines, 'currentGiftAmount'),
    unpaidMoney: roundToCents(
      lines.reduce(
        (sum, line) => sum + getOpenAmount(line) - toNumber(line.currentAmount) - toNumber(line.currentGiftAmount),
        0,
      ),
    ),
  }),
  approve({ details }, documents) {
    const sold = details.map(line => ({ line, stored: documents.find(line.originOrderId, undefined) }))
    for (const { line, stored } of sold) {
      const settled = toNumber(line.currentAmount) + toNumber(line.currentGiftAmount)
      if (Math.abs(settled) > Math.abs(getOpenAmount(createSettlementLine(stored))))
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
const shown = (voucher: Row): Row => {
  const row = addEnumTexts(voucher)
  return { ...row, state: states[voucher.state as keyof typeof states] ?? row.state }
}

function saveSettlement({ call, desk, user }: Context, id?: string): Row {
  const { details = [], state, ...voucher } = call.body as Row & { details?: Row[] }
  if (!voucher.merchantId) throw new RequestError('请选择组织机构')
  const lines = details.map(line => ({
    ...createSettlementLine(desk.documents.find(line.originOrderId, undefined)),
    ...line,
  }))
  const stored = desk.documents.save(TYPE, { ...voucher, id }, lines, user)
  if (state === 'CHECKED') desk.documents.audit(stored, user, 1, '')
  return { order: shown(stored.voucher), details: stored.details }
}

/** Starts a background task that saves a settlement. Without a prepared task from a test, it finishes at the first poll. */
const startSaveTask = (context: Context, id?: string) => {
  const { desk, call } = context
  const preparedTask = desk.takePreparedTask((call.body as Row).state === 'CHECKED' ? 'audit' : 'save')
  return desk.startTask(preparedTask ?? { on: 'save', polls: 0, code: 2, msg: '' }, () => saveSettlement(context, id))
}

/** Loads a settlement. If it isn't approved yet, its lines are updated with the payments from other settlements. */
function loadSettlement({ desk: { documents } }: Context, id: string): Row {
  const { voucher, details } = documents.find(id, TYPE)
  const current = (line: Row) => ({ ...line, ...createSettlementLine(documents.find(line.originOrderId, undefined)) })
  return {
    orderPrefix: 'PX',
    order: shown(voucher),
    details: voucher.state === 'AUDIT' ? details : details.map(current),
  }
}

const routes: Routes = {
  'GET wholesale/settleOrders/queryPayList': () => payments,
  'GET ls/wholesale/saleOrder/queryNoSettleOrders': ({ call: { params }, desk }) =>
    openDocuments(
      desk.documents,
      voucher =>
        voucher.customerId === params.customerId &&
        (!params.merchantId || voucher.merchantId === params.merchantId) &&
        isInDateRange(voucher.operatorTime, params),
    ),
  'GET ls/wholesale/settleOrders/queryOrders': ({ call: { params }, desk }) => {
    const state = { NORMAL: 'NOAUDIT', CHECKED: 'AUDIT' }[String(params.state)] ?? ''
    const page = desk.documents.page({ ...params, state, stateText: '', voucherType: TYPE })
    return { ...page, content: (page.content as Row[]).map(row => shown(desk.documents.find(row.id, TYPE).voucher)) }
  },
  'GET ls/wholesale/settleOrders/create': () => ({ orderPrefix: 'PX', order: { state: states.NOAUDIT, remark: '' } }),
  'GET ls/wholesale/settleOrders/:id/update': loadSettlement,
  'POST ls/wholesale/settleOrders/create': context => startSaveTask(context),
  'POST ls/wholesale/settleOrders/:id/update': (context, id) => startSaveTask(context, id),
  'DELETE ls/wholesale/settleOrders/:id': ({ desk }, id) => {
    desk.documents.remove(desk.documents.find(id, TYPE))
    return null
  },
}

export const customerSettlements: ServerPart = { types: { [TYPE]: settlements }, routes }
