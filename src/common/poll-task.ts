import { contentOf, isDone, isRefused, type ResponseEnvelope, settled } from './http'
import { toNumber } from './number-format'

/** After this many responses in a row without progress, a task counts as ended without an outcome. */
const UNKNOWN = 10

interface Poll<T> {
  /** Requests the progress. */
  ask: () => Promise<ResponseEnvelope<T>>
  /** Receives the progress. Returns true if the task has ended. */
  ended: (progress: T) => boolean
  /** Called before each poll. Returns false to stop polling. */
  tick: () => boolean
}

/**
 * Polls a task on the server until it ends. Each poll starts one second after the previous response. Polls without a response are
 * repeated without limit, because the task may still be running. Returns undefined if polling was stopped or the task has no outcome.
 */
export async function pollTask<T extends { code?: number }>({ ask, ended, tick }: Poll<T>): Promise<T | undefined> {
  for (let unknown = 0; unknown < UNKNOWN; ) {
    await new Promise(resolve => setTimeout(resolve, 1000))
    if (!tick()) return undefined
    const reply = await settled(ask())
    if (!isDone(reply) && !isRefused(reply)) continue
    const content = contentOf(reply)
    // some servers send the code as a string
    const progress = content && { ...content, code: toNumber(content.code) }
    if (!progress) unknown++
    else if (ended(progress)) return progress
    else unknown = 0
  }
  return undefined
}
