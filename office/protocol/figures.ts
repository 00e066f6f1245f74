/** Figures as the office reads and tells them. */

import type { Row } from './http.ts'

/** What is missing or no number counts as 0. */
export const number = (value: unknown) => Number(value) || 0
export const round = (value: number, decimals = 2) => Number(value.toFixed(decimals))
export const total = (lines: readonly Row[], worth: (line: Row) => number) =>
  round(lines.reduce((sum, line) => sum + worth(line), 0))
