import { expect, test } from 'vitest'
import { applyKey, type KeypadKey } from './keypad'

test.each<[KeypadKey, Parameters<typeof applyKey>[1], string | undefined]>([
  ['5', '', '5'],
  ['5', null, '5'],
  ['5', 0, '5'],
  ['5', '0', '05'],
  ['3', 12, '123'],
  ['0', '12.5', '12.50'],
  ['.', '', '0.'],
  ['.', 12, '12.'],
  ['.', '12.5', undefined],
  ['delete', '12.5', '12.'],
  ['delete', 7, ''],
  ['delete', undefined, ''],
  ['clear', '12.5', ''],
  ['enter', '', 'enter'],
])('key %s on %j gives %j', (key, value, text) => {
  expect(applyKey(key, value)).toBe(text)
})

test('a field for whole numbers ignores the decimal point, also as the first key', () => {
  expect(applyKey('.', '12', true)).toBeUndefined()
  expect(applyKey('.', '', true)).toBeUndefined()
})
