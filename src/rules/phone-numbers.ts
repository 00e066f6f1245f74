/** Out of the contacts a telephone number comes with blanks or dashes, its country, and marks that nobody sees. */
export const phoneNumber = (text: string): string =>
  text
    .normalize('NFKC')
    .replace(/[\s\p{Pd}\p{Cf}]/gu, '')
    .replace(/^\+86/, '')

/** What is looked for by a telephone or another number, which stays as it is. */
export function sought(text: string): string {
  const number = phoneNumber(text)
  return /^1\d{10}$/.test(number) ? number : text
}
