import { isSameId } from '@/common/ids'
import type { ExceptionDetails, ExceptionKind, ExceptionRow, GoodsLine } from '@/common/voucher'

/** The ids of the products and product groups to remove from a document. */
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

/** Returns the kinds of exception that affect any products, or undefined if there are none. */
export function findExceptions(details: Record<string, unknown> | undefined): ExceptionDetails | undefined {
  const found = kinds.filter(kind => Array.isArray(details?.[kind]) && (details[kind] as unknown[]).length > 0)
  return found.length > 0 ? Object.fromEntries(found.map(kind => [kind, details?.[kind]])) : undefined
}

/** The fields of a line that a row's id can refer to. Usually it is the product's id, sometimes the package's or the line's own. */
const idFields = ['goodsId', 'goodsItemId', 'id'] as const

/** Finds the lines that the rows refer to. Returns each of these lines with its row. */
function matchLinesToRows<Row extends { id: string }>(
  lines: readonly GoodsLine[],
  rows: readonly Row[],
): Map<GoodsLine, Row> {
  const hit = new Map<GoodsLine, Row>()
  for (const row of rows) {
    for (const key of idFields) {
      const meant = lines.filter(line => line[key] && isSameId(line[key], row.id))
      for (const line of meant) hit.set(line, row)
      if (meant.length > 0) break
    }
  }
  return hit
}

/** Returns the lines with the current master data of their products. */
export function updateMasterData(lines: readonly GoodsLine[], rows: readonly ExceptionRow[]): GoodsLine[] {
  const current = matchLinesToRows(lines, rows)
  return lines.map(line => {
    const row = current.get(line)
    if (!row) return line
    const { no, code, name, goodsSpec, unit } = row
    return { ...line, no, code, name, goodsSpec, unit }
  })
}

/** Returns the lines without those of invalid products. */
export function removeInvalidGoods(lines: readonly GoodsLine[], ids: readonly string[]): GoodsLine[] {
  const invalid = matchLinesToRows(
    lines,
    ids.map(id => ({ id })),
  )
  return lines.filter(line => !invalid.has(line))
}
