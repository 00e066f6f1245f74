import { createOptionField } from '@/select-model/search-fields'
import { createTagList } from '../tag-list'

const flags = [
  { value: 'IMPORTANT', text: '重要' },
  { value: 'ORDINARY', text: '普通' },
  { value: 'COMMONLY', text: '一般' },
]

export default createTagList(
  { title: '价签条码打印单', voucherType: 'SL_PRICE_TAG_VOUCHER', titlePlaceholder: '请输入单据摘要' },
  {
    fields: [createOptionField('单据标识', flags, { keyPrefix: 'flag' })],
    getExtraQuery: ({ flag }) => ({ 'search.flag_eq': flag }),
  },
)
