import type { ListKind } from '@/documents/list/list-kind'
import { createDocumentNumberField } from '@/select-model/search-fields'

export default {
  title: '经营范围',
  screenTitle: '机构经营范围',
  priceKind: null,
  createPermission: null,
  fields: [createDocumentNumberField()],
  states: [],
  buttons: [],
  totals: [],
  countLabel: null,
  getCardTitle: () => '',
  footerRow: null,
  rows: [],
} satisfies ListKind
