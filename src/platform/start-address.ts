let startAddress = ''

/** Called once when the app starts. Takes the part after "#" out of the page's address and remembers it: it names the screen to open. */
export function readStartAddress(): void {
  const { hash, pathname, search } = location
  if (!hash) return
  startAddress = hash.slice(1)
  history.replaceState(history.state, '', pathname + search)
}

/** Returns the address of the screen to open after the sign-in. Only the first call does so; later calls return an empty string. */
export function takeStartAddress(): string {
  const address = startAddress
  startAddress = ''
  return address
}
