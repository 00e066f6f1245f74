import { money } from '@/common/number-format'
import { LAST_WEEK, NO_DATE_RANGE } from '@/common/time-preset'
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

/** Lets the user choose from the approved, unused source documents of the header's organisation and customer. */
export function chooseUnusedSourceDocuments(
  { merchantId, customerId }: VoucherHeader,
  voucherType: string,
  options: { allowsMultiple?: boolean; closesOnTap?: boolean; chosen?: readonly SourceRef[] },
): Promise<DocumentRow[] | undefined> {
  const hasEarlierChoice = Boolean(options.chosen?.length)
  return openDialog(SelectDocuments, {
    ...options,
    voucherType,
    query: { merchantId, customerId, state: 'AUDIT', hasUsed: UNUSED },
    pageParameters: { page: 'pageNum', size: 'pageSize' },
    rows: cardRows,
    // all users may see the amounts
    priceKind: null,
    // users can search by date and by document number
    ...orderSearch('showTime,showInput'),
    // find the chosen documents even if they are older than a week, and untick those that another document has used
    initialDateRange: hasEarlierChoice ? NO_DATE_RANGE : LAST_WEEK,
    listsAllChoices: hasEarlierChoice,
  })
}
