let startAddress = ''

/**
 * Called once when the app starts. Remembers the part after "#" in the page's address, which names the screen to open, and removes it from
 * the address.
 */
export function rememberStartScreenAddress(): void {
  const { hash, pathname, search } = location
  if (!hash) return
  startAddress = hash.slice(1)
  history.replaceState(history.state, '', pathname + search)
}

/** Returns the address of the screen to open after signing in. Only the first call returns it; later calls return an empty string. */
export function takeStartScreenAddress(): string {
  const address = startAddress
  startAddress = ''
  return address
}
