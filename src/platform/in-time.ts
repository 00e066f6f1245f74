const TIME_OUT = 60_000

/** Runs a network operation. Cancels it and rejects if it takes longer than a minute. */
export async function runWithTimeout<T>(work: (signal: AbortSignal) => Promise<T>): Promise<T> {
  const stop = new AbortController()
  let timeOut: ReturnType<typeof setTimeout> | undefined
  // aborting isn't enough: an installed app sends its requests through the phone, which doesn't stop them
  const givenUp = new Promise<never>((_, reject) => {
    timeOut = setTimeout(() => {
      stop.abort()
      reject(new Error('no reply in time'))
    }, TIME_OUT)
  })
  try {
    return await Promise.race([work(stop.signal), givenUp])
  } finally {
    clearTimeout(timeOut)
  }
}
