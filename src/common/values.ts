const DECIMAL = /^-?\d+\.\d*$/

/**
 * What a value says, as a text. A server tells 3 also as "3" and as "3.0000", and nothing as null, as an empty text or list,
 * or not at all; the same holds within lists and records, whose fields come in any order.
 */
export function valueKey(value: unknown): string {
  if (value === undefined || value === null) return ''
  if (typeof value === 'string' && value.includes('.') && DECIMAL.test(value)) return value.replace(/\.?0*$/, '')
  if (typeof value !== 'object') return String(value)
  const parts = Object.entries(value).map(([field, part]) => [field, valueKey(part)])
  const told = parts.filter(([, text]) => text).sort()
  return told.length > 0 ? JSON.stringify(told) : ''
}
