import { isOverlaid } from './dialogs'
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
  /** He has begun to look, and no popup lies over it: he sees all of it, and then it goes. */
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

/** Takes out what is no longer to be named. */
function drop(isOver: (one: Miss) => boolean): void {
  const { all = [] } = overlay.missed ?? {}
  if (all.some(isOver)) keep(all.filter(one => !isOver(one)))
}

/** Nothing comes of a scanned code, or of a figure that was typed after it. */
export function note(why: string, code: string, figure = ''): Miss {
  const { all = [] } = overlay.missed ?? {}
  // it stood there while its figure was still being typed, or comes again
  const before = all.find(one => one.code === code && !one.figure)
  const reason = figure && before ? before.why : why
  const one = { why: reason, code, figure, at: performance.now() }
  keep([...all.filter(other => other !== before), one])
  return one
}

/**
 * Says so, too. The next one may follow in the same blink: each is named until it has stood there long enough to be read. For who has
 * typed a code himself that is enough.
 */
export function miss(why: string, code: string, figure?: string, isTyped = false): void {
  const one = note(why, code, figure)
  const isNew = ({ at }: Miss) => performance.now() - at < CODES_STAND
  toastFailure(textOf(overlay.missed?.all.filter(isNew) ?? []), CODES_STAND)
  if (isTyped) setTimeout(() => drop(other => other === one), CODES_STAND)
}

/** A code has brought its goods: what it didn't bring before is over. */
export const found = (code: string): void => drop(one => one.code === code)

/** So often it is looked at whether something stands before the list, in milliseconds. */
const STEP = 500

/** The user touches the screen: he reads what stands there as soon as he has no popup to finish, and then it goes. */
export function seen(): void {
  const { missed } = overlay
  if (!missed || missed.isRead) return
  const read: Missed = {
    ...missed,
    get isRead() {
      return !isOverlaid()
    },
  }
  overlay.missed = read
  // several take longer to read
  let left = CODES_STAND * Math.min(missed.all.length, 2)
  const go = () => {
    if (overlay.missed !== read) return
    if (!overlay.toast && overlay.masks.length === 0 && read.isRead) left -= STEP
    if (left > 0) setTimeout(go, STEP)
    else overlay.missed = undefined
  }
  setTimeout(go, STEP)
}
