import { emptyIfForbidden, loadContent, successByContent, successByFlag } from '@/common/http'
import { isIdSet } from '@/common/ids'
import type { DocumentRow, GoodsLine, VoucherHeader, WarehouseFields } from '@/common/voucher'
import { loadWarehouse } from '@/documents/goods/warehouses'
import { DELIVERY_AMOUNT_FIELDS, getExactPrice } from '@/rules/amounts'
import type { SupplierRow } from '@/select-model'
import type { DocumentChange } from './document-edit'
import { createSupplierChange, type SupplierTerms } from './header-rows'
import { createSourceList, readSource, stringifySources } from './source-documents'

type Source = Pick<VoucherHeader, 'merchantId' | 'merchantName' | 'centreId' | 'centreName' | 'batchOutWay'> &
  Pick<VoucherHeader, 'supplierId' | 'supplierName' | 'supplierNo' | keyof WarehouseFields>

/**
 * Returns how the source document's supplier changes the new document: supplier, payment date and price setting. If the user may not read
 * the supplier's record, they choose payment date and price setting themselves. Returns undefined if the server doesn't respond.
 */
async function loadSupplierChange(source: Source, terms: SupplierTerms): Promise<DocumentChange | undefined> {
  const { supplierId = '', supplierName, supplierNo = '' } = source
  const found = await loadContent<{ formData?: SupplierRow }>(
    `base/suppliers/${supplierId}/update`,
    {},
    emptyIfForbidden,
    {},
  )
  if (!found) return undefined
  if (found.formData) return createSupplierChange(found.formData, terms)
  const due = terms.paymentRule !== 'never' && { paymentTime: '' }
  return { header: { supplierId, supplierName, supplierNo, ...due }, settings: { supPriceSetting: '' } }
}

/**
 * Combines the changes that every source document causes: organisations, warehouse, supplier and lines. Returns undefined if one of these
 * couldn't be loaded.
 */
async function combineSourceChanges(
  source: Source,
  terms: SupplierTerms,
  goods: Promise<readonly GoodsLine[] | undefined>,
  names: Partial<VoucherHeader>,
): Promise<DocumentChange | undefined> {
  const [supplier, warehouse, lines] = await Promise.all([
    loadSupplierChange(source, terms),
    loadWarehouse(source),
    goods,
  ])
  if (!supplier || !warehouse || !lines) return undefined
  const { merchantId, merchantName, centreId, centreName } = source
  const centre = isIdSet(centreId) && { centreId, centreName }
  const header = { merchantId, merchantName, ...centre, ...warehouse, ...supplier.header, ...names }
  return { header, settings: supplier.settings, lines }
}

/**
 * Replaces a line's rounded prices with the exact ones from its amounts. If only a part of the quantity arrives or is returned, it still
 * costs its share of the source document's amount.
 */
const restoreExactPrices = (line: GoodsLine): GoodsLine => ({
  ...line,
  price: getExactPrice(line),
  deliveryPrice: getExactPrice(line, DELIVERY_AMOUNT_FIELDS),
})

/**
 * Returns how choosing a supplier's orders changes a receipt: its header, and the ordered products as lines. They start with a quantity of
 * 0, because nothing has arrived yet. `expected` adds line fields that only one feature needs.
 */
export function createChangeFromOrders(
  orders: readonly [DocumentRow, ...DocumentRow[]],
  terms: SupplierTerms,
  expected: (line: GoodsLine) => Partial<GoodsLine>,
): Promise<DocumentChange | undefined> {
  const [first] = orders
  const { supplierId, merchantId: orgId, warehouseId } = first
  const query = { supplierId, orgId, warehouseId, orderIds: orders.map(order => order.id).join(',') }
  const lines = loadContent<GoodsLine[]>(
    'voucher/purchaseVouchers/getPurchaseDetailByIds',
    query,
    successByContent,
  ).then(ordered =>
    ordered?.map(told => {
      const line = restoreExactPrices(told)
      const none = { purchaseCount: line.count, count: 0, totalCount: 0, amount: 0, salePrice2: line.salePrice }
      return { ...line, ...none, ...expected(line) }
    }),
  )
  return combineSourceChanges(first as Source, terms, lines, {
    orderInfos: stringifySources(orders),
    orderId: '',
    orderNo: '',
  })
}

/** Returns a list with the receipt whose products go back to the supplier, or an empty list. */
export const getReturnedReceipts = ({ storeInVoucherId, storeInVoucherNo }: VoucherHeader) =>
  createSourceList(storeInVoucherId, storeInVoucherNo)

/**
 * Returns how choosing a receipt changes a return to the supplier: its header, and the received products as lines. `received` adds line
 * fields that only one feature needs.
 */
export async function createChangeFromReceipt(
  { id, no }: DocumentRow,
  voucherType: string,
  terms: SupplierTerms,
  received: (line: GoodsLine) => Partial<GoodsLine>,
): Promise<DocumentChange | undefined> {
  const receipt = await readSource(id, { voucherType }, successByFlag)
  if (!receipt) return undefined
  const lines = receipt.lines.map(restoreExactPrices).map(line => ({ ...line, ...received(line) }))
  const names = { storeInVoucherId: id, storeInVoucherNo: no }
  return combineSourceChanges(receipt.header, terms, Promise.resolve(lines), names)
}
