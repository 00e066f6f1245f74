import { dialogs, type Keypad, type NumberKeypad } from './dialogs'
import { overlay } from './overlay'
import { hideUnknownCodesOnceSeen, reportUnknownCode } from './unknown-codes'

/*
 * Decides whether a number that the user types on the device's number keys belongs to a scanned code, or to what is on the screen.
 *
 * Many users scan a product, type its quantity and scan the next one without looking at the screen. So a typed number belongs to the last
 * scanned code. If the popup of an earlier product is still open, the app stores the number until the popup of that code opens.
 *
 * Once the user looks at the screen, typed numbers go to the popup or field that they see. The app assumes that users look at the screen
 * when they
 * - touch it or press the back key
 * - type or paste a code
 * - press Backspace with nothing to delete.
 */

/** Returns the keypad of the topmost dialog. Returns undefined while a spinner is shown, because dialogs accept no keys then. */
export const getKeypadOfTopDialog = (): NumberKeypad | undefined =>
  overlay.spinners.length === 0 ? dialogs[dialogs.length - 1]?.keypad : undefined

/**
 * The code to which typed numbers belong: the last scanned one, or the one being processed. Undefined after the user has looked at the
 * screen, until the next code is scanned or processed.
 */
let latestScan: Scan | undefined
/** How many times the user has looked at the screen. */
let lookCount = 0
/**
 * The longest time between the two scans of a double pull of the trigger, in milliseconds. Only applies to locations, and only while a
 * dialog is open. At other times, any repetition of a location counts as a double pull.
 */
const DOUBLE_PULL_TIME = 600

/** Stands for the Enter key in `typedKeys`. */
const ENTER = '⏎'
const formatTypedNumbers = (typedKeys: string): string => typedKeys.replace(/⏎/g, ' ').trim()
/** Returns the number that was started but not confirmed with Enter: "3" for "12⏎3". */
const getUnconfirmedNumber = (typedKeys: string): string => typedKeys.replace(/.*⏎/, '')

