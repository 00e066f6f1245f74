import { expect, test } from 'vitest'
import { titles } from './routes'

test('every screen has a route', () => {
  expect(titles.size).toBe(154)
})
