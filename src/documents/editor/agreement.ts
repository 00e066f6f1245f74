import { Behaviour, shallow } from '@/common/behaviour'
import { sameId } from '@/common/ids'
import { toNumber } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'

/**
 * What goods cost by the documents that another one is made from. That holds for all of a goods, on however many lines,
 * whatever one of these has been given since.
 */
export class Agreement extends Behaviour {
  private lines = shallow<readonly GoodsLine[]>([])
  /** Whether those are all that the documents say. */
  private isWhole = false

  constructor(
    /** What a line that came from there says of its goods; nothing of others, nor once the header names no such document. */
    private readonly told: (line: GoodsLine) => Partial<GoodsLine> | false | undefined,
  ) {
    super()
  }

  /** Those documents have brought these lines. */
  take(lines: readonly GoodsLine[], isWhole = true): void {
    this.lines = lines
    this.isWhole = isWhole
  }
  /** Reads what those documents say, once: a saved one's own lines may say something else by now, or nothing. */
  async learn(read: () => Promise<readonly GoodsLine[] | undefined>): Promise<boolean> {
    if (this.isWhole) return true
    const lines = await read()
    if (lines) this.take([...lines, ...this.lines])
    return lines !== undefined
  }
  /** A document is opened that has its lines from there already. Loaded again, it tells what they have been given since. */
  open(lines: readonly GoodsLine[]): void {
    if (this.lines.length === 0) this.lines = lines
  }

  /** What was agreed on of a goods. Free ones say nothing of others. */
  of({ goodsItemId, id }: GoodsLine): Partial<GoodsLine> | undefined {
    let first: Partial<GoodsLine> | undefined
    for (const line of this.lines) {
      const told = sameId(line.goodsItemId, goodsItemId) && this.told(line)
      if (!told || toNumber(told.price) === 0) continue
      // two orders may have asked for the same goods at two prices
      if (id && sameId(line.id, id)) return told
      first ??= told
    }
    return first
  }
}
