/** Numbers that were copied from the phone's contacts can contain such characters. */
const INVISIBLE_CHARACTERS = /\p{Cf}/gu
const SPACES_AND_DASHES = /[\s\p{Pd}]+/gu

/** Removes invisible characters from a phone number, and replaces spaces and dashes with single spaces. */
const cleanPhoneNumber = (text: string): string =>
  text.normalize('NFKC').replace(INVISIBLE_CHARACTERS, '').replace(SPACES_AND_DASHES, ' ').trim()

/** Returns a phone number without separators and without the country code +86. */
export const normalisePhoneNumber = (text: string): string =>
  cleanPhoneNumber(text).replace(/ /g, '').replace(/^\+86/, '')

/**
 * Returns a name without the invisible characters that change the direction of text. Some people put U+202E into their nickname, which
 * reverses everything after it, such as a phone number. In templates, put the name into a `<bdi>` element instead.
 */
export const removeDirectionCharacters = (name: unknown): string => String(name ?? '').replace(/\p{Bidi_Control}/gu, '')

export const isMobileNumber = (text: string): boolean =>
  /^(\+86 ?)?1[3-9]\d ?\d{4} ?\d{4}$/.test(cleanPhoneNumber(text))

/**
 * Returns the text to send in a search. A mobile number gets the format in which the server stores it. Any other text, such as a document
 * number with dashes, stays unchanged.
 */
export const normaliseSearchText = (text: string): string => (isMobileNumber(text) ? normalisePhoneNumber(text) : text)
