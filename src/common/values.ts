const DECIMAL = /^-?\d+\.\d*$/

/**
 * Returns a string for comparing values that the server formats in different ways. It is the same for 3, "3" and "3.0000", and for
 * null, undefined, "" and []. Inside lists and objects, values are compared in the same way, and the order of fields doesn't matter.
 */
export function normaliseValue(value: unknown): string {
  if (value === undefined || value === null) return ''
  if (typeof value === 'string' && value.includes('.') && DECIMAL.test(value)) return value.replace(/\.?0*$/, '')
  if (typeof value !== 'object') return String(value)
  const parts = Object.entries(value).map(([field, part]) => [field, normaliseValue(part)])
  const told = parts.filter(([, text]) => text).sort()
  return told.length > 0 ? JSON.stringify(told) : ''
}
