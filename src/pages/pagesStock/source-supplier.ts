import type { VoucherHeader } from '@/common/voucher'
import type { Change } from '@/documents/editor/document-edit'
import { takeSupplier } from '@/documents/editor/header-rows'
import { readSupplier } from '@/documents/editor/source-documents'

/**
 * The supplier of the document that a new one is made from, with his terms. To a user who may not read his record, the
 * document names him; pay date and price basis are then the user's to choose.
 */
export async function sourceSupplier({
  supplierId,
  supplierName,
  supplierNo = '',
}: Pick<VoucherHeader, 'supplierId' | 'supplierName' | 'supplierNo'>): Promise<Change> {
  const record = await readSupplier(supplierId)
  if (record) return takeSupplier(record, { pays: 'nextMonth' })
  return {
    header: { supplierId, supplierName, supplierNo, paymentTime: '' },
    settings: { supPriceSetting: '' },
  }
}
