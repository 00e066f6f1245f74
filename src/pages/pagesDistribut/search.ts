import type { SearchField } from '@/lists/search-form'
import { organisationField } from '@/select-model/search-fields'

/** Lists of what goes between a centre and its stores are searched by the centre first, then by a store that it serves. */
export const centreField = organisationField('配送中心', { name: 'centre' }, { orgType: '2' })

/** `any` offers the stores of every centre. */
export const storeField = (label: string, any = false): SearchField => ({
  ...organisationField(label, { folded: true, enabled: values => Boolean(values.centreId) }, ({ centreId }) => ({
    orgType: '1',
    centreId: any ? undefined : centreId,
  })),
  within: any ? undefined : 'centreId',
})
