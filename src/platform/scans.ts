import { dialogs, type FigureKeypad, type Keypad } from './dialogs'
import { miss, seen } from './missed-codes'
import { overlay } from './overlay'

/*
 * Decides who receives the keys that the user types on the device's keypad.
 *
 * Users who scan many products don't look at the screen: they scan, type a quantity, press Enter and scan the next product. So while a
 * scanned code is queued or being looked up, typed keys are stored with that code, even if another popup is open. Otherwise the keys go
 * to the topmost popup.
 *
 * A user who touches the screen, types a code by hand, or presses Backspace with nothing to delete is looking at the screen. From then
 * on, their keys go to what they see.
 */

/** Returns the keypad of the topmost dialog. Undefined while a loading mask is shown, because dialogs accept no keys then. */
export const keypadAbove = (): FigureKeypad | undefined =>
  overlay.masks.length === 0 ? dialogs[dialogs.length - 1]?.keypad : undefined

/** The code that typed keys belong to: the last scanned one, or the one being processed. Cleared when the user looks at the screen. */
let latest: Scan | undefined
/** How many times the user has looked at the screen. */
let looks = 0
/** While a dialog asks for a location, the same code is taken for a double pull of the trigger only within this time, in milliseconds. */
const AGAIN = 600

/** A scanned or typed code with the numbers that were typed after it, from its input field until it has been processed. */
export class Scan implements Keypad {
  /**
   * - `read`: an input field has just received the code.
   * - `waits`: the code is queued or being looked up.
   * - `open`: its popup is open.
   * - `missed`: the code has no popup, but the user is typing a number for it, or may still do so.
   * - `over`: the code has been processed.
   */
  state: 'read' | 'waits' | 'open' | 'missed' | 'over' = 'read'
  /** Typed keys that no popup has received yet. Each confirmed number ends in ⏎. */
  private keys = ''
  /** Whether the code must be a product, not a location: a number was typed for it, or it comes from a pasted list of products. */
  namesGoods = false
  /** Whether a lookup has found no location with this code. */
  isStrange = false
  private isPlace = false
  private readonly cameAt = looks
  private readonly readAt = performance.now()

  constructor(
    readonly code: string,
    /** Whether a hand-held scanner sent the code. Users who type a code themselves see the result and can correct the code. */
    readonly isScanned: boolean,
  ) {}

  /** Called when the stored keys have changed. */
  heard = (): void => {}
  /** Called when a double pull of the trigger has sent the code again: the first one may have had no effect yet. */
  again = (): void => {}

  /** The stored numbers, as text for the user. */
  get typed(): string {
    return this.keys.replace(/⏎/g, ' ').trim()
  }
  /** Whether the user hasn't looked at the screen since the code came in. */
  get isRecent(): boolean {
    return this.cameAt === looks
  }
  /** Whether a number was started but not confirmed with Enter. */
  private get isBegun(): boolean {
    return /[^⏎]$/.test(this.keys)
  }
  /** Whether typed keys belong to this code, which stores them or passes them on to the open `popup`. */
  takesKeys(popup = keypadAbove()): boolean {
    if (this.state === 'read' || this.state === 'over') return false
    return this.state === 'waits' || this.isBegun || popup !== undefined || overlay.masks.length > 0
  }

  press(key: string): void | false {
    const popup = keypadAbove()
    // an Enter without a number before it is meant for the open popup
    if (key === 'enter' && !this.isBegun) return popup ? popup.press(key) : false
    // Backspace with nothing to delete: the user is looking at the screen and means what they see
    if (key === 'delete' && !this.keys && this.state === 'waits') {
      look()
      return popup ? popup.press(key) : latest === this ? undefined : false
    }
    if (key !== 'enter') this.namesGoods = true
    // a number that was started before the popup accepted keys stays here until it is complete
    if (this.state === 'open' && popup && !(popup.hasFocus && this.isBegun)) {
      popup.press(key)
      // if none of the popup's fields has the focus, also store the key: the user can read the number among the waiting codes
      if (popup.hasFocus) return
    }
    this.keys = key === 'delete' ? this.keys.replace(/.⏎?$/, '') : this.keys + (key === 'enter' ? '⏎' : key)
    if (this.state === 'missed') this.end()
    this.heard()
  }

  remember(): () => void {
    const { keys, namesGoods, state } = this
    const bringBack = state === 'open' ? keypadAbove()?.remember() : undefined
    return () => {
      // if the state has changed, the confirmed numbers have already been reported
      this.keys = this.state === state ? keys : keys.replace(/.*⏎/, '')
      this.namesGoods = namesGoods
      bringBack?.()
      this.heard()
    }
  }

