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
 * The supplier of the document that a new one is made from, with his terms. To a user who may not read his record, the
 * document names him; pay date and price basis are then the user's to choose. Nothing comes where nobody has answered.
 */
async function sourceSupplier(source: Source, terms: SupplierTerms): Promise<Change | undefined> {
  const { supplierId = '', supplierName, supplierNo = '' } = source
  const found = await read<{ formData?: SupplierRow }>(`base/suppliers/${supplierId}/update`, {}, ifAllowed, {})
  if (!found) return undefined
  if (found.formData) return takeSupplier(found.formData, terms)
  const due = terms.pays !== 'never' && { paymentTime: '' }
  return { header: { supplierId, supplierName, supplierNo, ...due }, settings: { supPriceSetting: '' } }
}

/** What every such document brings: who deals with whom, where the goods lie, and the goods. Nothing unless all of it came. */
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

/** Whatever comes of it, or goes back, costs what that document says. */
const atExactPrice = (line: GoodsLine): GoodsLine => ({
  ...line,
  price: exactPrice(line),
  deliveryPrice: exactPrice(line, DELIVERED),
})

/** The goods of a supplier's orders, before anything of them has arrived; `expected` adds what a family needs of a line. */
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

/** The receipt whose goods go back. */
export const receiptOf = ({ storeInVoucherId, storeInVoucherNo }: VoucherHeader) =>
  sourceOf(storeInVoucherId, storeInVoucherNo)

/** The goods of a receipt, to be returned; `received` adds what a family needs of a line. */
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
