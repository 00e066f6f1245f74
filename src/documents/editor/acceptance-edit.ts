import { toNumber } from '@/common/number-format'
import type { DocumentAction, GoodsLine, VoucherHeader, VoucherSaveBody } from '@/common/voucher'
import { LinePopup } from '@/documents/goods/line-popup'
import { DocumentEditMixin } from './document-edit'
import { createReadOnlyRow } from './header-rows'
import { sendStepAfterApproval } from './step-after-approval'
import type { SaveReply } from './voucher-protocol'

/** The label and colour for each status of an acceptance (`confirmState`). */
export const acceptanceLabels: Record<string, readonly [string, string]> = {
  NO: ['等待验收', 'var(--warning)'],
  RECHECK: ['待复审', 'var(--warning)'],
  FINISH: ['已验收', 'var(--good)'],
}

/** Returns the quantity of a line that has arrived, as the store has entered it. */
export const getAcceptedCount = ({ confirmCount }: GoodsLine): number => toNumber(confirmCount)

/** Creates a read-only row for a value that the sender of a delivery has entered. */
export const createSenderRow: typeof createReadOnlyRow = (label, field, options) =>
  createReadOnlyRow(label, field, { must: true, ...options })

/**
 * The editor in which a store accepts a delivery. It edits the sender's document, which is already approved, so `confirmState` holds the
 * status of the acceptance. The store can't add or delete lines. It only enters the quantities that have arrived.
 */
export abstract class AcceptanceEdit extends DocumentEditMixin {
  override readonly showsProductionDate = true
  override readonly hasFixedLines = true
  protected override readonly getLineQuantity = getAcceptedCount
  /** The user is only told about changed products. The lines belong to the sender, so the store can't correct them. */
  override readonly changedProductsPolicy = 'tell'

  override get stateLabel() {
    return acceptanceLabels[this.form.confirmState ?? ''] ?? super.stateLabel
  }
  protected override isClosed({ confirmState }: VoucherHeader) {
    return confirmState !== 'NO'
  }
  /** Returns no buttons if the document is read-only. The usual ones would approve or recall the sender's document. */
  override getBarButtons() {
    return this.state === '3' ? [] : super.getBarButtons()
  }

  /** A line needs no location if nothing of it has arrived. */
  override getWarehousesRequiringLocation(line?: GoodsLine) {
    return line && getAcceptedCount(line) === 0 ? [] : super.getWarehousesRequiringLocation(line)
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

  protected override postSaveOrApproval(action: DocumentAction, body: VoucherSaveBody): Promise<SaveReply> {
    return sendStepAfterApproval(this, { NOAUDIT: 'confirmSave', AUDIT: `${this.selectId}/confirm` }, action, body)
  }
}

/** The popup in which the store enters the arrived quantity of a line. */
export abstract class AcceptancePopup<Page extends AcceptanceEdit> extends LinePopup<Page> {
  override readonly hasProductionDate = true
  /** If nothing has arrived, the store can't know the production date, so the date isn't required. */
  override get isProductionDateRequired() {
    return super.isProductionDateRequired && getAcceptedCount(this.goodMsg) > 0
  }
}
