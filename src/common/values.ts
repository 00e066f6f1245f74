const DECIMAL = /^-?\d+\.\d*$/

/**
 * Converts a value to a string for comparisons, because the server can send the same number as 3, "3" or "3.0000". Some screens also use
 * the result to show a number without trailing zeros.
 */
export function toComparableString(value: unknown): string {
  if (value === undefined || value === null) return ''
  if (typeof value === 'object') return toComparableJson(value)

  // 3.0000 becomes 3, and 3.50 becomes 3.5
  const isDecimal = typeof value === 'string' && value.includes('.') && DECIMAL.test(value)
  return isDecimal ? value.replace(/\.?0*$/, '') : String(value)
}

/** Returns the filled fields of an object, in a fixed order, or the filled entries of a list, as JSON. Empty if there are none. */
function toComparableJson(value: object): string {
  const fields = Object.entries(value).map(([field, part]) => [field, toComparableString(part)])
  const filledFields = fields.filter(([, text]) => text).sort()
  return filledFields.length > 0 ? JSON.stringify(filledFields) : ''
}

/** Returns a copy of an object that only contains these fields. */
export const pickFields = <T extends object, Field extends keyof T>(
  source: T,
  fields: readonly Field[],
): Pick<T, Field> => Object.fromEntries(fields.map(field => [field, source[field]])) as Pick<T, Field>
