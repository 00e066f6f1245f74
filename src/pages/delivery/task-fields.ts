import type { Numeric } from '@/common/number-format'
import type { VoucherHeader } from '@/common/voucher'
import type { Fact } from '@/documents/tasks/task'

declare module '@/common/voucher' {
  interface VoucherHeader {
    /** How far the work on a task has come. */
    handleState?: string
    handleStateText?: string
    checkTime?: string
    checkName?: string
  }
  interface GoodsLine {
    /** The short code. */
    spell?: string
    /** 1: it goes over the scales. */
    hasWeigh?: Numeric
    /** How many are wanted, in the goods' own unit. */
    adviceCount?: Numeric
    /** What the goods are taken in: a box, a crate, or a unit of weight; and how many of their own unit each holds. */
    purchaseUnit?: string
    purchaseRatio?: Numeric
    /** What one of them weighs, and all of them. */
    grossWeight?: Numeric
    tareWeight?: Numeric
    totalGrossWeight?: Numeric
    totalTareWeight?: Numeric
  }
}

/** When a task was approved, and by whom. */
export const approved = ({ state, checkTime, checkName }: VoucherHeader): Fact[] =>
  state === 'AUDIT'
    ? [{ label: '审核日期', text: [checkTime, checkName && `(${checkName})`].filter(Boolean).join(' \u00a0') }]
    : []
