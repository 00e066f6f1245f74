import { formatAmount, money } from '@/common/number-format'
import type { VoucherHeader } from '@/common/voucher'
import { createOrganisationSearchFields, type SourceRef } from '@/documents/editor/source-documents'
import { createTextCardRow, type DocumentCardRow } from '@/lists/card-rows'
import { openDialog } from '@/platform/dialogs'
import { parseJson } from '@/platform/storage'
import { SelectDocuments } from '@/select-model'
import { createDocumentNumberField } from '@/select-model/search-fields'

/** Returns the purchase tasks of an acceptance from the JSON string in its header. */
export function parsePurchaseTasks(text: unknown): SourceRef[] {
  const tasks = parseJson<SourceRef[]>(text)
  return Array.isArray(tasks) ? tasks.filter(task => task?.no) : []
}

const taskCardRows: readonly DocumentCardRow[] = [
  createTextCardRow('组织机构', 'merchantName'),
  createTextCardRow('仓库', 'warehouseName'),
  { label: '单据数量', text: ({ count }) => money(count) },
  { label: '单据金额', text: ({ amount }, kind) => formatAmount(amount, kind) },
  { label: '制单', text: ({ operatorName = '', operatorTime = '' }) => `${operatorName}( ${operatorTime} )` },
]

/** Lets the user choose purchase tasks. All of them must belong to the same warehouse. */
export function choosePurchaseTasks(header: VoucherHeader, chosen: readonly SourceRef[]) {
  const { merchantId, warehouseId, locationManage } = header
  const warehouseSearch = createOrganisationSearchFields(header, {
    labelPrefix: '订货',
    parameterPrefix: 'merchant',
    isWarehouseFixed: true,
  })
  // the tasks in `chosen` have the organisation and warehouse of the header, but `chosen` only contains their ids and numbers
  const headerValues = { ...warehouseSearch.values, locationManage }
  return openDialog(SelectDocuments, {
    voucherType: 'SL_PURCHASE_TASK',
    priceKind: 'PURCHASE_PRICE',
    // `hasNoUse` leaves out the tasks that an acceptance already uses
    query: { merchantId, warehouseId, state: 'AUDIT', hasNoUse: true },
    fields: [createDocumentNumberField(), ...warehouseSearch.fields],
    values: warehouseSearch.values,
    rows: taskCardRows,
    chosen: chosen.map(task => ({ ...headerValues, ...task })),
    allowsMultiple: true,
    // until the header has a warehouse, the list contains the tasks of all warehouses
    fieldsToMatch: ['merchantId', 'warehouseId'],
    mismatchMessage: '请选择相同机构，仓库的单据',
    emptyMessage: '请选择订货单据',
  })
}
