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
