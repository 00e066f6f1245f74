import { toNumber } from '@/common/number-format'
import type { Action, GoodsLine, VoucherHeader, VoucherSaveBody } from '@/common/voucher'
import { LinePopup } from '@/documents/goods/line-popup'
import { DocumentEditMixin } from './document-edit'
import { sendStep } from './further-step'
import { shownOnly } from './header-rows'
import type { SaveReply } from './voucher-protocol'

/** How far the acceptance of a delivery has come, and the colour for it. */
export const acceptanceMarks: Record<string, readonly [string, string]> = {
  NO: ['等待验收', 'var(--warning)'],
  RECHECK: ['待复审', 'var(--warning)'],
  FINISH: ['已验收', 'var(--good)'],
}

/** How much of a line has come. */
export const acceptedCount = ({ confirmCount }: GoodsLine): number => toNumber(confirmCount)

/** What the sender has said of his delivery. */
export const given: typeof shownOnly = (label, field, more) => shownOnly(label, field, { must: true, ...more })

/**
 * A store takes in what has been sent to it: the sender's document is approved, and has a state of its own for this. Its
 * lines stay; the store says how much of each has come.
 */
export abstract class AcceptanceEdit extends DocumentEditMixin {
  override readonly showsDate = true
  override readonly hasGivenLines = true
  protected override readonly counted = acceptedCount
  /** They were sent, and are the sender's. */
  override readonly exceptionGoods = 'tell'

  override get mark() {
    return acceptanceMarks[this.form.confirmState ?? ''] ?? super.mark
  }
  protected override isClosed({ confirmState }: VoucherHeader) {
    return confirmState !== 'NO'
  }
  /** The sender's own approval is nothing that the store decides on, or takes back. */
  override bar() {
    return this.state === '3' ? [] : super.bar()
  }

  /** What hasn't come lies nowhere. */
  override locationSides(line?: GoodsLine) {
    return line && acceptedCount(line) === 0 ? [] : super.locationSides(line)
  }

  /** Whether the store has said already what has come: what was sent counts until then, and a 0 is a word of its own after. */
  protected get isCounted(): boolean {
    const { confirmCount, confirmState } = this.form
    const said = toNumber(confirmCount) || this.tableData.some(line => toNumber(line.confirmAmount))
    return Boolean(said) || confirmState !== 'NO'
  }

  protected override post(action: Action, body: VoucherSaveBody): Promise<SaveReply> {
    return sendStep(this, { NOAUDIT: 'confirmSave', AUDIT: `${this.selectId}/confirm` }, action, body)
  }
}

/** The popup in which the store says how much of a line has come. */
export abstract class AcceptedPopup<Page extends AcceptanceEdit> extends LinePopup<Page> {
  override readonly needsDate = true
  /** Nobody knows how old goods are that haven't come. */
  override get mustDate() {
    return super.mustDate && acceptedCount(this.goodMsg) > 0
  }
}
