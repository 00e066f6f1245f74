import type { EnumValue, VoucherHeader, VoucherSettings } from '@/common/voucher'
import { parseJson } from '@/platform/storage'

/** Whether the field is an id that isn't set, such as `id` or `supplierId`. Some servers send 0 for such ids. */
const isEmptyId = (field: string, value: unknown) => /(^i|I)d$/.test(field) && String(value) === '0'

/** Splits fields such as `state: {key, text}` into `state` and `stateText`, and removes ids that aren't set. */
export function flattenEnums(voucher: Record<string, unknown>): VoucherHeader {
  const flat: Record<string, unknown> = {}
  for (const [field, value] of Object.entries(voucher)) {
    if (isEnumValue(value)) {
      flat[field] = value.key
      flat[`${field}Text`] = value.text
      continue
    }
    // If the server also sends a field `stateText`, the text in `state` takes precedence.
    const isSetFromEnum = field in flat
    if (!isSetFromEnum && !isEmptyId(field, value)) flat[field] = value
  }
  return flat
}

const isEnumValue = (value: unknown): value is EnumValue =>
  typeof value === 'object' && value !== null && 'key' in value && 'text' in value

const NUMBER = /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i

/**
 * Converts the server's settings, which arrive as strings, to numbers, booleans or JSON values. Empty settings become undefined. Some
 * settings are encoded as JSON twice, so a decoded string is converted again.
 */
export function parseSettings<Settings extends object = VoucherSettings>(
  settings: Record<string, unknown> = {},
): Settings {
  const parseSetting = (value: unknown): unknown => {
    if (typeof value !== 'string') return value
    if (value === '' || value === 'null') return undefined
    if (value === 'true') return true
    if (value === 'false') return false
    if (NUMBER.test(value)) return Number(value)
    const isJson = /^[[{"]/.test(value)
    return isJson ? parseSetting(parseJson(value)) : value
  }
  return Object.fromEntries(Object.entries(settings).map(([key, value]) => [key, parseSetting(value)])) as Settings
}
