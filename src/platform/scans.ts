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

/** The code that was scanned last, or whose turn it is, until the user looks. */
let latest: Scan | undefined
/** How often he has looked. */
let looks = 0
/** A location that comes again so soon is a double pull of the trigger, even where another one is asked for. */
const AGAIN = 600

/** A code, from the field that it came into to its end, and the figures that were typed after it. */
export class Scan implements Keypad {
  /**
   * A field has only just `read` it. Once a queue has taken it, it `waits` for its turn, and for what it brings. Then its popup is
   * `open`, or it has `missed`: no popup takes the figure that is typed for it, or may still be. It is `over` once there is none.
   */
  state: 'read' | 'waits' | 'open' | 'missed' | 'over' = 'read'
  /** What no popup has taken yet; each figure that was confirmed ends in ⏎. */
  private keys = ''
  /** Whether it can't be a location: a figure was typed for it, or it comes out of a list of goods. */
  namesGoods = false
  /** Whether no location bears it. */
  isStrange = false
  private isPlace = false
  private readonly cameAt = looks
  private readonly readAt = performance.now()

  constructor(
    readonly code: string,
    /** Who types a code himself reads what comes of it, and may put it right. */
    readonly isScanned: boolean,
  ) {}

  /** Hears of each key that waits. */
  heard = (): void => {}
  /** Hears that the trigger was pulled once more: nothing may have come of it yet. */
  again = (): void => {}

  /** What waits to be read. */
  get typed(): string {
    return this.keys.replace(/⏎/g, ' ').trim()
  }
  /** Whether the user hasn't looked since it came. */
  get isRecent(): boolean {
    return this.cameAt === looks
  }
  /** Whether a figure was begun, and not confirmed. */
  private get isBegun(): boolean {
    return /[^⏎]$/.test(this.keys)
  }
  /** Whether keys wait with it. Those that the `popup` above takes go through it. */
  takesKeys(popup = keypadAbove()): boolean {
    if (this.state === 'read' || this.state === 'over') return false
    return this.state === 'waits' || this.isBegun || popup !== undefined || overlay.masks.length > 0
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
    if (key !== 'enter') this.namesGoods = true
    // a figure that was begun while the popup took no keys isn't cut in two
    if (this.state === 'open' && popup && !(popup.hasFocus && this.isBegun)) {
      popup.press(key)
      // without a focus it waits for a tap: until then it can be read where codes wait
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
      // what was whole has been named meanwhile
      this.keys = this.state === state ? keys : keys.replace(/.*⏎/, '')
      this.namesGoods = namesGoods
      bringBack?.()
      this.heard()
    }
  }

  /** Its turn has come. Who has looked by now, and types while it is looked up, types for what it brings. */
  begin(): void {
    if (latest?.takesKeys()) return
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
    // what a scanner has read in vain may still get its figure
    const isAwaited = this.state === 'missed' && this.isScanned && this.isRecent && !this.keys
    // who has touched the popup has read what waited, and typed it there himself
    const isSeen = this.state === 'open' && !this.isRecent
    const begun = latest === this ? this.keys.replace(/.*⏎/, '') : ''
    this.keys = this.keys.slice(0, this.keys.length - begun.length)
    if (this.typed && !isSeen) miss('未录入', this.code, this.typed)
    this.keys = begun
    this.state = isAwaited || begun ? 'missed' : 'over'
  }

  /** It has named a location. */
  takePlace(): void {
    this.end()
    this.isPlace = true
    // a slow scanner types it as people do
    if (!latest || latest.state === 'over') latest = this
  }

  /** Whether the same code now is a double pull of the trigger: while this one waits for its figure, or has just named a location. */
  isAgain(code: string, from: number): boolean {
    const waits = (this.state === 'waits' || this.state === 'open') && !this.namesGoods
    // the location on the other side may be called the same
    const time = dialogs.length > 0 ? AGAIN : Number.POSITIVE_INFINITY
    return code === this.code && (waits || (this.isPlace && from - this.readAt < time))
  }
}

/** Keys wait with this code from now on, or with none. */
function follow(scan?: Scan): void {
  const before = latest
  latest = scan
  if (before?.state === 'missed') before.end()
}

/** The user looks: what he types from now on is for what he sees. */
export function look(): void {
  // during a wait there is nothing new to be seen
  if (overlay.masks.length > 0) return
  looks++
  follow()
}

export function touched(): void {
  seen()
  look()
}

/** Who gets a key that belongs to no code. Where there is nobody, the field that has the focus does. */
export function taker(): Keypad | undefined {
  const popup = keypadAbove()
  return latest?.takesKeys(popup) ? latest : popup
}

/** A code, which began to come in at `from`, is about to be handed on by its field; false when the trigger was pulled twice. */
export function read(code: string, isFast: boolean, from = performance.now()): boolean {
  const isAgain = latest?.isAgain(code, from)
  if (isAgain) latest?.again()
  // a slow scanner types as people do, but nobody types a code while he waits for another one
  else if (isFast || overlay.masks.length > 0) follow(new Scan(code, true))
  else look()
  return !isAgain
}

/** What a field has just handed on. What was typed there, or read by the camera, begins here. */
export const scanOf = (code: string): Scan =>
  latest?.state === 'read' && latest.code === code ? latest : new Scan(code, false)

/** What a field has just handed on is unknown here; false where it was typed there. */
export function unknown(code: string): boolean {
  const scan = scanOf(code)
  if (scan.isScanned) scan.state = 'missed'
  return scan.isScanned
}

/**
 * Whether a text that was typed where nothing stands open is the figure of goods that the scanner has read in vain: it has five
 * digits at most, or a point. It is named with them, and not looked up.
 */
export function isForMissed(text: string): boolean {
  if (latest?.state !== 'missed' || !/^(\d{1,5}|\d*\.\d+)$/.test(text.replace(/,/g, ''))) return false
  latest.state = 'over'
  miss('未录入', latest.code, text)
  return true
}
