import { $calculate } from '@/common/calculate'
import { amountFormat, countFormat } from '@/common/number-format'
import type { DocumentRow } from '@/common/voucher'
import { amountTotal, type ListKind } from '@/documents/list/list-kind'
import { textRow } from '@/lists/card-rows'
import type { SearchField } from '@/lists/search-form'
import { open } from '@/platform/dialogs'
import { SelectClientele } from '@/select-model'
import { documentNumberField, organisationField, warehouseField } from '@/select-model/search-fields'

const customerField: SearchField = {
  key: 'customerName',
  id: 'customerId',
  placeholder: '请选择大客户',
  icon: 'iconkehu2',
  folded: true,
  async openPicker() {
    const row = await open(SelectClientele, {})
    return row && [row.id, row.name]
  },
}

/** Returns the quantity including free products. */
const count = (row: DocumentRow) => $calculate.jia(row.count, row.giftCount)

interface ListTexts {
  title: string
  voucherType: string
  /** The word for the kind of document in labels: "销售", "退货" or "订货". */
  word: string
  organisation?: string
  warehouse?: string
  totals?: readonly [count: string, amount: string]
}

/** Returns the list of wholesale orders, sales or returns. All users can see their prices. */
export const createWholesaleList = ({
  title,
  voucherType,
  word,
  organisation = '请选择机构',
  warehouse = '请选择仓库',
  totals: [countLabel, amountLabel] = ['数量合计', '金额合计'],
}: ListTexts): ListKind => ({
  title,
  voucherType,
  priceKind: null,
  fields: [
    documentNumberField('keyword'),
    organisationField('批发机构', { placeholder: organisation }),
    warehouseField('仓库', { placeholder: warehouse }),
    customerField,
  ],
  rows: [
    textRow(`${word}仓库`, 'warehouseName'),
    textRow('客户', 'customerName'),
    {
      label: '数量金额',
      text: (row, kind) => `${countFormat(count(row))} / ${amountFormat(row.amount, kind)}`,
      strong: true,
    },
    textRow(`${word}日期`, 'orderTime'),
    {
      label: '结算状态',
      words: ({ hasSale }) => [hasSale ? { text: '已结清', tone: 'good' } : { text: '未结清', tone: 'faint' }],
    },
  ],
  totals: [{ label: countLabel, key: 'count', of: count, show: countFormat }, amountTotal(amountLabel)],
})
