import type { Numeric } from '@/common/number-format'

/** Stores that carry the same goods. */
export interface StoreGroup {
  id: string
  no: string
  name: string
  branchCount?: Numeric
  goodsCount?: Numeric
}
