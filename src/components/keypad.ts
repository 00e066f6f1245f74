import type { Numeric } from '@/common/number-format'

export type KeypadKey = '0' | '1' | '2' | '3' | '4' | '5' | '6' | '7' | '8' | '9' | '.' | 'clear' | 'delete' | 'enter'

/** Fields that count whole things take no decimal point. */
const wholeFields: readonly string[] = ['discountCount']

/**
 * What a key makes of the value of the field `keyName`: the field's new text, "enter" for the Enter key, or nothing when
 * the key changes nothing. Nothing and the number 0 are empty, the text "0" is a text to go on with.
 */
export function pressKey(key: KeypadKey, value: Numeric, keyName = ''): string | undefined {
  const text = value ? String(value) : ''
  switch (key) {
    case 'enter':
      return 'enter'
    case 'clear':
      return ''
    case 'delete':
      return text.slice(0, -1)
    case '.':
      if (text.includes('.')) return undefined
      if (wholeFields.includes(keyName)) return text
      return `${text || '0'}.`
    default:
      return text + key
  }
}
