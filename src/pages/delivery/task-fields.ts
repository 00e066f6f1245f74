import type { Numeric } from '@/common/number-format'
import type { VoucherHeader } from '@/common/voucher'
import type { HeaderInfo } from '@/documents/tasks/task'

declare module '@/common/voucher' {
  interface VoucherHeader {
    /** The state of the work on a task, for example "PICKING" (in progress). */
    handleState?: string
    handleStateText?: string
    checkTime?: string
    checkName?: string
  }
  interface GoodsLine {
    /** The short code for searches: the initials of the name in pinyin. */
    spell?: string
    /** 1 if the product is weighed. */
    hasWeigh?: Numeric
    /** The suggested quantity, in the product's own unit. */
    adviceCount?: Numeric
    /** The unit in which the product is bought or picked: a box, a crate, or a unit of weight. */
    purchaseUnit?: string
    /** How many of the product's own units one `purchaseUnit` contains. For the exception in sorting tasks, see `calculatePickTotals`. */
    purchaseRatio?: Numeric
    /** The weights of one `purchaseUnit`, and of all of them together. */
    grossWeight?: Numeric
    tareWeight?: Numeric
    totalGrossWeight?: Numeric
    totalTareWeight?: Numeric
  }
}

/** Returns when a task was approved, and by whom. Returns an empty list if it isn't approved yet. */
export const getApprovalInfos = ({ state, checkTime, checkName }: VoucherHeader): HeaderInfo[] =>
  state === 'AUDIT'
    ? [{ label: '审核日期', text: [checkTime, checkName && `(${checkName})`].filter(Boolean).join(' \u00a0') }]
    : []
