import { sameId } from '@/common/ids'
import type { ExceptionDetails, ExceptionKind, ExceptionRow, GoodsLine } from '@/common/voucher'

/** What is to be taken out of a document: goods, and whole collections of them, by their ids. */
export interface InvalidGoods {
  goods: readonly string[]
  groups: readonly string[]
}

const kinds: readonly ExceptionKind[] = [
  'dels',
  'logicDels',
  'ladderGoods',
  'bigRatios',
  'bindBig',
  'unBindBig',
  'bigChange',
  'disabledStates',
  'stopbuyStates',
  'mDels',
  'baseInfo',
  'ladderGroups',
]

/** The kinds of exception that have goods; nothing when there are none. */
export function exceptionsIn(details: Record<string, unknown> | undefined): ExceptionDetails | undefined {
  const found = kinds.filter(kind => Array.isArray(details?.[kind]) && (details[kind] as unknown[]).length > 0)
  return found.length > 0 ? Object.fromEntries(found.map(kind => [kind, details?.[kind]])) : undefined
}

/** By what a line is found again: mostly a row names the goods; some name the package, or the line itself. */
const keys = ['goodsId', 'goodsItemId', 'id'] as const

/** The lines that rows of exception goods mean, each with its row. */
function hitBy<Row extends { id: string }>(lines: readonly GoodsLine[], rows: readonly Row[]): Map<GoodsLine, Row> {
  const hit = new Map<GoodsLine, Row>()
  for (const row of rows) {
    for (const key of keys) {
      const meant = lines.filter(line => line[key] && sameId(line[key], row.id))
      for (const line of meant) hit.set(line, row)
      if (meant.length > 0) break
    }
  }
  return hit
}

/** The lines with the master data that their goods have by now. */
export function withMasterData(lines: readonly GoodsLine[], rows: readonly ExceptionRow[]): GoodsLine[] {
  const current = hitBy(lines, rows)
  return lines.map(line => {
    const row = current.get(line)
    if (!row) return line
    const { no, code, name, goodsSpec, unit } = row
    return { ...line, no, code, name, goodsSpec, unit }
  })
}

/** The lines but for those of goods that are no longer valid. */
export function withoutGoods(lines: readonly GoodsLine[], ids: readonly string[]): GoodsLine[] {
  const invalid = hitBy(
    lines,
    ids.map(id => ({ id })),
  )
  return lines.filter(line => !invalid.has(line))
}
