import type { Numeric } from '@/common/number-format'

/** A group of stores that sell the same products. */
export interface StoreGroup {
  id: string
  no: string
  name: string
  branchCount?: Numeric
  goodsCount?: Numeric
}
