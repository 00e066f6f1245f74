import { toNumber } from '@/common/number-format'
import {
  APPROVE,
  type DocumentAction,
  type GoodsLine,
  READ_ONLY,
  SAVE,
  type VoucherHeader,
  type VoucherSaveBody,
} from '@/common/voucher'
import { LinePopup } from '@/documents/goods/line-popup'
import { DocumentEditMixin } from './document-edit'
import { createReadOnlyRow } from './header-rows'
import { submitAcceptanceOrReview } from './step-after-approval'
import type { SaveReply, StateLabel } from './voucher-protocol'

/** The label and colour for each status of an acceptance (`confirmState`). */
export const acceptanceLabels: Record<string, StateLabel> = {
  NO: { text: '等待验收', colour: 'var(--warning)' },
  RECHECK: { text: '待复审', colour: 'var(--warning)' },
  FINISH: { text: '已验收', colour: 'var(--good)' },
}

/** Returns the accepted quantity of a line: how much has arrived, as entered by the store. */
export const getAcceptedCount = ({ confirmCount }: GoodsLine): number => toNumber(confirmCount)

/** Creates a read-only row for a value that the sender of a delivery has entered. */
export const createSenderRow: typeof createReadOnlyRow = (label, field, options) =>
  createReadOnlyRow(label, field, { must: true, ...options })

/**
 * The editor in which a store accepts a delivery. It edits the sender's document. The `state` of this document is already "approved", so
 * the acceptance has its own status, `confirmState`. The store only enters the quantities that have arrived, and can't add or delete lines.
 */
export abstract class AcceptanceEdit extends DocumentEditMixin {
  override readonly showsProductionDate = true
  override readonly hasFixedLines = true
  protected override readonly getLineQuantity = getAcceptedCount
  /** The user is only told about changed products. The lines belong to the sender, so the store can't correct them. */
  override readonly changedProductsPolicy = 'showOnly'

  override get stateLabel() {
    return acceptanceLabels[this.form.confirmState ?? ''] ?? super.stateLabel
  }
  protected override isClosed({ confirmState }: VoucherHeader) {
    return confirmState !== 'NO'
  }
  /** Returns no buttons if the document is read-only, because the usual buttons would approve or recall the sender's document. */
  override getFooterButtons() {
    return this.state === READ_ONLY ? [] : super.getFooterButtons()
  }

  /** If a line's product hasn't arrived, the line needs no location. */
  override getWarehousesRequiringLocation(line?: GoodsLine) {
    return line && getAcceptedCount(line) === 0 ? [] : super.getWarehousesRequiringLocation(line)
  }

  /**
   * Whether the store has already entered the accepted quantities. Until then, the sent quantities are the default. Afterwards, an accepted
   * quantity of 0 means that the product hasn't arrived.
   */
  protected get hasAcceptedQuantities(): boolean {
    const { confirmCount, confirmState } = this.form
    if (confirmState !== 'NO' || toNumber(confirmCount) !== 0) return true
    return this.tableData.some(line => toNumber(line.confirmAmount) !== 0)
  }

  protected override sendSaveOrApprovalRequest(action: DocumentAction, body: VoucherSaveBody): Promise<SaveReply> {
    return submitAcceptanceOrReview(
      this,
      { [SAVE]: 'confirmSave', [APPROVE]: `${this.selectId}/confirm` },
      action,
      body,
    )
  }
}

/** The popup in which the store enters the accepted quantity of a line. */
export abstract class AcceptancePopup<Page extends AcceptanceEdit> extends LinePopup<Page> {
  override readonly hasProductionDate = true
  /** If the product hasn't arrived, the store can't know its production date, so the date isn't required. */
  override get isProductionDateRequired() {
    return super.isProductionDateRequired && getAcceptedCount(this.goodMsg) > 0
  }
}
