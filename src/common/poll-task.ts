import { contentOf, isDone, isRefused, type ResponseEnvelope, settled } from './http'
import { toNumber } from './number-format'

/** After so many answers in a row that know of no progress, a task counts as ended without an outcome. */
const UNKNOWN = 10

interface Poll<T> {
  /** Asks for the progress. */
  ask: () => Promise<ResponseEnvelope<T>>
  /** Hears of the progress; true when the task is over. */
  ended: (progress: T) => boolean
  /** Called before each poll; false stops the polling. */
  tick: () => boolean
}

/**
 * Follows a task of the server: one poll at a time, each a second after the reply to the last. A lost poll says nothing
 * of the task, so it is asked again, however often. Nothing is returned when the polling was stopped or no outcome is to
 * be had.
 */
export async function pollTask<T extends { code?: number }>({ ask, ended, tick }: Poll<T>): Promise<T | undefined> {
  for (let unknown = 0; unknown < UNKNOWN; ) {
    await new Promise(resolve => setTimeout(resolve, 1000))
    if (!tick()) return undefined
    const reply = await settled(ask())
    if (!isDone(reply) && !isRefused(reply)) continue
    const content = contentOf(reply)
    // some servers write it as a text
    const progress = content && { ...content, code: toNumber(content.code) }
    if (!progress) unknown++
    else if (ended(progress)) return progress
    else unknown = 0
  }
  return undefined
}
