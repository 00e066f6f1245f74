import { MAX_KEY_PAUSE, MIN_CODE_LENGTH } from './stray-scans'

/** The connection to a scanner may pause this long in the middle of a code, in milliseconds. */
export const MAX_PAUSE_IN_CODE = 1000
/** The keys of one code usually follow each other within this time, in milliseconds, and so do the CR and LF at its end. */
export const USUAL_KEY_PAUSE = 100
/** Keys that follow each other within this time, in milliseconds, count as fast: hardly anybody types at that speed for long. */
const SCANNER_KEY_PAUSE = 80
/** This many digits without a pause are a barcode: prices and quantities are shorter. */
const MIN_BARCODE_LENGTH = 8

/**
 * Prepares text to be read as a number: replaces the special digits and decimal points of Chinese keyboards, and removes spaces and the
 * currency of copied amounts.
 */
export const normalizeNumber = (text: string): string =>
  text
    .normalize('NFKC')
    .replace(/。/g, '.')
    .replace(/[\s¥元]/g, '')

/** A series of keys that follow each other without a long pause. Together, they are either one number or one scanned code. */
export class KeyRun {
  text = ''
  lastKeyAt = Number.NEGATIVE_INFINITY
  /** The time of the first key. */
  startedAt = 0
  isCode = false
  /** The number of keys that came as fast as from a scanner. */
  private fastKeyCount = 0

  /** Whether a key that arrives at the time `at` belongs to this run. */
  isContinuedAt(at: number): boolean {
    return at - this.lastKeyAt < (this.isCode ? MAX_PAUSE_IN_CODE : MAX_KEY_PAUSE)
  }

  /** Adds a key, or several characters that arrived at once. */
  addKeys(text: string, at: number): void {
    this.fastKeyCount += text.length - (this.text !== '' && at - this.lastKeyAt < SCANNER_KEY_PAUSE ? 0 : 1)
    if (this.text === '') this.startedAt = at
    this.text += text
    this.lastKeyAt = at
    this.isCode ||= this.looksLikeCode()
  }

  /** Whether the text is a code and as long as a barcode. Such a long code is recognized even if a slow scanner sends it. */
  get hasBarcodeLength(): boolean {
    return this.looksLikeCode() && normalizeNumber(this.text).length >= MIN_BARCODE_LENGTH
  }

  /**
   * Whether the text came so fast that it must be from a scanner. `at` is the time of the Enter after the text. For short texts, the Enter
   * must be fast as well, because a person may type a few keys quickly, or choose a whole word on the phone's keyboard. Chinese text is
   * never from a scanner: people choose whole words to enter it.
   */
  isFromScanner(at: number): boolean {
    return (
      this.isFast && (this.hasBarcodeLength || at - this.lastKeyAt < SCANNER_KEY_PAUSE) && /^[ -~]+$/.test(this.text)
    )
  }
  private get isFast(): boolean {
    return 2 * this.fastKeyCount >= this.text.length
  }

  /**
   * Whether the text is a code and not a number. Text with letters is a code. Digits with a decimal point, or with commas as in "1,280",
   * are a number. For digits alone, the length or the speed decides.
   */
  private looksLikeCode(): boolean {
    const text = normalizeNumber(this.text)
    if (/[^\d.,]/.test(text)) return text.length > 1
    // a number has one point and few decimals, unlike a shelf label such as 01.02.03, or a barcode that was scanned right after "18.8"
    if (/^\d*(,\d*)*\.?\d{0,8}$/.test(text) && /[.,]/.test(text)) return false
    return text.length >= MIN_BARCODE_LENGTH || (this.isFast && text.length >= MIN_CODE_LENGTH)
  }
}
