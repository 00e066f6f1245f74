/** The number of kilograms in each unit of weight. Contains all spellings of the units. */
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

/** Returns how many kilograms a unit is, or undefined if it isn't a unit of weight. Ignores case and surrounding spaces. */
export const getKilogramsPerUnit = (unit: unknown): number | undefined =>
  kilograms[
    String(unit ?? '')
      .trim()
      .toUpperCase()
  ]

/** Returns the label for a quantity in this unit: 重量 (weight) or 数量 (number of items). */
export const getQuantityLabel = (unit: unknown): '数量' | '重量' => (getKilogramsPerUnit(unit) ? '重量' : '数量')

/** Whether a product is weighed. The server sends 1 or "1" for that. */
export const isWeighed = ({ hasWeigh }: { hasWeigh?: unknown }): boolean => Number(hasWeigh) === 1
