import { markRaw, watch } from 'vue'
import { currentSession } from '@/common/session'
import { isOverlaid } from '@/platform/dialogs'
import { found, miss } from '@/platform/missed-codes'
import { overlay } from '@/platform/overlay'
import { keysKnown } from '@/platform/own-keys'
import { keypadAbove, type Scan, scanOf } from '@/platform/scans'
import { NEXT_KEY } from '@/platform/stray-scans'

/**
 * Scanned codes, taken one after the other. Those that come while a popup is open, something is sent or another code is
 * looked up wait for their turn, each with what was typed after it.
 */
export class CodeQueue {
  private scans: Scan[] = []
  /** The one that is looked up, or whose popup is open. */
  private current: Scan | undefined
  private running = false
  /** A dialog that asks for a location is offered each code first. */
  asksPlace: (() => void) | undefined

  constructor(
    /** Takes a code; false when codes can't be taken any more. */
    private readonly take: (code: string) => Promise<boolean>,
    private readonly busy: () => boolean = () => false,
    /** What is said before the codes that were not taken. */
    private readonly why: () => string = () => '',
  ) {}

  /** Whether the current code comes from a scanner: who has typed it himself looks at what it opens. */
  get isScanned(): boolean {
    return this.current?.isScanned ?? false
  }

  /** Whether something lies over the lines or replaces them. */
  private get covered(): boolean {
    return this.busy() || overlay.masks.length > 0 || isOverlaid()
  }

  private async free(): Promise<void> {
    while (this.covered) {
      await new Promise(resolve => watch(() => this.covered, resolve, { flush: 'sync', once: true }))
      // a wait may have been for a popup, which opens at once and comes first
      await new Promise(resolve => setTimeout(resolve))
    }
  }

  async add(text: string): Promise<void> {
    // what holds the queue may be reactive, and would hand out another object than the one that the keys are for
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
        // it has turned out to name a location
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
        // until the next task, nothing but the end of the session is said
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

  /** Takes a code, and gives its popup what was typed for that. */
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
    // the first keys of the next code are no figure
    await keysKnown(NEXT_KEY)
    const popup = keypadAbove()
    if (!popup || scan.state !== 'waits') return
    found(scan.code)
    scan.open(popup)
    this.tell()
  }

  // ---- locations, which are scanned between the goods ----

  /**
   * The code that may name a location of the open goods: the one that was scanned right after them, or after a touch, where the user
   * looks at what is asked for. One with a figure names goods.
   */
  nextPlace(): Scan | undefined {
    const others = this.scans.filter(scan => !scan.isStrange || scan.namesGoods)
    return [others[0], others.find(({ isRecent }) => isRecent)].find(scan => scan && !scan.namesGoods)
  }
  /** A location was meant: its code waits no more, nor does what was read before it in its place. */
  tookPlace(place: Scan): void {
    const unplaced = this.scans.filter(scan => scan.isStrange && !scan.namesGoods)
    this.scans = this.scans.filter(scan => scan !== place && !unplaced.includes(scan))
    for (const { code } of unplaced) miss('未录入', code)
    place.takePlace()
    this.tell()
  }

  // ---- what the user reads ----

  /** The current code has brought nothing. A figure that is typed for it is named with it. */
  miss(why: string, code: string): void {
    if (this.current) this.current.state = 'missed'
    miss(`${why}：`, code, '', !this.isScanned)
  }

  private notice: { text: string } | undefined
  /** Who doesn't know that a code waits scans it again, or types what is for it into the open popup. */
  private tell(): void {
    const { current } = this
    const waiting = [...(current?.typed ? [current] : []), ...this.scans].map(({ code, typed }) =>
      `${code} ${typed}`.trim(),
    )
    const others = overlay.waiting.filter(notice => notice !== this.notice)
    // the last one first: by that he knows that it was taken
    this.notice = { text: `待录入：${waiting.reverse().join('、')}` }
    overlay.waiting = waiting.length > 0 ? [this.notice, ...others] : others
  }
}
