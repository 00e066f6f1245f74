import type { ListKind } from '@/documents/list/list-kind'
import { documentNo } from '@/select-model/search-fields'

export default {
  title: '经营范围',
  heading: '机构经营范围',
  priceKind: null,
  creates: null,
  fields: [documentNo()],
  states: [],
  buttons: [],
  totals: [],
  counter: null,
  head: () => '',
  foot: null,
  rows: [],
} satisfies ListKind
