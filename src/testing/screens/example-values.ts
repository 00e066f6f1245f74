import { readdirSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { DateHelper } from '@/common/date-helper'

// What a field contains depends on the end of its name.
const NUMBER = /(Count|Price|Amount|Money|Weight|Cost|Rate|Ratio|Num|Point|PointVal|Yuan|Discount)\d?$/
const TEXT =
  /(Name|Names|No|Text|Phone|Linker|Types|Code|Unit|Spec|Remark|Title|Reason|Area|PaperSize|Sender|Deliverer)$/
const DATE = /(Time|Date|CreateAt|ExpireAt)$/
/** Names of fields that are true or false, such as `hasPrice`, but not `shouldAmount`. */
const FLAG = /^(allow|are|can|has|have|is|should(?!Amount)|shows)[A-Z]/
/** Texts that depend on other fields in an editor. */
const DERIVED_TEXTS = ['batchOutText', 'outBatchOutText', 'centreBatchOutText']

/** Returns the names of all fields that the app's code mentions. */
function findFieldNames(): string[] {
  const sourceFolder = fileURLToPath(new URL('../..', import.meta.url))
  const files = readdirSync(sourceFolder, { recursive: true, encoding: 'utf8' })
  const appFiles = files.filter(file => /\.(ts|vue)$/.test(file) && !file.includes('test'))
  const code = appFiles.map(file => readFileSync(sourceFolder + file, 'utf8')).join('\n')
  // without the names of functions, which are followed by a parenthesis
  const names = new Set(code.match(/\b[a-z]\w*\b(?!\()/g))
  for (const name of DERIVED_TEXTS) names.delete(name)
  return [...names].filter(name => !FLAG.test(name))
}

/** The levels of a price, such as `ladderPrice1`, and the old values in price adjustments, such as `oldLadderPrice1`. */
function addLevelsAndOldValues(names: readonly string[]): string[] {
  const levels = ['ladderCount', 'ladderPrice', 'ladderPoint'].flatMap(name => [1, 2, 3].map(level => name + level))
  const allNames = [...new Set([...names, ...levels])]
  const oldNames = allNames.map(name => `old${capitalise(name)}`)
  return [...new Set([...allNames, ...oldNames])]
}
const capitalise = (name: string) => name.charAt(0).toUpperCase() + name.slice(1)

/** Returns a number that only depends on the name. So calculated numbers stay the same when the code gets more fields. */
const hash = (name: string, limit: number) =>
  [...name].reduce((sum, character) => (sum * 31 + character.charCodeAt(0)) % limit, 0)

const fieldsByNumber = new Map<number, string>()
const fieldsByDay = new Map<string, string>()

function createNumber(field: string): number {
  let number = 100_000 + hash(field, 899_000)
  while (fieldsByNumber.has(number)) number++
  fieldsByNumber.set(number, field)
  return number
}
function createDay(field: string): string {
  let daysAfterStart = hash(field, 7000)
  const getDay = () => new DateHelper('2001-01-01').add(daysAfterStart, 'day').format()
  while (fieldsByDay.has(getDay())) daysAfterStart++
  fieldsByDay.set(getDay(), field)
  return getDay()
}

const names = findFieldNames().sort()
const isKind = (kind: RegExp) => (name: string) => kind.test(capitalise(name))
const numberFields = addLevelsAndOldValues(names.filter(isKind(NUMBER)))

/**
 * A different value for each field, so that a text shows from which field it comes. New fields get one by themselves, if their names end like
 * those of other fields.
 */
export const exampleValues: Readonly<Record<string, string | number>> = {
  ...Object.fromEntries(names.filter(isKind(TEXT)).map(field => [field, `{${field}}`])),
  ...Object.fromEntries(names.filter(isKind(DATE)).map(field => [field, createDay(field)])),
  ...Object.fromEntries(numberFields.map(field => [field, createNumber(field)])),
}

/** Replaces the numbers and dates from `exampleValues` by the names of their fields. For example, 123456.00 becomes {price}.00. */
export const showFieldNames = (text: unknown): string =>
  String(text ?? '')
    .replace(/\d{4}-\d\d-\d\d/g, day => {
      const field = fieldsByDay.get(day)
      return field ? `{${field}}` : day
    })
    .replace(/(\d{5,7})(\.\d+)?/g, describeNumber)

/** Example products have 10 base units in each unit. Prices and quantities are often converted between these units. */
export const EXAMPLE_RATIO = 10

function describeNumber(text: string, integer: string, decimals = ''): string {
  const number = Number(text)
  const field = fieldsByNumber.get(Number(integer))
  const multipliedField = fieldsByNumber.get(number / EXAMPLE_RATIO)
  const dividedField = fieldsByNumber.get(Math.round(number * EXAMPLE_RATIO))
  if (field) return `{${field}}${decimals}`
  if (multipliedField) return `{${multipliedField}}×${EXAMPLE_RATIO}`
  return dividedField ? `{${dividedField}}÷${EXAMPLE_RATIO}` : text
}
