import { toNumber } from '@/common/number-format'
import type { Action, GoodsLine, VoucherHeader, VoucherSaveBody } from '@/common/voucher'
import { LinePopup } from '@/documents/goods/line-popup'
import { DocumentEditMixin } from './document-edit'
import { postFurtherStep } from './further-step'
import { readOnlyRow } from './header-rows'
import type { SaveReply } from './voucher-protocol'

/** Text and colour for the status of an acceptance, by `confirmState`. */
export const acceptanceMarks: Record<string, readonly [string, string]> = {
  NO: ['等待验收', 'var(--warning)'],
  RECHECK: ['待复审', 'var(--warning)'],
  FINISH: ['已验收', 'var(--good)'],
}

/** Returns how much of a line has arrived, as the store has entered it. */
export const getAcceptedCount = ({ confirmCount }: GoodsLine): number => toNumber(confirmCount)

/** Creates a read-only row for a value that the sender of a delivery has entered. */
export const senderRow: typeof readOnlyRow = (label, field, more) => readOnlyRow(label, field, { must: true, ...more })

/**
 * The editor in which a store accepts a delivery. It works on the sender's document, which is approved already: `confirmState` holds the
 * status of the acceptance. The lines are fixed, and the store enters how much of each has arrived.
 */
export abstract class AcceptanceEdit extends DocumentEditMixin {
  override readonly showsDate = true
  override readonly hasFixedLines = true
  protected override readonly getLineQuantity = getAcceptedCount
  /** If products have changed, the user is only told: the lines belong to the sender, so the store can't correct them. */
  override readonly changedProductsPolicy = 'tell'

  override get stateLabel() {
    return acceptanceMarks[this.form.confirmState ?? ''] ?? super.stateLabel
  }
  protected override isClosed({ confirmState }: VoucherHeader) {
    return confirmState !== 'NO'
  }
  /** Returns no buttons if the document is read-only: the usual ones would approve or recall the sender's document. */
  override getBarButtons() {
    return this.state === '3' ? [] : super.getBarButtons()
  }

  /** A line needs no location if nothing of it has arrived. */
  override getLocationSides(line?: GoodsLine) {
    return line && getAcceptedCount(line) === 0 ? [] : super.getLocationSides(line)
  }

  /**
   * Whether the store has already entered what has arrived. Until then, the quantities that were sent are the default. Afterwards, a
   * quantity of 0 means that nothing has arrived.
   */
  protected get hasAcceptedCounts(): boolean {
    const { confirmCount, confirmState } = this.form
    const said = toNumber(confirmCount) || this.tableData.some(line => toNumber(line.confirmAmount))
    return Boolean(said) || confirmState !== 'NO'
  }

  protected override post(action: Action, body: VoucherSaveBody): Promise<SaveReply> {
    return postFurtherStep(this, { NOAUDIT: 'confirmSave', AUDIT: `${this.selectId}/confirm` }, action, body)
  }
}

/** The popup in which the store enters how much of a line has arrived. */
export abstract class AcceptancePopup<Page extends AcceptanceEdit> extends LinePopup<Page> {
  override readonly hasProductionDate = true
  /** Products that haven't arrived need no production date, because the store can't know it. */
  override get isDateRequired() {
    return super.isDateRequired && getAcceptedCount(this.goodMsg) > 0
  }
}
