import type { ListKind } from '@/documents/list/list-kind'
import { documentNumberField } from '@/select-model/search-fields'

export default {
  title: '经营范围',
  heading: '机构经营范围',
  priceKind: null,
  creates: null,
  fields: [documentNumberField()],
  states: [],
  buttons: [],
  totals: [],
  countLabel: null,
  getCardTitle: () => '',
  footerRow: null,
  rows: [],
} satisfies ListKind
