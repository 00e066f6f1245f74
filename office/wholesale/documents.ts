/** Orders, sales and returns of wholesale customers. */

import type { Goods } from '../company/catalogue.ts'
import { customers, findCustomer, findPricePlan, sellsTo } from '../company/customers.ts'
import { findOrganisation, findWarehouse } from '../company/master.ts'
import { getPricesForCustomer } from '../company/records.ts'
import type { Routes, ServerPart } from '../desk/desk.ts'
import type { DocumentType, StoredDocument } from '../documents/document-type.ts'
import { getPaymentStates, pickInTurn, roundToCents } from '../documents/example-fields.ts'
import { RequestError, type Row } from '../protocol/http.ts'

/** Returns a customer of the store and the customer's salesman, for an example document. */
const getExampleCustomer = (n: number, _: Date, merchantId: string) => {
  const inUse = customers().all.filter(({ state }) => state === 'NORMAL')
  const own = inUse.filter(one => sellsTo(one, merchantId))
  const one = pickInTurn(own.length > 0 ? own : inUse, n)
  return { customerId: one.id, customerNo: one.no, planName: findPricePlan(one)?.name, salesmanId: one.employeeId }
}

/** Checks that the customer is still active. */
const checkCustomer = ({ voucher }: StoredDocument) => {
  const customer = findCustomer(voucher.customerId)
  if (customer?.state !== 'NORMAL') throw new RequestError(`客户【${customer?.name ?? ''}】不是正常状态，不能审核`)
}

/** Converts the result of a server task. It has another name and other states than a document that is loaded. */
const convertTaskResult = (order: Row, details: readonly Row[]) => {
  const { key } = order.state as { key: string }
  return { wholesaleOrder: { ...order, state: key === 'AUDIT' ? 'CHECKED' : 'NORMAL' }, details }
}

const total = (lines: readonly Row[], field: string) => lines.reduce((sum, line) => sum + (Number(line[field]) || 0), 0)
/** Calculates the totals. Gifts are counted separately, but `totalCount` includes them. */
const calculateTotals = (lines: readonly Row[]) => {
  const [count, giftCount] = [total(lines, 'count'), total(lines, 'giftCount')]
  return { count, giftCount, totalCount: count + giftCount }
}

/** Adds a customer's prices to an example line, and a gift to every third one. */
const createExampleFields = (line: Row, n: number, { customerId }: Row) => {
  const prices = getPricesForCustomer(line as unknown as Goods, customerId)
  const price = Number(prices.price)
  const sold = { price, referPrice: price, discount: 100, amount: roundToCents(price * Number(line.count)) }
  return { ...prices, ...sold, giftCount: n % 3 === 1 ? 1 : 0 }
}

const settings = { settingBatchOut: 'XZ' }

const types: Record<string, DocumentType> = {
  SL_WHOLESALE_PURCHASE: {
    prefix: 'PFD',
    getInitialHeader: () => ({ hasUsed: 2 }),
    getExampleHeader: getExampleCustomer,
    sourceRules: {
      isAvailable: ({ hasUsed }) => Number(hasUsed) !== 1,
      getErrorMessage: no => `批发订单【${no}】已使用`,
      getApprovedFields: () => ({ hasUsed: 1 }),
    },
    getExampleLineFields: createExampleFields,
    getOwnTotals: calculateTotals,
    approve: checkCustomer,
    getTaskResult: convertTaskResult,
  },
  SL_WHOLESALE_SALE: {
    prefix: 'PFX',
    settings,
    getExampleHeader: (n, now, merchantId) => ({
      ...getExampleCustomer(n, now, merchantId),
      ...getPaymentStates(n),
      hasSale: n % 2 === 0,
    }),
    sourceField: 'purchaseVoucherIds',
    stock: { warehouseId: 'out' },
    // the warehouse's batch method isn't sent, so the app only knows the one that was saved with the sale
    hiddenFields: ['warehouseBatchOutWay'],
    getDocumentOptions: ({ purchaseVoucherIds }, documents) => ({
      purchaseList: ((purchaseVoucherIds as string[] | undefined) ?? []).map(id => {
        const { no } = documents.find(id, undefined).voucher
        return { id, no }
      }),
    }),
    getExampleLineFields: createExampleFields,
    getOwnTotals: calculateTotals,
    approve: checkCustomer,
    getTaskResult: convertTaskResult,
  },
  SL_WHOLESALE_REFUND: {
    prefix: 'PFT',
    settings,
    stock: { warehouseId: 'in' },
    getExampleHeader: (n, now, merchantId) => ({
      ...getExampleCustomer(n, now, merchantId),
      ...getPaymentStates(n),
      hasSale: n % 2 === 0,
    }),
    getExampleLineFields: createExampleFields,
    getOwnTotals: calculateTotals,
    approve: checkCustomer,
    getTaskResult: convertTaskResult,
  },
}

/** Merges lines with the same product and price. */
function mergeLines(lines: readonly Row[]): Row[] {
  const found = new Map<string, Row>()
  for (const line of lines) {
    const key = `${line.goodsItemId}/${line.price}`
    const first = found.get(key)
    const sums = ['count', 'giftCount', 'amount'].map(field => [field, total([first ?? {}, line], field)])
    found.set(key, { ...line, ...first, ...Object.fromEntries(sums) })
  }
  return [...found.values()]
}

const routes: Routes = {
  'GET voucher/wholesaleVouchers/getPurchaseDetailByIds': ({ call: { params }, desk }) => {
    const orders = String(params.orderIds ?? '')
      .split(',')
      .map(id => desk.documents.findAvailable(id))
    const [first] = orders
    if (orders.some(({ voucher }) => voucher.customerId !== first!.voucher.customerId)) {
      throw new RequestError('请选择同一客户的订货单')
    }
    const { customerId, merchantId, warehouseId } = { ...first!.voucher, ...getChosenWarehouse(params) }
    const customer = findCustomer(customerId)
    const plan = customer && findPricePlan(customer)
    return {
      content: mergeLines(orders.flatMap(({ details }) => details)),
      customer: customer && { id: customer.id, no: customer.no, name: customer.name },
      merchant: findOrganisation(merchantId),
      warehouse: findWarehouse(warehouseId),
      plan: plan && { id: plan.id, name: plan.name },
    }
  },
}

/** Returns the organisation and warehouse that are already chosen in the sale. */
const getChosenWarehouse = ({ merchantId, warehouseId }: Row): Row => ({
  ...(merchantId ? { merchantId } : {}),
  ...(warehouseId ? { warehouseId } : {}),
})

export const wholesale: ServerPart = { types, routes }
