import { watch } from 'vue'
import { isOverlaid } from '@/platform/dialogs'
import { overlay, toastFailure } from '@/platform/overlay'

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
    try {
      while (this.codes.length > 0) {
        await this.free()
        const next = this.codes.shift() ?? ''
        this.tell()
        if (await this.take(next)) continue
        toastFailure(`${this.why()}未录入${[next, ...this.codes].join('、')}`, 3000)
        return
      }
    } finally {
      this.running = false
      this.codes = []
      this.tell()
    }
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
