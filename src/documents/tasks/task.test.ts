import { expect, test } from 'vitest'
import { countTextLines, filterRows, getProgressTint } from './task'

test.each<[string, number]>([
  ['', 0],
  ['n', 1],
  ['nnn', 2],
  ['nnnn', 2],
  ['wnn', 2],
  ['nwn', 3],
  ['nnwnnn', 4],
])('two narrow values fit on a line of a row, and a wide one needs its own: %s', (kinds, lines) => {
  const values = [...kinds].map(kind => ({ label: '', text: '', wide: kind === 'w' }))
  expect(countTextLines(values)).toBe(lines)
})

test.each([
  ['0.0000', 5, ''],
  ['9', '10', 'short'],
  ['10.0000', 10, 'complete'],
  [11, '10', 'over'],
  [3, undefined, 'over'],
])('a row with the quantity %s of %s gets the colour “%s”', (done, suggested, colour) => {
  expect(getProgressTint(done, suggested)).toBe(colour)
})

test('a search ignores case and spaces around the text, and looks into all given fields', () => {
  const rows = [
    { no: 'A1', name: 'Milk' },
    { no: 'B2', name: 'Mace', note: 'a1' },
  ]
  expect([' a1 ', 'mI', '', 'x'].map(text => filterRows(rows, text, 'no', 'name').length)).toEqual([1, 1, 2, 0])
})
