import { getUserInfo, type PriceKind } from '@/common/session'
import { storage } from '@/platform/storage'
import { showFieldNames } from './example-values'

/** The text that describes the screens of some features. A test compares it with a file. */
export class ScreenTable {
  private readonly lines: string[] = []

  startScreen(name: string): void {
    this.lines.push('', name)
  }

  /** Adds a line with these texts. Leaves it out if all of them are empty. */
  add(label: string, ...texts: unknown[]): void {
    const shownTexts = texts.map(text => showFieldNames(text).trim()).join(' | ')
    if (/[^ |]/.test(shownTexts)) this.lines.push(`  ${label}: ${shownTexts}`)
  }

  /** Adds a line with those `texts` that aren't in `usualTexts`. */
  addChanges(label: string, texts: readonly string[], usualTexts: readonly string[]): void {
    this.add(label, ...texts.filter(text => !usualTexts.includes(text)))
  }

  /** Like `addChanges`, but also names the rows and buttons that are missing in `texts`. */
  addDifferences(label: string, texts: readonly string[], usualTexts: readonly string[]): void {
    this.add(label, ...findDifferences(texts, usualTexts))
  }

  toString(): string {
    return `${this.lines.join('\n')}\n`
  }
}

/** Returns the text before the value, such as "金额小计" for "金额小计* 12.00", or a whole button. States in brackets have no label. */
const getLabel = (text: string): string => text.match(/^\(.*|^[^[ *：（]+/)?.[0] ?? ''

/** Returns the new texts, and "no …" for each label that is missing. */
export function findDifferences(texts: readonly string[], usualTexts: readonly string[]): string[] {
  const newTexts = texts.filter(text => !usualTexts.includes(text))
  const labels = texts.map(getLabel)
  const missingLabels = usualTexts.map(getLabel).filter(label => label && !labels.includes(label))
  return [...newTexts, ...missingLabels.map(label => `no ${label}`)]
}

const priceKinds: PriceKind[] = ['COST_PRICE', 'PURCHASE_PRICE', 'DELIVERY_PRICE', 'WHOLESALE_PRICE']

/** Adds what changes for users who may not see one kind of price. */
export function addHiddenPrices(table: ScreenTable, label: string, describe: () => readonly string[]): void {
  const user = getUserInfo()
  const usualTexts = describe()
  for (const kind of priceKinds) {
    storage.setJson('info', { ...user, excludePrices: [kind] })
    table.addChanges(`${label} without ${kind}`, describe(), usualTexts)
  }
  storage.setJson('info', user)
}

export const describeTotals = (totals: readonly { label: string; text: string }[]): string[] =>
  totals.map(({ label, text }) => `${label} ${text}`)

/** Whether a text is neither empty nor zero. Only such texts say something about a document or line without values. */
export function isNotZero(text: string): boolean {
  // "现会员价（0.00）* 0.00 （0%）" becomes "0.00", and "供应商：" an empty text
  const value = text.replace(/（[^）]*）/g, '').replace(/^[^ ：]*[ ：]/, '')
  return /[^0./%元* ]/.test(value)
}

/** Returns the fields that are new or different in `after`, with their values. */
export function describeNewValues(before: object, after: object): string[] {
  const oldValues = new Map(Object.entries(before))
  const newEntries = Object.entries(after).filter(([field, value]) => value !== oldValues.get(field))
  const setEntries = newEntries.filter(([, value]) => value !== undefined)
  return setEntries.map(([field, value]) => `${field} ${JSON.stringify(value)}`).sort()
}
