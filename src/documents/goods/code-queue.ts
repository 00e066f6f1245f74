import { markRaw, watch } from 'vue'
import { currentSession } from '@/common/session'
import { isOverlaid } from '@/platform/dialogs'
import { found, miss } from '@/platform/missed-codes'
import { overlay } from '@/platform/overlay'
import { keysKnown } from '@/platform/own-keys'
import { keypadAbove, type Scan, scanOf } from '@/platform/scans'
import { NEXT_KEY } from '@/platform/stray-scans'

/**
 * Handles scanned codes one after the other. A code that is scanned while a popup is open, a request is being sent or another code is
 * being looked up waits in the queue, together with the quantity that the user types after it.
 */
export class CodeQueue {
  private scans: Scan[] = []
  /** The code that is being looked up, or whose popup is open. */
  private current: Scan | undefined
  private running = false
  /** Set by an open location dialog. Called when a code is scanned, because it may be the code of a location. */
  asksPlace: (() => void) | undefined

  constructor(
    /** Looks up a code and waits until its popup is closed. Returns false if no more codes are accepted. */
    private readonly take: (code: string) => Promise<boolean>,
    private readonly busy: () => boolean = () => false,
    /** Returns the reason why codes were not accepted, which starts the message about them. */
    private readonly why: () => string = () => '',
  ) {}

  /** Whether the current code comes from a scanner. A user who types a code is looking at the screen; one who scans may not be. */
  get isScanned(): boolean {
    return this.current?.isScanned ?? false
  }

  /** Whether the next code has to wait, because a dialog is open or a request is running. */
  private get covered(): boolean {
    return this.busy() || overlay.masks.length > 0 || isOverlaid()
  }

  private async free(): Promise<void> {
    while (this.covered) {
      await new Promise(resolve => watch(() => this.covered, resolve, { flush: 'sync', once: true }))
      // the request may have been for a popup that opens right now: let it open, then check again
      await new Promise(resolve => setTimeout(resolve))
    }
  }

  async add(text: string): Promise<void> {
    // the queue may belong to a reactive object: without markRaw, Vue would return a proxy that isn't equal to the original scan
    const scan = markRaw(scanOf(text.trim()))
    scan.state = 'waits'
    scan.again = () => this.asksPlace?.()
    scan.heard = () => void keysKnown().then(() => this.tell())
    this.scans.push(scan)
    this.tell()
    this.asksPlace?.()
    if (this.running) return
    this.running = true
    const session = currentSession()
    try {
      while (this.scans.length > 0) {
        await this.free()
        const next = this.scans.shift()
        // the code was a location, and has already been removed from the queue
        if (!next) return
        this.current = next
        this.tell()
        const isTaken = await this.bring(next)
        const hasEnded = currentSession() !== session
        if (isTaken && !hasEnded) {
          if (next.state !== 'missed') found(next.code)
          next.end()
          continue
        }
        // when the session ends, other messages are suppressed until the event loop's next task: wait for that
        if (hasEnded) await new Promise(resolve => setTimeout(resolve))
        const why = hasEnded ? overlay.toast && `${overlay.toast}；` : this.why()
        for (const scan of [next, ...this.scans]) {
          miss(`${why}未录入`, scan.code, scan.typed)
          scan.state = 'over'
        }
        return
      }
    } finally {
      this.running = false
      this.scans = []
      this.current = undefined
      this.tell()
    }
  }

  /** Looks up a code. When its popup opens, the popup gets the quantity that was typed after the code. */
  private async bring(scan: Scan): Promise<boolean> {
    scan.begin()
    const stop = watch(keypadAbove, () => this.open(scan), { flush: 'post' })
    try {
      return await this.take(scan.code)
    } finally {
      stop()
    }
  }
  private async open(scan: Scan): Promise<void> {
    // the last keys may be the start of the next code and not a quantity: wait until that is known
    await keysKnown(NEXT_KEY)
    const popup = keypadAbove()
    if (!popup || scan.state !== 'waits') return
    found(scan.code)
    scan.open(popup)
    this.tell()
  }

  // ---- locations, which are scanned between products ----

  /**
   * Returns the waiting code that may be a location for the open line: the first one in the queue, or the first one since the user last
   * touched the screen, because by then they have seen what the dialog asks for. A code followed by a quantity is a product.
   */
  nextPlace(): Scan | undefined {
    const others = this.scans.filter(scan => !scan.isStrange || scan.namesGoods)
    return [others[0], others.find(({ isRecent }) => isRecent)].find(scan => scan && !scan.namesGoods)
  }
  /**
   * Removes the code of a location from the queue. Codes that were tried as a location before, but are unknown and have no quantity, were
   * wrong labels: they are removed as well, and the user is told.
   */
  tookPlace(place: Scan): void {
    const unplaced = this.scans.filter(scan => scan.isStrange && !scan.namesGoods)
    this.scans = this.scans.filter(scan => scan !== place && !unplaced.includes(scan))
    for (const { code } of unplaced) miss('未录入', code)
    place.takePlace()
    this.tell()
  }

  // ---- messages ----

  /** Tells the user that the current code has failed. If they still type a quantity for it, the message shows that too. */
  miss(why: string, code: string): void {
    if (this.current) this.current.state = 'missed'
    miss(`${why}：`, code, '', !this.isScanned)
  }

  private notice: { text: string } | undefined
  /** Shows the waiting codes. Otherwise the user might scan them again, or type their quantities into the open popup. */
  private tell(): void {
    const { current } = this
    const waiting = [...(current?.typed ? [current] : []), ...this.scans].map(({ code, typed }) =>
      `${code} ${typed}`.trim(),
    )
    const others = overlay.waiting.filter(notice => notice !== this.notice)
    // the latest code comes first, so that the user sees that it was received
    this.notice = { text: `待录入：${waiting.reverse().join('、')}` }
    overlay.waiting = waiting.length > 0 ? [this.notice, ...others] : others
  }
}
