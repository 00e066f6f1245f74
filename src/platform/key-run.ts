import { MAX_KEY_PAUSE, MIN_CODE_LENGTH } from './stray-scans'

/** The connection to a scanner may pause this long in the middle of a code, in milliseconds. */
export const MAX_PAUSE_IN_CODE = 1000
/** The keys of one code, or its CR and LF, usually follow each other within this time, in milliseconds. */
export const USUAL_KEY_PAUSE = 100
/** Keys that follow each other within this time come as fast as a scanner's, in milliseconds. */
const SCANNER_KEY_PAUSE = 80
/** This many digits without a pause are a barcode, not a price or quantity. */
const MIN_BARCODE_LENGTH = 8

/** Normalizes text to read it as a number: Chinese keyboards have their own digits and decimal points, and copied amounts a currency. */
export const normalizeNumber = (text: string): string =>
  text
    .normalize('NFKC')
    .replace(/。/g, '.')
    .replace(/[\s¥元]/g, '')

/** A run of keys without a pause between them. All of them belong to one number or to one code. */
export class KeyRun {
  text = ''
  lastKeyAt = Number.NEGATIVE_INFINITY
  /** The time of the first key. */
  startedAt = 0
  isCode = false
  /** How many of the keys came as fast as a scanner's. */
  private fastKeyCount = 0

  /** Whether a key at the time `at` belongs to this run. */
  isContinuedAt(at: number): boolean {
    return at - this.lastKeyAt < (this.isCode ? MAX_PAUSE_IN_CODE : MAX_KEY_PAUSE)
  }

  /** Adds a key, or several characters that arrived at once. */
  add(text: string, at: number): void {
    this.fastKeyCount += text.length - (this.text !== '' && at - this.lastKeyAt < SCANNER_KEY_PAUSE ? 0 : 1)
    if (this.text === '') this.startedAt = at
    this.text += text
    this.lastKeyAt = at
    this.isCode ||= this.looksLikeCode()
  }

  /** Whether the text is long enough to be a barcode, even if it was typed slowly. */
  get hasBarcodeLength(): boolean {
    return this.looksLikeCode() && normalizeNumber(this.text).length >= MIN_BARCODE_LENGTH
  }

  /**
   * Whether only a scanner could have sent the text so fast. `at` is the time of the Enter after it. A short text counts only if the Enter
   * came as fast as the keys: a person may type a few keys quickly, or choose a whole word on the phone's keyboard. Chinese text never
   * counts, since all of it is chosen that way.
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
   * Whether the text is a code and not a number. Letters mean a code. A decimal point, or a comma as in "1,280", means a number. Otherwise
   * the length or the speed decides.
   */
  private looksLikeCode(): boolean {
    const text = normalizeNumber(this.text)
    if (/[^\d.,]/.test(text)) return text.length > 1
    // a label such as 01.02.03 has too many points for a number, and a barcode scanned right after "18.8" too many decimals
    if (/^\d*(,\d*)*\.?\d{0,8}$/.test(text) && /[.,]/.test(text)) return false
    return text.length >= MIN_BARCODE_LENGTH || (this.isFast && text.length >= MIN_CODE_LENGTH)
  }
}
