import { byContent, bySuccess, ifAllowed, read } from '@/common/http'
import { isId } from '@/common/ids'
import type { DocumentRow, GoodsLine, Place, VoucherHeader } from '@/common/voucher'
import { readWarehouse } from '@/documents/goods/warehouses'
import { DELIVERED, exactPrice } from '@/rules/amounts'
import type { SupplierRow } from '@/select-model'
import type { Change } from './document-edit'
import { type SupplierTerms, takeSupplier } from './header-rows'
import { readSource, sourceOf, sourcesText } from './source-documents'

type Source = Pick<VoucherHeader, 'merchantId' | 'merchantName' | 'centreId' | 'centreName' | 'batchOutWay'> &
  Pick<VoucherHeader, 'supplierId' | 'supplierName' | 'supplierNo' | keyof Place>

/**
 * Returns how the source document's supplier changes the new document: supplier, payment date and price setting. If the user may not read
 * the supplier's record, they choose payment date and price setting themselves. Returns undefined if the server doesn't respond.
 */
async function sourceSupplier(source: Source, terms: SupplierTerms): Promise<Change | undefined> {
  const { supplierId = '', supplierName, supplierNo = '' } = source
  const found = await read<{ formData?: SupplierRow }>(`base/suppliers/${supplierId}/update`, {}, ifAllowed, {})
  if (!found) return undefined
  if (found.formData) return takeSupplier(found.formData, terms)
  const due = terms.pays !== 'never' && { paymentTime: '' }
  return { header: { supplierId, supplierName, supplierNo, ...due }, settings: { supPriceSetting: '' } }
}

/**
 * Combines the changes that every source document causes: organisations, warehouse, supplier and lines. Returns undefined if one of these
 * couldn't be loaded.
 */
async function brought(
  source: Source,
  terms: SupplierTerms,
  goods: Promise<readonly GoodsLine[] | undefined>,
  names: Partial<VoucherHeader>,
): Promise<Change | undefined> {
  const [supplier, warehouse, lines] = await Promise.all([sourceSupplier(source, terms), readWarehouse(source), goods])
  if (!supplier || !warehouse || !lines) return undefined
  const { merchantId, merchantName, centreId, centreName } = source
  const centre = isId(centreId) && { centreId, centreName }
  const header = { merchantId, merchantName, ...centre, ...warehouse, ...supplier.header, ...names }
  return { header, settings: supplier.settings, lines }
}

/**
 * Replaces a line's rounded prices with the exact ones from its amounts. If only a part of the quantity arrives or is returned, it still
 * costs its share of the source document's amount.
 */
const atExactPrice = (line: GoodsLine): GoodsLine => ({
  ...line,
  price: exactPrice(line),
  deliveryPrice: exactPrice(line, DELIVERED),
})

/**
 * Returns how choosing a supplier's orders changes a receipt: its header, and the ordered products as lines. They start with a quantity of
 * 0, because nothing has arrived yet. `expected` adds line fields that only one feature needs.
 */
export function fromOrders(
  orders: readonly [DocumentRow, ...DocumentRow[]],
  terms: SupplierTerms,
  expected: (line: GoodsLine) => Partial<GoodsLine>,
): Promise<Change | undefined> {
  const [first] = orders
  const { supplierId, merchantId: orgId, warehouseId } = first
  const query = { supplierId, orgId, warehouseId, orderIds: orders.map(order => order.id).join(',') }
  const lines = read<GoodsLine[]>('voucher/purchaseVouchers/getPurchaseDetailByIds', query, byContent).then(ordered =>
    ordered?.map(told => {
      const line = atExactPrice(told)
      const none = { purchaseCount: line.count, count: 0, totalCount: 0, amount: 0, salePrice2: line.salePrice }
      return { ...line, ...none, ...expected(line) }
    }),
  )
  return brought(first as Source, terms, lines, { orderInfos: sourcesText(orders), orderId: '', orderNo: '' })
}

/** Returns a list with the receipt whose products go back to the supplier, or an empty list. */
export const receiptOf = ({ storeInVoucherId, storeInVoucherNo }: VoucherHeader) =>
  sourceOf(storeInVoucherId, storeInVoucherNo)

/**
 * Returns how choosing a receipt changes a return to the supplier: its header, and the received products as lines. `received` adds line
 * fields that only one feature needs.
 */
export async function fromReceipt(
  { id, no }: DocumentRow,
  voucherType: string,
  terms: SupplierTerms,
  received: (line: GoodsLine) => Partial<GoodsLine>,
): Promise<Change | undefined> {
  const receipt = await readSource(id, { voucherType }, bySuccess)
  if (!receipt) return undefined
  const lines = receipt.lines.map(atExactPrice).map(line => ({ ...line, ...received(line) }))
  const names = { storeInVoucherId: id, storeInVoucherNo: no }
  return brought(receipt.header, terms, Promise.resolve(lines), names)
}
