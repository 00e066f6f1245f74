import { dialogs, type FigureKeypad, type Keypad } from './dialogs'
import { miss, seen } from './missed-codes'
import { overlay } from './overlay'

/*
 * People who scan fifty goods don't look at the screen: scan, figure, Enter, and the next. So while a scanned code waits, or is
 * looked up, keys wait with it, whatever stands open. Otherwise they go to what lies on top. Whoever touches the screen, types a
 * code or takes back what he hasn't typed looks: from then on his keys go to what he sees.
 */

/** The popup on top, if it takes keys. While something of it is sent or looked up it takes none. */
export const keypadAbove = (): FigureKeypad | undefined =>
  overlay.masks.length === 0 ? dialogs[dialogs.length - 1]?.keypad : undefined

/** The code that keys wait with: the last one, until the user looks. */
let latest: Scan | undefined
/** How often he has looked. */
let looks = 0

/** A code that was handed on, and the figures that were typed after it. */
export class Scan implements Keypad {
  /**
   * - waits: its turn is still to come, or it is being looked up.
   * - open: its popup has opened.
   * - over: it has brought nothing, or what it has brought is done.
   */
  state: 'waits' | 'open' | 'over' = 'waits'
  /** What no popup has taken yet; each figure that was confirmed ends in ⏎. */
  private keys = ''
  /** Whether anything was ever typed for it: the same code again is no double pull of the trigger then. */
  hasFigure = false
  private readonly cameAt = looks

  constructor(
    readonly code: string,
    /** Who types a code himself reads what comes of it, and may put it right. */
    public isScanned: boolean,
  ) {}

  /** Hears of each key that waits. */
  heard = (): void => {}

  /** What waits to be read. */
  get typed(): string {
    return this.keys.replace(/⏎/g, ' ').trim()
  }
  get name(): string {
    return `${this.code} ${this.typed}`.trim()
  }
  /** Whether the user hasn't looked since it came. */
  get isRecent(): boolean {
    return this.cameAt === looks
  }
  /** Whether a figure was begun, and not confirmed. */
  private get isBegun(): boolean {
    return /[^⏎]$/.test(this.keys)
  }
  /** Whether it takes keys though no popup does. */
  get takesKeys(): boolean {
    return this.state === 'waits' || this.isBegun || (this.state === 'open' && overlay.masks.length > 0)
  }

  press(key: string): void | false {
    const popup = keypadAbove()
    // without a figure it is for what stands open
    if (key === 'enter' && !this.isBegun) return popup ? popup.press(key) : false
    // nobody takes back what he hasn't typed: he looks, and means what he sees
    if (key === 'delete' && !this.keys && this.state === 'waits') {
      look()
      return popup ? popup.press(key) : latest === this ? undefined : false
    }
    if (key !== 'enter') this.hasFigure = true
    // a figure that was begun while the popup took no keys isn't cut in two
    if (this.state === 'open' && popup && !(popup.hasFocus && this.isBegun)) {
      popup.press(key)
      // without a focus it waits for a tap: until then it can be read where codes wait
      if (popup.hasFocus) return
    }
    this.keys = key === 'delete' ? this.keys.replace(/.⏎?$/, '') : this.keys + (key === 'enter' ? '⏎' : key)
    if (this.state === 'over') this.end()
    this.heard()
  }

  remember(): () => void {
    const { keys, hasFigure, state } = this
    const bringBack = state === 'open' ? keypadAbove()?.remember() : undefined
    return () => {
      // what was whole has been named meanwhile
      const isNamed = state !== 'over' && this.state === 'over'
      Object.assign(this, { keys: isNamed ? keys.replace(/.*⏎/, '') : keys, hasFigure })
      bringBack?.()
      this.heard()
    }
  }

  /** Its turn has come. Who has looked by now, and types while it is looked up, types for what it brings. */
  begin(): void {
    if (latest) return
    latest = this
    // what he has typed before that is whole
    if (this.isBegun) this.keys += '⏎'
  }

