import type { Row } from './http.ts'

/** Converts a value to a number. Missing and invalid values become 0. */
export const toNumber = (value: unknown) => Number(value) || 0
export const roundTo = (value: number, decimals = 2) => Number(value.toFixed(decimals))
export const sumBy = (lines: readonly Row[], getValue: (line: Row) => number) =>
  roundTo(lines.reduce((sum, line) => sum + getValue(line), 0))