/** A code that was scanned or typed, together with the numbers that the user typed after it, such as the quantity. */
export class Scan implements Keypad {
  /**
   * The progress of the code:
   * - `read`: An input field has just received the code.
   * - `waits`: The code is queued or being looked up.
   * - `open`: The popup for the code is open.
   * - `missed`: The code has no popup (any more), but the user may still type or finish a number for it. That number is then reported as
   *   not entered.
   * - `over`: The code has been processed.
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
     * Whether a hand-held scanner sent the code. Otherwise, the user has typed it or used the camera, so they are looking at the screen and
     * see whether the code is found.
     */
    readonly isScanned: boolean,
  ) {}

  /** Called when the stored numbers have changed. */
  onKeysChanged = (): void => {}
  /**
   * Called when a double pull of the trigger has sent the code again. Can repeat the lookup of a location, in case the first lookup has
   * failed.
   */
  onRepeatedScan = (): void => {}

  /** The stored numbers, separated by spaces, to show them to the user. */
  get typedNumbersText(): string {
    return formatTypedNumbers(this.typedKeys)
  }
  /** Whether the user hasn't looked at the screen since the code arrived. */
  get isScreenUnseenSinceScan(): boolean {
    return this.lookCountAtStart === lookCount
  }
  /** Whether a number was started but not confirmed with Enter. */
  private get hasTypedNumberWithoutEnter(): boolean {
    return /[^⏎]$/.test(this.typedKeys)
  }
  /** Whether the next typed key belongs to this code. If so, `press` stores the key, or passes it on to the open `popup`. */
  shouldTakeKeys(popup = getKeypadOfTopDialog()): boolean {
    if (this.state === 'read' || this.state === 'over') return false
    if (this.state === 'waits' || this.hasTypedNumberWithoutEnter) return true
    return popup !== undefined || overlay.spinners.length > 0
  }

  /** Passes a key on to the open popup, or stores it for the popup of this code. Returns false if the key has no effect here. */
  press(key: string): void | false {
    const popup = getKeypadOfTopDialog()

    const isEnterWithoutNumber = key === 'enter' && !this.hasTypedNumberWithoutEnter
    if (isEnterWithoutNumber) {
      // the Enter is meant for the open popup
      if (popup) return popup.press(key)
      return false
    }

    const hasNothingToDelete = key === 'delete' && !this.typedKeys && this.state === 'waits'
    if (hasNothingToDelete) return this.handleDeleteWithoutNumber(popup)

    if (key !== 'enter') this.isProductCode = true

    const hasPopupTakenKey = this.typeIntoOwnPopup(key, popup)
    if (hasPopupTakenKey) return

    this.storeKey(key)
    // no popup will open for the code, so report the number as soon as it is confirmed
    if (this.state === 'missed') this.finishAndReportNumbers()
    this.onKeysChanged()
  }

  /**
   * Handles Backspace if no stored number can be deleted: the user must be looking at the screen and mean the number in the open popup.
   * Returns false if the key has no effect here.
   */
  private handleDeleteWithoutNumber(popup?: NumberKeypad): void | false {
    markScreenAsSeen()
    if (popup) return popup.press('delete')

    // Behind a spinner, the user has seen nothing new, so the next keys still belong to this code. Backspace then does nothing, but counts
    // as handled.
    const stillReceivesKeys = latestScan === this
    return stillReceivesKeys ? undefined : false
  }

  /** Passes a key on to the popup of this code if it is open. Returns false if the key has to be stored instead. */
  private typeIntoOwnPopup(key: string, popup?: NumberKeypad): boolean {
    if (this.state !== 'open' || !popup) return false

    // keep the number together: if its first part is still stored here, store the rest here, too
    const isFirstPartStored = popup.hasFocus && this.hasTypedNumberWithoutEnter
    if (isFirstPartStored) return false

    popup.press(key)
    // If no field of the popup has the focus, the popup hasn't taken the key. So store the key here, and the screen shows the number beside
    // its code.
    return popup.hasFocus
  }

  private storeKey(key: string): void {
    if (key === 'delete') this.typedKeys = this.typedKeys.replace(/.⏎?$/, '')
    else this.typedKeys += key === 'enter' ? ENTER : key
  }

  /** Remembers the typed numbers, and returns a function that restores them. */
  remember(): () => void {
    const { typedKeys, isProductCode, state } = this
    const restorePopup = state === 'open' ? getKeypadOfTopDialog()?.remember() : undefined
    return () => {
      // If the state has changed in the meantime, the confirmed numbers have already gone to a popup or been reported. So restore only the
      // unconfirmed one.
      this.typedKeys = this.state === state ? typedKeys : getUnconfirmedNumber(typedKeys)
      this.isProductCode = isProductCode
      restorePopup?.()
      this.onKeysChanged()
    }
  }

  /**
   * Called when it is this code's turn in the queue. From now on, typed keys belong to this code, unless they still belong to another one.
   */
  startReceivingKeys(): void {
    if (latestScan?.shouldTakeKeys()) return
    latestScan = this
    // end the number that was typed earlier, so that the next key starts a new number
    if (this.hasTypedNumberWithoutEnter) this.typedKeys += ENTER
  }

  /**
   * Types the stored number into the popup that has just opened for the code. If the user has pressed Enter after the number, the popup
   * also confirms it. But a user who has looked at the screen since the scan confirms or replaces the number themselves.
   */
  typeStoredNumberIntoPopup(popup: NumberKeypad): void {
    this.state = 'open'
    if (!this.typedKeys) return

    const [number = ''] = this.typedKeys.split(ENTER, 1)
    const isConfirmed = this.typedKeys.includes(ENTER)
    for (const key of number) popup.press(key)
    if (popup.hasFocus) this.typedKeys = this.typedKeys.slice(number.length + ENTER.length)

    if (isConfirmed && this.isScreenUnseenSinceScan) {
      popup.press('enter')
      return
    }

    // The user has finished the number if they have pressed Enter, scanned another code or looked at the screen. The next key then starts a
    // new number in the popup.
    const isNumberFinished = isConfirmed || latestScan !== this
    if (isNumberFinished) popup.rest()
  }

  /**
   * Called when the code has been processed. Tells the user about typed numbers that haven't reached any popup. If the user is still typing
   * a number, it is reported later.
   */
  finishAndReportNumbers(): void {
    // the code wasn't found, but the user hasn't seen that yet, and may type its quantity next
    const isNumberExpected =
      this.state === 'missed' && this.isScanned && this.isScreenUnseenSinceScan && !this.typedKeys
    // the user may still be typing a number, unless the next keys belong to another code or to the screen
    const unfinishedNumber = latestScan === this ? getUnconfirmedNumber(this.typedKeys) : ''

    const finishedKeys = this.typedKeys.slice(0, this.typedKeys.length - unfinishedNumber.length)
    this.reportNumbersWithoutPopup(finishedKeys)

    this.typedKeys = unfinishedNumber
    const mayTypingGoOn = isNumberExpected || unfinishedNumber !== ''
    this.state = mayTypingGoOn ? 'missed' : 'over'
  }

  /** Tells the user about typed numbers that haven't reached any popup. */
  private reportNumbersWithoutPopup(typedKeys: string): void {
    // if the user has looked at the screen since the scan, assume that they typed the number into the open popup themselves
    const isSeen = this.state === 'open' && !this.isScreenUnseenSinceScan
    const numbers = formatTypedNumbers(typedKeys)
    if (numbers && !isSeen) reportUnknownCode('未录入', this.code, numbers)
  }

  /** Called when the code was used as a storage location. */
  markCodeAsLocation(): void {
    this.finishAndReportNumbers()
    this.isLocation = true
    // Codes from slow scanners look as if they were typed, and typed codes aren't remembered as the latest scan. Remember this one anyway,
    // to recognize a double pull of the trigger.
    if (!latestScan || latestScan.state === 'over') latestScan = this
  }

  /**
   * Whether `code` repeats this scan, because the user has pulled the scanner's trigger twice. This is assumed if this code is still being
   * processed and has no quantity yet, or if it was used as a location. `firstKeyAt` is the time when `code` started to arrive.
   */
  isDuplicateScan(code: string, firstKeyAt: number): boolean {
    if (code !== this.code) return false

    const isBeingProcessed = this.state === 'waits' || this.state === 'open'
    const hasQuantityOrIsPasted = this.isProductCode
    if (isBeingProcessed && !hasQuantityOrIsPasted) return true
    if (!this.isLocation) return false

    // While a dialog is open, the user may scan the same location twice on purpose, because two warehouses can each have a location with
    // this name. So only a quick repetition is a double pull.
    return dialogs.length === 0 || firstKeyAt - this.readAt < DOUBLE_PULL_TIME
  }
}

