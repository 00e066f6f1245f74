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
let activeScan: Scan | undefined
/** How many times the user has looked at the screen. */
let lookCount = 0
/**
 * The longest time between the two scans of a double pull of the trigger, in milliseconds. Only applies to locations, and only while a
 * dialog is open. At other times, any repetition of a location counts as a double pull.
 */
const DOUBLE_PULL_TIME = 600

/**
 * The progress of a code. It decides what happens to numbers that are typed after the code:
 *
 * | State          | Typed numbers               | Next state                                                                       |
 * |----------------|-----------------------------|----------------------------------------------------------------------------------|
 * | `received`     | aren't assigned to the code | `queued`; on screens without a queue, `withoutPopup` if the code isn't found     |
 * | `queued`       | are stored                  | `popupOpen` when its popup opens, `withoutPopup` if the code isn't found         |
 * | `popupOpen`    | go to the popup             | `finished` when the popup closes, or `withoutPopup` while a number is unfinished |
 * | `withoutPopup` | are reported as not entered | `finished` once a number is reported, the user scans on or looks at the screen   |
 * | `finished`     | aren't assigned to the code |                                                                                  |
 *
 * If the screen accepts no more codes, or the code was a storage location, `queued` is followed by `finished`.
 */
type ScanState = 'received' | 'queued' | 'popupOpen' | 'withoutPopup' | 'finished'

/** A code that was scanned or typed, together with the numbers that the user typed after it, such as the quantity. */
export class Scan implements Keypad {
  state: ScanState = 'received'
  /** Typed numbers that the user has confirmed with Enter, but that no popup has received yet. */
  private confirmedNumbers: readonly string[] = []
  /** The number that the user has started to type after the confirmed ones. */
  private unconfirmedNumber = ''
  /** Whether the code can't be a storage location, because a number was typed after it, or because it is from a pasted list of products. */
  isProductCode = false
  /** Whether the code was looked up as a storage location, without a result. */
  isUnknownLocation = false
  private isLocation = false
  private readonly lookCountAtStart = lookCount
  private readonly receivedAt = performance.now()

  constructor(
    readonly code: string,
    /**
     * Whether a hand-held scanner sent the code. Otherwise, the user has typed it or used the camera, so they are looking at the screen and
     * see whether the code is found.
     */
    readonly isScanned: boolean,
  ) {}

  /** Called when the stored numbers have changed. */
  onNumbersChanged = (): void => {}
  /**
   * Called when a double pull of the trigger has sent the code again. Can repeat the lookup of a location, in case the first lookup has
   * failed.
   */
  onRepeatedScan = (): void => {}

  /** The stored numbers, separated by spaces, to show them to the user. */
  get typedNumbersText(): string {
    return [...this.confirmedNumbers, this.unconfirmedNumber].join(' ').trim()
  }
  private get hasTypedNumbers(): boolean {
    return this.typedNumbersText !== ''
  }
  /** Whether the user has looked at the screen since the code arrived. */
  get hasUserLookedSince(): boolean {
    return this.lookCountAtStart !== lookCount
  }

  // ---- typed keys ----

  /** Whether the next typed key belongs to this code. If so, `press` stores the key, or passes it on to the open `popup`. */
  shouldTakeKeys(popup = getKeypadOfTopDialog()): boolean {
    if (this.state === 'received' || this.state === 'finished') return false
    if (this.state === 'queued' || this.unconfirmedNumber) return true
    // If nothing covers the scan field, the field receives the number. On Enter, `reportNumberOfUnknownCode` assigns it to this code.
    return popup !== undefined || overlay.spinners.length > 0
  }

  /** Passes a key on to the open popup, or stores it for the popup of this code. */
  press(key: string): void | 'ignored' {
    const popup = getKeypadOfTopDialog()
    if (key === 'enter' && !this.unconfirmedNumber) return this.pressEnterWithoutNumber(popup)
    if (key === 'delete' && !this.hasTypedNumbers && this.state === 'queued') return this.deleteWithoutNumber(popup)

    // only products have quantities, and a typed or corrected number is one
    if (key !== 'enter') this.isProductCode = true

    const hasPopupTakenKey = this.typeIntoOwnPopup(key, popup)
    if (hasPopupTakenKey) return

    this.storeKey(key)
    // no popup will open for the code, so report the number as soon as it is confirmed
    if (this.state === 'withoutPopup') this.finishAndReportNumbers()
    this.onNumbersChanged()
  }

  /** Handles Enter if no stored number can be confirmed: it is meant for the open popup. */
  private pressEnterWithoutNumber(popup?: NumberKeypad): void | 'ignored' {
    if (!popup) return 'ignored'
    return popup.press('enter')
  }

