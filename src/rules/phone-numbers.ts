/**
 * Replaces spaces and dashes in a phone number with single spaces. Removes invisible characters, which numbers copied from the phone's
 * contacts can contain.
 */
const cleanPhoneNumber = (text: string): string =>
  text
    .normalize('NFKC')
    .replace(/\p{Cf}/gu, '')
    .replace(/[\s\p{Pd}]+/gu, ' ')
    .trim()

/** Returns a phone number without separators and without the country code +86. */
export const normalisePhoneNumber = (text: string): string =>
  cleanPhoneNumber(text).replace(/ /g, '').replace(/^\+86/, '')

export const isMobileNumber = (text: string): boolean =>
  /^(\+86 ?)?1[3-9]\d ?\d{4} ?\d{4}$/.test(cleanPhoneNumber(text))

/**
 * Returns the text to send in a search. A mobile number gets the format in which the server stores it. Any other text, such as a document
 * number with dashes, stays unchanged.
 */
export const normaliseSearchText = (text: string): string => (isMobileNumber(text) ? normalisePhoneNumber(text) : text)
