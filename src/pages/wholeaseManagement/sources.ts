import { money } from '@/common/number-format'
import { NO_DATE_RANGE } from '@/common/time-preset'
import type { DocumentRow, VoucherHeader } from '@/common/voucher'
import type { SourceRef } from '@/documents/editor/source-documents'
import { createTextCardRow, type DocumentCardRow } from '@/lists/card-rows'
import { openDialog } from '@/platform/dialogs'
import { SelectDocuments } from '@/select-model'
import { orderSearch } from '@/select-model/search-fields'

const rows: readonly DocumentCardRow[] = [
  createTextCardRow('客户', 'customerName'),
  { label: '单据数量', text: row => money(row.totalCount) },
  { label: '单据金额', text: row => money(row.amount) },
  { label: '制单', text: ({ operatorName, operatorTime }) => `${operatorName ?? ''}( ${operatorTime ?? ''} )` },
]

/** The value of `hasUsed` with which the server returns only unused documents. */
const UNUSED = 2

/** Lets the user choose from the approved, unused source documents of the header's organisation and customer. */
export function chooseUnusedSourceDocuments(
  { merchantId, customerId }: VoucherHeader,
  voucherType: string,
  options: { allowsMultiple?: boolean; closesOnTap?: boolean; chosen?: readonly SourceRef[] },
): Promise<DocumentRow[] | undefined> {
  const hasEarlierChoice = Boolean(options.chosen?.length)
  return openDialog(SelectDocuments, {
    voucherType,
    priceKind: null,
    query: { merchantId, customerId, state: 'AUDIT', hasUsed: UNUSED },
    pageParameters: { page: 'pageNum', size: 'pageSize' },
    // only search by date and by document number
    ...orderSearch('showTime,showInput'),
    // the picker deselects documents that it doesn't find, so search all dates for those that are already chosen
    ...(hasEarlierChoice && { initialDateRange: NO_DATE_RANGE, listsAllChoices: true }),
    rows,
    ...options,
  })
}
