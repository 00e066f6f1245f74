// the parts of a text with one number, such as "共1,280.50元"
/** Any words, and a number with or without separators: "共1,280", "1 280" or "1280". */
const WORDS_AND_WHOLE_NUMBER = /[^\d.。]*(\d{1,3}([, ]\d{3})+|\d{1,11})/
/** The start of a number without a digit before the point, such as "¥.5". */
const CURRENCY_BEFORE_POINT = /[¥ ]*(?=[.。]\d)/
const DECIMALS = /([.。]\d+)?/
/** The number must not be followed by a word that multiplies it: 百 (100), 千 or k (1000), w (10,000). But 千克 and kg are units. */
const NOT_MULTIPLIED = /(?! *([百w]|[千k](?![克g])))/
/** Any words except 万 and 亿, which multiply the number. */
const WORDS_AFTER_NUMBER = /[^\d万亿]*/
const ONE_NUMBER = new RegExp(
  `^(${WORDS_AND_WHOLE_NUMBER.source}|${CURRENCY_BEFORE_POINT.source})${DECIMALS.source}${NOT_MULTIPLIED.source}${WORDS_AFTER_NUMBER.source}$`,
  'i',
)

/**
 * Whether text that was copied from a message or a table contains exactly one number. Other text would become a wrong number:
 * - "5元3个" and "2.5 3.0" would each be joined into one number.
 * - "1.2万" (12,000) would become 1.2, and "①12.5" would become 112.5.
 * - 12 or more digits in a row are a barcode.
 */
export const hasExactlyOneNumber = (text: string): boolean =>
  !/\p{No}/u.test(text) && ONE_NUMBER.test(text.normalize('NFKC'))
