import type { DocumentRow, GoodsLine, VoucherHeader, VoucherLoadReply } from '@/common/voucher'
import { toast } from '@/platform/overlay'
import type { Change } from './document-edit'
import { type SupplierTerms, takeSupplier } from './header-rows'
import { read, readSupplier, readWarehouse, sourcesText } from './source-documents'
import { flattenEnums } from './voucher-protocol'

/**
 * The supplier of the document that a new one is made from, with his terms. To a user who may not read his record, the
 * document names him; pay date and price basis are then the user's to choose.
 */
async function sourceSupplier(source: VoucherHeader | DocumentRow, terms: SupplierTerms): Promise<Change> {
  const { supplierId, supplierName, supplierNo = '' } = source as VoucherHeader
  const record = await readSupplier(supplierId)
  if (record) return takeSupplier(record, terms)
  return {
    header: { supplierId, supplierName, supplierNo, ...(terms.pays !== 'never' && { paymentTime: '' }) },
    settings: { supPriceSetting: '' },
  }
}

/** What every such document brings: its organisations, warehouse and supplier, and its lines. */
async function brought(
  source: VoucherHeader | DocumentRow,
  awaited: readonly GoodsLine[] | undefined | Promise<readonly GoodsLine[] | undefined>,
  terms: SupplierTerms,
): Promise<Change | undefined> {
  const { merchantId, merchantName, centreId, centreName } = source
  const [supplier, warehouse, lines] = await Promise.all([
    sourceSupplier(source, terms),
    readWarehouse(source),
    awaited,
  ])
  if (!warehouse || !lines) return undefined
  const centre = centreId && { centreId, centreName }
  return {
    header: { merchantId, merchantName, ...centre, ...warehouse, ...supplier.header },
    settings: supplier.settings,
    lines,
  }
}

const also = (change: Change | undefined, header: Partial<VoucherHeader>) =>
  change && { ...change, header: { ...change.header, ...header } }

/** The goods of a supplier's orders, before anything of them has arrived. */
export async function fromOrders(
  orders: readonly [DocumentRow, ...DocumentRow[]],
  terms: SupplierTerms,
  expected: (line: GoodsLine) => Partial<GoodsLine>,
): Promise<Change | undefined> {
  const { supplierId, merchantId: orgId, warehouseId } = orders[0]
  const orderIds = orders.map(order => order.id).join(',')
  const query = { supplierId, orgId, warehouseId, orderIds }
  const ordered = read<GoodsLine[]>('voucher/purchaseVouchers/getPurchaseDetailByIds', query)
  const lines = ordered.then(lines =>
    lines?.map(line => ({
      ...line,
      ...{ purchaseCount: line.count, count: 0, amount: 0, salePrice2: line.salePrice },
      ...expected(line),
    })),
  )
  return also(await brought(orders[0], lines, terms), { orderInfos: sourcesText(orders), orderId: '', orderNo: '' })
}

/** The goods of a receipt, to be returned. */
export async function fromReceipt(
  { id, no }: DocumentRow,
  voucherType: string,
  terms: SupplierTerms,
  received: (line: GoodsLine) => Partial<GoodsLine>,
): Promise<Change | undefined> {
  const source = await read<VoucherLoadReply>(`voucher/vouchers/${id}/update`, { voucherType })
  if (!source) return undefined
  if (!source.voucher || !source.details) {
    toast('查询失败')
    return undefined
  }
  const lines = source.details.map(line => ({ ...line, ...received(line) }))
  return also(await brought(flattenEnums(source.voucher), lines, terms), { storeInVoucherId: id, storeInVoucherNo: no })
}
