import { markRaw, watch } from 'vue'
import { getSessionId } from '@/common/session'
import { isScreenCoveredByDialog } from '@/platform/dialogs'
import { overlay } from '@/platform/overlay'
import { waitForTypingPause } from '@/platform/own-keys'
import { findOrCreateScan, getKeypadOfTopDialog, type Scan } from '@/platform/scans'
import { MAX_KEY_PAUSE } from '@/platform/stray-scans'
import { removeFromUnknownCodes, reportUnknownCode } from '@/platform/unknown-codes'

/** Whether a code was looked up as a location without a result, and can't be a product, either, because it has no quantity. */
const isUnknownCode = (scan: Scan) => scan.isUnknownLocation && !scan.isProductCode

/**
 * Handles scanned codes one after the other. New codes wait while a popup is open, a request is running or another code is being looked up.
 * The queue also keeps the quantity that the user types after each code.
 */
export class CodeQueue {
  private waitingScans: Scan[] = []
  /** The code that is being looked up, or whose line popup is open. */
  private currentScan: Scan | undefined
  private isRunning = false
  /** Set by an open dialog that asks for a location. Called when a code is scanned, because the code may be that of the location. */
  notifyLocationDialog: (() => void) | undefined

  constructor(
    /** Looks up a code and waits until its popup is closed. Returns false if no more codes can be entered. */
    private readonly openPopupAndWait: (code: string) => Promise<boolean>,
    private readonly isBusy: () => boolean = () => false,
    /** Returns why no more codes can be entered. The text ends with a comma, because the message continues with "未录入" (not entered). */
    private readonly getRejectionReason: () => string = () => '',
  ) {}

  /** Whether the current code comes from a scanner. A user who types a code is looking at the screen; one who scans may not be. */
  get isCurrentCodeScanned(): boolean {
    return this.currentScan?.isScanned ?? false
  }

  /** Adds a code to the queue. Also processes the queue until it is empty, unless an earlier call is still doing so. */
  async addCode(text: string): Promise<void> {
    // the queue may belong to a reactive object: without markRaw, Vue would return a proxy that isn't equal to the original scan
    const scan = markRaw(findOrCreateScan(text.trim()))
    scan.state = 'queued'
    this.listenToLaterInput(scan)

    this.waitingScans.push(scan)
    this.showQueuedCodes()
    // if a dialog is asking for a location, the code may be that location
    this.notifyLocationDialog?.()

    if (!this.isRunning) await this.processWaitingScans()
  }

  private listenToLaterInput(scan: Scan): void {
    // if the user pulls the trigger twice, the location dialog tries again to look up the code
    scan.onRepeatedScan = () => this.notifyLocationDialog?.()
    // if the user types a quantity after the code, the list of waiting codes also shows the quantity
    scan.onNumbersChanged = () => void waitForTypingPause().then(() => this.showQueuedCodes())
  }

  /** Processes the waiting codes one after the other, until there are none, no more can be entered, or the user is signed out. */
  private async processWaitingScans(): Promise<void> {
    this.isRunning = true
    const signInId = getSessionId()
    try {
      while (this.waitingScans.length > 0) {
        await this.waitWhileScreenBusy()
        const scan = this.waitingScans.shift()
        // during the wait, a dialog may have used the last code as a location
        if (!scan) return

        this.currentScan = scan
        this.showQueuedCodes()
        const canEnterMore = await this.lookUpCode(scan)

        const hasSignInEnded = getSessionId() !== signInId
        if (hasSignInEnded) return await this.rejectScansAfterSessionEnd(scan)
        if (!canEnterMore) return this.rejectScans(scan, this.getRejectionReason())
        this.finishScan(scan)
      }
    } finally {
      this.isRunning = false
      this.waitingScans = []
      this.currentScan = undefined
      this.showQueuedCodes()
    }
  }

  /** Called when the popup of a code has closed, or no popup has opened for the code. */
  private finishScan(scan: Scan): void {
    // only codes that weren't found are already waiting for a number
    const isFound = scan.state !== 'awaitingNumber'
    if (isFound) removeFromUnknownCodes(scan.code)
    scan.finishUnlessNumberFollows()
  }

  /** Tells the user that the session has ended, and that the current and the waiting codes were not entered. */
  private async rejectScansAfterSessionEnd(currentScan: Scan): Promise<void> {
    // When a session ends, a toast says so, and further toasts are suppressed until the next task of the event loop. Wait for that task, so
    // that the user sees which codes were not entered.
    await new Promise(resolve => setTimeout(resolve))
    this.rejectScans(currentScan, overlay.toast && `${overlay.toast}；`)
  }

  /** Whether the next code has to wait, because a dialog is open or a request is running. */
  private get isScreenBusy(): boolean {
    return this.isBusy() || overlay.spinners.length > 0 || isScreenCoveredByDialog()
  }

