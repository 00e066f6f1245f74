/** Out of the contacts a telephone number comes with blanks or dashes, its country, and marks that nobody sees. */
const parts = (text: string): string =>
  text
    .normalize('NFKC')
    .replace(/\p{Cf}/gu, '')
    .replace(/[\s\p{Pd}]+/gu, ' ')
    .trim()

export const phoneNumber = (text: string): string => parts(text).replace(/ /g, '').replace(/^\+86/, '')

export const isMobile = (text: string): boolean => /^(\+86 ?)?1[3-9]\d ?\d{4} ?\d{4}$/.test(parts(text))

/**
 * What people are searched by: a mobile number as the server has it. Any other text, such as a document's number with its dashes, stays
 * as it is.
 */
export const sought = (text: string): string => (isMobile(text) ? phoneNumber(text) : text)
