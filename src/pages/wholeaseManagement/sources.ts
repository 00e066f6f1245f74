import { money } from '@/common/number-format'
import { NO_DATE_RANGE } from '@/common/time-preset'
import type { DocumentRow, VoucherHeader } from '@/common/voucher'
import type { SourceRef } from '@/documents/editor/source-documents'
import { createTextCardRow, type DocumentCardRow } from '@/lists/card-rows'
import { openDialog } from '@/platform/dialogs'
import { SelectDocuments } from '@/select-model'
import { orderSearch } from '@/select-model/search-fields'

/** The lines on each document's card in the picker. */
const cardRows: readonly DocumentCardRow[] = [
  createTextCardRow('客户', 'customerName'),
  { label: '单据数量', text: row => money(row.totalCount) },
  { label: '单据金额', text: row => money(row.amount) },
  { label: '制单', text: ({ operatorName, operatorTime }) => `${operatorName ?? ''}( ${operatorTime ?? ''} )` },
]

/** The value of `hasUsed` with which the server returns only unused documents. */
const UNUSED = 2

/**
 * If some documents are chosen already, the picker opens with the documents of all dates, and not only the latest ones. It unticks those
 * that it doesn't find, because another document has used them.
 */
const optionsToFindEarlierChoice = { initialDateRange: NO_DATE_RANGE, listsAllChoices: true }

/** Lets the user choose from the approved, unused source documents of the header's organisation and customer. */
export function chooseUnusedSourceDocuments(
  { merchantId, customerId }: VoucherHeader,
  voucherType: string,
  options: { allowsMultiple?: boolean; closesOnTap?: boolean; chosen?: readonly SourceRef[] },
): Promise<DocumentRow[] | undefined> {
  const hasEarlierChoice = Boolean(options.chosen?.length)
  return openDialog(SelectDocuments, {
    voucherType,
    query: { merchantId, customerId, state: 'AUDIT', hasUsed: UNUSED },
    pageParameters: { page: 'pageNum', size: 'pageSize' },
    rows: cardRows,
    // all users may see the amounts
    priceKind: null,
    // users can search by date and by document number
    ...orderSearch('showTime,showInput'),
    ...(hasEarlierChoice && optionsToFindEarlierChoice),
    ...options,
  })
}
