import { catchNoResponseError, getContent, isFailure, isSuccess, type ResponseEnvelope } from './http'
import { toNumber } from './number-format'

/** Polling stops after this many responses without progress in a row. Lost responses in between don't count. */
const MAX_RESPONSES_WITHOUT_PROGRESS = 10

interface PollOptions<T> {
  requestProgress: () => Promise<ResponseEnvelope<T>>
  onProgress?: (progress: T) => void
  hasEnded: (progress: T) => boolean
  /** Called about once a second, before `shouldContinue`. */
  onSecond?: () => void
  /** Called before each request. Returns false to stop polling. */
  shouldContinue: () => boolean
}

/**
 * Polls a task every second until it ends, and returns its last progress. Returns undefined if `shouldContinue` stops the polling, or after
 * too many responses without progress.
 */
export async function pollTask<T extends { code?: number }>({
  requestProgress,
  onProgress,
  hasEnded,
  onSecond,
  shouldContinue,
}: PollOptions<T>): Promise<T | undefined> {
  let responsesWithoutProgress = 0
  while (responsesWithoutProgress < MAX_RESPONSES_WITHOUT_PROGRESS) {
    await new Promise(resolve => setTimeout(resolve, 1000))
    onSecond?.()
    if (!shouldContinue()) return undefined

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
    onProgress?.(progress)
    if (hasEnded(progress)) return progress
  }
  return undefined
}
