import type { EnumValue, VoucherHeader, VoucherSettings } from '@/common/voucher'
import { parseJson } from '@/platform/storage'

/** Whether the field is an id that isn't set, such as `id` or `supplierId`. Some servers send 0 for such ids. */
const isEmptyId = (field: string, value: unknown) => /(^i|I)d$/.test(field) && String(value) === '0'

/** Splits fields such as `state: {key, text}` into `state` and `stateText`, and removes ids that aren't set. */
export function flattenEnums(voucher: Record<string, unknown>): VoucherHeader {
  const flat: Record<string, unknown> = {}
  for (const [field, value] of Object.entries(voucher)) {
    if (isEmptyId(field, value)) continue
    if (isEnumValue(value)) {
      flat[field] = value.key
      flat[`${field}Text`] = value.text
      continue
    }
    // If the server also sends a field `stateText`, the text in `state` takes precedence.
    const isAlreadySet = field in flat
    if (!isAlreadySet) flat[field] = value
  }
  return flat
}

const isEnumValue = (value: unknown): value is EnumValue =>
  typeof value === 'object' && value !== null && 'key' in value && 'text' in value

const NUMBER = /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i

/** Converts a setting that arrives as a string to a number, a boolean or a JSON value. An empty setting becomes undefined. */
function parseSetting(value: unknown): unknown {
  if (typeof value !== 'string') return value
  if (value === '' || value === 'null') return undefined
  if (value === 'true') return true
  if (value === 'false') return false
  if (NUMBER.test(value)) return Number(value)

  // some settings are encoded as JSON twice, so a decoded string is converted again
  const isJson = /^[[{"]/.test(value)
  return isJson ? parseSetting(parseJson(value)) : value
}

export function parseSettings<Settings extends object = VoucherSettings>(
  settings: Record<string, unknown> = {},
): Settings {
  return Object.fromEntries(Object.entries(settings).map(([key, value]) => [key, parseSetting(value)])) as Settings
}
