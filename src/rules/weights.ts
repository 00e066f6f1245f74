/** The units of weight that goods may have, as they may be written, and what one of each weighs in kilograms. */
const kilograms: Readonly<Record<string, number>> = {
  KG: 1,
  kg: 1,
  公斤: 1,
  千克: 1,
  斤: 0.5,
  市斤: 0.5,
  '500克': 0.5,
  '500G': 0.5,
  '500g': 0.5,
  克: 0.001,
  G: 0.001,
  g: 0.001,
}
export const weightUnits: readonly string[] = Object.keys(kilograms)

/** What one of a unit weighs in kilograms, however it is written; nothing where the unit counts pieces. */
export const kilogramsIn = (unit: unknown): number | undefined =>
  kilograms[
    String(unit ?? '')
      .trim()
      .toUpperCase()
  ]

/** What a figure in this unit is called. */
export const amountWord = (unit: unknown): '数量' | '重量' => (kilogramsIn(unit) ? '重量' : '数量')

/** Goods that go over the scales: the server says so with 1, or its text. */
export const isWeighed = ({ hasWeigh }: { hasWeigh?: unknown }): boolean => Number(hasWeigh) === 1
