import type { Numeric } from '@/common/number-format'

/** The title of the tab for the stores that will sell a new product or product collection. The form fills the slot with this name. */
export const STORES_TAB = '经营范围'

/** A group of stores that sell the same products. */
export interface StoreGroup {
  id: string
  no: string
  name: string
  branchCount?: Numeric
  goodsCount?: Numeric
}
