const DECIMAL = /^-?\d+\.\d*$/

/**
 * Converts a value to a string that can be compared, because the server formats the same value in different ways. The result is the same
 * for 3, "3" and "3.0000", and for null, undefined, "" and []. This also applies to values inside lists and objects. The order of an
 * object's fields doesn't matter. Also used to show a number without trailing zeros.
 */
export function normaliseValue(value: unknown): string {
  if (value === undefined || value === null) return ''
  if (typeof value === 'string' && value.includes('.') && DECIMAL.test(value)) return value.replace(/\.?0*$/, '')
  if (typeof value !== 'object') return String(value)
  const parts = Object.entries(value).map(([field, part]) => [field, normaliseValue(part)])
  const filledParts = parts.filter(([, text]) => text).sort()
  return filledParts.length > 0 ? JSON.stringify(filledParts) : ''
}
