import { dialogs, type Keypad, type NumberKeypad } from './dialogs'
import { overlay } from './overlay'
import { hideUnknownCodesOnceSeen, reportUnknownCode } from './unknown-codes'

/*
 * Decides where the numbers go that the user types on the number keys of the device: to a scanned code, or to the open popup.
 *
 * Users who scan many products don't look at the screen: they scan, type a quantity, press Enter and scan the next product. So while a
 * scanned code is queued or being looked up, typed keys are stored with that code, even if another popup is open. Otherwise the keys go
 * to the topmost popup.
 *
 * A user who touches the screen, types a code by hand, or presses Backspace with nothing to delete is looking at the screen. From then
 * on, their keys go to what they see.
 */

/** Returns the keypad of the topmost dialog. Returns undefined while a spinner is shown, because dialogs accept no keys then. */
export const getKeypadOfTopDialog = (): NumberKeypad | undefined =>
  overlay.masks.length === 0 ? dialogs[dialogs.length - 1]?.keypad : undefined

/**
 * The code that typed keys belong to: the last scanned one, or the one being processed. Cleared when the user touches the screen, or shows
 * in another way that they are looking at it.
 */
let latestScan: Scan | undefined
/** How many times the user has shown that they are looking at the screen, for example by touching it. */
let lookCount = 0
/**
 * Users often pull the scanner's trigger twice, which sends the code again. While a dialog is open, a repeated location is only ignored if
 * it arrives within this time, in milliseconds.
 */
const DOUBLE_PULL_TIME = 600

/** A code that was scanned or typed, together with the numbers that the user typed after it, such as the quantity. */
export class Scan implements Keypad {
  /**
   * - `read`: an input field has just received the code.
   * - `waits`: the code is queued or being looked up.
   * - `open`: the popup for the code is open.
   * - `missed`: no popup has opened for the code, but the user is typing a number for it, or may still do so.
   * - `over`: the code has been processed.
   */
  state: 'read' | 'waits' | 'open' | 'missed' | 'over' = 'read'
  /** Typed keys that no popup has received yet. Each confirmed number ends in ⏎. */
  private typedKeys = ''
  /** Whether the code can't be a storage location, because a number was typed after it, or because it is from a pasted list of products. */
  isProductCode = false
  /** Whether the code was looked up as a storage location, without a result. */
  isUnknownLocation = false
  private isLocation = false
  private readonly lookCountAtStart = lookCount
  private readonly readAt = performance.now()

  constructor(
    readonly code: string,
    /**
     * Whether a hand-held scanner sent the code. Otherwise, the user has typed it or used the camera, so they see on the screen whether the
     * code is found.
     */
    readonly isScanned: boolean,
  ) {}

  /** Called when the stored numbers have changed. */
  onKeysChanged = (): void => {}
  /** Called when a double pull of the trigger has sent the code again, in case the first scan has had no effect yet. */
  onRepeatedScan = (): void => {}

  /** The stored numbers, separated by spaces, to show them to the user. */
  get typedNumbersText(): string {
    return this.typedKeys.replace(/⏎/g, ' ').trim()
  }
  /** Whether the user hasn't looked at the screen since the code arrived. */
  get isScreenUnseenSinceScan(): boolean {
    return this.lookCountAtStart === lookCount
  }
  /** Whether a number was started but not confirmed with Enter. */
  private get hasTypedNumberWithoutEnter(): boolean {
    return /[^⏎]$/.test(this.typedKeys)
  }
  /** Whether the next typed key belongs to this scan, which then stores the key or passes it on to the open `popup`. */
  shouldTakeKeys(popup = getKeypadOfTopDialog()): boolean {
    if (this.state === 'read' || this.state === 'over') return false
    return this.state === 'waits' || this.hasTypedNumberWithoutEnter || popup !== undefined || overlay.masks.length > 0
  }

  press(key: string): void | false {
    const popup = getKeypadOfTopDialog()
    // without a number before it, Enter is meant for the open popup
    if (key === 'enter' && !this.hasTypedNumberWithoutEnter) return popup ? popup.press(key) : false
    // no number is stored here that the user could mean, so they must be looking at the screen and mean the number in the open popup
    if (key === 'delete' && !this.typedKeys && this.state === 'waits') {
      markScreenAsSeen()
      return popup ? popup.press(key) : latestScan === this ? undefined : false
    }
    if (key !== 'enter') this.isProductCode = true
    // pass the key on to the open popup, unless the first part of the number is still stored here: then store the rest here, too
    if (this.state === 'open' && popup && !(popup.hasFocus && this.hasTypedNumberWithoutEnter)) {
      popup.press(key)
      // if no field of the popup has the focus, also store the key here, because the screen lists stored numbers beside their codes
      if (popup.hasFocus) return
    }
    this.typedKeys =
      key === 'delete' ? this.typedKeys.replace(/.⏎?$/, '') : this.typedKeys + (key === 'enter' ? '⏎' : key)
    if (this.state === 'missed') this.finishProcessing()
    this.onKeysChanged()
  }

  remember(): () => void {
    const { typedKeys, isProductCode, state } = this
    const bringBack = state === 'open' ? getKeypadOfTopDialog()?.remember() : undefined
    return () => {
      // if the state has changed since, restore only the unconfirmed number: a popup has received the others, or they were reported
      this.typedKeys = this.state === state ? typedKeys : typedKeys.replace(/.*⏎/, '')
      this.isProductCode = isProductCode
      bringBack?.()
      this.onKeysChanged()
    }
  }

  /**
   * Called when it is this code's turn in the queue. From now on, typed keys belong to this code, unless another one still receives them.
   */
  startProcessing(): void {
    if (latestScan?.shouldTakeKeys()) return
    latestScan = this
    // end the number that was typed earlier, so that the next key starts a new number
    if (this.hasTypedNumberWithoutEnter) this.typedKeys += '⏎'
  }

