import { loadContentOrShowError, showFailureAndTreatAsEmpty, successByContent, successByFlag } from '@/common/http'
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

/**
 * Returns the supplier, payment date and price setting for the new document. If the user may not see the supplier's record, the payment
 * date and the price setting are left empty for them to fill in. The result is undefined if there is no response.
 */
async function loadSourceDocumentSupplier(source: Source, terms: SupplierTerms): Promise<DocumentChange | undefined> {
  const { supplierId = '', supplierName, supplierNo = '' } = source

  // if the server refuses the request, the content is this empty object
  const contentIfRefused: { formData?: SupplierRow } = {}
  const address = `base/suppliers/${supplierId}/update`
  const content = await loadContentOrShowError(address, {}, showFailureAndTreatAsEmpty, contentIfRefused)
  if (!content) return undefined
  if (content.formData) return getDocumentChangeForSupplier(content.formData, terms)

  // without `formData`, the user may not see the supplier's record
  const header: Partial<VoucherHeader> = { supplierId, supplierName, supplierNo }
  if (terms.paymentRule !== 'never') header.paymentTime = ''
  return { header, settings: { supPriceSetting: '' } }
}

/**
 * Returns everything that a new document takes over from a source document: organisations, warehouse, supplier and lines. Returns undefined
 * if one of these couldn't be loaded.
 */
async function loadContentFromSourceDocument(
  source: Source,
  terms: SupplierTerms,
  pendingLines: Promise<readonly GoodsLine[] | undefined>,
  sourceFields: Partial<VoucherHeader>,
): Promise<DocumentChange | undefined> {
  const [supplier, warehouse, lines] = await Promise.all([
    loadSourceDocumentSupplier(source, terms),
    loadWarehouse(source),
    pendingLines,
  ])
  if (!supplier || !warehouse || !lines) return undefined

  const { merchantId, merchantName, centreId, centreName } = source
  const centre = isIdSet(centreId) && { centreId, centreName }
  const header = { merchantId, merchantName, ...centre, ...warehouse, ...supplier.header, ...sourceFields }
  return { header, settings: supplier.settings, lines }
}

/**
 * Replaces a line's rounded prices with exact ones, which are calculated from its amounts. If only a part of the quantity arrives or is
 * returned, this part then costs exactly its share of the source document's amount.
 */
const calculateExactPrices = (line: GoodsLine): GoodsLine => ({
  ...line,
  price: getExactPrice(line),
  deliveryPrice: getExactPrice(line, DELIVERY_AMOUNT_FIELDS),
})

/**
 * Loads what a receipt takes over from a supplier's orders: the header, and one line for each ordered product. The lines start with a
 * quantity of 0, because nothing has arrived yet. `getExtraFields` returns additional fields for a line.
 */
export function loadReceiptContentFromOrders(
  orders: readonly [DocumentRow, ...DocumentRow[]],
  terms: SupplierTerms,
  getExtraFields: (line: GoodsLine) => Partial<GoodsLine>,
): Promise<DocumentChange | undefined> {
  const [first] = orders
  const { supplierId, merchantId: orgId, warehouseId } = first
  const query = { supplierId, orgId, warehouseId, orderIds: orders.map(order => order.id).join(',') }
  const createReceiptLine = (orderLine: GoodsLine): GoodsLine => {
    const line = calculateExactPrices(orderLine)
    const quantities = { purchaseCount: line.count, count: 0, totalCount: 0, amount: 0, salePrice2: line.salePrice }
    return { ...line, ...quantities, ...getExtraFields(line) }
  }
  const lines = loadContentOrShowError<GoodsLine[]>(
    'voucher/purchaseVouchers/getPurchaseDetailByIds',
    query,
    successByContent,
  ).then(orderLines => orderLines?.map(createReceiptLine))

  return loadContentFromSourceDocument(first as Source, terms, lines, {
    orderInfos: stringifySourceDocuments(orders),
    orderId: '',
    orderNo: '',
  })
}

/** Returns a list with the receipt whose products are returned to the supplier. The list is empty if the user hasn't chosen a receipt. */
export const getSourceReceipts = ({ storeInVoucherId, storeInVoucherNo }: VoucherHeader) =>
  createSourceDocumentList(storeInVoucherId, storeInVoucherNo)

/**
 * Loads what a return to the supplier takes over from a receipt: the header, and one line for each received product. `getExtraFields`
 * returns additional fields for a line.
 */
export async function loadReturnContentFromReceipt(
  { id, no }: DocumentRow,
  voucherType: string,
  terms: SupplierTerms,
  getExtraFields: (line: GoodsLine) => Partial<GoodsLine>,
): Promise<DocumentChange | undefined> {
  const receipt = await loadSourceDocument(id, { voucherType }, successByFlag)
  if (!receipt) return undefined

  const lines = receipt.lines.map(calculateExactPrices).map(line => ({ ...line, ...getExtraFields(line) }))
  const sourceFields = { storeInVoucherId: id, storeInVoucherNo: no }
  return loadContentFromSourceDocument(receipt.header, terms, Promise.resolve(lines), sourceFields)
}
