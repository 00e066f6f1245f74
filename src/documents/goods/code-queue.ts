import { watch } from 'vue'
import { currentSession } from '@/common/session'
import { isOverlaid } from '@/platform/dialogs'
import { overlay, toastFailure } from '@/platform/overlay'

/** How long a message with codes stands, in milliseconds: there may be several to read. */
const STANDS = 3000

/**
 * Scanned codes, taken one after the other. Those that come while a popup is open, something is sent or another code is
 * looked up wait for their turn.
 */
export class CodeQueue {
  private codes: string[] = []
  private running = false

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

  async add(code: string): Promise<void> {
    this.codes.push(code.trim())
    this.tell()
    if (this.running) return
    this.running = true
    const session = currentSession()
    try {
      while (this.codes.length > 0) {
        await this.free()
        const next = this.codes.shift() ?? ''
        // what it brought before is over
        this.missed = this.missed.filter(({ code }) => code !== next)
        this.tell()
        const isTaken = await this.take(next)
        const hasEnded = currentSession() !== session
        if (isTaken && !hasEnded) continue
        // until the next task, nothing but the end of the session is said
        if (hasEnded) await new Promise(resolve => setTimeout(resolve))
        const why = hasEnded ? overlay.toast && `${overlay.toast}；` : this.why()
        toastFailure(`${why}未录入${[next, ...this.codes].join('、')}`, STANDS)
        return
      }
    } finally {
      this.running = false
      this.codes = []
      this.tell()
    }
  }

  /** The codes that have just brought nothing, why, and when. */
  private missed: readonly { why: string; code: string; at: number }[] = []
  /**
   * Says that a code has brought nothing. The next one that has waited may follow in the same blink: a code is named again with
   * it until it has stood there long enough to be read.
   */
  miss(why: string, code: string): void {
    const now = performance.now()
    const unread = this.missed.filter(one => now - one.at < STANDS)
    this.missed = [...unread, { why, code, at: now }]
    const codesOf = (reason: string) => this.missed.filter(one => one.why === reason).map(one => one.code)
    const reasons = new Set(this.missed.map(one => one.why))
    toastFailure([...reasons].map(reason => `${reason}：${codesOf(reason).join('、')}`).join('；'), STANDS)
  }

  private notice: { text: string } | undefined
  /** Who doesn't know that a code waits scans it again, or types what is for it into the open popup. */
  private tell(): void {
    // the last one first: by that he knows that it was taken
    const codes = this.codes.filter(Boolean).reverse()
    const others = overlay.waiting.filter(notice => notice !== this.notice)
    this.notice = { text: `待录入：${codes.join('、')}` }
    overlay.waiting = codes.length > 0 ? [this.notice, ...others] : others
  }
}
