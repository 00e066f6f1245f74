import { DOUBLE_TAP, overlay, toastFailure } from './overlay'

/** How long a message with codes stands, in milliseconds: there may be several to read. */
export const CODES_STAND = 3000

interface Miss {
  readonly why: string
  readonly code: string
  readonly figure: string
}

/** What scanned codes have brought to nothing since the user last looked: at the end he reads what he has yet to enter. */
let missed: readonly Miss[] = []
let changedAt = 0

function keep(misses: readonly Miss[]): void {
  if (misses.length === missed.length && misses.every((one, at) => one === missed[at])) return
  missed = misses
  changedAt = performance.now()
  const namesOf = (reason: string) => missed.filter(({ why }) => why === reason).map(nameOf)
  const reasons = [...new Set(missed.map(({ why }) => why))]
  overlay.missed = reasons.map(reason => reason + namesOf(reason).join('、')).join('；')
}
const nameOf = ({ code, figure }: Miss) => `${code} ${figure}`.trim()

/** Nothing comes of a scanned code, or of a figure that was typed after it. */
export function miss(why: string, code: string, figure = ''): void {
  // the code stood there while its figure was still being typed, or comes again
  keep([...missed.filter(one => one.code !== code || (one.figure && one.figure !== figure)), { why, code, figure }])
  toastFailure(overlay.missed, CODES_STAND)
}

/** A code has brought its goods: what it didn't bring before is over. */
export const found = (code: string): void => keep(missed.filter(one => one.code !== code))

/** The user touches the screen: what he has had the time to see is over. */
export function seen(): void {
  const isShown = !overlay.toast || overlay.toast === overlay.missed
  if (isShown && performance.now() - changedAt > DOUBLE_TAP) keep([])
}