  /**
   * Types the stored number into the popup that has just opened for the code. Confirms the number there if the user has pressed Enter after
   * it. But if the user has looked at the screen since the scan, they confirm the number themselves, or replace it.
   */
  typeStoredNumberIntoPopup(popup: NumberKeypad): void {
    this.state = 'open'
    const [all, number, isConfirmed] = /^([^⏎]*)(⏎?)/.exec(this.typedKeys) as unknown as [string, string, string]
    if (!all) return
    for (const key of number) popup.press(key)
    if (popup.hasFocus) this.typedKeys = this.typedKeys.slice(all.length)
    if (isConfirmed && this.isScreenUnseenSinceScan) popup.press('enter')
    else if (isConfirmed || latestScan !== this) popup.rest()
  }

  /**
   * Called when the code has been processed. Tells the user about typed numbers that haven't reached any popup. If the user is still typing
   * a number, it is reported later.
   */
  finishProcessing(): void {
    // the user may still type a number for a scanned code that wasn't found
    const isAwaited = this.state === 'missed' && this.isScanned && this.isScreenUnseenSinceScan && !this.typedKeys
    // a user who has touched the screen has seen the stored number, and has typed it into the popup themselves
    const isSeen = this.state === 'open' && !this.isScreenUnseenSinceScan
    const unfinishedNumber = latestScan === this ? this.typedKeys.replace(/.*⏎/, '') : ''
    this.typedKeys = this.typedKeys.slice(0, this.typedKeys.length - unfinishedNumber.length)
    if (this.typedNumbersText && !isSeen) reportUnknownCode('未录入', this.code, this.typedNumbersText)
    this.typedKeys = unfinishedNumber
    this.state = isAwaited || unfinishedNumber ? 'missed' : 'over'
  }

  /** Called when the code was used as a storage location. */
  markCodeAsLocation(): void {
    this.finishProcessing()
    this.isLocation = true
    // Codes from slow scanners look as if they were typed, and typed codes aren't remembered as the latest scan. Remember this one anyway,
    // to recognize a double pull of the trigger.
    if (!latestScan || latestScan.state === 'over') latestScan = this
  }

  /**
   * Whether `code` is this code again, because the user has pulled the scanner's trigger twice. This is assumed while this code is waiting
   * for its quantity, and after it was used as a location. `firstKeyAt` is the time when `code` started to arrive.
   */
  isDuplicateScan(code: string, firstKeyAt: number): boolean {
    const isAwaitingNumber = (this.state === 'waits' || this.state === 'open') && !this.isProductCode
    // while a dialog is open, a location may be repeated on purpose, because two warehouses can each have a location with this name: so
    // only a quick repetition is a double pull
    const time = dialogs.length > 0 ? DOUBLE_PULL_TIME : Number.POSITIVE_INFINITY
    return code === this.code && (isAwaitingNumber || (this.isLocation && firstKeyAt - this.readAt < time))
  }
}

/** Makes `scan` the code that the next typed keys belong to. Without `scan`, they belong to no code. */
function setLatestScan(scan?: Scan): void {
  const before = latestScan
  latestScan = scan
  if (before?.state === 'missed') before.finishProcessing()
}

/** Called when the user is looking at the screen. From now on, the numbers that they type go to the popup or field that they see. */
export function markScreenAsSeen(): void {
  // behind a spinner there is nothing new to see
  if (overlay.masks.length > 0) return
  lookCount++
  setLatestScan()
}

export function markScreenAndCodesSeen(): void {
  hideUnknownCodesOnceSeen()
  markScreenAsSeen()
}

/** Returns the code or the popup that receives the next typed key. If it returns undefined, the key goes to the focused field. */
export function getReceiverOfTypedKeys(): Keypad | undefined {
  const popup = getKeypadOfTopDialog()
  return latestScan?.shouldTakeKeys(popup) ? latestScan : popup
}

/**
 * Called before an input field submits a code. Returns false if the code must be ignored, because the scanner's trigger was pulled twice.
 * `firstKeyAt` is the time when the code started to arrive.
 */
export function registerCodeUnlessRepeated(code: string, isScanned: boolean, firstKeyAt = performance.now()): boolean {
  const isRepeated = latestScan?.isDuplicateScan(code, firstKeyAt)
  if (isRepeated) latestScan?.onRepeatedScan()
  // codes from slow scanners look as if they were typed, but nobody types a code while a spinner is shown
  else if (isScanned || overlay.masks.length > 0) setLatestScan(new Scan(code, true))
  else markScreenAsSeen()
  return !isRepeated
}

/** Returns the `Scan` of a code that a field has just submitted. Creates one if the code was typed by hand or read by the camera. */
export const findOrCreateScan = (code: string): Scan =>
  latestScan?.state === 'read' && latestScan.code === code ? latestScan : new Scan(code, false)

/** Called when a submitted code wasn't found. Returns whether a scanner sent the code: if so, the next typed number belongs to it. */
export function markAsNotFoundIfScanned(code: string): boolean {
  const scan = findOrCreateScan(code)
  if (scan.isScanned) scan.state = 'missed'
  return scan.isScanned
}

/**
 * If the last scanned code wasn't found, the next typed number was meant for it. Tells the user that neither was entered. Returns false if
 * there is no such code, or if `text` may be a code itself: more than five digits without a decimal point.
 */
export function reportNumberAfterUnknownCode(text: string): boolean {
  if (latestScan?.state !== 'missed' || !/^(\d{1,5}|\d*\.\d+)$/.test(text.replace(/,/g, ''))) return false
  latestScan.state = 'over'
  reportUnknownCode('未录入', latestScan.code, text)
  return true
}
