import { audited, noAudit, voided } from '@/documents/list/list-kind'
import { centreRow, countAndAmountRow, organisationRow } from '@/lists/card-rows'
import type { SearchField } from '@/lists/search-form'
import { deliveryFields, onlyEnabled } from '@/select-model/search-fields'

export const states = [noAudit, audited, voided]

/** Returns what the lists of direct deliveries and direct returns have in common. `labelPrefix` is "直配" or "直退". */
export const createDirectTransferList = (labelPrefix: string) => ({
  title: `${labelPrefix}单`,
  priceKind: 'DELIVERY_PRICE' as const,
  fields: deliveryFields(labelPrefix, onlyEnabled) as readonly SearchField[],
  states,
  rows: [centreRow, organisationRow(`${labelPrefix}门店`), countAndAmountRow()],
})
