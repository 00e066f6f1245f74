import type { Numeric } from '@/common/number-format'

export type KeypadKey = '0' | '1' | '2' | '3' | '4' | '5' | '6' | '7' | '8' | '9' | '.' | 'clear' | 'delete' | 'enter'

/**
 * Returns the text of a field after a key was pressed, "enter" for the Enter key, or undefined if the key changes nothing. The number 0
 * counts as an empty field, but a "0" that the user typed stays.
 */
export function applyKey(key: KeypadKey, value: Numeric, wholeNumbersOnly = false): string | undefined {
  const text = value ? String(value) : ''
  switch (key) {
    case 'enter':
      return 'enter'
    case 'clear':
      return ''
    case 'delete':
      return text.slice(0, -1)
    case '.':
      if (wholeNumbersOnly || text.includes('.')) return undefined
      return `${text || '0'}.`
    default:
      return text + key
  }
}
