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

  toString(): string {
    return `${this.lines.join('\n')}\n`
  }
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
