import { approvedState, unapprovedState, voidState } from '@/documents/list/list-kind'
import { centreRow, createOrganisationCardRow, createQuantityAmountCardRow } from '@/lists/card-rows'
import type { SearchField } from '@/lists/search-form'
import { createDeliverySearchFields, enabledOnlyOptions } from '@/select-model/search-fields'

export const statesWithoutReview = [unapprovedState, approvedState, voidState]

/** Returns what the lists of direct deliveries and direct returns have in common. `labelPrefix` is "直配" or "直退". */
export const createDirectTransferListDefaults = (labelPrefix: string) => ({
  title: `${labelPrefix}单`,
  priceKind: 'DELIVERY_PRICE' as const,
  fields: createDeliverySearchFields(labelPrefix, enabledOnlyOptions) as readonly SearchField[],
  states: statesWithoutReview,
  rows: [centreRow, createOrganisationCardRow(`${labelPrefix}门店`), createQuantityAmountCardRow()],
})
