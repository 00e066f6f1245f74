import { markRaw, watch } from 'vue'
import { currentSession } from '@/common/session'
import { isOverlaid } from '@/platform/dialogs'
import { overlay, toastFailure } from '@/platform/overlay'
import { keysKnown } from '@/platform/own-keys'
import { CODES_STAND, keypadAbove, type Scan, wait } from '@/platform/scans'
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

  /** Whether something lies over the lines or replaces them. */
  private get covered(): boolean {
    return this.busy() || overlay.masks.length > 0 || isOverlaid()
  }

  private async free(): Promise<void> {
    while (this.covered) {
      await new Promise<void>(resolve => {
        const stop = watch(
          () => this.covered,
          () => {
            stop()
            resolve()
          },
          { flush: 'sync' },
        )
      })
      // a wait may have been for a popup, which opens at once and comes first
      await new Promise(resolve => setTimeout(resolve))
    }
  }

  async add(text: string): Promise<void> {
    // what holds the queue may be reactive, and would hand out another object than the one that the keys are for
    const scan = markRaw(wait(text.trim()))
    scan.refuse = figure => this.name('未录入', scan.code, figure)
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
        // what it brought before is over
        this.missed = this.missed.filter(({ name }) => name !== next.code)
        this.current = next
        this.tell()
        const isTaken = await this.bring(next)
        const hasEnded = currentSession() !== session
        if (isTaken && !hasEnded) {
          next.end()
          continue
        }
        // until the next task, nothing but the end of the session is said
        if (hasEnded) await new Promise(resolve => setTimeout(resolve))
        const why = hasEnded ? overlay.toast && `${overlay.toast}；` : this.why()
        const left = [next, ...this.scans]
        toastFailure(`${why}未录入${left.map(({ name }) => name).join('、')}`, CODES_STAND)
        for (const scan of left) scan.letGo()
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
    scan.open(popup)
    this.tell()
  }

  // ---- locations, which are scanned between the goods ----

  /** Those that no location bears, and that nobody has typed a figure for: labels of other places, or goods. */
  private get strange(): readonly Scan[] {
    return this.scans.filter(({ isGoods, hasFigure }) => isGoods && !hasFigure)
  }
  /**
   * The code that may name a location of the open goods: the one that was scanned right after them, or after a touch, where the user
   * looks at what is asked for. One with a figure names goods.
   */
  nextPlace(): Scan | undefined {
    const { strange } = this
    const others = this.scans.filter(scan => !strange.includes(scan))
    return [others[0], others.find(({ isRecent }) => isRecent)].find(scan => scan && !scan.hasFigure)
  }
  /** A location was meant: the code waits no more, nor does what was read before it in its place. */
  tookPlace(scan: Scan): void {
    const { strange } = this
    this.scans = this.scans.filter(other => other !== scan && !strange.includes(other))
    for (const { code } of strange) this.name('未录入', code)
    scan.end()
    this.tell()
  }

  // ---- what the user reads ----

  /** The codes that have just brought nothing, why, and when. */
  private missed: readonly { why: string; name: string; at: number }[] = []
  /** The current code has brought nothing. A figure that is typed for it is named with it. */
  miss(why: string, code: string): void {
    const { current } = this
    if (current) {
      current.refuse = figure => this.name(`${why}：`, code, figure)
      current.state = 'over'
    }
    this.name(`${why}：`, code)
  }
  /**
   * Says what nothing comes of. The next one that has waited may follow in the same blink: a code is named again with it until it
   * has stood there long enough to be read.
   */
  private name(why: string, code: string, figure = ''): void {
    const now = performance.now()
    const unread = this.missed.filter(one => now - one.at < CODES_STAND && one.name !== code)
    this.missed = [...unread, { why, name: `${code} ${figure}`.trim(), at: now }]
    const namesOf = (reason: string) => this.missed.filter(one => one.why === reason).map(one => one.name)
    const reasons = new Set(this.missed.map(one => one.why))
    toastFailure([...reasons].map(reason => `${reason}${namesOf(reason).join('、')}`).join('；'), CODES_STAND)
  }

  private notice: { text: string } | undefined
  /** Who doesn't know that a code waits scans it again, or types what is for it into the open popup. */
  private tell(): void {
    const { current } = this
    // the last one first: by that he knows that it was taken
    const waiting = [...(current?.typed ? [current] : []), ...this.scans].filter(({ name }) => name).reverse()
    const others = overlay.waiting.filter(notice => notice !== this.notice)
    this.notice = { text: `待录入：${waiting.map(({ name }) => name).join('、')}` }
    overlay.waiting = waiting.length > 0 ? [this.notice, ...others] : others
  }
}
