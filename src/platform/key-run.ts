import { NEXT_KEY, SHORTEST_CODE } from './stray-scans'

/** The link to a scanner may hang in the middle of a code. */
export const HANGS = 1000
/** The keys of one code, or its CR and LF, follow one another closer than this. */
export const CLOSE = 100
/** A scanner's keys follow one another faster than anybody types. */
const SCANNED = 80
/** So much without a pause is a barcode, and no price or quantity. */
const BARCODE = 8

/** As figures are read: Chinese keyboards have digits and stops of their own, and a copied amount brings its currency along. */
export const plain = (text: string): string =>
  text
    .normalize('NFKC')
    .replace(/。/g, '.')
    .replace(/[\s¥元]/g, '')

/** Keys without a pause between them belong together: they are all a figure, or all a code. */
export class KeyRun {
  text = ''
  last = Number.NEGATIVE_INFINITY
  /** When its first key came. */
  from = 0
  isCode = false
  /** How many of its keys came as fast as a scanner's. */
  private fast = 0

  /** Whether a key that comes now belongs to it. */
  takes(at: number): boolean {
    return at - this.last < (this.isCode ? HANGS : NEXT_KEY)
  }

  /** A key, or what came at once. */
  add(text: string, at: number): void {
    this.fast += text.length - (this.text !== '' && at - this.last < SCANNED ? 0 : 1)
    if (this.text === '') this.from = at
    this.text += text
    this.last = at
    this.isCode ||= this.names()
  }

  /** Whether it is a code by its length, however slow it came. */
  get isLong(): boolean {
    return this.names() && plain(this.text).length >= BARCODE
  }

  /**
   * Whether only a scanner is as fast: as a whole, and up to the Enter that ends it `at` this time. A few keys may be typed in a
   * hurry, or chosen at once on the phone's keyboard, as all Chinese words are.
   */
  isScan(at: number): boolean {
    return this.isFast && (this.isLong || at - this.last < SCANNED) && /^[ -~]+$/.test(this.text)
  }
  private get isFast(): boolean {
    return 2 * this.fast >= this.text.length
  }

  /** Letters make a code, and a decimal point or the comma of "1,280" makes a figure; else the length tells, or the pace. */
  private names(): boolean {
    const text = plain(this.text)
    if (/[^\d.,]/.test(text)) return text.length > 1
    // a label such as 01.02.03 has more points than a figure, and a barcode right after 18.8 more decimals
    if (/^\d*(,\d*)*\.?\d{0,8}$/.test(text) && /[.,]/.test(text)) return false
    return text.length >= BARCODE || (this.isFast && text.length >= SHORTEST_CODE)
  }
}