  /**
   * Handles Backspace if no stored number can be deleted: the user must be looking at the screen, and mean the number in the open popup.
   */
  private deleteWithoutNumber(popup?: NumberKeypad): void | 'ignored' {
    markScreenAsSeen()
    if (popup) return popup.press('delete')

    // Behind a spinner, the user has seen nothing new, so the next keys still belong to this code. Backspace then does nothing, but isn't
    // passed on to the scan field either.
    const stillReceivesKeys = activeScan === this
    if (!stillReceivesKeys) return 'ignored'
  }

  /** Types a key into the popup of this code if it is open. Returns false if the key has to be stored instead. */
  private typeIntoOwnPopup(key: string, popup?: NumberKeypad): boolean {
    if (this.state !== 'popupOpen' || !popup) return false

    // keep the number together: if its first part is still stored here, store the rest here, too
    const isFirstPartStored = popup.hasFocus && this.unconfirmedNumber !== ''
    if (isFirstPartStored) return false

    popup.press(key)
    // If no field of the popup has the focus, the popup hasn't taken the key. So store the key here, and the screen shows the number beside
    // its code.
    return popup.hasFocus
  }

  private storeKey(key: string): void {
    if (key === 'enter') this.confirmStoredNumber()
    else if (key === 'delete') this.deleteLastDigit()
    else this.unconfirmedNumber += key
  }

  /** Ends the number that is being typed, if there is one, so that the next key starts a new number. */
  private confirmStoredNumber(): void {
    if (!this.unconfirmedNumber) return
    this.confirmedNumbers = [...this.confirmedNumbers, this.unconfirmedNumber]
    this.unconfirmedNumber = ''
  }

  /** Deletes the last digit. If the last number was already confirmed, the user can then type on and has to confirm it again. */
  private deleteLastDigit(): void {
    if (!this.unconfirmedNumber) {
      this.unconfirmedNumber = this.confirmedNumbers[this.confirmedNumbers.length - 1] ?? ''
      this.confirmedNumbers = this.confirmedNumbers.slice(0, -1)
    }
    this.unconfirmedNumber = this.unconfirmedNumber.slice(0, -1)
  }

  /** Returns a function that restores the typed numbers as they are now, here and in the popup of this code. */
  createUndoAction(): () => void {
    const { confirmedNumbers, unconfirmedNumber, isProductCode, state } = this
    const restorePopup = state === 'popupOpen' ? getKeypadOfTopDialog()?.createUndoAction() : undefined
    return () => {
      // if the state has changed in the meantime, the confirmed numbers have already gone to a popup or been reported
      this.confirmedNumbers = this.state === state ? confirmedNumbers : []
      this.unconfirmedNumber = unconfirmedNumber
      this.isProductCode = isProductCode
      restorePopup?.()
      this.onNumbersChanged()
    }
  }

  // ---- progress ----

  /**
   * Called when it is this code's turn in the queue. From now on, typed keys belong to this code, unless they still belong to another one.
   */
  startReceivingKeys(): void {
    if (activeScan?.shouldTakeKeys()) return
    activeScan = this
    this.confirmStoredNumber()
  }

  /**
   * Types the first stored number into the popup that has just opened for the code. If the user has pressed Enter after the number, the
   * popup also confirms it. But a user who has looked at the screen since the scan confirms or replaces the number themselves.
   */
  typeStoredNumberIntoPopup(popup: NumberKeypad): void {
    this.state = 'popupOpen'
    if (!this.hasTypedNumbers) return

    const [confirmedNumber, ...laterNumbers] = this.confirmedNumbers
    const isConfirmed = confirmedNumber !== undefined
    for (const key of confirmedNumber ?? this.unconfirmedNumber) popup.press(key)
    // without a focused field, the popup hasn't taken the number
    if (popup.hasFocus) {
      this.confirmedNumbers = laterNumbers
      if (!isConfirmed) this.unconfirmedNumber = ''
    }

    if (isConfirmed && !this.hasUserLookedSince) {
      popup.press('enter')
      return
    }

    // The user has finished the number if they have pressed Enter, scanned another code or looked at the screen. The next key then starts a
    // new number in the popup.
    const isNumberFinished = isConfirmed || activeScan !== this
    if (isNumberFinished) popup.endNumber()
  }