/** Makes `scan` the code to which the next typed keys belong. Without `scan`, they belong to no code. */
function setLatestScan(scan?: Scan): void {
  const before = latestScan
  latestScan = scan
  if (before?.state === 'missed') before.finishAndReportNumbers()
}

/** Called when the user looks at the screen (see above). From now on, typed numbers go to the popup or field that they see. */
export function markScreenAsSeen(): void {
  // behind a spinner there is nothing new to see
  if (overlay.spinners.length > 0) return
  lookCount++
  setLatestScan()
}

/**
 * Called when the user touches the screen or presses the back key. Also removes the list of unknown codes, once it has been visible for
 * long enough.
 */
export function markScreenAsTouched(): void {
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
  if (latestScan?.isDuplicateScan(code, firstKeyAt)) {
    latestScan.onRepeatedScan()
    return false
  }
  // nobody types a code while a spinner is shown, so a code that arrives then is from a slow scanner, even if it looks typed
  if (isScanned || overlay.spinners.length > 0) setLatestScan(new Scan(code, true))
  else markScreenAsSeen()
  return true
}

/** Returns the `Scan` of a code that a field has just submitted. Creates one if the code was typed by hand or read by the camera. */
export const findOrCreateScan = (code: string): Scan =>
  latestScan?.state === 'read' && latestScan.code === code ? latestScan : new Scan(code, false)

/** Called when a submitted code wasn't found. Returns true if a scanner sent the code: the next typed number then belongs to the code. */
export function markAsNotFoundIfScanned(code: string): boolean {
  const scan = findOrCreateScan(code)
  if (scan.isScanned) scan.state = 'missed'
  return scan.isScanned
}

/**
 * If the last scanned code wasn't found, the typed number `text` belongs to it: reports both as not entered, and returns true. Returns
 * false if there is no such code, or if `text` isn't such a number: more than five digits without a decimal point may be a code.
 */
export function reportNumberOfUnknownCode(text: string): boolean {
  const isNumber = /^(\d{1,5}|\d*\.\d+)$/.test(text.replace(/,/g, ''))
  if (latestScan?.state !== 'missed' || !isNumber) return false
  latestScan.state = 'over'
  reportUnknownCode('未录入', latestScan.code, text)
  return true
}
