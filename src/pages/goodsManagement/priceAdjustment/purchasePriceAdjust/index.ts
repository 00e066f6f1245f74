import type { ListKind } from '@/documents/list/list-kind'
import { createOptionField } from '@/select-model/search-fields'
import { createPriceAdjustmentList } from '../price-list'

const list = createPriceAdjustmentList('进货价调整单', 'PRICE_PURCHASE_PRICE')

/** At first, only the search fields for the document's number and state are visible. The user can expand the others. */
export default {
  ...list,
  fields: [
    ...list.fields.map(field => ({ ...field, isHiddenWhenCollapsed: field.textKey !== 'keyword' })),
    createOptionField('单据状态', list.states ?? [], { isHiddenWhenCollapsed: false }),
  ],
  hasStateField: false,
} satisfies ListKind