  /**
   * Called when the code has been processed. Tells the user about typed numbers that haven't reached any popup. If the user is still typing
   * a number, or may start one, the code stays `withoutPopup` until that number can be reported, too.
   */
  finishAndReportNumbers(): void {
    // the code wasn't found, but the user hasn't seen that yet, and may type its quantity next
    const isNumberExpected =
      this.state === 'withoutPopup' && this.isScanned && !this.hasUserLookedSince && !this.hasTypedNumbers
    const isStillTyping = activeScan === this && this.unconfirmedNumber !== ''

    if (!isStillTyping) this.confirmStoredNumber()
    this.reportConfirmedNumbers()
    this.confirmedNumbers = []
    this.state = isNumberExpected || isStillTyping ? 'withoutPopup' : 'finished'
  }

  /** Tells the user about typed numbers that haven't reached any popup. */
  private reportConfirmedNumbers(): void {
    // if the user has looked at the screen since the scan, assume that they typed the number into the open popup themselves
    const isSeen = this.state === 'popupOpen' && this.hasUserLookedSince
    const hasNumbers = this.confirmedNumbers.length > 0
    if (hasNumbers && !isSeen) reportUnknownCode('未录入', this.code, this.confirmedNumbers.join(' '))
  }

  /** Called when the code was used as a storage location. */
  markCodeAsLocation(): void {
    this.finishAndReportNumbers()
    this.isLocation = true
    // Codes from slow scanners look as if they were typed, and typed codes never become the active scan. Remember this one anyway, to
    // recognize a double pull of the trigger.
    if (!activeScan || activeScan.state === 'finished') activeScan = this
  }

  /**
   * Whether `code` repeats this scan, because the user has pulled the scanner's trigger twice. This is assumed if this code is still being
   * processed and has no quantity yet, or if it was used as a location. `firstKeyAt` is the time when `code` started to arrive.
   */
  isDuplicateScan(code: string, firstKeyAt: number): boolean {
    if (code !== this.code) return false

    const isBeingProcessed = this.state === 'queued' || this.state === 'popupOpen'
    const hasQuantityOrIsPasted = this.isProductCode
    if (isBeingProcessed && !hasQuantityOrIsPasted) return true
    if (!this.isLocation) return false

    // While a dialog is open, the user may scan the same location twice on purpose, because two warehouses can each have a location with
    // this name. So only a quick repetition is a double pull.
    return dialogs.length === 0 || firstKeyAt - this.receivedAt < DOUBLE_PULL_TIME
  }
}

/** Makes `scan` the code to which the next typed numbers belong. Without `scan`, they belong to no code. */
function setActiveScan(scan?: Scan): void {
  const earlierScan = activeScan
  activeScan = scan
  // no more numbers can follow the earlier code
  if (earlierScan?.state === 'withoutPopup') earlierScan.finishAndReportNumbers()
}

/** Called when the user looks at the screen (see above). From now on, typed numbers go to the popup or field that they see. */
export function markScreenAsSeen(): void {
  // behind a spinner there is nothing new to see
  if (overlay.spinners.length > 0) return
  lookCount++
  setActiveScan()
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
  return activeScan?.shouldTakeKeys(popup) ? activeScan : popup
}

/**
 * Called before an input field submits a code. Returns false if the code must be ignored, because the scanner's trigger was pulled twice.
 * `firstKeyAt` is the time when the code started to arrive.
 */
export function registerCodeUnlessRepeated(code: string, isScanned: boolean, firstKeyAt = performance.now()): boolean {
  if (activeScan?.isDuplicateScan(code, firstKeyAt)) {
    activeScan.onRepeatedScan()
    return false
  }
  // nobody types a code while a spinner is shown, so a code that arrives then is from a slow scanner, even if it looks typed
  if (isScanned || overlay.spinners.length > 0) setActiveScan(new Scan(code, true))
  else markScreenAsSeen()
  return true
}

/** Returns the `Scan` of a code that a field has just submitted. Creates one if the code was typed by hand or read by the camera. */
export const findOrCreateScan = (code: string): Scan =>
  activeScan?.state === 'received' && activeScan.code === code ? activeScan : new Scan(code, false)

/** Called when a submitted code wasn't found. Returns true if a scanner sent the code: the next typed number then belongs to the code. */
export function markAsNotFoundIfScanned(code: string): boolean {
  const scan = findOrCreateScan(code)
  if (scan.isScanned) scan.state = 'withoutPopup'
  return scan.isScanned
}

/**
 * If the last scanned code wasn't found, the typed number `text` belongs to it: reports both as not entered, and returns true. Returns
 * false if there is no such code, or if `text` isn't such a number: more than five digits without a decimal point may be a code.
 */
export function reportNumberOfUnknownCode(text: string): boolean {
  const isNumber = /^(\d{1,5}|\d*\.\d+)$/.test(text.replace(/,/g, ''))
  if (activeScan?.state !== 'withoutPopup' || !isNumber) return false
  activeScan.state = 'finished'
  reportUnknownCode('未录入', activeScan.code, text)
  return true
}
