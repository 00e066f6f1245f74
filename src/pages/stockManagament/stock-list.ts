import type { ListKind } from '@/documents/list/list-kind'
import { countAndAmount, day, place } from '@/lists/card-rows'
import { documentNo, organisationField, warehouseField } from '@/select-model/search-fields'

interface Words {
  title: string
  voucherType: string
  /** What happens to the goods: "报损". */
  word: string
}

/** The list of what comes into a warehouse without having been bought, or leaves it without being sold. */
export const stockList = ({ title, voucherType, word }: Words): ListKind => ({
  title,
  voucherType,
  priceKind: 'COST_PRICE',
  fields: [documentNo('keyword'), organisationField(`${word}机构`), warehouseField(`${word}仓库`)],
  rows: [place(`${word}机构`), day(`${word}日期`), countAndAmount()],
})
