/** How often a refused poll is asked again before the task counts as ended without an outcome. */
const REFUSALS = 10

export interface Poll<T> {
  /** Asks for the progress; nothing when the reply was lost or refused. */
  ask: () => Promise<T | undefined>
  ended: (progress: T) => boolean
  /** Called before each poll; false stops the polling. */
  tick: () => boolean
}

/**
 * Follows a task of the server: one poll at a time, each a second after the reply to the last. A lost poll says nothing
 * of the task, so it is asked again. Nothing is returned when the polling was stopped or no outcome is to be had.
 */
export async function pollTask<T>({ ask, ended, tick }: Poll<T>): Promise<T | undefined> {
  for (let refusals = 0; refusals < REFUSALS; ) {
    await new Promise(resolve => setTimeout(resolve, 1000))
    if (!tick()) return undefined
    const progress = await ask()
    if (progress === undefined) refusals++
    else if (ended(progress)) return progress
    else refusals = 0
  }
  return undefined
}
