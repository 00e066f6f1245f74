import type { VoucherHeader } from '@/common/voucher'

/** A check of the document that must pass before the user can go to the lines, save or approve. */
export interface Check {
  isValid: (header: VoucherHeader) => boolean
  /** Shown if the check fails. */
  message: string
  /** The header field that the user has to correct. The header scrolls to its row. */
  field?: string
}

/** Creates a check that fails as long as a header field is empty. */
export const requireField = (field: keyof VoucherHeader, message: string): Check => ({
  isValid: header => Boolean(header[field]),
  message,
  field,
})
