import { dialogs, type Keypad, type NumberKeypad } from './dialogs'
import { hideReadCodes, reportMissedCode } from './missed-codes'
import { overlay } from './overlay'

/*
 * Decides who receives the keys that the user types on the device's keypad.
 *
 * Users who scan many products don't look at the screen: they scan, type a quantity, press Enter and scan the next product. So while a
 * scanned code is queued or being looked up, typed keys are stored with that code, even if another popup is open. Otherwise the keys go
 * to the topmost popup.
 *
 * A user who touches the screen, types a code by hand, or presses Backspace with nothing to delete is looking at the screen. From then
 * on, their keys go to what they see.
 */

/** Returns the keypad of the topmost dialog. Undefined while a loading mask is shown, because dialogs accept no keys then. */
export const getTopKeypad = (): NumberKeypad | undefined =>
  overlay.masks.length === 0 ? dialogs[dialogs.length - 1]?.keypad : undefined

/** The code that typed keys belong to: the last scanned one, or the one being processed. Cleared when the user looks at the screen. */
let latestScan: Scan | undefined
/** How many times the user has looked at the screen. */
let lookCount = 0
/** While a dialog is open, a repeated location is taken for a double pull of the trigger only within this time, in milliseconds. */
const DOUBLE_PULL_TIME = 600

/** A scanned or typed code with the numbers that were typed after it, from its input field until it has been processed. */
export class Scan implements Keypad {
  /**
   * - `read`: an input field has just received the code.
   * - `waits`: the code is queued or being looked up.
   * - `open`: its popup is open.
   * - `missed`: the code has no popup, but the user is typing a number for it, or may still do so.
   * - `over`: the code has been processed.
   */
  state: 'read' | 'waits' | 'open' | 'missed' | 'over' = 'read'
  /** Typed keys that no popup has received yet. Each confirmed number ends in ⏎. */
  private typedKeys = ''
  /** Whether the code must be a product, not a location: a number was typed for it, or it comes from a pasted list of products. */
  isProductCode = false
  /** Whether a lookup has found no location with this code. */
  isUnknownLocation = false
  private isLocation = false
  private readonly lookCountAtStart = lookCount
  private readonly readAt = performance.now()

  constructor(
    readonly code: string,
    /** Whether a hand-held scanner sent the code. Users who type a code themselves see the result and can correct the code. */
    readonly isScanned: boolean,
  ) {}

  /** Called when the stored keys have changed. */
  onKeysChanged = (): void => {}
  /** Called when a double pull of the trigger has sent the code again: the first one may have had no effect yet. */
  onRepeatedScan = (): void => {}

  /** The stored numbers, as text for the user. */
  get typedNumbers(): string {
    return this.typedKeys.replace(/⏎/g, ' ').trim()
  }
  /** Whether the user hasn't looked at the screen since the code came in. */
  get isUnseen(): boolean {
    return this.lookCountAtStart === lookCount
  }
  /** Whether a number was started but not confirmed with Enter. */
  private get hasUnconfirmedNumber(): boolean {
    return /[^⏎]$/.test(this.typedKeys)
  }
  /** Whether typed keys belong to this code, which stores them or passes them on to the open `popup`. */
  shouldTakeKeys(popup = getTopKeypad()): boolean {
    if (this.state === 'read' || this.state === 'over') return false
    return this.state === 'waits' || this.hasUnconfirmedNumber || popup !== undefined || overlay.masks.length > 0
  }

  press(key: string): void | false {
    const popup = getTopKeypad()
    // an Enter without a number before it is meant for the open popup
    if (key === 'enter' && !this.hasUnconfirmedNumber) return popup ? popup.press(key) : false
    // Backspace with nothing to delete: the user is looking at the screen and means what they see
    if (key === 'delete' && !this.typedKeys && this.state === 'waits') {
      markScreenAsSeen()
      return popup ? popup.press(key) : latestScan === this ? undefined : false
    }
    if (key !== 'enter') this.isProductCode = true
    // a number that was started before the popup accepted keys stays here until it is complete
    if (this.state === 'open' && popup && !(popup.hasFocus && this.hasUnconfirmedNumber)) {
      popup.press(key)
      // if none of the popup's fields has the focus, also store the key: the user can read the number among the waiting codes
      if (popup.hasFocus) return
    }
    this.typedKeys =
      key === 'delete' ? this.typedKeys.replace(/.⏎?$/, '') : this.typedKeys + (key === 'enter' ? '⏎' : key)
    if (this.state === 'missed') this.end()
    this.onKeysChanged()
  }

  remember(): () => void {
    const { typedKeys, isProductCode, state } = this
    const bringBack = state === 'open' ? getTopKeypad()?.remember() : undefined
    return () => {
      // if the state has changed, the confirmed numbers have already been reported
      this.typedKeys = this.state === state ? typedKeys : typedKeys.replace(/.*⏎/, '')
      this.isProductCode = isProductCode
      bringBack?.()
      this.onKeysChanged()
    }
  }

