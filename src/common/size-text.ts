const units = [
  { name: 'GB', bytes: 1024 ** 3 },
  { name: 'MB', bytes: 1024 ** 2 },
  { name: 'KB', bytes: 1024 },
]

/** Formats the size of a file, in the largest unit that gives at least 0.1: 103 bytes are "0.10KB". */
export function formatAttachmentSize(bytes: unknown): string {
  const size = Number(bytes ?? Number.NaN)
  if (!Number.isFinite(size)) return ''
  const unit = units.find(({ bytes }) => size >= bytes / 10) ?? { name: 'B', bytes: 1 }
  return (size / unit.bytes).toFixed(2).replace('.00', '') + unit.name
}

/** Formats the size of an image, in the largest unit that gives at least 1: 1023 bytes are "1023B". */
export function formatFileSize(size?: number | null): string {
  if (size == null) return ''
  const unit = units.find(({ bytes }) => size >= bytes)
  return unit ? (size / unit.bytes).toFixed(2) + unit.name : `${size}B`
}
