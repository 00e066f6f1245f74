import type { RequestData } from '@/common/http'
import { countFormat } from '@/common/number-format'
import type { DocumentRow } from '@/common/voucher'
import { approvedState, type ListKind, unapprovedState } from '@/documents/list/list-kind'
import { createTextCardRow, type DocumentCardRow } from '@/lists/card-rows'
import { requestPage } from '@/lists/paged-list'
import type { SearchField } from '@/lists/search-form'
import { createDocumentNumberField, createOrganisationField } from '@/select-model/search-fields'

interface TagListOptions {
  /** Search fields that only this kind of document has. */
  fields: readonly SearchField[]
  /** Returns the query parameters for these fields. */
  getExtraQuery: (query: RequestData) => RequestData
  rows?: readonly DocumentCardRow[]
}

/** Creates the list for a kind of price tag document. */
export const createTagList = (
  documentKind: { title: string; voucherType: string; titlePlaceholder: string },
  { fields, getExtraQuery, rows = [] }: TagListOptions,
): ListKind => ({
  ...documentKind,
  priceKind: null,
  fields: [
    createDocumentNumberField('keyword'),
    { textKey: 'title', placeholder: documentKind.titlePlaceholder, icon: 'icondingdan', isHiddenWhenCollapsed: true },
    createOrganisationField('机构'),
    ...fields,
  ],
  states: [unapprovedState, approvedState],
  rows: [
    createTextCardRow('单据摘要', 'title'),
    createTextCardRow('组织机构', 'merchantName'),
    ...rows,
    { label: '商品数量', text: row => countFormat(row.detailCount) },
  ],
  totals: [{ label: '商品数量合计', key: 'detailCount', format: countFormat }],
  fetchPage: (page, size, query) => fetchTagDocuments(page, size, query, getExtraQuery(query)),
})

/** Fetches a page of price tag documents. The search parameters have other names than in the usual lists. */
function fetchTagDocuments(page: number, size: number, query: RequestData, extraQuery: RequestData) {
  const { voucherType, timeType, keyword, title, orgId, state, startTime, endTime } = query
  return requestPage<DocumentRow>('voucher/vouchers', {
    'page.pn': page,
    'page.size': size,
    voucherType,
    timeType,
    'search.no_like': keyword,
    'search.title_like': title,
    'search.merchant_id_eq': orgId,
    'search.state_eq': state,
    ...extraQuery,
    'search.operator_time_gte': startTime,
    'search.operator_time_lte': endTime,
  })
}
