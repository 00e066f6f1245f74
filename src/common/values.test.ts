import { describe, expect, it } from 'vitest'
import { toComparableString } from './values'

describe('comparing values', () => {
  it.each([
    [3, '3'],
    [3, '3.0000'],
    ['0.50', 0.5],
    ['-10.00', -10],
    [null, ''],
    [undefined, []],
    [[{ id: 7, price: '5.60' }], [{ price: 5.6, id: '7', remark: null, levels: [] }]],
  ])('treats %j and %j as equal', (one, other) => expect(toComparableString(one)).toBe(toComparableString(other)))

  it.each([
    [0, ''],
    [10, 1],
    ['100', '1'],
    // a product code and a version number
    ['0690', '690'],
    ['1.2.0', '1.2'],
    [
      [1, 2],
      [2, 1],
    ],
    [{ price: 5 }, { amount: 5 }],
    [[{ price: 5 }], [{ price: 5 }, { price: 5 }]],
  ])('treats %j and %j as different', (one, other) =>
    expect(toComparableString(one)).not.toBe(toComparableString(other)),
  )
})
