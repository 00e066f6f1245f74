import { judgeBySuccessField, loadContentIfAllowed, loadContentOrShowError, treatContentAsSuccess } from '@/common/http'
import { isIdSet } from '@/common/ids'
import type { DocumentRow, GoodsLine, VoucherHeader, WarehouseFields } from '@/common/voucher'
import { loadWarehouse } from '@/documents/goods/warehouses'
import { DELIVERY_AMOUNT_FIELDS, getExactPrice } from '@/rules/amounts'
import type { SupplierRow } from '@/select-model'
import type { DocumentChange } from './document-edit'
import { getDocumentChangeForSupplier, type SupplierTerms } from './header-rows'
import { createSourceDocumentList, loadSourceDocument, stringifySourceDocuments } from './source-documents'

type Source = Pick<VoucherHeader, 'merchantId' | 'merchantName' | 'centreId' | 'centreName' | 'batchOutWay'> &
  Pick<VoucherHeader, 'supplierId' | 'supplierName' | 'supplierNo' | keyof WarehouseFields>

/** Returns the supplier, payment date and price setting for the new document, or undefined if there is no response. */
async function loadSupplierChange(source: Source, terms: SupplierTerms): Promise<DocumentChange | undefined> {
  const { supplierId = '' } = source
  const address = `base/suppliers/${supplierId}/update`
  const content = await loadContentIfAllowed<{ formData?: SupplierRow }>(address, {})
  if (!content) return undefined

  // without permission for the supplier's record, the content is empty
  const supplier = content.formData
  if (!supplier) return createChangeForUnreadableSupplier(source, terms)
  return getDocumentChangeForSupplier(supplier, terms)
}

/** Returns the supplier, but empties the payment date and the price setting, so that the user fills them in. */
function createChangeForUnreadableSupplier(source: Source, { paymentRule }: SupplierTerms): DocumentChange {
  const { supplierId = '', supplierName, supplierNo = '' } = source
  const header: Partial<VoucherHeader> = { supplierId, supplierName, supplierNo }
  if (paymentRule !== 'never') header.paymentTime = ''
  return { header, settings: { supPriceSetting: '' } }
}

/** Returns organisations, warehouse, supplier and the supplier's settings for a new document, or undefined if loading fails. */
async function loadHeaderChange(source: Source, terms: SupplierTerms): Promise<DocumentChange | undefined> {
  const [supplierChange, warehouseFields] = await Promise.all([
    loadSupplierChange(source, terms),
    loadWarehouse(source),
  ])
  if (!supplierChange || !warehouseFields) return undefined

  const { merchantId, merchantName, centreId, centreName } = source
  const centreFields = isIdSet(centreId) && { centreId, centreName }
  const header = { merchantId, merchantName, ...centreFields, ...warehouseFields, ...supplierChange.header }
  return { header, settings: supplierChange.settings }
}

/**
 * Replaces a line's rounded prices with exact ones. If 480 pieces cost 3700.00, the price 7.7083 becomes 7.70833333, so that 240 of them
 * cost 1850.00, and not 1849.99.
 */
const calculateExactPrices = (line: GoodsLine): GoodsLine => ({
  ...line,
  price: getExactPrice(line),
  deliveryPrice: getExactPrice(line, DELIVERY_AMOUNT_FIELDS),
})

/** Returns the receipt's line for an ordered product, of which nothing has arrived yet. */
const createReceiptLine = (line: GoodsLine) => ({
  ...line,
  purchaseCount: line.count,
  count: 0,
  totalCount: 0,
  amount: 0,
  // the new retail price starts out as the current one
  salePrice2: line.salePrice,
})

/** Loads the header of a receipt from a supplier's orders, and one line for each ordered product. */
export async function loadReceiptContentFromOrders(
  orders: readonly [DocumentRow, ...DocumentRow[]],
  terms: SupplierTerms,
  getExtraFields: (line: GoodsLine) => Partial<GoodsLine>,
): Promise<DocumentChange | undefined> {
  const [orderLines, headerChange] = await Promise.all([
    loadOrderLines(orders),
    // all orders have the same supplier, organisation and warehouse
    loadHeaderChange(orders[0] as Source, terms),
  ])
  if (!orderLines || !headerChange) return undefined

  const lines = orderLines
    .map(calculateExactPrices)
    .map(line => ({ ...createReceiptLine(line), ...getExtraFields(line) }))
  // `orderId` and `orderNo` only have room for one order, so empty them
  const sourceFields = { orderInfos: stringifySourceDocuments(orders), orderId: '', orderNo: '' }
  return { ...headerChange, header: { ...headerChange.header, ...sourceFields }, lines }
}

/** Loads the lines of all these orders. */
function loadOrderLines(orders: readonly [DocumentRow, ...DocumentRow[]]): Promise<GoodsLine[] | undefined> {
  const { supplierId, merchantId: orgId, warehouseId } = orders[0]
  const query = { supplierId, orgId, warehouseId, orderIds: orders.map(order => order.id).join(',') }
  return loadContentOrShowError('voucher/purchaseVouchers/getPurchaseDetailByIds', query, {
    successRule: treatContentAsSuccess,
  })
}

/** Returns a list with the receipt whose products are returned to the supplier. The list is empty if the user hasn't chosen a receipt. */
export const getSourceReceipts = ({ storeInVoucherId, storeInVoucherNo }: VoucherHeader) =>
  createSourceDocumentList(storeInVoucherId, storeInVoucherNo)

/** Loads the header of a return to the supplier from a receipt, and one line for each received product. */
export async function loadReturnContentFromReceipt(
  { id, no }: DocumentRow,
  voucherType: string,
  terms: SupplierTerms,
  getExtraFields: (line: GoodsLine) => Partial<GoodsLine>,
): Promise<DocumentChange | undefined> {
  const receipt = await loadSourceDocument(id, { voucherType }, judgeBySuccessField)
  if (!receipt) return undefined

  const headerChange = await loadHeaderChange(receipt.header, terms)
  if (!headerChange) return undefined

  const lines = receipt.lines.map(calculateExactPrices).map(line => ({ ...line, ...getExtraFields(line) }))
  const sourceFields = { storeInVoucherId: id, storeInVoucherNo: no }
  return { ...headerChange, header: { ...headerChange.header, ...sourceFields }, lines }
}
