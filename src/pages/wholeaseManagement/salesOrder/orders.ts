import { loadContentOrShowError, treatContentAsSuccess } from '@/common/http'
import { isSameId } from '@/common/ids'
import type { DocumentRow, GoodsLine, VoucherHeader, WarehouseFields } from '@/common/voucher'
import type { DocumentChange } from '@/documents/editor/document-edit'
import type { HeaderRow } from '@/documents/editor/header-rows'
import { createSourceDocumentsRow, type SourceRef } from '@/documents/editor/source-documents'
import { loadWarehouse } from '@/documents/goods/warehouses'
import { toastFailure } from '@/platform/overlay'
import { getAmountOfLoadedLine } from '@/rules/amounts'
import { removeLocationAndBatch } from '@/rules/locations'
import type { NamedRow } from '@/select-model'
import { chooseUnusedSourceDocuments } from '../sources'
import { getSalesmanFields, type WholesaleEdit } from '../wholesale-edit'

declare module '@/common/voucher' {
  interface VoucherHeader {
    /** The ids and numbers of the orders from which the sale was created. The app fills in these fields. */
    purchaseVoucherIds?: readonly string[]
    purchaseVoucherNos?: readonly string[]
    /** The order from which a saved sale was created, if the server returns it in the header. */
    purchaseOrderId?: string
    purchaseOrderNo?: string
  }
}

type NumberedRow = NamedRow & { no?: string }

/** The merged lines of the chosen orders, and the customer to whom all of them belong. */
interface MergedOrders {
  lines: readonly GoodsLine[]
  customer: NumberedRow
  merchant: NumberedRow
  warehouse: NumberedRow
  plan?: NumberedRow
}
/** The server's response for the chosen orders. It contains their merged lines in `content`. */
type MergedOrdersReply = Partial<Omit<MergedOrders, 'lines'>> & { content?: readonly GoodsLine[] }

const getChosenOrders = ({ purchaseVoucherIds, purchaseVoucherNos }: VoucherHeader): SourceRef[] =>
  (purchaseVoucherIds ?? []).map((id, index) => ({ id, no: purchaseVoucherNos?.[index] ?? '' }))

/**
 * Creates the header row for the orders from which a sale is created. The sale keeps the prices of the orders. If the sale was saved
 * before, choosing other orders starts a new sale.
 */
export const createWholesaleOrdersRow = (page: WholesaleEdit): HeaderRow =>
  createSourceDocumentsRow({
    label: '订货单',
    field: 'purchaseVoucherIds',
    getSources: getChosenOrders,
    isEnabled: ({ form }) => !form.id || Boolean(form.purchaseOrderId || form.purchaseVoucherIds?.length),
    chooseSourceDocuments: ({ form }) =>
      chooseUnusedSourceDocuments(form, 'SL_WHOLESALE_PURCHASE', {
        allowsMultiple: true,
        chosen: getChosenOrders(form),
      }),
    loadContentFromSourceDocuments: orders => loadNewSaleFromOrders(page, orders),
  })

/** Returns the change that creates a new sale from the orders, or undefined if something can't be loaded. */
async function loadNewSaleFromOrders(
  page: WholesaleEdit,
  orders: readonly DocumentRow[],
): Promise<DocumentChange | undefined> {
  const { customerId: currentCustomerId } = page.form
  const mergedOrders = await loadMergedOrders(orders, page.form)
  if (!mergedOrders) return undefined

  const { customer, merchant, warehouse } = mergedOrders
  const warehouseFields = await loadWarehouse({
    merchantId: merchant.id,
    warehouseId: warehouse.id,
    warehouseName: warehouse.name,
  })
  const isOtherCustomer = !isSameId(customer.id, currentCustomerId)
  const salesmanFields = isOtherCustomer ? await loadSalesmanFields(page, customer.id) : {}
  if (!warehouseFields || !salesmanFields) return undefined

  return {
    header: { ...salesmanFields, ...createHeaderOfNewSale(orders, mergedOrders, warehouseFields) },
    lines: createSaleLines(mergedOrders, orders),
  }
}

/** Returns the header fields for the customer's salesman. The server sends them with the price plan. Undefined if loading fails. */
async function loadSalesmanFields(
  page: WholesaleEdit,
  customerId: string,
): Promise<Partial<VoucherHeader> | undefined> {
  const reply = await page.loadPricePlan(customerId)
  return reply && getSalesmanFields(reply)
}

/** Converts the merged lines of the orders to lines of the sale. */
function createSaleLines({ lines, warehouse }: MergedOrders, orders: readonly DocumentRow[]): GoodsLine[] {
  // The locations and batches in the lines belong to the orders' warehouses. So keep them only if all orders have the sale's warehouse.
  const isSameWarehouse = orders.every(order => isSameId(order.warehouseId, warehouse.id))
  return lines.map(line => ({
    ...(isSameWarehouse ? line : removeLocationAndBatch(line)),
    amount: getAmountOfLoadedLine(line),
    purchaseCount: line.count,
  }))
}

/** Loads the merged content of the chosen orders. If that fails, a message appears and the result is undefined. */
async function loadMergedOrders(
  orders: readonly SourceRef[],
  { warehouseId, merchantId }: VoucherHeader,
): Promise<MergedOrders | undefined> {
  const query = { orderIds: orders.map(({ id }) => id).join(','), warehouseId, merchantId }
  const path = 'voucher/wholesaleVouchers/getPurchaseDetailByIds'
  const mergedOrders = await loadContentOrShowError<MergedOrdersReply>(path, query, {
    successRule: treatContentAsSuccess,
  })
  if (!mergedOrders) return undefined

  const { content: lines, customer, merchant, warehouse, plan } = mergedOrders
  if (!lines || !customer || !merchant || !warehouse) {
    toastFailure('查询失败')
    return undefined
  }
  return { lines, customer, merchant, warehouse, plan }
}

/** Returns the header fields that the orders determine. The id, number and state are those of a new document. */
function createHeaderOfNewSale(
  orders: readonly SourceRef[],
  { customer, merchant, warehouse, plan }: MergedOrders,
  warehouseFields: WarehouseFields,
): Partial<VoucherHeader> {
  return {
    id: '',
    no: '',
    state: 'NOAUDIT',
    // a saved sale has its order in these two fields; a new one has its orders in `purchaseVoucherIds`
    purchaseOrderId: '',
    purchaseOrderNo: '',
    customerId: customer.id,
    customerName: customer.name,
    customerNo: customer.no,
    merchantId: merchant.id,
    merchantName: merchant.name,
    merchantNo: merchant.no,
    ...warehouseFields,
    warehouseNo: warehouse.no,
    planId: plan?.id ?? '',
    planName: plan?.name ?? '',
    purchaseVoucherIds: orders.map(({ id }) => String(id)),
    purchaseVoucherNos: orders.map(({ no }) => no),
  }
}
