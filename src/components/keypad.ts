import type { Numeric } from '@/common/number-format'

export type KeypadKey = '0' | '1' | '2' | '3' | '4' | '5' | '6' | '7' | '8' | '9' | '.' | 'clear' | 'delete' | 'enter'

/**
 * What a key makes of a field's value: its new text, "enter" for the Enter key, or nothing when the key changes nothing.
 * Nothing and the number 0 are empty, the text "0" is a text to go on with. A count of `whole` things takes no decimal point.
 */
export function pressKey(key: KeypadKey, value: Numeric, whole = false): string | undefined {
  const text = value ? String(value) : ''
  switch (key) {
    case 'enter':
      return 'enter'
    case 'clear':
      return ''
    case 'delete':
      return text.slice(0, -1)
    case '.':
      if (whole || text.includes('.')) return undefined
      return `${text || '0'}.`
    default:
      return text + key
  }
}
