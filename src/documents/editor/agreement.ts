import { isSameId } from '@/common/ids'
import { toNumber } from '@/common/number-format'
import { ReactiveObject, shallowField } from '@/common/reactive-object'
import type { GoodsLine } from '@/common/voucher'

/**
 * The prices from a document's source documents. A receipt, for example, has the prices that were agreed in its orders. An agreed price
 * applies to all lines of the product, even if the user has changed the price in one of them.
 */
export class AgreedPrices extends ReactiveObject {
  private sourceLines = shallowField<readonly GoodsLine[]>([])
  /**
   * Whether `sourceLines` contains all lines of the source documents. At first, it contains the document's own lines. The user may have
   * changed their prices or deleted some.
   */
  private hasAllLines = false

  constructor(
    /**
     * Returns the agreed prices that a line contains. Returns nothing if the line doesn't come from one of the document's current source
     * documents.
     */
    private readonly getLinePrices: (line: GoodsLine) => Partial<GoodsLine> | false | undefined,
  ) {
    super()
  }

  /** Sets the lines that contain the agreed prices. If `hasAllLines` is false, the source documents may contain others. */
  setSourceLines(lines: readonly GoodsLine[], { hasAllLines = true } = {}): void {
    this.sourceLines = lines
    this.hasAllLines = hasAllLines
  }
  /** Loads the lines of the source documents, unless they are known already. Returns false if loading fails. */
  async loadSourceLinesOnce(loadLines: () => Promise<readonly GoodsLine[] | undefined>): Promise<boolean> {
    if (this.hasAllLines) return true
    const lines = await loadLines()
    if (!lines) return false

    // `findPrices` prefers earlier lines, so put the document's own lines last: the user may have changed their prices
    this.setSourceLines([...lines, ...this.sourceLines], { hasAllLines: true })
    return true
  }
  /**
   * Uses the lines of a document as the source of the agreed prices when the document is loaded for the first time. Later loads change
   * nothing, because the lines may then contain prices that the user has changed.
   */
  setInitialLines(lines: readonly GoodsLine[]): void {
    if (this.sourceLines.length === 0) this.sourceLines = lines
  }

  /** Returns the agreed prices of a product, if there are any. Ignores free items, because new lines aren't free. */
  findPrices({ goodsItemId, id }: GoodsLine): Partial<GoodsLine> | undefined {
    let firstPrices: Partial<GoodsLine> | undefined
    for (const sourceLine of this.sourceLines) {
      if (!isSameId(sourceLine.goodsItemId, goodsItemId)) continue
      const prices = this.getLinePrices(sourceLine)
      if (!prices) continue
      const isFreeItem = toNumber(prices.price) === 0
      if (isFreeItem) continue

      // Two orders may contain the same product at different prices. A line that was copied from one of them still has its id.
      const isCopyOfSourceLine = id && isSameId(sourceLine.id, id)
      if (isCopyOfSourceLine) return prices
      firstPrices ??= prices
    }
    return firstPrices
  }
}
