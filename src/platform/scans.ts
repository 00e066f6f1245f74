import { dialogs, type FigureKeypad, type Keypad } from './dialogs'
import { overlay, toastFailure } from './overlay'

/** How long a message with codes stands, in milliseconds: there may be several to read. */
export const CODES_STAND = 3000

/** The popup on top, if it takes keys. While something of it is sent or looked up it takes none. */
export const keypadAbove = (): FigureKeypad | undefined =>
  overlay.masks.length === 0 ? dialogs[dialogs.length - 1]?.keypad : undefined

/** The last code, until the user touches the screen: then he looks, and types for what he sees. */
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
   * - missed: it has brought nothing.
   */
  state: 'new' | 'waits' | 'open' | 'missed' = 'new'
  /** What was typed for it, and how often the screen had been touched when that was confirmed. */
  figure = ''
  private enteredAt: number | undefined
  /** What came after that: a figure for goods that the scanner hasn't read, or a code that is typed by hand. */
  private rest = ''
  /** Its popup waits for a tap on one of its figures: what is typed stays to be read. */
  private isDeaf = false
  /** Whether anything was typed after it. */
  hasKeys = false
  /** It was looked up as a location in vain. */
  isGoods = false
  private readonly cameAt = touches

  constructor(
    readonly code: string,
    /** Whether a scanner has read it. Who types a code himself reads what comes of it, and may put it right. */
    public isRead = false,
  ) {}

  /** Hears of each key. */
  heard = (): void => {}
  /** Says that nothing comes of a figure. */
  refuse = (figure: string): void => toastFailure(`未录入${`${this.code} ${figure}`.trim()}`, CODES_STAND)

  /** The code with its figure, as long as that waits. */
  get name(): string {
    return this.state === 'open' && !this.isDeaf ? this.code : `${this.code} ${this.figure}`.trim()
  }
  /** The figure, once nothing more can come of it. */
  get whole(): string {
    return this.enteredAt !== undefined || latest !== this ? this.figure : ''
  }

  /** Whether the screen hasn't been touched since it came. */
  get isRecent(): boolean {
    return this.cameAt === touches
  }

  press(key: string): void | false {
    const popup = keypadAbove()
    const isTaken = this.state === 'open' && popup
    const part = this.enteredAt === undefined || isTaken ? 'figure' : 'rest'
    if (isTaken) popup.press(key)
    // without a figure it is for what stands open
    else if (key === 'enter' && !this[part]) return popup ? popup.press('enter') : false
    else if (key === 'enter') this.enter(part)
    if (key === 'delete') this[part] = this[part].slice(0, -1)
    else if (key !== 'enter') this[part] += key
    this.hasKeys = true
    this.heard()
  }
  private enter(part: 'figure' | 'rest'): void {
    if (part === 'figure' && this.state === 'waits') {
      this.enteredAt = touches
      return
    }
    if (part === 'figure') this.refuse(this.figure)
    else toastFailure(`未录入${this.rest}`, CODES_STAND)
    this[part] = ''
  }

  remember(): () => void {
    const { figure, enteredAt, rest, hasKeys } = this
    const bringBack = this.state === 'open' ? keypadAbove()?.remember() : undefined
    return () => {
      Object.assign(this, { figure, enteredAt, rest, hasKeys })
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
    this.isDeaf = !popup.hasFocus
    for (const key of this.figure) popup.press(key)
    if (this.enteredAt === touches) popup.press('enter')
    else if (latest !== this) popup.rest()
  }

  /** Its turn is over. Gives what is being typed, and is for nothing that there is: the scanner's field gets it. */
  end(): string {
    const { state, figure, whole } = this
    const isLatest = latest === this
    if (figure && (state === 'waits' || (this.isDeaf && isLatest))) this.refuse(figure)
    // what a scanner has read in vain may still get its figure
    if (state !== 'missed' || !this.isRead || whole) this.letGo()
    if (!isLatest) return ''
    return state === 'missed' && !whole ? figure : this.rest
  }
  /** What is typed from now on isn't for it. */
  letGo(): void {
    if (latest === this) latest = undefined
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
  const isOnItsWay = latest?.state === 'waits' || (latest?.state === 'open' && overlay.masks.length > 0)
  return latest && (popup || isOnItsWay) ? latest : popup
}

/** A scanner has read a code; false when its trigger was pulled twice. */
export function read(code: string): boolean {
  const isPending = latest?.state === 'waits' || latest?.state === 'open'
  const isAgain = isPending && latest?.code === code && !latest.hasKeys
  if (isAgain) latest!.isRead = true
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
  if (scan?.state !== 'missed' || !/^[\d.,]{1,7}$/.test(text)) return false
  scan.letGo()
  scan.refuse(text)
  return true
}
