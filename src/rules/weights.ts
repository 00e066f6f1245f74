/** What one of each unit weighs in kilograms. Any other unit, and none at all, counts pieces. */
const kilograms: Readonly<Record<string, number>> = {
  KG: 1,
  公斤: 1,
  千克: 1,
  斤: 0.5,
  市斤: 0.5,
  '500G': 0.5,
  '500克': 0.5,
  G: 0.001,
  克: 0.001,
}

/** What one of a unit weighs in kilograms; nothing where the unit counts pieces. */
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
