const units = [
  ['GB', 1024 ** 3],
  ['MB', 1024 ** 2],
  ['KB', 1024],
] as const

/** Formats the size of a file, in the largest unit that gives at least 0.1: 103 bytes are "0.10KB". */
export function formatAttachmentSize(bytes: unknown): string {
  const size = Number(bytes ?? Number.NaN)
  if (!Number.isFinite(size)) return ''
  const [unit, factor] = units.find(([, factor]) => size >= factor / 10) ?? ['B', 1]
  return (size / factor).toFixed(2).replace('.00', '') + unit
}

/** Formats the size of an image, in the largest unit that gives at least 1: 1023 bytes are "1023B". */
export function formatFileSize(size?: number | null): string {
  if (size == null) return ''
  const found = units.find(([, factor]) => size >= factor)
  return found ? (size / found[1]).toFixed(2) + found[0] : `${size}B`
}
