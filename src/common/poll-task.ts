import { catchNoResponseError, getContent, isFailure, isSuccess, type ResponseEnvelope } from './http'
import { toNumber } from './number-format'

/** Polling stops after this many responses without progress in a row. Lost responses in between don't count. */
const MAX_RESPONSES_WITHOUT_PROGRESS = 10

interface PollOptions<T> {
  requestProgress: () => Promise<ResponseEnvelope<T>>
  hasEnded: (progress: T) => boolean
  /** Called before each poll. Returns false to stop polling. */
  beforePoll: () => boolean
}

/** Polls a task until it ends, and returns its last progress. Undefined if `beforePoll` stops the polling, or no more progress arrives. */
export async function pollTask<T extends { code?: number }>({
  requestProgress,
  hasEnded,
  beforePoll,
}: PollOptions<T>): Promise<T | undefined> {
  let responsesWithoutProgress = 0
  while (responsesWithoutProgress < MAX_RESPONSES_WITHOUT_PROGRESS) {
    await new Promise(resolve => setTimeout(resolve, 1000))
    if (!beforePoll()) return undefined

    const reply = await catchNoResponseError(requestProgress())
    // after a lost response, the task may still be running
    const isLost = !isSuccess(reply) && !isFailure(reply)
    if (isLost) continue

    const content = getContent(reply)
    if (!content) {
      responsesWithoutProgress++
      continue
    }
    responsesWithoutProgress = 0

    // some servers send the code as a string
    const progress = { ...content, code: toNumber(content.code) }
    if (hasEnded(progress)) return progress
  }
  return undefined
}
