import { createTextCardRow } from '@/lists/card-rows'
import { createOptionField } from '@/select-model/search-fields'
import { priceTypes } from '../price-types'
import { createTagList } from '../tag-list'

export default createTagList(
  { title: 'POP价签打印单', voucherType: 'SL_POP_PRICE_VOUCHER', titlePlaceholder: '请输入单据标题' },
  {
    fields: [createOptionField('价格类型', priceTypes, { keyPrefix: 'priceState' })],
    getExtraQuery: ({ priceState }) => ({ 'search.price_type_eq': priceState }),
    rows: [
      createTextCardRow('纸张类型', 'paperSize'),
      {
        label: '价格类型',
        text: row => priceTypes.find(({ value }) => value === String(row.priceType))?.text,
      },
    ],
  },
)
