let asked = ''

/** Reads what the page's address names behind its "#", once, as the app starts, and takes it out of there. */
export function readStartAddress(): void {
  const { hash, pathname, search } = location
  if (!hash) return
  asked = hash.slice(1)
  history.replaceState(history.state, '', pathname + search)
}

/** What the address named; the next one who asks gets nothing. */
export function takeStartAddress(): string {
  const address = asked
  asked = ''
  return address
}