  private async waitWhileScreenBusy(): Promise<void> {
    while (this.isScreenBusy) {
      await new Promise(resolve => watch(() => this.isScreenBusy, resolve, { flush: 'sync', once: true }))
      // the request that has just ended may open a popup next: let it open, then check again
      await new Promise(resolve => setTimeout(resolve))
    }
  }

  /** Looks up a code and waits until its popup is closed. Returns false if no more codes can be entered. */
  private async lookUpCode(scan: Scan): Promise<boolean> {
    // `scan` stores the quantity that the user types after the code, until the popup opens
    scan.startReceivingKeys()
    const stopWatchingPopups = watch(getKeypadOfTopDialog, () => this.typeQuantityIntoPopup(scan), { flush: 'post' })
    try {
      return await this.openPopupAndWait(scan.code)
    } catch (error) {
      // an unexpected error, such as a response in an unknown format, must not stop the queue: the next codes may be fine
      console.error(error)
      this.reportFailure('查询失败', scan.code)
      return true
    } finally {
      stopWatchingPopups()
    }
  }

  /** Enters the quantity that the user has typed after a code into the code's popup. Called whenever a popup opens or closes. */
  private async typeQuantityIntoPopup(scan: Scan): Promise<void> {
    // the last keys may be the start of the next code and not a quantity: wait until that is known
    await waitForTypingPause(MAX_KEY_PAUSE)
    const popup = getKeypadOfTopDialog()
    // the code is "queued" until its popup opens; dialogs that open after that don't receive the quantity
    const isFirstPopup = scan.state === 'queued'
    if (!popup || !isFirstPopup) return

    // the code was found this time, even if an earlier scan has failed
    removeFromUnknownCodes(scan.code)
    scan.typeStoredNumberIntoPopup(popup)
    this.showQueuedCodes()
  }

  /** Tells the user that the current and the waiting codes were not entered. */
  private rejectScans(currentScan: Scan, reason: string): void {
    for (const scan of [currentScan, ...this.waitingScans]) {
      reportUnknownCode({ reason: `${reason}未录入`, code: scan.code, typedNumber: scan.typedNumbersText })
      scan.state = 'finished'
    }
  }

  // ---- locations, which are scanned between products ----

  /**
   * Returns the waiting code that is probably the location for which a dialog asks. Usually, this is the first code.
   *
   * But the user may have scanned the next product and typed its quantity before they notice the dialog. They then look at the screen and
   * scan the location, so it is the first code after that look.
   */
  findPossibleLocationScan(): Scan | undefined {
    // codes that were looked up as locations without a result aren't looked up again
    const scans = this.waitingScans.filter(scan => !isUnknownCode(scan))
    const firstScanAfterLook = scans.find(scan => !scan.hasUserLookedSince)
    return [scans[0], firstScanAfterLook].find(scan => scan && !scan.isProductCode)
  }

  /** Removes a code from the queue, because it was the location for which a dialog asked. */
  removeLocationFromQueue(locationScan: Scan): void {
    this.removeUnknownCodes()
    this.waitingScans = this.waitingScans.filter(scan => scan !== locationScan)
    locationScan.markCodeAsLocation()
    this.showQueuedCodes()
  }
  /** Removes codes that are neither locations nor products. They were probably scanned by mistake, so a message lists them. */
  private removeUnknownCodes(): void {
    const unknownScans = this.waitingScans.filter(isUnknownCode)
    this.waitingScans = this.waitingScans.filter(scan => !unknownScans.includes(scan))
    for (const { code } of unknownScans) reportUnknownCode({ reason: '未录入', code })
  }

  // ---- messages ----

  /** Tells the user that the lookup of the current code has failed. A quantity that they type afterwards is added to the message. */
  reportFailure(reason: string, code: string): void {
    if (this.currentScan) this.currentScan.state = 'awaitingNumber'
    reportUnknownCode({ reason: `${reason}：`, code, isTyped: !this.isCurrentCodeScanned })
  }

  private waitingNotice: { text: string } | undefined
  /** Shows the waiting codes, so that the user doesn't scan them again, or type their quantities into the open popup. */
  private showQueuedCodes(): void {
    const texts = this.getQueuedCodesWithQuantities()
    const otherNotices = overlay.notices.filter(notice => notice !== this.waitingNotice)
    this.waitingNotice = { text: `待录入：${texts.join('、')}` }
    overlay.notices = texts.length > 0 ? [this.waitingNotice, ...otherNotices] : otherNotices
  }
  /** Returns each waiting code with its quantity. The latest code comes first, so that the user sees that it was received. */
  private getQueuedCodesWithQuantities(): string[] {
    const { currentScan } = this
    // the current code is only listed until its popup has received the quantity
    const isQuantityWaitingForPopup = currentScan !== undefined && currentScan.typedNumbersText !== ''
    const scans = isQuantityWaitingForPopup ? [currentScan, ...this.waitingScans] : [...this.waitingScans]
    return scans.map(({ code, typedNumbersText }) => `${code} ${typedNumbersText}`.trim()).reverse()
  }
}
