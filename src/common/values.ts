const DECIMAL = /^-?\d+\.\d*$/

/**
 * Converts a value to a string for comparisons, because the server formats the same value in different ways:
 * - 3, "3" and "3.0000" become the same string.
 * - null, undefined, "" and [] become an empty string.
 * - In lists and objects, each value is converted in this way. The order of an object's fields doesn't matter.
 *
 * Some screens also use the result to show a number without trailing zeros.
 */
export function toComparableString(value: unknown): string {
  if (value === undefined || value === null) return ''
  // 3.0000 becomes 3, and 3.50 becomes 3.5
  if (typeof value === 'string' && value.includes('.') && DECIMAL.test(value)) return value.replace(/\.?0*$/, '')
  if (typeof value !== 'object') return String(value)

  const parts = Object.entries(value).map(([field, part]) => [field, toComparableString(part)])
  const filledParts = parts.filter(([, text]) => text).sort()
  return filledParts.length > 0 ? JSON.stringify(filledParts) : ''
}
