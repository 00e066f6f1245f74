import { add } from '@/common/calculate'
import { countFormat, formatAmount } from '@/common/number-format'
import type { DocumentRow } from '@/common/voucher'
import { createAmountTotal, type ListKind } from '@/documents/list/list-kind'
import { createTextCardRow, type DocumentCardRow } from '@/lists/card-rows'
import type { SearchField } from '@/lists/search-form'
import { openDialog } from '@/platform/dialogs'
import { SelectClientele } from '@/select-model'
import { createDocumentNumberField, createOrganisationField, createWarehouseField } from '@/select-model/search-fields'

const customerField: SearchField = {
  textKey: 'customerName',
  idKey: 'customerId',
  placeholder: '请选择大客户',
  icon: 'iconkehu2',
  isHiddenWhenCollapsed: true,
  async openPicker() {
    const row = await openDialog(SelectClientele, {})
    return row && { id: row.id, text: row.name }
  },
}

const getCountIncludingGifts = (row: DocumentRow) => add(row.count, row.giftCount)

const quantityAmountRow: DocumentCardRow = {
  label: '数量金额',
  text: (row, kind) => `${countFormat(getCountIncludingGifts(row))} / ${formatAmount(row.amount, kind)}`,
  isBold: true,
}
const settlementRow: DocumentCardRow = {
  label: '结算状态',
  getStatusLabels: ({ hasSale: isSettled }) => [
    isSettled ? { text: '已结清', tone: 'good' } : { text: '未结清', tone: 'faint' },
  ],
}

interface WholesaleListTexts {
  title: string
  voucherType: string
  /** The word for the document in labels: "销售" (sale), "退货" (return) or "订货" (order). */
  documentWord: string
  organisationPlaceholder?: string
  warehousePlaceholder?: string
  totalLabels?: { count: string; amount: string }
}

/** Creates the list of wholesale orders, sales or returns. All users can see the prices in it. */
export const createWholesaleListDefinition = ({
  title,
  voucherType,
  documentWord: word,
  organisationPlaceholder = '请选择机构',
  warehousePlaceholder = '请选择仓库',
  totalLabels = { count: '数量合计', amount: '金额合计' },
}: WholesaleListTexts): ListKind => ({
  title,
  voucherType,
  priceKind: null,
  fields: [
    createDocumentNumberField('keyword'),
    createOrganisationField('批发机构', { placeholder: organisationPlaceholder }),
    createWarehouseField('仓库', { placeholder: warehousePlaceholder }),
    customerField,
  ],
  rows: [
    createTextCardRow(`${word}仓库`, 'warehouseName'),
    createTextCardRow('客户', 'customerName'),
    quantityAmountRow,
    createTextCardRow(`${word}日期`, 'orderTime'),
    settlementRow,
  ],
  totals: [
    { label: totalLabels.count, key: 'count', getRowValue: getCountIncludingGifts, format: countFormat },
    createAmountTotal(totalLabels.amount),
  ],
})
