import { overlay, toastFailure } from './overlay'

/** How long a message with codes stands, in milliseconds: there may be several to read. */
export const CODES_STAND = 3000

interface Miss {
  readonly why: string
  readonly code: string
  readonly figure: string
  readonly at: number
}
/** What scanned codes have brought to nothing since the user last looked: at the end he reads what he has yet to enter. */
export interface Missed {
  readonly text: string
  readonly all: readonly Miss[]
  /** He has begun to look: he sees all of it, and then it goes. */
  readonly isRead?: boolean
}

const nameOf = ({ code, figure }: Miss) => `${code} ${figure}`.trim()
function textOf(misses: readonly Miss[]): string {
  const reasons = [...new Set(misses.map(({ why }) => why))]
  const namesOf = (reason: string) => misses.filter(({ why }) => why === reason).map(nameOf)
  return reasons.map(reason => reason + namesOf(reason).join('、')).join('；')
}

function keep(all: readonly Miss[]): void {
  overlay.missed = all.length > 0 ? { text: textOf(all), all } : undefined
}

/**
 * Nothing comes of a scanned code, or of a figure that was typed after it. The next one may follow in the same blink: the message
 * names each until it has stood there long enough to be read.
 */
export function miss(why: string, code: string, figure = ''): void {
  const { all = [] } = overlay.missed ?? {}
  // it stood there while its figure was still being typed, or comes again
  const before = all.find(one => one.code === code && !one.figure)
  const reason = figure && before ? before.why : why
  const at = performance.now()
  const now = [...all.filter(one => one !== before), { why: reason, code, figure, at }]
  keep(now)
  toastFailure(textOf(now.filter(one => at - one.at < CODES_STAND)), CODES_STAND)
}

/** A code has brought its goods: what it didn't bring before is over. */
export function found(code: string): void {
  const { all = [] } = overlay.missed ?? {}
  const others = all.filter(one => one.code !== code)
  if (others.length < all.length) keep(others)
}

/** The user touches the screen: from now on he reads what stands there. */
export function seen(): void {
  const { missed } = overlay
  if (!missed || missed.isRead) return
  const read = { ...missed, isRead: true }
  overlay.missed = read
  const go = () => {
    if (overlay.missed !== read) return
    // another message stands before it
    if (overlay.toast) setTimeout(go, CODES_STAND)
    else overlay.missed = undefined
  }
  setTimeout(go, CODES_STAND)
}
