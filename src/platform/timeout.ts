const TIME_OUT = 60_000

/** Sends a network request. Cancels the request and rejects if it takes longer than a minute. */
export async function runWithTimeout<T>(request: (signal: AbortSignal) => Promise<T>): Promise<T> {
  const stop = new AbortController()
  let timeOut: ReturnType<typeof setTimeout> | undefined
  // aborting isn't enough: an installed app sends its requests through the phone's own functions, which ignore the abort signal
  const givenUp = new Promise<never>((_, reject) => {
    timeOut = setTimeout(() => {
      stop.abort()
      reject(new Error('no reply in time'))
    }, TIME_OUT)
  })
  try {
    return await Promise.race([request(stop.signal), givenUp])
  } finally {
    clearTimeout(timeOut)
  }
}
