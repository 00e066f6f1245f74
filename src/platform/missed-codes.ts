import { DOUBLE_TAP, overlay, toastFailure } from './overlay'

/** How long a message with codes stands, in milliseconds: there may be several to read. */
export const CODES_STAND = 3000

interface Miss {
  readonly why: string
  readonly code: string
  readonly figure: string
}
/** What scanned codes have brought to nothing since the user last looked: at the end he reads what he has yet to enter. */
export interface Missed {
  readonly text: string
  readonly all: readonly Miss[]
  readonly since: number
}

const nameOf = ({ code, figure }: Miss) => `${code} ${figure}`.trim()

function keep(all: readonly Miss[]): void {
  const reasons = [...new Set(all.map(({ why }) => why))]
  const namesOf = (reason: string) => all.filter(({ why }) => why === reason).map(nameOf)
  const text = reasons.map(reason => reason + namesOf(reason).join('、')).join('；')
  overlay.missed = all.length > 0 ? { text, all, since: performance.now() } : undefined
}

/** Nothing comes of a scanned code, or of a figure that was typed after it. */
export function miss(why: string, code: string, figure = ''): void {
  // the code stood there while its figure was still being typed, or comes again
  const others = overlay.missed?.all.filter(one => one.code !== code || (one.figure && one.figure !== figure)) ?? []
  keep([...others, { why, code, figure }])
  toastFailure(overlay.missed?.text, CODES_STAND)
}

/** A code has brought its goods: what it didn't bring before is over. */
export function found(code: string): void {
  const { all = [] } = overlay.missed ?? {}
  const others = all.filter(one => one.code !== code)
  if (others.length < all.length) keep(others)
}

/** The user looks: what he has had the time to see is over. */
export function seen(): void {
  const { missed, toast } = overlay
  const isShown = missed && (!toast || toast === missed.text)
  if (isShown && performance.now() - missed.since > DOUBLE_TAP) overlay.missed = undefined
}
