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
 * | State            | Typed numbers               | Next state                                                                         |
 * |------------------|-----------------------------|------------------------------------------------------------------------------------|
 * | `received`       | aren't assigned to the code | `queued`; on screens without a queue, `awaitingNumber` if the code isn't found     |
 * | `queued`         | are stored                  | `popupOpen` when its popup opens, `awaitingNumber` if the code isn't found         |
 * | `popupOpen`      | go to the popup             | `finished` when the popup closes, or `awaitingNumber` while a number is unfinished |
 * | `awaitingNumber` | are reported as not entered | `finished` once a number is reported, the user scans on or looks at the screen     |
 * | `finished`       | aren't assigned to the code |                                                                                    |
 *
 * If the screen accepts no more codes, or the code was a storage location, `queued` is followed by `finished`.
 */
type ScanState = 'received' | 'queued' | 'popupOpen' | 'awaitingNumber' | 'finished'

/**
 * A code that was scanned or typed, together with the numbers that the user typed after it, such as the quantity. The numbers are stored
 * here until the popup of the code opens.
 */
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

  /**
   * Whether a hand-held scanner sent the code. Otherwise, the user has typed it or used the camera, so they are looking at the screen and
   * see whether the code is found.
   */
  readonly isScanned: boolean

  constructor(
    readonly code: string,
    { isScanned }: { isScanned: boolean },
  ) {
    this.isScanned = isScanned
  }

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

    // store the number until the popup of this code opens
    if (this.state === 'queued') return true
    // the start of the number is already stored here
    if (this.unconfirmedNumber) return true

    // If nothing covers the scan field, return false: the field then receives the number. When the user presses Enter,
    // `reportNumberOfUnknownCode` assigns the number to this code.
    const isScanFieldCovered = popup !== undefined || overlay.spinners.length > 0
    return isScanFieldCovered
  }

  /** Handles a typed key that belongs to this code: passes it on to the open popup, or stores it until the popup of this code opens. */
  press(key: string): void | 'ignored' {
    const popup = getKeypadOfTopDialog()
    const hasNothingToConfirm = !this.unconfirmedNumber
    if (key === 'enter' && hasNothingToConfirm) return this.pressEnterWithoutNumber(popup)
    // Backspace can also change a number that was already confirmed
    const hasNothingToDelete = this.state === 'queued' && !this.hasTypedNumbers
    if (key === 'delete' && hasNothingToDelete) return this.deleteWithoutNumber(popup)

    // only products have quantities, and a typed or corrected number is one
    if (key !== 'enter') this.isProductCode = true

    const hasPopupTakenKey = this.typeIntoOwnPopup(key, popup)
    if (hasPopupTakenKey) return

    this.storeKey(key)
    // the code wasn't found, so no popup will open: report the number as soon as the user has confirmed it with Enter
    if (this.state === 'awaitingNumber') this.finishAndReportNumbers()
    this.onNumbersChanged()
  }

  /** Handles Enter if no stored number can be confirmed: it is meant for the open popup. */
  private pressEnterWithoutNumber(popup?: NumberKeypad): void | 'ignored' {
    if (!popup) return 'ignored'
    return popup.press('enter')
  }

  /** Handles Backspace while no number is stored here that could be deleted. */
  private deleteWithoutNumber(popup?: NumberKeypad): void | 'ignored' {
    // the user can't see what they would delete, so Backspace does nothing
    const isScreenBlocked = overlay.spinners.length > 0
    if (isScreenBlocked) return undefined

    // the user must be looking at the screen, because they want to delete a digit in the open popup or in the scan field
    markScreenAsSeen()
    return popup ? popup.press('delete') : 'ignored'
  }

  /** Types a key into the popup of this code if it is open. Returns false if the key has to be stored instead. */
  private typeIntoOwnPopup(key: string, popup?: NumberKeypad): boolean {
    if (this.state !== 'popupOpen' || !popup) return false

    // keep the number together: if its first part is still stored here, store the rest here, too
    const isFirstPartStored = this.unconfirmedNumber !== ''
    if (popup.hasFocus && isFirstPartStored) return false

    // If no field of the popup has the focus, press the key anyway: the popup then shows the user which field to tap. The key is stored
    // here, and the screen shows the number beside its code.
    popup.press(key)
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
      // If the state has changed in the meantime, the confirmed numbers have already gone to a popup or been reported. The unconfirmed one
      // hasn't, because the user was still typing.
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
    // if a number was typed while the code was waiting, the next key starts a new one
    this.confirmStoredNumber()
  }

  /**
   * Types the first stored number into the popup that has just opened for the code. If the user has pressed Enter after the number, the
   * popup also confirms it. But a user who has looked at the screen since the scan confirms or replaces the number themselves.
   */
  typeStoredNumberIntoPopup(popup: NumberKeypad): void {
    this.state = 'popupOpen'
    if (!this.hasTypedNumbers) return

    const isConfirmed = this.confirmedNumbers.length > 0
    this.moveFirstNumberToPopup(popup)
    if (isConfirmed && !this.hasUserLookedSince) {
      popup.press('enter')
      return
    }

    // after another scan or a look at the screen, this code is no longer the active one, and no more digits of the number can follow
    const canDigitsFollow = !isConfirmed && activeScan === this
    if (!canDigitsFollow) popup.endNumber()
  }

  private moveFirstNumberToPopup(popup: NumberKeypad): void {
    const [confirmedNumber, ...laterNumbers] = this.confirmedNumbers
    for (const key of confirmedNumber ?? this.unconfirmedNumber) popup.press(key)

    // without a focused field, the popup hasn't taken the number, so it stays stored here
    if (!popup.hasFocus) return
    this.confirmedNumbers = laterNumbers
    if (confirmedNumber === undefined) this.unconfirmedNumber = ''
  }

  /**
   * Called when the code has been processed. Tells the user about typed numbers that haven't reached any popup. If the user is still typing
   * a number, the code becomes `awaitingNumber`, and the number is reported as soon as it is complete.
   */
  finishAndReportNumbers(): void {
    // the code is already `awaitingNumber`, and there is no number to report yet
    if (this.canFirstNumberFollow) return

    const isStillTyping = activeScan === this && this.unconfirmedNumber !== ''
    if (!isStillTyping) this.confirmStoredNumber()
    this.reportConfirmedNumbers()
    this.confirmedNumbers = []
    this.state = isStillTyping ? 'awaitingNumber' : 'finished'
  }

  /** Whether the user may still type a quantity after a code that wasn't found, because they haven't seen that yet. */
  private get canFirstNumberFollow(): boolean {
    const hasSeenResult = !this.isScanned || this.hasUserLookedSince
    return this.state === 'awaitingNumber' && !this.hasTypedNumbers && !hasSeenResult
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
    // after typing a quantity, which sets `isProductCode`, the user scans the same product again on purpose
    if (isBeingProcessed && !this.isProductCode) return true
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
  if (earlierScan?.state === 'awaitingNumber') earlierScan.finishAndReportNumbers()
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
export function registerCodeUnlessRepeated(
  code: string,
  { isScanned, firstKeyAt = performance.now() }: { isScanned: boolean; firstKeyAt?: number },
): boolean {
  if (activeScan?.isDuplicateScan(code, firstKeyAt)) {
    activeScan.onRepeatedScan()
    return false
  }
  // nobody types a code while a spinner is shown, so a code that arrives then is from a slow scanner, even if it looks typed
  if (isScanned || overlay.spinners.length > 0) setActiveScan(new Scan(code, { isScanned: true }))
  else markScreenAsSeen()
  return true
}

/** Returns the `Scan` of a code that a field has just submitted. Creates one if the code was typed by hand or read by the camera. */
export const findOrCreateScan = (code: string): Scan =>
  activeScan?.state === 'received' && activeScan.code === code ? activeScan : new Scan(code, { isScanned: false })

/** Called when a submitted code wasn't found. Returns true if a scanner sent the code: the next typed number then belongs to the code. */
export function markAsNotFoundIfScanned(code: string): boolean {
  const scan = findOrCreateScan(code)
  if (scan.isScanned) scan.state = 'awaitingNumber'
  return scan.isScanned
}

/**
 * If the last scanned code wasn't found, the typed number `text` belongs to it: reports both as not entered, and returns true. Returns
 * false if no code is waiting for a number, or if `text` may be a code: more than five digits without a decimal point.
 */
export function reportNumberOfUnknownCode(text: string): boolean {
  const isNumber = /^(\d{1,5}|\d*\.\d+)$/.test(text.replace(/,/g, ''))
  if (activeScan?.state !== 'awaitingNumber' || !isNumber) return false
  activeScan.state = 'finished'
  reportUnknownCode('未录入', activeScan.code, text)
  return true
}