  /** Called when the code's turn comes. Typed keys now belong to this code, unless another one still takes them. */
  begin(): void {
    if (latest?.takesKeys()) return
    latest = this
    // complete the number that was typed earlier, so that the next key starts a new one
    if (this.isBegun) this.keys += '⏎'
  }

  /**
   * Types the stored number into the code's popup, which has just opened. Users who have looked at the screen since the scan confirm the
   * number themselves, or type another one in its place.
   */
  open(popup: FigureKeypad): void {
    this.state = 'open'
    const [all, figure, isWhole] = /^([^⏎]*)(⏎?)/.exec(this.keys) as unknown as [string, string, string]
    if (!all) return
    for (const key of figure) popup.press(key)
    if (popup.hasFocus) this.keys = this.keys.slice(all.length)
    if (isWhole && this.isRecent) popup.press('enter')
    else if (isWhole || latest !== this) popup.rest()
  }

  /**
   * Called when the code's turn is over. Reports the typed numbers that no popup has received. A number that the user is still typing isn't
   * reported yet.
   */
  end(): void {
    // the user may still type a number for a scanned code that wasn't found
    const isAwaited = this.state === 'missed' && this.isScanned && this.isRecent && !this.keys
    // a user who has touched the screen has seen the stored number and typed it into the popup themselves
    const isSeen = this.state === 'open' && !this.isRecent
    const begun = latest === this ? this.keys.replace(/.*⏎/, '') : ''
    this.keys = this.keys.slice(0, this.keys.length - begun.length)
    if (this.typed && !isSeen) miss('未录入', this.code, this.typed)
    this.keys = begun
    this.state = isAwaited || begun ? 'missed' : 'over'
  }

  /** Called when the code was used as a location. */
  takePlace(): void {
    this.end()
    this.isPlace = true
    // A slow scanner looks like a person typing, and typed codes aren't stored here. Store this one, to recognize a double pull of the
    // trigger.
    if (!latest || latest.state === 'over') latest = this
  }

  /**
   * Whether `code`, whose first key came at `from`, repeats this one by a double pull of the scanner's trigger. It does if this code is
   * still waiting for its number, or was used as a location.
   */
  isAgain(code: string, from: number): boolean {
    const waits = (this.state === 'waits' || this.state === 'open') && !this.namesGoods
    // an open dialog may ask for a second location with the same name
    const time = dialogs.length > 0 ? AGAIN : Number.POSITIVE_INFINITY
    return code === this.code && (waits || (this.isPlace && from - this.readAt < time))
  }
}

/** From now on, typed keys are stored with this code, or with none. */
function follow(scan?: Scan): void {
  const before = latest
  latest = scan
  if (before?.state === 'missed') before.end()
}

/** Called when the user is looking at the screen: the keys they type from now on go to what they see. */
export function look(): void {
  // behind a loading mask there is nothing new to see
  if (overlay.masks.length > 0) return
  looks++
  follow()
}

export function touched(): void {
  seen()
  look()
}

/** Returns who receives the next typed key: the latest code or the open popup. If there is neither, the focused field gets the key. */
export function taker(): Keypad | undefined {
  const popup = keypadAbove()
  return latest?.takesKeys(popup) ? latest : popup
}

/**
 * Called when an input field is about to submit a code. `from` is the time of the code's first key. Returns false if the code only
 * repeats the last one because the scanner's trigger was pulled twice.
 */
export function read(code: string, isFast: boolean, from = performance.now()): boolean {
  const isAgain = latest?.isAgain(code, from)
  if (isAgain) latest?.again()
  // slow scanners look like a person typing, but nobody types a code by hand while a loading mask is shown
  else if (isFast || overlay.masks.length > 0) follow(new Scan(code, true))
  else look()
  return !isAgain
}

/** Returns the `Scan` of a code that a field has just submitted. Codes that were typed there, or read by the camera, get a new one. */
export const scanOf = (code: string): Scan =>
  latest?.state === 'read' && latest.code === code ? latest : new Scan(code, false)

/** Marks a code that a field has just submitted as not found. Returns false if the code was typed by hand. */
export function unknown(code: string): boolean {
  const scan = scanOf(code)
  if (scan.isScanned) scan.state = 'missed'
  return scan.isScanned
}

/**
 * Whether `text`, typed while no popup is open, is the number for a scanned code that wasn't found: it has at most five digits, or a
 * decimal point. Such a number is reported together with that code instead of being looked up as a code.
 */
export function isForMissed(text: string): boolean {
  if (latest?.state !== 'missed' || !/^(\d{1,5}|\d*\.\d+)$/.test(text.replace(/,/g, ''))) return false
  latest.state = 'over'
  miss('未录入', latest.code, text)
  return true
}
