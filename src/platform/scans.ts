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
  shouldTakeKeys(): boolean {
    switch (this.state) {
      // on screens without a queue, codes stay `received`, and typed numbers don't belong to them
      case 'received':
      case 'finished':
        return false
      case 'queued':
        return true
      case 'popupOpen':
      case 'awaitingNumber':
        // if the user sees the scan field, they type a new number there, but the rest of a stored number belongs here
        return this.hasUnfinishedNumber || isScanFieldCovered()
    }
  }

  get hasUnfinishedNumber(): boolean {
    return this.unfinishedNumber !== ''
  }
  /** Whether the popup of this code isn't open yet, and the user hasn't typed a number for it. */
  get isQueuedWithoutNumber(): boolean {
    return this.state === 'queued' && !this.hasTypedNumbers
  }

  /** Handles a key of a number that the user types after this code, usually the quantity. */
  press(key: string): void {
    const hasNothingToDelete = key === 'delete' && this.isQueuedWithoutNumber
    if (hasNothingToDelete) return
    // storage locations have no quantity, so a code with a typed number is a product
    if (key !== 'enter') this.isProductCode = true

    const isTyped = this.typeIntoOwnPopup(key)
    if (isTyped) return
    this.storeKey(key)
    // the code wasn't found, or its popup has closed: once the user has ended the number, tell them that it wasn't entered
    if (this.state === 'awaitingNumber') this.finishUnlessNumberFollows()
    this.onNumbersChanged()
  }

  /** Types a key into this code's popup, if it is open. Returns false if the key has to be stored instead. */
  private typeIntoOwnPopup(key: string): boolean {
    const popup = this.state === 'popupOpen' ? getKeypadOfTopDialog() : undefined
    if (!popup) return false

    const { hasFocusedField } = popup
    // the first digits were stored because no field had the focus then, so store the rest of the number, too
    if (hasFocusedField && this.hasUnfinishedNumber) return false

    // without a focused field, the popup doesn't take the key, but shows the user which field to tap
    popup.press(key)
    return hasFocusedField
  }

  /** Stores a key of a number until this code's popup opens. */
  private storeKey(key: string): void {
    if (key === 'enter') this.endCurrentNumber()
    else if (key === 'delete') this.deleteLastDigit()
    else this.unfinishedNumber += key
  }

  /** Ends the number that the user is typing, if there is one. The next key then starts a new number. */
  private endCurrentNumber(): void {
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
      // if the state has changed, a popup has received the complete numbers, or the user was told that they weren't entered
      const areNumbersHandled = this.state !== earlierState
      this.completeNumbers = areNumbersHandled ? [] : completeNumbers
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
    const isLastScanReceivingKeys = activeScan?.shouldTakeKeys()
    if (isLastScanReceivingKeys) return

    activeScan = this
    // the user has done something else since they typed a number after this code, so the next digit starts a new number
    this.endCurrentNumber()
  }

  /** Called when the popup of this code has opened. Types the number that the user has typed in the meantime, if there is one. */
  typeStoredNumberIntoPopup(popup: NumberKeypad): void {
    this.state = 'popupOpen'
    if (this.completeNumbers.length > 0) this.typeAndConfirmFirstNumber(popup)
    else if (this.hasUnfinishedNumber) this.typeUnfinishedNumber(popup)
  }

  /** Types the first complete number into the popup. Also confirms it, unless the user has looked at the screen since the scan. */
  private typeAndConfirmFirstNumber(popup: NumberKeypad): void {
    const [number = '', ...laterNumbers] = this.completeNumbers
    const isTyped = typeNumber(popup, number)
    if (isTyped) this.completeNumbers = laterNumbers

    // users who look at the screen check the number themselves: they confirm it, or type another one instead
    if (this.hasUserLookedSince) popup.replaceNumberOnNextKey()
    // if the number wasn't typed, the popup stays open and shows the user which field to tap
    else popup.press('enter')
  }

  /** Types the first digits of a number into the popup. The user can then type the other digits there. */
  private typeUnfinishedNumber(popup: NumberKeypad): void {
    const isTyped = typeNumber(popup, this.unfinishedNumber)
    if (isTyped) this.unfinishedNumber = ''

    // if the user has scanned another code or looked at the screen since, the next digit starts a new number
    const canDigitsFollow = activeScan === this
    if (!canDigitsFollow) popup.replaceNumberOnNextKey()
  }

  /**
   * Called when the code has been processed. Tells the user which typed numbers weren't entered, because no popup has received them. Then
   * finishes the code, unless the user is still typing a number for it, or may do so.
   */
  finishUnlessNumberFollows(): void {
    if (this.mayFirstNumberFollow) return

    const isStillTyping = activeScan === this && this.hasUnfinishedNumber
    // no more digits follow, so report the last number, too
    if (!isStillTyping) this.endCurrentNumber()
    this.reportAndRemoveCompleteNumbers()
    this.state = isStillTyping ? 'awaitingNumber' : 'finished'
  }

  /** Whether the user may still type a quantity after a code that wasn't found, because they haven't seen that yet. */
  private get mayFirstNumberFollow(): boolean {
    const hasSeenResult = !this.isScanned || this.hasUserLookedSince
    return this.state === 'awaitingNumber' && !this.hasTypedNumbers && !hasSeenResult
  }

  /** Removes the complete numbers, because no popup has received them. Tells the user so, unless they know what they have entered. */
  private reportAndRemoveCompleteNumbers(): void {
    if (this.completeNumbers.length === 0) return

    // if the user has looked at the screen since the scan, assume that they typed the number into the open popup themselves
    const isEnteredByUser = this.state === 'popupOpen' && this.hasUserLookedSince
    if (!isEnteredByUser) {
      reportUnknownCode({ reason: '未录入', code: this.code, typedNumber: this.completeNumbers.join(' ') })
    }
    this.completeNumbers = []
  }

  /** Called when the code wasn't found, and the user has typed its quantity into the scan field. Tells them that neither was entered. */
  finishWithNumberFromField(number: string): void {
    this.state = 'finished'
    reportUnknownCode({ reason: '未录入', code: this.code, typedNumber: number })
  }

  /** Called when the code was used as a storage location. */
  markCodeAsLocation(): void {
    this.finishUnlessNumberFollows()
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

/** Types a number into a popup. Returns false if no field has the focus: the popup then only shows the user which field to tap. */
function typeNumber(popup: NumberKeypad, number: string): boolean {
  for (const key of number) popup.press(key)
  return popup.hasFocusedField
}

/** Makes `scan` the code to which the next typed numbers belong. Without `scan`, they belong to no code. */
function setActiveScan(scan?: Scan): void {
  const earlierScan = activeScan
  activeScan = scan
  // no more numbers can follow the earlier code
  if (earlierScan?.state === 'awaitingNumber') earlierScan.finishUnlessNumberFollows()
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

/** Whether a popup or spinner covers the scan field, so that the user can't type there. */
const isScanFieldCovered = () => overlay.spinners.length > 0 || getKeypadOfTopDialog() !== undefined

/** Returns the code or the popup that receives the next digit or Backspace. If it returns undefined, the focused field receives the key. */
export const getReceiverOfTypedKeys = (): Keypad | undefined =>
  activeScan?.shouldTakeKeys() ? activeScan : getKeypadOfTopDialog()

/** Returns the code or the popup whose number Enter confirms. If it returns undefined, the focused field receives the Enter. */
export function getReceiverOfEnter(): Keypad | undefined {
  // if no number was typed after the last scanned code, the user wants to confirm what is on the screen
  const hasNumberToConfirm = activeScan?.hasUnfinishedNumber && activeScan.shouldTakeKeys()
  return hasNumberToConfirm ? activeScan : getKeypadOfTopDialog()
}

/** Whether the last scanned code is waiting for its popup, and the user hasn't typed a number after it. */
export const isLastScanWithoutNumber = (): boolean => activeScan?.isQueuedWithoutNumber ?? false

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

/** Returns the last scanned code if it wasn't found, and the typed text can be its quantity. */
export function findUnknownScanForNumber(text: string): Scan | undefined {
  const isNumberAwaited = activeScan?.state === 'awaitingNumber'
  return isNumberAwaited && isTypedNumber(text) ? activeScan : undefined
}
