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
  /** Typed numbers that no popup has received yet. The user has ended each of them, usually with Enter. */
  private completeNumbers: readonly string[] = []
  /** The number that the user is still typing. It comes after the complete ones. */
  private unfinishedNumber = ''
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
    return [...this.completeNumbers, this.unfinishedNumber].join(' ').trim()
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
    // on screens without a queue, codes stay `received`, and typed numbers don't belong to them
    if (this.state === 'received' || this.state === 'finished') return false

    // the popup of this code isn't open yet
    if (this.state === 'queued') return true
    // the first digits of the number are already stored here
    if (this.unfinishedNumber !== '') return true

    // without a popup or spinner, the user sees the scan field and types the number there
    const isScanFieldCovered = popup !== undefined || overlay.spinners.length > 0
    return isScanFieldCovered
  }

  /** Handles a key that the user types after this code, usually a digit of the quantity. */
  press(key: string): void | 'ignored' {
    const popup = getKeypadOfTopDialog()
    if (this.isEnterOrDeleteWithoutNumber(key)) return this.pressOnScreen(key, popup)

    // storage locations have no quantity, so a code with a typed number is a product
    if (key !== 'enter') this.isProductCode = true

    const isTyped = this.typeIntoOwnPopup(key, popup)
    if (!isTyped) this.storeKey(key)
  }

  /** Whether the key is an Enter or Backspace, but no number is stored here that it could confirm or change. */
  private isEnterOrDeleteWithoutNumber(key: string): boolean {
    if (key === 'enter') return this.unfinishedNumber === ''
    return key === 'delete' && this.state === 'queued' && !this.hasTypedNumbers
  }

  /** Handles an Enter or Backspace that is meant for the open popup. Without a popup, the key goes to the scan field. */
  private pressOnScreen(key: string, popup?: NumberKeypad): void | 'ignored' {
    if (key === 'delete') {
      // behind a spinner, the user can't see what they would delete, so Backspace does nothing
      const isScreenBlocked = overlay.spinners.length > 0
      if (isScreenBlocked) return undefined
      // a user who corrects something on the screen is looking at it
      markScreenAsSeen()
    }
    return popup ? popup.press(key) : 'ignored'
  }

  /** Types a key into this code's popup. Returns false if the key has to be stored instead. */
  private typeIntoOwnPopup(key: string, popup?: NumberKeypad): boolean {
    if (this.state !== 'popupOpen' || !popup) return false

    // No field had the focus when the user typed the first digits, so these are stored here. Keep the number together.
    const areFirstDigitsStored = this.unfinishedNumber !== ''
    if (popup.hasFocusedField && areFirstDigitsStored) return false

    // without a focused field, the popup doesn't take the key, but shows the user which field to tap
    popup.press(key)
    return popup.hasFocusedField
  }

  /** Stores a key of a number until this code's popup opens. */
  private storeKey(key: string): void {
    if (key === 'enter') this.completeNumber()
    else if (key === 'delete') this.deleteLastDigit()
    else this.unfinishedNumber += key

    // the code wasn't found, or its popup has closed: once the user has ended the number, tell them that it wasn't entered
    if (this.state === 'awaitingNumber') this.finishUnlessTyping()
    this.onNumbersChanged()
  }

  /** Ends the number that the user is typing, if there is one. The next key then starts a new number. */
  private completeNumber(): void {
    if (!this.unfinishedNumber) return
    this.completeNumbers = [...this.completeNumbers, this.unfinishedNumber]
    this.unfinishedNumber = ''
  }

  /** Deletes the last digit. If the last number was already complete, the user can then type on and has to confirm it again. */
  private deleteLastDigit(): void {
    if (!this.unfinishedNumber) {
      this.unfinishedNumber = this.completeNumbers[this.completeNumbers.length - 1] ?? ''
      this.completeNumbers = this.completeNumbers.slice(0, -1)
    }
    this.unfinishedNumber = this.unfinishedNumber.slice(0, -1)
  }

  /** Returns a function that undoes the next keys, in case they turn out to be the start of another scanned code. */
  createUndoAction(): () => void {
    const { completeNumbers, unfinishedNumber, isProductCode, state: earlierState } = this
    const restorePopup = earlierState === 'popupOpen' ? getKeypadOfTopDialog()?.createUndoAction() : undefined
    return () => {
      // When the state changes, a popup receives the complete numbers, or they are reported. Restoring them would enter them twice. The
      // unfinished number stays here until the user has ended it.
      const areNumbersUsed = this.state !== earlierState
      this.completeNumbers = areNumbersUsed ? [] : completeNumbers
      this.unfinishedNumber = unfinishedNumber
      this.isProductCode = isProductCode
      restorePopup?.()
      this.onNumbersChanged()
    }
  }

  // ---- progress ----

  /**
   * Called when the queue reaches this code. The next typed numbers belong to it, unless the user has already scanned another code: numbers
   * always belong to the last scanned one.
   */
  startReceivingKeys(): void {
    const doesLastScanTakeKeys = activeScan?.shouldTakeKeys()
    if (doesLastScanTakeKeys) return

    activeScan = this
    // a number that was typed after the scan is complete, because the user has done something else since
    this.completeNumber()
  }

  /** Called when the popup of this code has opened. Types the number that the user has typed in the meantime, if there is one. */
  typeStoredNumberIntoPopup(popup: NumberKeypad): void {
    this.state = 'popupOpen'
    if (!this.hasTypedNumbers) return

    const isNumberComplete = this.completeNumbers.length > 0
    this.moveFirstNumberToPopup(popup)

    // if the user has scanned another code since, the next digits belong to that one
    const canDigitsFollow = !isNumberComplete && activeScan === this
    if (canDigitsFollow) return

    // users who have looked at the screen since the scan check the number themselves: they confirm it, or type another one instead
    const canConfirm = isNumberComplete && !this.hasUserLookedSince
    if (canConfirm) popup.press('enter')
    else popup.replaceNumberOnNextKey()
  }

  /** Types the first stored number into the popup. The number stays stored if the popup can't take it, because no field has the focus. */
  private moveFirstNumberToPopup(popup: NumberKeypad): void {
    const [completeNumber, ...laterNumbers] = this.completeNumbers
    const firstNumber = completeNumber ?? this.unfinishedNumber
    // without a focused field, these keys only show the user which field to tap
    for (const key of firstNumber) popup.press(key)
    if (!popup.hasFocusedField) return

    this.completeNumbers = laterNumbers
    if (completeNumber === undefined) this.unfinishedNumber = ''
  }

  /**
   * Called when the code has been processed. Tells the user which typed numbers weren't entered, because no popup has received them. While
   * they are still typing a number, each further key calls this function again.
   */
  finishUnlessTyping(): void {
    // the code wasn't found, and the user may still type its quantity
    if (this.isWaitingForFirstNumber) return

    const isStillTyping = activeScan === this && this.unfinishedNumber !== ''
    if (!isStillTyping) this.completeNumber()
    this.reportCompleteNumbers()
    this.state = isStillTyping ? 'awaitingNumber' : 'finished'
  }

  /** Whether the user may still type a quantity after a code that wasn't found, because they haven't seen that yet. */
  private get isWaitingForFirstNumber(): boolean {
    const hasSeenResult = !this.isScanned || this.hasUserLookedSince
    return this.state === 'awaitingNumber' && !this.hasTypedNumbers && !hasSeenResult
  }

  /** Tells the user about complete numbers that haven't reached any popup, and removes them. */
  private reportCompleteNumbers(): void {
    // if the user has looked at the screen since the scan, assume that they typed the number into the open popup themselves
    const isSeen = this.state === 'popupOpen' && this.hasUserLookedSince
    const hasNumbers = this.completeNumbers.length > 0
    if (hasNumbers && !isSeen) reportUnknownCode('未录入', this.code, this.completeNumbers.join(' '))
    this.completeNumbers = []
  }

  /** Called when the code was used as a storage location. */
  markCodeAsLocation(): void {
    this.finishUnlessTyping()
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
  if (earlierScan?.state === 'awaitingNumber') earlierScan.finishUnlessTyping()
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
 * Otherwise, the next typed number belongs to this code, if it was scanned. `firstKeyAt` is the time when the code started to arrive.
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
