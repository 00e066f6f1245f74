import { dialogs, type FigureKeypad, type Keypad } from './dialogs'
import { overlay, toastFailure } from './overlay'

/** How long a message with codes stands, in milliseconds: there may be several to read. */
export const CODES_STAND = 3000

/** The popup on top, if it takes keys. While something of it is sent or looked up it takes none. */
export const keypadAbove = (): FigureKeypad | undefined =>
  overlay.masks.length === 0 ? dialogs[dialogs.length - 1]?.keypad : undefined

/** The last code. What is typed is for it until the user touches the screen: then he looks, and types for what he sees. */
let latest: Scan | undefined
let touches = 0

/**
 * People who scan fifty goods don't look at the screen: scan, figure, Enter, and the next. So what is typed after a code is for
 * what that code names. It waits with it until its popup opens, whatever stands open meanwhile.
 */
export class Scan implements Keypad {
  /**
   * - new: nobody has taken the code yet, or ever will.
   * - waits: its turn is still to come, or it is being looked up.
   * - open: its popup has opened.
   * - over: it has brought nothing.
   */
  state: 'new' | 'waits' | 'open' | 'over' = 'new'
  /** What was typed after it, and no popup has taken. */
  figure = ''
  /** Whether anything was typed after it. */
  hasKeys = false
  /** No location bears it. */
  isGoods = false
  /** How often the screen had been touched when it came, and when its figure was confirmed. */
  private readonly cameAt = touches
  private enteredAt: number | undefined
  /** Takes what is typed after the confirmed figure: it is for goods that the scanner hasn't read. */
  private unread: Scan | undefined

  constructor(
    readonly code: string,
    /** Whether it came from a scanner. Who types a code himself reads what comes of it, and may put it right. */
    public isScanned = false,
  ) {}

  /** Hears of each key. */
  heard = (): void => {}
  /** Says that nothing comes of a figure. */
  refuse = (figure: string): void => toastFailure(`未录入${`${this.code} ${figure}`.trim()}`, CODES_STAND)

  get name(): string {
    return `${this.code} ${this.figure}`.trim()
  }
  /** Whether what is typed now is for it. */
  private get isLatest(): boolean {
    return latest === this
  }
  /** Its figure, unless that is still being typed: it is named once that is done. */
  get whole(): string {
    return this.isLatest ? '' : this.figure
  }
  /** Whether it takes keys though no popup does. */
  get takesKeys(): boolean {
    const isStored = this.state === 'open' && overlay.masks.length > 0
    return this.state === 'waits' || isStored || (this.state === 'over' && this.figure !== '')
  }
  /** Whether the screen hasn't been touched since it came. */
  get isRecent(): boolean {
    return this.cameAt === touches
  }

  press(key: string): void | false {
    const popup = keypadAbove()
    const isEnter = key === 'enter'
    this.hasKeys = true
    if (this.state === 'open' && popup) {
      popup.press(key)
      // without a focus it waits for a tap: until then the figure can be read where codes wait
      if (popup.hasFocus || isEnter) return
    }
    // without a figure it is for what stands open
    if (isEnter && !this.figure) return popup ? popup.press('enter') : false
    if (key === 'delete') this.figure = this.figure.slice(0, -1)
    else if (!isEnter) this.figure += key
    else if (this.state === 'waits') {
      this.enteredAt = touches
      latest = this.unread = new Scan('')
    } else {
      this.refuse(this.figure)
      this.figure = ''
      if (this.state === 'over') this.letGo()
    }
    this.heard()
  }

  remember(): () => void {
    const { figure, hasKeys } = this
    const bringBack = this.state === 'open' ? keypadAbove()?.remember() : undefined
    return () => {
      Object.assign(this, { figure, hasKeys })
      bringBack?.()
      this.heard()
    }
  }

  /**
   * Its popup has opened, and gets what has waited as if it was typed now. Who looks by now confirms it himself, or types another
   * figure in its place.
   */
  open(popup: FigureKeypad): void {
    this.state = 'open'
    for (const key of this.figure) popup.press(key)
    if (popup.hasFocus) this.figure = ''
    if (this.enteredAt === touches) popup.press('enter')
    else if (!this.isLatest) popup.rest()
    if (this.unread && latest === this.unread) latest = this
  }

  /** Its turn is over. */
  end(): void {
    const { state, figure, whole, isLatest } = this
    // what a popup hasn't taken by now, be it that none came
    const rest = state === 'open' ? isLatest && figure : state === 'waits' && whole
    if (rest) this.refuse(rest)
    if (rest || state === 'open') this.figure = ''
    this.state = 'over'
    // what a scanner has read in vain may still get its figure
    const isAwaited = state === 'over' && this.isScanned && !this.hasKeys
    if (!isAwaited && !this.takesKeys) this.letGo()
  }
  /** What is typed from now on isn't for it. */
  letGo(): void {
    if (latest === this || latest === this.unread) latest = undefined
  }
}

export function touched(): void {
  // during a wait there is nothing new to be seen
  if (overlay.masks.length > 0) return
  touches++
  latest = undefined
}

/** Who gets a key that belongs to no code. Where there is nobody, the field that has the focus does. */
export function taker(): Keypad | undefined {
  const popup = keypadAbove()
  return latest && (popup || latest.takesKeys) ? latest : popup
}

/** A scanner has read a code; false when its trigger was pulled twice. */
export function read(code: string): boolean {
  const isPending = latest?.state === 'waits' || latest?.state === 'open'
  const isAgain = isPending && latest?.code === code && !latest.hasKeys
  if (isAgain) latest!.isScanned = true
  else latest = new Scan(code, true)
  return !isAgain
}

/** The scan that has just put a code into a field, if it wasn't typed by hand. */
export const justRead = (code: string): Scan | undefined =>
  latest?.state === 'new' && latest.code === code ? latest : undefined

/** What is typed from now on is for this code. */
export function follow(scan: Scan): Scan {
  latest = scan
  return scan
}

/**
 * Whether a text that was typed where nothing stands open is the figure of goods that the scanner has read in vain. It is named
 * with them, and never looked up itself.
 */
export function isForMissed(text: string): boolean {
  const scan = latest
  if (scan?.state !== 'over' || !/^[\d.,]{1,7}$/.test(text)) return false
  scan.letGo()
  scan.refuse(text)
  return true
}
