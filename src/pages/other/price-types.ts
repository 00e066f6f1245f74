import type { Option } from '@/select-model'

/** The kinds of price that a price tag can show. */
export const priceTypes: readonly Option[] = [
  { value: '1', text: '零售价' },
  { value: '2', text: '促销价' },
  { value: '0', text: '其他' },
]
