import { loadResponseContent, successByContent } from '@/common/http'
import { isSameId } from '@/common/ids'
import type { GoodsLine, VoucherHeader } from '@/common/voucher'
import { createSourceDocumentsRow, type SourceRef } from '@/documents/editor/source-documents'
import { loadWarehouse } from '@/documents/goods/warehouses'
import { toastFailure } from '@/platform/overlay'
import { getAmountOfLoadedLine } from '@/rules/amounts'
import { removeLocationAndBatch } from '@/rules/locations'
import type { NamedRow } from '@/select-model'
import { chooseUnusedSourceDocuments } from '../sources'
import { getSalesmanFields, WholesaleEdit } from '../wholesale-edit'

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

/** The server's response for the chosen orders: their merged lines in `content`, and the customer to whom all of them belong. */
interface MergedOrders {
  content?: GoodsLine[]
  customer?: NumberedRow
  merchant?: NumberedRow
  warehouse?: NumberedRow
  plan?: NumberedRow
}

const getChosenOrders = ({ purchaseVoucherIds, purchaseVoucherNos }: VoucherHeader): SourceRef[] =>
  (purchaseVoucherIds ?? []).map((id, index) => ({ id, no: purchaseVoucherNos?.[index] ?? '' }))

/**
 * The header row for the orders from which a sale is created. The sale keeps the prices of the orders. If the sale was saved before,
 * choosing other orders starts a new sale.
 */
export const wholesaleOrdersRow = createSourceDocumentsRow({
  label: '订货单',
  field: 'purchaseVoucherIds',
  getSources: getChosenOrders,
  isEnabled: ({ form }) => !form.id || Boolean(form.purchaseOrderId || form.purchaseVoucherIds?.length),
  chooseSourceDocuments: ({ form }) =>
    chooseUnusedSourceDocuments(form, 'SL_WHOLESALE_PURCHASE', { many: true, chosen: getChosenOrders(form) }),
  async loadContentFromSourceDocuments(orders, page) {
    const { warehouseId, merchantId, customerId } = page.form
    const query = { orderIds: orders.map(({ id }) => id).join(','), warehouseId, merchantId }
    const path = 'voucher/wholesaleVouchers/getPurchaseDetailByIds'
    const mergedOrders = await loadResponseContent<MergedOrders>(path, query, successByContent)
    if (!mergedOrders) return undefined
    const { content: lines, customer, merchant, warehouse, plan } = mergedOrders
    if (!lines || !customer || !merchant || !warehouse) {
      toastFailure('查询失败')
      return undefined
    }

    const warehouseFields = await loadWarehouse({
      merchantId: merchant.id,
      warehouseId: warehouse.id,
      warehouseName: warehouse.name,
    })
    // if the orders belong to a different customer, load that customer's price plan, which also names the salesman
    const isNewCustomer = !isSameId(customer.id, customerId) && page instanceof WholesaleEdit
    const newCustomerPlan = isNewCustomer ? await page.loadPricePlan(customer.id) : undefined
    const isPlanMissing = isNewCustomer && !newCustomerPlan
    if (isPlanMissing || !warehouseFields) return undefined

    // Locations and batches are only valid in the warehouse for which a product was ordered. The merged lines don't contain that warehouse,
    // so keep their locations and batches only if all orders are for the sale's warehouse.
    const isSameWarehouse = orders.every(order => isSameId(order.warehouseId, warehouse.id))
    return {
      header: {
        ...(newCustomerPlan && getSalesmanFields(newCustomerPlan)),
        id: '',
        no: '',
        state: 'NOAUDIT',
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
      },
      lines: lines.map(line => ({
        ...(isSameWarehouse ? line : removeLocationAndBatch(line)),
        amount: getAmountOfLoadedLine(line),
        purchaseCount: line.count,
      })),
    }
  },
})
