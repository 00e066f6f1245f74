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
   * - read: it stands in a field, and nobody has taken it yet.
   * - waits: its turn is still to come, or it is being looked up.
   * - open: its popup has opened.
   * - over: it has brought nothing, or what it has brought is done.
   */
  state: 'read' | 'waits' | 'open' | 'over' = 'read'
  /** What is being typed after it, unless its popup takes that. */
  private begun = ''
  /** The figure that was confirmed before its popup came. */
  private entered = ''
  /** Whether anything was ever typed for it: the same code again is no double pull of the trigger then. */
  hasFigure = false
  /** No location bears it. */
  isGoods = false
  private readonly cameAt = touches

  constructor(
    readonly code: string,
    /** Whether it came from a scanner. Who types a code himself reads what comes of it, and may put it right. */
    public isScanned = false,
  ) {}

  /** Hears of each key that waits. */
  heard = (): void => {}
  /** Says that nothing comes of a figure. */
  refuse = (figure: string): void => toastFailure(`未录入${this.code} ${figure}`, CODES_STAND)

  /** What waits to be read. */
  get typed(): string {
    return `${this.entered} ${this.begun}`.trim()
  }
  get name(): string {
    return `${this.code} ${this.typed}`.trim()
  }
  /** Whether the screen hasn't been touched since it came. */
  get isRecent(): boolean {
    return this.cameAt === touches
  }
  /** Whether it takes keys though no popup does. */
  get takesKeys(): boolean {
    return this.state === 'waits' || this.begun !== '' || (this.state === 'open' && overlay.masks.length > 0)
  }

  press(key: string): void | false {
    const popup = keypadAbove()
    const isEnter = key === 'enter'
    if (!isEnter) this.hasFigure = true
    // a figure that was begun while the popup took no keys isn't cut in two
    if (this.state === 'open' && popup && !(popup.hasFocus && this.begun)) {
      popup.press(key)
      // without a focus it waits for a tap: until then the figure can be read where codes wait
      if (popup.hasFocus || isEnter) return
    }
    // without a figure it is for what stands open
    if (isEnter && !this.begun) return popup ? popup.press('enter') : false
    if (!isEnter) this.begun = key === 'delete' ? this.begun.slice(0, -1) : this.begun + key
    else {
      const { begun } = this
      this.begun = ''
      if (this.state === 'waits' && !this.entered) this.entered = begun
      // its popup gets one: this is for goods that the scanner hasn't read
      else this.refuse(begun)
      if (this.state === 'over') this.letGo()
    }
    this.heard()
  }

  remember(): () => void {
    const { begun, entered, hasFigure } = this
    const bringBack = this.state === 'open' ? keypadAbove()?.remember() : undefined
    return () => {
      Object.assign(this, { begun, entered, hasFigure })
      bringBack?.()
      this.heard()
    }
  }

  /**
   * Its popup has opened, and gets the figure that has waited as if it was typed now. Who looks by now confirms it himself, or types
   * another one in its place.
   */
  open(popup: FigureKeypad): void {
    this.state = 'open'
    const { entered } = this
    for (const key of entered || this.begun) popup.press(key)
    if (popup.hasFocus) Object.assign(this, entered ? { entered: '' } : { begun: '' })
    if (entered && this.isRecent) popup.press('enter')
    else if (latest !== this) popup.rest()
  }

  /** Its turn is over. A figure that no popup has taken is named, once it is whole. */
  end(): void {
    // what a scanner has read in vain may still get its figure
    const isAwaited = this.state === 'over' && this.isScanned && !this.hasFigure
    // who has touched the popup has read what waited, and typed it there himself
    const isSeen = this.state === 'open' && !this.isRecent
    const rest = latest === this ? this.entered : this.typed
    this.state = 'over'
    this.entered = ''
    if (latest !== this) this.begun = ''
    if (rest && !isSeen) this.refuse(rest)
    if (!isAwaited && !this.begun) this.letGo()
  }
  /** What is typed from now on isn't for it. */
  letGo(): void {
    if (latest === this) latest = undefined
  }
}

/** What is typed from now on is for what stands open. */
export function typeHere(): void {
  latest = undefined
}

export function touched(): void {
  // during a wait there is nothing new to be seen
  if (overlay.masks.length > 0) return
  touches++
  typeHere()
}

/** Who gets a key that belongs to no code. Where there is nobody, the field that has the focus does. */
export function taker(): Keypad | undefined {
  const popup = keypadAbove()
  return latest && (popup || latest.takesKeys) ? latest : popup
}

/** What is typed from now on is for this code. */
function follow(scan: Scan): Scan {
  const before = latest
  latest = scan
  if (before?.state === 'over') before.end()
  return scan
}

/** A code has come, from a scanner or from somebody who types a long one; false when the trigger was pulled twice. */
export function read(code: string, isScanned: boolean): boolean {
  const isPending = latest?.state === 'waits' || latest?.state === 'open'
  const isAgain = isPending && latest?.code === code && !latest.hasFigure
  if (!isAgain) follow(new Scan(code, isScanned))
  else if (isScanned) latest!.isScanned = true
  return !isAgain
}

/** Whether the scanner has just put this code into a field. */
export const isRead = (code: string): boolean => latest?.state === 'read' && latest.code === code

/** What the scanner has just read is unknown here. */
export function unknown(code: string): void {
  if (latest && isRead(code)) latest.state = 'over'
}

/** A code that came from a field, by hand or by a scanner, gets its turn. */
export function wait(code: string): Scan {
  const scan = isRead(code) ? latest! : follow(new Scan(code))
  scan.state = 'waits'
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
