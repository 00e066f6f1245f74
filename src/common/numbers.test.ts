import { afterEach, describe, expect, test } from 'vitest'
import { storage } from '@/platform/storage'
import { $calculate } from './calculate'
import { DateHelper } from './date-helper'
import { cleanDecimal, countFormat, formatTwoToFourDecimals, money, priceFormat } from './number-format'

afterEach(() => storage.remove('info'))

describe('formatted numbers', () => {
  test.each([
    [undefined, '0.00'],
    [null, '0.00'],
    ['', '0.00'],
    [' ', '0.00'],
    ['abc', '0.00'],
    ['12abc', '0.00'],
    [false, '0.00'],
    ['0.00', '0.00'],
    [-0.004, '0.00'],
    [-0.005, '-0.01'],
    [1.005, '1.00'],
    [0.125, '0.13'],
    [-0.125, '-0.13'],
    [12, '12.00'],
    ['3.1', '3.10'],
  ])('money formats %j as %s', (value, shown) => {
    expect(money(value)).toBe(shown)
    expect(money(value, 0)).toBe(shown)
  })

  test.each([
    [null, '0.00'],
    ['16.9000', '16.90'],
    [100, '100.00'],
    ['0.0045', '0.0045'],
    [0.1 + 0.2, '0.30'],
    [10 / 3, '3.3333'],
  ])('formatExact shows %j with two to four decimals: %s', (value, shown) =>
    expect(formatTwoToFourDecimals(value)).toBe(shown),
  )

  test('quantities and prices have the decimals that the user has set', () => {
    expect([countFormat(2), priceFormat('1.5', null)]).toEqual(['2', '1.5'])
    storage.setJson('info', { settings: { ORDER_COUNT_ACCURACY: 3, ORDER_PRICE_ACCURACY: '4' } })
    expect([countFormat(2), priceFormat(0.00001, null), priceFormat(-0.00001, null)]).toEqual([
      '2.000',
      '0.0000',
      '0.0000',
    ])
    storage.setJson('info', { settings: { ORDER_PRICE_ACCURACY: 0 } })
    expect(priceFormat(1.5, null)).toBe('2')
    storage.set('info', '{"settings":')
    expect(countFormat(2)).toBe('2')
  })
})

test.each([
  ['12.', '12.'],
  ['0012.345', '12.34'],
  ['a1..5', '1.5'],
  ['.', '0.'],
  ['.5', '0.5'],
  ['１２。５', '12.5'],
  ['００．５', '0.5'],
  ['¥1，280.00', '1280.00'],
  ['30.5', '30', 0],
])('typed %j is cleaned to %j', (typed, cleaned, decimals?: number) =>
  expect(cleanDecimal(typed, decimals)).toBe(cleaned),
)

test('decimal arithmetic is exact, with empty operands as zero', () => {
  expect($calculate.jia(0.1, '0.2')).toBe(0.3)
  expect($calculate.jian('1', 0.9)).toBe(0.1)
  expect($calculate.cheng(4.1368, '12.5')).toBe(51.71)
  expect($calculate.cheng(0.00001, 3)).toBe(0.00003)
  expect($calculate.cheng('1.005', 100)).toBe(100.5)
  expect($calculate.chu(3, '')).toBeNaN()
  expect($calculate.jia('', undefined)).toBe(0)
})

describe('dates', () => {
  test('can be read from local times or milliseconds, and formatted with any pattern', () => {
    const date = new DateHelper('2024-03-05 07:08:09')
    expect(date.format('YYYY-MM-DD HH:mm:ss')).toBe('2024-03-05 07:08:09')
    expect(date.format('YYYY-MM-DD 23:59:59')).toBe('2024-03-05 23:59:59')
    expect(date.format('YYYY-MM-17')).toBe('2024-03-17')
    expect(new DateHelper(new Date(2024, 2, 5).getTime()).format()).toBe('2024-03-05')
    expect(new DateHelper('abc').format()).toBe('')
  })

  test('add takes amount and unit in either order, and stops at the last day of a shorter month', () => {
    const add = (...[first, second]: Parameters<DateHelper['add']>) =>
      new DateHelper('2024-01-31').add(first, second).format()
    expect([add(7, 'days'), add('day', 7), add(1, 'M'), add('year', -1)]).toEqual([
      '2024-02-07',
      '2024-02-07',
      '2024-02-29',
      '2023-01-31',
    ])
    expect(new DateHelper('2024-03-01').subtract(1, 'days').format()).toBe('2024-02-29')
  })

  test('a date without a time means the start of that day', () => {
    const morning = new DateHelper('2024-03-05 00:00:00')
    expect([morning.isBefore('2024-03-05'), morning.isSameOrBefore('2024-03-05')]).toEqual([false, true])
    expect(new DateHelper('2024-03-04 23:59:59').isBefore('2024-03-05')).toBe(true)
  })
})
