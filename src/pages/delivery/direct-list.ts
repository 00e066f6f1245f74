import { audited, noAudit, voided } from '@/documents/list/list-kind'
import { centreRow, countAndAmountRow, organisationRow } from '@/lists/card-rows'
import type { SearchField } from '@/lists/search-form'
import { deliveryFields, onlyEnabled } from '@/select-model/search-fields'

export const states = [noAudit, audited, voided]

/** Returns what the lists of direct deliveries (`word` "直配") and direct returns ("直退") have in common. */
export const createDirectTransferList = (word: string) => ({
  title: `${word}单`,
  priceKind: 'DELIVERY_PRICE' as const,
  fields: deliveryFields(word, onlyEnabled) as readonly SearchField[],
  states,
  rows: [centreRow, organisationRow(`${word}门店`), countAndAmountRow()],
})