  /** Called when the code's turn comes. Typed keys now belong to this code, unless another one still takes them. */
  startTurn(): void {
    if (latestScan?.shouldTakeKeys()) return
    latestScan = this
    // complete the number that was typed earlier, so that the next key starts a new one
    if (this.hasUnconfirmedNumber) this.typedKeys += '⏎'
  }

  /**
   * Types the stored number into the code's popup, which has just opened. Users who have looked at the screen since the scan confirm the
   * number themselves, or type another one in its place.
   */
  open(popup: NumberKeypad): void {
    this.state = 'open'
    const [all, figure, isWhole] = /^([^⏎]*)(⏎?)/.exec(this.typedKeys) as unknown as [string, string, string]
    if (!all) return
    for (const key of figure) popup.press(key)
    if (popup.hasFocus) this.typedKeys = this.typedKeys.slice(all.length)
    if (isWhole && this.isUnseen) popup.press('enter')
    else if (isWhole || latestScan !== this) popup.rest()
  }

  /**
   * Called when the code's turn is over. Reports the typed numbers that no popup has received. A number that the user is still typing isn't
   * reported yet.
   */
  end(): void {
    // the user may still type a number for a scanned code that wasn't found
    const isAwaited = this.state === 'missed' && this.isScanned && this.isUnseen && !this.typedKeys
    // a user who has touched the screen has seen the stored number and typed it into the popup themselves
    const isSeen = this.state === 'open' && !this.isUnseen
    const begun = latestScan === this ? this.typedKeys.replace(/.*⏎/, '') : ''
    this.typedKeys = this.typedKeys.slice(0, this.typedKeys.length - begun.length)
    if (this.typedNumbers && !isSeen) reportMissedCode('未录入', this.code, this.typedNumbers)
    this.typedKeys = begun
    this.state = isAwaited || begun ? 'missed' : 'over'
  }

  /** Called when the code was used as a location. */
  markAsLocation(): void {
    this.end()
    this.isLocation = true
    // A slow scanner looks like a person typing, and typed codes don't become the latest scan. Make this one the latest scan, to recognize
    // a double pull of the trigger.
    if (!latestScan || latestScan.state === 'over') latestScan = this
  }

  /**
   * Whether `code`, whose first key came at `from`, repeats this one by a double pull of the scanner's trigger. It does if this code is
   * still waiting for its number, or was used as a location.
   */
  isRepeatedBy(code: string, from: number): boolean {
    const waits = (this.state === 'waits' || this.state === 'open') && !this.isProductCode
    // an open dialog may ask for a second location with the same name
    const time = dialogs.length > 0 ? DOUBLE_PULL_TIME : Number.POSITIVE_INFINITY
    return code === this.code && (waits || (this.isLocation && from - this.readAt < time))
  }
}

/** From now on, typed keys are stored with this code, or with none. */
function setLatestScan(scan?: Scan): void {
  const before = latestScan
  latestScan = scan
  if (before?.state === 'missed') before.end()
}

/** Called when the user is looking at the screen: the keys they type from now on go to what they see. */
export function markScreenAsSeen(): void {
  // behind a loading mask there is nothing new to see
  if (overlay.masks.length > 0) return
  lookCount++
  setLatestScan()
}

export function handleTouch(): void {
  hideReadCodes()
  markScreenAsSeen()
}

/** Returns who receives the next typed key: the latest code or the open popup. If there is neither, the focused field gets the key. */
export function getKeyReceiver(): Keypad | undefined {
  const popup = getTopKeypad()
  return latestScan?.shouldTakeKeys(popup) ? latestScan : popup
}

/**
 * Called when an input field is about to submit a code. `from` is the time of the code's first key. Returns false if the code only
 * repeats the last one because the scanner's trigger was pulled twice.
 */
export function registerCode(code: string, isScanned: boolean, from = performance.now()): boolean {
  const isAgain = latestScan?.isRepeatedBy(code, from)
  if (isAgain) latestScan?.onRepeatedScan()
  // slow scanners look like a person typing, but nobody types a code by hand while a loading mask is shown
  else if (isScanned || overlay.masks.length > 0) setLatestScan(new Scan(code, true))
  else markScreenAsSeen()
  return !isAgain
}

/** Returns the `Scan` of a code that a field has just submitted. Codes that were typed there, or read by the camera, get a new one. */
export const getSubmittedScan = (code: string): Scan =>
  latestScan?.state === 'read' && latestScan.code === code ? latestScan : new Scan(code, false)

/** Marks a code that a field has just submitted as not found. Returns false if the code was typed by hand. */
export function markAsNotFound(code: string): boolean {
  const scan = getSubmittedScan(code)
  if (scan.isScanned) scan.state = 'missed'
  return scan.isScanned
}

/**
 * Reports a number that was typed while no popup was open, together with the scanned code that it was meant for and that wasn't found.
 * Returns false if there is no such code, or if `text` may be a code itself: it has more than five digits and no decimal point.
 */
export function attachToMissedCode(text: string): boolean {
  if (latestScan?.state !== 'missed' || !/^(\d{1,5}|\d*\.\d+)$/.test(text.replace(/,/g, ''))) return false
  latestScan.state = 'over'
  reportMissedCode('未录入', latestScan.code, text)
  return true
}
