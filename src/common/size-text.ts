const units = [
  ['GB', 1024 ** 3],
  ['MB', 1024 ** 2],
  ['KB', 1024],
] as const

/** A file's size for the user. The unit changes where the next larger one reads 0.10: 103 bytes are "0.10KB". */
export function sizeText(bytes: unknown): string {
  const size = Number(bytes ?? Number.NaN)
  if (!Number.isFinite(size)) return ''
  const [unit, factor] = units.find(([, factor]) => size >= factor / 10) ?? ['B', 1]
  return (size / factor).toFixed(2).replace('.00', '') + unit
}

/** A picture's size: its bytes, or two decimals of the largest unit that it fills. */
export function formatFileSize(size?: number | null): string {
  if (size == null) return ''
  const found = units.find(([, factor]) => size >= factor)
  return found ? (size / found[1]).toFixed(2) + found[0] : `${size}B`
}