  /**
   * Its popup has opened, and gets the figure that has waited as if it was typed now. Who has looked since confirms it himself, or
   * types another one in its place.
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

  /** Its turn is over. A figure that no popup has taken is named, once it is whole. */
  end(): void {
    const isLatest = latest === this
    // what a scanner has read in vain may still get its figure
    const isAwaited = this.state === 'over' && this.isScanned && this.isRecent && !this.keys
    // who has touched the popup has read what waited, and typed it there himself
    const isSeen = this.state === 'open' && !this.isRecent
    const begun = isLatest ? this.keys.slice(this.keys.lastIndexOf('⏎') + 1) : ''
    const rest = this.keys
      .slice(0, this.keys.length - begun.length)
      .replace(/⏎/g, ' ')
      .trim()
    this.state = 'over'
    this.keys = begun
    if (isLatest && !isAwaited && !begun) latest = undefined
    if (rest && !isSeen) miss('未录入', this.code, rest)
  }

  /** It takes no more keys. */
  letGo(): void {
    if (latest === this) latest = undefined
  }
}

/** Keys wait with this code from now on, or with none. */
function follow(scan?: Scan): void {
  const before = latest
  latest = scan
  if (before?.state === 'over') before.end()
}

/** The user looks: what he types from now on is for what he sees. */
export function look(): void {
  // during a wait there is nothing new to be seen
  if (overlay.masks.length > 0) return
  looks++
  last = NONE
  follow()
}

export function touched(): void {
  seen()
  look()
}

/** Who gets a key that belongs to no code. Where there is nobody, the field that has the focus does. */
export function taker(): Keypad | undefined {
  const popup = keypadAbove()
  return latest && (popup || latest.takesKeys) ? latest : popup
}

const NONE = { code: '', isScanned: false, isPlace: false }
/** The code that came into a field last, unless the user has looked since. */
let last = NONE
/** Whether the code has named a location: the same one again is a double pull of the trigger then. */
export function setPlace(code: string, isPlace = true): void {
  if (last.code === code) last = { ...last, isPlace }
}
/** A location is asked for, perhaps the same one once more. */
export const forgetPlace = (): void => setPlace(last.code, false)

/** A code is about to be handed on by the field that it came into; false when the trigger was pulled twice. */
export function read(code: string, isFast: boolean): boolean {
  // a slow scanner types as people do, but nobody types a code while he waits for another one
  const isScanned = isFast || overlay.masks.length > 0
  if (last.isPlace && last.code === code) return false
  const isPending = latest !== undefined && latest.state !== 'over'
  if (isPending && latest?.code === code && !latest.hasFigure) {
    latest.isScanned ||= isScanned
    return false
  }
  if (isScanned) follow()
  else look()
  last = { code, isScanned, isPlace: false }
  return true
}

/** Whether the scanner has just put this code into a field. */
export const isScanned = (code: string): boolean => last.isScanned && last.code === code

/** What the scanner has just read is unknown here. */
export function unknown(code: string): void {
  if (!isScanned(code)) return
  const scan = new Scan(code, true)
  scan.state = 'over'
  follow(scan)
}

/** A code that came from a field or the camera gets its turn. Who has typed it himself types on for what he sees. */
export function wait(code: string): Scan {
  const scan = new Scan(code, isScanned(code))
  if (last.code !== code || last.isScanned) follow(scan)
  return scan
}

/**
 * Whether a text that was typed where nothing stands open is the figure of goods that the scanner has read in vain: it has five
 * digits at most, or a point. It is named with them, and not looked up.
 */
export function isForMissed(text: string): boolean {
  const scan = latest
  if (scan?.state !== 'over' || !/^(\d{1,5}|\d*\.\d+)$/.test(text.replace(/,/g, ''))) return false
  latest = undefined
  miss('未录入', scan.code, text)
  return true
}
