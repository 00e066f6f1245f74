const TIME_OUT = 60_000

/** Sends a network request. Cancels the request and rejects if it takes longer than a minute. */
export async function runWithTimeout<T>(request: (signal: AbortSignal) => Promise<T>): Promise<T> {
  const abortController = new AbortController()
  let timer: ReturnType<typeof setTimeout> | undefined
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(() => {
      abortController.abort()
      // aborting isn't enough: an installed app sends its requests through the phone's own functions, which ignore the abort signal
      reject(new Error('no reply in time'))
    }, TIME_OUT)
  })

  try {
    return await Promise.race([request(abortController.signal), timeout])
  } finally {
    clearTimeout(timer)
  }
}
