import { MAX_KEY_PAUSE, MIN_CODE_LENGTH } from './stray-scans'

/** The longest pause in the middle of a scanned code, in milliseconds. The connection to a scanner may be interrupted for that long. */
export const MAX_PAUSE_IN_CODE = 1000
/** The longest usual pause between the keys of a code, in milliseconds. It also applies to the CR and LF at the end of the code. */
export const USUAL_KEY_PAUSE = 100
/** The longest pause between keys that count as fast, in milliseconds. Hardly anybody types at that speed for long. */
const SCANNER_KEY_PAUSE = 80
/** At least this many digits without a pause are a barcode, because prices and quantities are shorter. */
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

/**
 * Whether digits with a point or commas are a number, such as 18.8 or 1,280. The shelf label 01.02.03 isn't one, because it has two points.
 * Nor is a typed 18.8 that is followed by a scanned barcode, because it has more than eight decimals.
 */
const isDecimalOrGroupedNumber = (text: string) => /[.,]/.test(text) && /^\d*(,\d*)*\.?\d{0,8}$/.test(text)

/** A series of keys that follow each other without a long pause. Together, they are either one number or one scanned code. */
export class KeyRun {
  text = ''
  lastKeyAt = Number.NEGATIVE_INFINITY
  /** The time of the first key. */
  startedAt = 0
  isCode = false
  /** The number of keys that came as fast as from a scanner. */
  private fastKeyCount = 0

  /** Whether a key that arrives at `keyTime` belongs to this run. */
  isKeyPartOfRun(keyTime: number): boolean {
    return keyTime - this.lastKeyAt < (this.isCode ? MAX_PAUSE_IN_CODE : MAX_KEY_PAUSE)
  }

  /** Whether this run is a code that may still continue at `time`. */
  isCodeArriving(time: number): boolean {
    return this.isCode && this.isKeyPartOfRun(time)
  }

  /** Adds a key, or several characters that arrived at once, and checks whether the text now looks like a scanned code. */
  addTypedCharacters(text: string, time: number): void {
    // Characters that arrive at once count as fast, except the first one: that depends on the pause before it.
    const isAfterShortPause = this.text !== '' && time - this.lastKeyAt < SCANNER_KEY_PAUSE
    this.fastKeyCount += isAfterShortPause ? text.length : text.length - 1

    if (this.text === '') this.startedAt = time
    this.text += text
    this.lastKeyAt = time
    this.isCode ||= this.isTextLikelyCode()
  }

  /** Whether the text is a code that is at least as long as a barcode. Such a code is recognized even if it comes from a slow scanner. */
  get isLongCode(): boolean {
    return this.isTextLikelyCode() && normalizeNumber(this.text).length >= MIN_BARCODE_LENGTH
  }

  /**
   * Whether the text came so fast that it must be from a scanner. After a short text, the Enter at `enterTime` must be fast as well,
   * because a person may type a few keys quickly, or choose a whole word on the phone's keyboard. Chinese text is never from a scanner.
   */
  isFromScanner(enterTime: number): boolean {
    const isAscii = /^[ -~]+$/.test(this.text)
    if (!isAscii || !this.isAsFastAsScanner) return false
    return this.isLongCode || enterTime - this.lastKeyAt < SCANNER_KEY_PAUSE
  }
  private get isAsFastAsScanner(): boolean {
    return 2 * this.fastKeyCount >= this.text.length
  }

  /** Whether the text is a code and not a number. For digits alone, the length or the speed decides. */
  private isTextLikelyCode(): boolean {
    const text = normalizeNumber(this.text)
    const hasLetters = /[^\d.,]/.test(text)
    // a user may type a single letter by hand, and if it counted as a code, the next scan would be added to it
    if (hasLetters) return text.length > 1
    if (isDecimalOrGroupedNumber(text)) return false

    // digits that arrive slowly may be typed, so they are only a code if there are as many as in a barcode
    const minLength = this.isAsFastAsScanner ? MIN_CODE_LENGTH : MIN_BARCODE_LENGTH
    return text.length >= minLength
  }
}
