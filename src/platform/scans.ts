import { dialogs, type Keypad, type NumberKeypad } from './dialogs'
import { overlay } from './overlay'
import { reportUnknownCode, startRemovingUnknownCodes } from './unknown-codes'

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
 * A code that was scanned or typed, together with the numbers that the user types after it, such as the quantity.
 *
 * For example, the user scans a product, and types 5 and Enter before its popup is open. The number is stored here. When the popup opens,
 * the app types the number into it, and confirms it.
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

  /** Whether the next typed key is part of a number for this code. If not, the key goes to the popup or field on the screen. */
  shouldTakeKeys(popup = getKeypadOfTopDialog()): boolean {
    if (this.state === 'received' || this.state === 'finished') return false

    const isNumberStarted = this.unconfirmedNumber !== ''
    if (this.state === 'queued' || isNumberStarted) return true

    // if nothing covers the scan field, the user types the number there, and `reportNumberOfUnknownCode` assigns it to this code
    const isScanFieldCovered = popup !== undefined || overlay.spinners.length > 0
    return isScanFieldCovered
  }

  /** Handles a key that the user types after this code, usually a digit of the quantity. */
  press(key: string): void | 'ignored' {
    const popup = getKeypadOfTopDialog()
    if (this.isKeyWithoutNumber(key)) return this.pressOnScreen(key, popup)

    // storage locations have no quantity, so a code with a typed number is a product
    if (key !== 'enter') this.isProductCode = true

    const isTyped = this.typeIntoOwnPopup(key, popup)
    if (!isTyped) this.storeKey(key)
  }

  /** Whether the key is an Enter or Backspace, but no number is stored here that it could confirm or change. */
  private isKeyWithoutNumber(key: string): boolean {
    if (key === 'enter') return this.unconfirmedNumber === ''
    return key === 'delete' && this.state === 'queued' && !this.hasTypedNumbers
  }

  /** Handles an Enter or Backspace that is meant for the open popup. Without a popup, the key is ignored here and goes to the scan field. */
  private pressOnScreen(key: string, popup?: NumberKeypad): void | 'ignored' {
    if (key === 'delete') {
      // behind a spinner, the user can't see what they would delete
      if (overlay.spinners.length > 0) return undefined
      // a user who corrects something on the screen is looking at it
      markScreenAsSeen()
    }
    return popup ? popup.press(key) : 'ignored'
  }

  /** Types a key into this code's popup. Returns false if the popup isn't open or can't take the key. */
  private typeIntoOwnPopup(key: string, popup?: NumberKeypad): boolean {
    if (this.state !== 'popupOpen' || !popup) return false

    // the first digits were stored because no field had the focus, so store the others, too
    const isNumberStored = this.unconfirmedNumber !== ''
    if (popup.hasFocus && isNumberStored) return false

    // without a focused field, the popup doesn't take the key, but shows the user which field to tap
    popup.press(key)
    return popup.hasFocus
  }

  /** Stores a key of a number until this code's popup opens. */
  private storeKey(key: string): void {
    if (key === 'enter') this.confirmNumber()
    else if (key === 'delete') this.deleteLastDigit()
    else this.unconfirmedNumber += key

    // the code wasn't found, so no popup will open: once the number is complete, tell the user that it wasn't entered
    if (this.state === 'awaitingNumber') this.finishAndReportNumbers()
    this.onNumbersChanged()
  }

  /** Ends the number that the user is typing, if there is one. The next key then starts a new number. */
  private confirmNumber(): void {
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

  /** Returns a function that undoes the next keys, in case they turn out to be the start of another scanned code. */
  createUndoAction(): () => void {
    const { confirmedNumbers, unconfirmedNumber, isProductCode, state } = this
    const restorePopup = state === 'popupOpen' ? getKeypadOfTopDialog()?.createUndoAction() : undefined
    return () => {
      // when the state changes, confirmed numbers leave this object: a popup receives them, or they are reported as not entered
      const hasStateChanged = this.state !== state
      this.confirmedNumbers = hasStateChanged ? [] : confirmedNumbers
      this.unconfirmedNumber = unconfirmedNumber
      this.isProductCode = isProductCode
      restorePopup?.()
      this.onNumbersChanged()
    }
  }

  // ---- progress ----

  /** Called when the queue reaches this code. The next typed numbers belong to it, unless the last scanned code still takes them. */
  startReceivingKeys(): void {
    const doesLastScanTakeKeys = activeScan?.shouldTakeKeys()
    if (doesLastScanTakeKeys) return

    activeScan = this
    // a number that was typed while the code was waiting is complete
    this.confirmNumber()
  }

  /** Called when the popup of this code has opened. Types the number that the user has typed in the meantime, if there is one. */
  typeStoredNumberIntoPopup(popup: NumberKeypad): void {
    this.state = 'popupOpen'
    if (!this.hasTypedNumbers) return

    const isConfirmed = this.confirmedNumbers.length > 0
    this.moveFirstNumberToPopup(popup)

    const isUserStillTyping = !isConfirmed && activeScan === this
    if (isUserStillTyping) return

    // users who have looked at the screen since the scan check the number themselves: they confirm it, or type another one instead
    const canConfirm = isConfirmed && !this.hasUserLookedSince
    if (canConfirm) popup.press('enter')
    else popup.endNumber()
  }

  /** Types the first stored number into the popup. The number stays stored if the popup can't take it, because no field has the focus. */
  private moveFirstNumberToPopup(popup: NumberKeypad): void {
    const [confirmedNumber, ...laterNumbers] = this.confirmedNumbers
    const firstNumber = confirmedNumber ?? this.unconfirmedNumber
    for (const key of firstNumber) popup.press(key)
    if (!popup.hasFocus) return

    this.confirmedNumbers = laterNumbers
    if (confirmedNumber === undefined) this.unconfirmedNumber = ''
  }

  /** Called when the code has been processed. Tells the user which typed numbers weren't entered, once they have finished typing. */
  finishAndReportNumbers(): void {
    // the code wasn't found, and the user may still type its quantity
    if (this.isWaitingForFirstNumber) return

    const isStillTyping = activeScan === this && this.unconfirmedNumber !== ''
    if (!isStillTyping) this.confirmNumber()
    this.reportConfirmedNumbers()
    this.confirmedNumbers = []
    this.state = isStillTyping ? 'awaitingNumber' : 'finished'
  }

  /** Whether the user may still type a quantity after a code that wasn't found, because they haven't seen that yet. */
  private get isWaitingForFirstNumber(): boolean {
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
   * Whether the user has scanned the same code twice by mistake, by pulling the scanner's trigger twice. `firstKeyAt` is the time when the
   * second `code` started to arrive.
   */
  isDuplicateScan(code: string, firstKeyAt: number): boolean {
    if (code !== this.code) return false
    return this.isWaitingForQuantity || (this.isLocation && this.isLocationRepeated(firstKeyAt))
  }

  /** Whether the user still has to type the quantity. Only after that, they may scan the same product again on purpose. */
  private get isWaitingForQuantity(): boolean {
    const isBeingProcessed = this.state === 'queued' || this.state === 'popupOpen'
    // a typed quantity sets `isProductCode`
    return isBeingProcessed && !this.isProductCode
  }

  /**
   * Whether a second scan of this location is a mistake. While a dialog is open, it may be on purpose, because two warehouses can each have
   * a location with this name. So only a quick repetition is a mistake then.
   */
  private isLocationRepeated(secondScanAt: number): boolean {
    const isQuickRepetition = secondScanAt - this.receivedAt < DOUBLE_PULL_TIME
    return dialogs.length === 0 || isQuickRepetition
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
  startRemovingUnknownCodes()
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
  registerCode(code, isScanned)
  return true
}

/** Remembers a scanned code, because the next typed number belongs to it. After a typed code, the number belongs to what the user sees. */
function registerCode(code: string, isScanned: boolean): void {
  // nobody types a code while a spinner is shown, so a code that arrives then is from a slow scanner, even if it looks typed
  const isFromScanner = isScanned || overlay.spinners.length > 0
  if (isFromScanner) setActiveScan(new Scan(code, { isScanned: true }))
  else markScreenAsSeen()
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

/** Whether a text is a typed number and not a code: a number with a decimal point, or with up to five digits. */
const isTypedNumber = (text: string) => /^(\d{1,5}|\d*\.\d+)$/.test(text.replace(/,/g, ''))

/**
 * Called when the user has typed a text. If it is the quantity of a scanned code that wasn't found, reports both as not entered, and
 * returns true.
 */
export function reportNumberOfUnknownCode(text: string): boolean {
  if (activeScan?.state !== 'awaitingNumber' || !isTypedNumber(text)) return false
  activeScan.state = 'finished'
  reportUnknownCode('未录入', activeScan.code, text)
  return true
}
