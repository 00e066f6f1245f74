import { NEXT_KEY, SHORTEST_CODE } from './stray-scans'

/** The connection to a scanner may pause this long in the middle of a code, in milliseconds. */
export const HANGS = 1000
/** The keys of one code, or its CR and LF, usually follow each other within this time, in milliseconds. */
export const CLOSE = 100
/** Keys that follow each other within this time come as fast as a scanner's, in milliseconds. */
const SCANNED = 80
/** This many digits without a pause are a barcode, not a price or quantity. */
const BARCODE = 8

/** Normalizes text to read it as a number: Chinese keyboards have their own digits and decimal points, and copied amounts a currency. */
export const plain = (text: string): string =>
  text
    .normalize('NFKC')
    .replace(/。/g, '.')
    .replace(/[\s¥元]/g, '')

/** A run of keys without a pause between them. All of them belong to one number or to one code. */
export class KeyRun {
  text = ''
  last = Number.NEGATIVE_INFINITY
  /** The time of the first key. */
  from = 0
  isCode = false
  /** How many of the keys came as fast as a scanner's. */
  private fast = 0

  /** Whether a key at the time `at` belongs to this run. */
  takes(at: number): boolean {
    return at - this.last < (this.isCode ? HANGS : NEXT_KEY)
  }

  /** Adds a key, or several characters that arrived at once. */
  add(text: string, at: number): void {
    this.fast += text.length - (this.text !== '' && at - this.last < SCANNED ? 0 : 1)
    if (this.text === '') this.from = at
    this.text += text
    this.last = at
    this.isCode ||= this.names()
  }

  /** Whether the text is long enough to be a barcode, even if it was typed slowly. */
  get isLong(): boolean {
    return this.names() && plain(this.text).length >= BARCODE
  }

  /**
   * Whether only a scanner could have sent the text so fast. `at` is the time of the Enter after it. A short text counts only if the Enter
   * came as fast as the keys: a person may type a few keys quickly, or choose a whole word on the phone's keyboard. Chinese text never
   * counts, since all of it is chosen that way.
   */
  isScan(at: number): boolean {
    return this.isFast && (this.isLong || at - this.last < SCANNED) && /^[ -~]+$/.test(this.text)
  }
  private get isFast(): boolean {
    return 2 * this.fast >= this.text.length
  }

  /**
   * Whether the text is a code and not a number. Letters mean a code. A decimal point, or a comma as in "1,280", means a number. Otherwise
   * the length or the speed decides.
   */
  private names(): boolean {
    const text = plain(this.text)
    if (/[^\d.,]/.test(text)) return text.length > 1
    // a label such as 01.02.03 has too many points for a number, and a barcode scanned right after "18.8" too many decimals
    if (/^\d*(,\d*)*\.?\d{0,8}$/.test(text) && /[.,]/.test(text)) return false
    return text.length >= BARCODE || (this.isFast && text.length >= SHORTEST_CODE)
  }
}
