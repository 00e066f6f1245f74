import { toNumber } from '@/common/number-format'
import type { Action, GoodsLine, VoucherHeader, VoucherSaveBody } from '@/common/voucher'
import { LinePopup } from '@/documents/goods/line-popup'
import { DocumentEditMixin } from './document-edit'
import { postFurtherStep } from './further-step'
import { readOnlyRow } from './header-rows'
import type { SaveReply } from './voucher-protocol'

/** The label and colour for each status of an acceptance (`confirmState`). */
export const acceptanceMarks: Record<string, readonly [string, string]> = {
  NO: ['等待验收', 'var(--warning)'],
  RECHECK: ['待复审', 'var(--warning)'],
  FINISH: ['已验收', 'var(--good)'],
}

/** Returns the quantity of a line that has arrived, as the store has entered it. */
export const getAcceptedCount = ({ confirmCount }: GoodsLine): number => toNumber(confirmCount)

/** Creates a read-only row for a value that the sender of a delivery has entered. */
export const senderRow: typeof readOnlyRow = (label, field, options) =>
  readOnlyRow(label, field, { must: true, ...options })

/**
 * The editor in which a store accepts a delivery. It edits the sender's document, which is already approved, so `confirmState` holds the
 * status of the acceptance. The store can't add or delete lines. It only enters the quantities that have arrived.
 */
export abstract class AcceptanceEdit extends DocumentEditMixin {
  override readonly showsDate = true
  override readonly hasFixedLines = true
  protected override readonly getLineQuantity = getAcceptedCount
  /** The user is only told about changed products. The lines belong to the sender, so the store can't correct them. */
  override readonly changedProductsPolicy = 'tell'

  override get stateLabel() {
    return acceptanceMarks[this.form.confirmState ?? ''] ?? super.stateLabel
  }
  protected override isClosed({ confirmState }: VoucherHeader) {
    return confirmState !== 'NO'
  }
  /** Returns no buttons if the document is read-only. The usual ones would approve or recall the sender's document. */
  override getBarButtons() {
    return this.state === '3' ? [] : super.getBarButtons()
  }

  /** A line needs no location if nothing of it has arrived. */
  override getLocationSides(line?: GoodsLine) {
    return line && getAcceptedCount(line) === 0 ? [] : super.getLocationSides(line)
  }

  /**
   * Whether the store has already entered the arrived quantities. Until then, the sent quantities are the default. Afterwards, a quantity
   * of 0 means that nothing has arrived.
   */
  protected get hasAcceptedCounts(): boolean {
    const { confirmCount, confirmState } = this.form
    const isEntered = toNumber(confirmCount) || this.tableData.some(line => toNumber(line.confirmAmount))
    return Boolean(isEntered) || confirmState !== 'NO'
  }

  protected override post(action: Action, body: VoucherSaveBody): Promise<SaveReply> {
    return postFurtherStep(this, { NOAUDIT: 'confirmSave', AUDIT: `${this.selectId}/confirm` }, action, body)
  }
}

/** The popup in which the store enters the arrived quantity of a line. */
export abstract class AcceptancePopup<Page extends AcceptanceEdit> extends LinePopup<Page> {
  override readonly hasProductionDate = true
  /** If nothing has arrived, the store can't know the production date, so the date isn't required. */
  override get isDateRequired() {
    return super.isDateRequired && getAcceptedCount(this.goodMsg) > 0
  }
}
