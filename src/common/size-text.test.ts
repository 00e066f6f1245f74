import { expect, test } from 'vitest'
import { sizeText } from './size-text'

test.each([
  [0, '0B'],
  [100, '100B'],
  [103, '0.10KB'],
  [1024, '1KB'],
  [1536, '1.50KB'],
  [104857, '102.40KB'],
  [104858, '0.10MB'],
  [5242880, '5MB'],
  [1073741824, '1GB'],
  [undefined, ''],
])('%s bytes read %s', (bytes, text) => {
  expect(sizeText(bytes)).toBe(text)
})
