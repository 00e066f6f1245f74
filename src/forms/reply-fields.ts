import type { Enumerated, VoucherHeader, VoucherSettings } from '@/common/voucher'
import { parseJson } from '@/platform/storage'

/** Some servers say with a 0 that an id names nothing. */
const isNone = (field: string, value: unknown) => /(^i|I)d$/.test(field) && String(value) === '0'

/** Turns a header's {key, text} fields into the plain key, with the text beside it, and leaves ids out that name nothing. */
export function flattenEnums(voucher: Record<string, unknown>): VoucherHeader {
  const flat: Record<string, unknown> = {}
  for (const [field, value] of Object.entries(voucher)) {
    if (value && typeof value === 'object' && 'key' in value && 'text' in value) {
      const { key, text } = value as Enumerated
      flat[field] = key
      flat[`${field}Text`] = text
    } else if (!(field in flat) && !isNone(field, value)) flat[field] = value
  }
  return flat
}

const NUMBER = /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i

/**
 * Settings arrive as texts: those that read as numbers, as yes and no, or as JSON become that, and an empty one says nothing.
 * One of them may be such a text twice over.
 */
export function parseSettings<Settings extends object = VoucherSettings>(
  settings: Record<string, unknown> = {},
): Settings {
  const read = (value: unknown): unknown => {
    if (typeof value !== 'string') return value
    if (value === '' || value === 'null') return undefined
    if (value === 'true') return true
    if (value === 'false') return false
    if (NUMBER.test(value)) return Number(value)
    return /^[[{"]/.test(value) ? read(parseJson(value)) : value
  }
  return Object.fromEntries(Object.entries(settings).map(([key, value]) => [key, read(value)])) as Settings
}
