import { catchNoResponse, getContent, isFailure, isSuccess, type ResponseEnvelope } from './http'
import { toNumber } from './number-format'

/** After this many responses in a row without progress, a task counts as ended without an outcome. */
const MAX_EMPTY_POLLS = 10

interface Poll<T> {
  /** Requests the progress. */
  requestProgress: () => Promise<ResponseEnvelope<T>>
  /** Receives the progress. Returns true if the task has ended. */
  hasEnded: (progress: T) => boolean
  /** Called before each poll. Returns false to stop polling. */
  beforePoll: () => boolean
}

/**
 * Polls a task on the server until it ends. Each poll starts one second after the previous response. Polls without a response are
 * repeated without limit, because the task may still be running. Returns undefined if polling was stopped or the task has no outcome.
 */
export async function pollTask<T extends { code?: number }>({
  requestProgress,
  hasEnded,
  beforePoll,
}: Poll<T>): Promise<T | undefined> {
  for (let emptyPolls = 0; emptyPolls < MAX_EMPTY_POLLS; ) {
    await new Promise(resolve => setTimeout(resolve, 1000))
    if (!beforePoll()) return undefined
    const reply = await catchNoResponse(requestProgress())
    if (!isSuccess(reply) && !isFailure(reply)) continue
    const content = getContent(reply)
    // some servers send the code as a string
    const progress = content && { ...content, code: toNumber(content.code) }
    if (!progress) emptyPolls++
    else if (hasEnded(progress)) return progress
    else emptyPolls = 0
  }
  return undefined
}
