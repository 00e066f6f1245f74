import { $calculate } from '@/common/calculate'
import { amountFormat, countFormat } from '@/common/number-format'
import type { DocumentRow } from '@/common/voucher'
import { amountTotal, type ListKind } from '@/documents/list/list-kind'
import { field } from '@/lists/card-rows'
import type { SearchField } from '@/lists/search-form'
import { open } from '@/platform/dialogs'
import { SelectClientele } from '@/select-model'
import { documentNo, organisationField, warehouseField } from '@/select-model/search-fields'

const customerField: SearchField = {
  key: 'customerName',
  id: 'customerId',
  placeholder: '请选择大客户',
  icon: 'iconkehu2',
  folded: true,
  async pick() {
    const row = await open(SelectClientele, {})
    return row && [row.id, row.name]
  },
}

/** Returns the quantity including free products. */
const count = (row: DocumentRow) => $calculate.jia(row.count, row.giftCount)

interface Words {
  title: string
  voucherType: string
  /** The word for the kind of document in labels: "销售", "退货" or "订货". */
  word: string
  organisation?: string
  warehouse?: string
  totals?: readonly [count: string, amount: string]
}

/** Returns the list of wholesale orders, sales or returns. All users can see their prices. */
export const wholesaleList = ({
  title,
  voucherType,
  word,
  organisation = '请选择机构',
  warehouse = '请选择仓库',
  totals: [counted, amounted] = ['数量合计', '金额合计'],
}: Words): ListKind => ({
  title,
  voucherType,
  priceKind: null,
  fields: [
    documentNo('keyword'),
    organisationField('批发机构', { placeholder: organisation }),
    warehouseField('仓库', { placeholder: warehouse }),
    customerField,
  ],
  rows: [
    field(`${word}仓库`, 'warehouseName'),
    field('客户', 'customerName'),
    {
      label: '数量金额',
      text: (row, kind) => `${countFormat(count(row))} / ${amountFormat(row.amount, kind)}`,
      strong: true,
    },
    field(`${word}日期`, 'orderTime'),
    {
      label: '结算状态',
      words: ({ hasSale }) => [hasSale ? { text: '已结清', tone: 'good' } : { text: '未结清', tone: 'faint' }],
    },
  ],
  totals: [{ label: counted, key: 'count', of: count, show: countFormat }, amountTotal(amounted)],
})
