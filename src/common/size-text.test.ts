import { expect, test } from 'vitest'
import { formatAttachmentSize, formatFileSize } from './size-text'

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
])('a file of %s bytes is shown as %s', (bytes, text) => {
  expect(formatAttachmentSize(bytes)).toBe(text)
})

test.each([
  [1023, '1023B'],
  [20480, '20.00KB'],
  [204800, '200.00KB'],
  [1048576, '1.00MB'],
  [null, ''],
])('an image of %s bytes is shown as %s', (size, text) => {
  expect(formatFileSize(size)).toBe(text)
})
