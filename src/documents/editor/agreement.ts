import { ReactiveObject, shallowField } from '@/common/behaviour'
import { isSameId } from '@/common/ids'
import { toNumber } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'

/**
 * The prices that a document's source documents contain, such as the prices of the orders for a receipt. A product's agreed price applies
 * to all of its lines, and stays the same if the user changes the price in one of them.
 */
export class AgreedPrices extends ReactiveObject {
  private lines = shallowField<readonly GoodsLine[]>([])
  /** Whether `lines` contains all lines of the source documents. */
  private isWhole = false

  constructor(
    /** Returns the agreed prices in a line, or nothing if the line isn't from a source document that the header still names. */
    private readonly getLinePrices: (line: GoodsLine) => Partial<GoodsLine> | false | undefined,
  ) {
    super()
  }

  /** Stores the lines of the source documents, or only a part of them. */
  setSourceLines(lines: readonly GoodsLine[], isWhole = true): void {
    this.lines = lines
    this.isWhole = isWhole
  }
  /**
   * Loads the lines of the source documents, once. They are needed because a saved document's own lines may have other prices by now, or
   * may have been deleted. Returns false if loading fails.
   */
  async loadOnce(read: () => Promise<readonly GoodsLine[] | undefined>): Promise<boolean> {
    if (this.isWhole) return true
    const lines = await read()
    if (lines) this.setSourceLines([...lines, ...this.lines])
    return lines !== undefined
  }
  /**
   * Takes the agreed prices from the lines of a document that is opened. Does nothing when the document is loaded again: by then, the user
   * may have changed prices.
   */
  open(lines: readonly GoodsLine[]): void {
    if (this.lines.length === 0) this.lines = lines
  }

  /** Returns the agreed prices of a product, if there are any. Free items are ignored: other lines of the product aren't free. */
  of({ goodsItemId, id }: GoodsLine): Partial<GoodsLine> | undefined {
    let first: Partial<GoodsLine> | undefined
    for (const line of this.lines) {
      const told = isSameId(line.goodsItemId, goodsItemId) && this.getLinePrices(line)
      if (!told || toNumber(told.price) === 0) continue
      // Two orders may contain the same product at different prices, so prefer the line with the same id.
      if (id && isSameId(line.id, id)) return told
      first ??= told
    }
    return first
  }
}
