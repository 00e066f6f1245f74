/** Orders, sales and returns of wholesale customers. */

import type { Goods } from '../company/catalogue.ts'
import { customers, findCustomer, findPricePlan, isCustomerOf } from '../company/customers.ts'
import { findOrganisation, findWarehouse } from '../company/master.ts'
import { getPricesForCustomer } from '../company/records.ts'
import type { Routes, ServerPart } from '../desk/desk.ts'
import type { DocumentType, StoredDocument } from '../documents/document-type.ts'
import { getExamplePaymentStates, pickInTurn, roundToCents } from '../documents/example-fields.ts'
import { RequestError, type Row } from '../protocol/http.ts'

/** Returns header fields for an example document: a customer of the store and the customer's salesman. */
const getExampleCustomer = (n: number, _: Date, merchantId: string) => {
  const inUse = customers().allRecords.filter(({ state }) => state === 'NORMAL')
  const customersOfStore = inUse.filter(one => isCustomerOf(one, merchantId))
  const customer = pickInTurn(customersOfStore.length > 0 ? customersOfStore : inUse, n)
  return {
    customerId: customer.id,
    customerNo: customer.no,
    planName: findPricePlan(customer)?.name,
    salesmanId: customer.employeeId,
  }
}

/** Checks that the customer is still active. */
const checkCustomer = ({ voucher }: StoredDocument) => {
  const customer = findCustomer(voucher.customerId)
  if (customer?.state !== 'NORMAL') throw new RequestError(`客户【${customer?.name ?? ''}】不是正常状态，不能审核`)
}

/** Converts the result of a background task. Its header has another name than in a loaded document, and its states have other keys. */
const convertTaskResult = (order: Row, details: readonly Row[]) => {
  const { key } = order.state as { key: string }
  return { wholesaleOrder: { ...order, state: key === 'AUDIT' ? 'CHECKED' : 'NORMAL' }, details }
}

const sumField = (lines: readonly Row[], field: string) =>
  lines.reduce((sum, line) => sum + (Number(line[field]) || 0), 0)
/** Calculates the totals. `count` doesn't include gifts, but `totalCount` does. */
const calculateTotals = (lines: readonly Row[]) => {
  const [count, giftCount] = [sumField(lines, 'count'), sumField(lines, 'giftCount')]
  return { count, giftCount, totalCount: count + giftCount }
}

/** Returns the customer's prices for an example line. Every third line also contains a gift. */
const createExampleLineFields = (line: Row, n: number, { customerId }: Row) => {
  const prices = getPricesForCustomer(line as unknown as Goods, customerId)
  const price = Number(prices.price)
  const priceFields = { price, referPrice: price, discount: 100, amount: roundToCents(price * Number(line.count)) }
  return { ...prices, ...priceFields, giftCount: n % 3 === 1 ? 1 : 0 }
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
    getExampleLineFields: createExampleLineFields,
    getOwnTotals: calculateTotals,
    beforeApproval: checkCustomer,
    getTaskResult: convertTaskResult,
  },
  SL_WHOLESALE_SALE: {
    prefix: 'PFX',
    settings,
    getExampleHeader: (n, now, merchantId) => ({
      ...getExampleCustomer(n, now, merchantId),
      ...getExamplePaymentStates(n),
      hasSale: n % 2 === 0,
    }),
    sourceField: 'purchaseVoucherIds',
    stock: { warehouseId: 'out' },
    // the warehouse's batch method isn't sent, so the app only knows the method that was saved with the sale
    hiddenFields: ['warehouseBatchOutWay'],
    getDocumentOptions: ({ purchaseVoucherIds }, documents) => ({
      purchaseList: ((purchaseVoucherIds as string[] | undefined) ?? []).map(id => {
        const { no } = documents.getDocument(id, undefined).voucher
        return { id, no }
      }),
    }),
    getExampleLineFields: createExampleLineFields,
    getOwnTotals: calculateTotals,
    beforeApproval: checkCustomer,
    getTaskResult: convertTaskResult,
  },
  SL_WHOLESALE_REFUND: {
    prefix: 'PFT',
    settings,
    stock: { warehouseId: 'in' },
    getExampleHeader: (n, now, merchantId) => ({
      ...getExampleCustomer(n, now, merchantId),
      ...getExamplePaymentStates(n),
      hasSale: n % 2 === 0,
    }),
    getExampleLineFields: createExampleLineFields,
    getOwnTotals: calculateTotals,
    beforeApproval: checkCustomer,
    getTaskResult: convertTaskResult,
  },
}

/** Merges lines with the same product and price. */
function mergeLines(lines: readonly Row[]): Row[] {
  const mergedLines = new Map<string, Row>()
  for (const line of lines) {
    const key = `${line.goodsItemId}/${line.price}`
    const earlierLine = mergedLines.get(key)
    const sums = ['count', 'giftCount', 'amount'].map(field => [field, sumField([earlierLine ?? {}, line], field)])
    mergedLines.set(key, { ...line, ...earlierLine, ...Object.fromEntries(sums) })
  }
  return [...mergedLines.values()]
}

const routes: Routes = {
  'GET voucher/wholesaleVouchers/getPurchaseDetailByIds': ({ call: { params }, desk }) => {
    const orders = String(params.orderIds ?? '')
      .split(',')
      .map(id => desk.documents.getAvailableDocument(id))
    const [firstOrder] = orders
    if (orders.some(({ voucher }) => voucher.customerId !== firstOrder!.voucher.customerId)) {
      throw new RequestError('请选择同一客户的订货单')
    }
    const { customerId, merchantId, warehouseId } = { ...firstOrder!.voucher, ...getChosenWarehouse(params) }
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

/** Returns the organisation and the warehouse that the user has already chosen for the sale. */
const getChosenWarehouse = ({ merchantId, warehouseId }: Row): Row => ({
  ...(merchantId ? { merchantId } : {}),
  ...(warehouseId ? { warehouseId } : {}),
})

export const wholesale: ServerPart = { types, routes }
