let startAddress = ''

/** Called once when the app starts. Reads the part of the page's address after "#" and removes it from the address. */
export function readStartAddress(): void {
  const { hash, pathname, search } = location
  if (!hash) return
  startAddress = hash.slice(1)
  history.replaceState(history.state, '', pathname + search)
}

/** Returns the part of the address that was read, but only once: further calls return an empty text. */
export function takeStartAddress(): string {
  const address = startAddress
  startAddress = ''
  return address
}
