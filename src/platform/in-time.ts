const TIME_OUT = 60_000

/** Does something over the network, which is given up when it takes longer than a minute. */
export async function inTime<T>(work: (signal: AbortSignal) => Promise<T>): Promise<T> {
  const stop = new AbortController()
  let timeOut: ReturnType<typeof setTimeout> | undefined
  // an installed app's requests go through the phone, which doesn't stop one that has been given up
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
