import { sameId } from '@/common/ids'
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
export function exceptionsIn(details: Record<string, unknown> | undefined): ExceptionDetails | undefined {
  const found = kinds.filter(kind => Array.isArray(details?.[kind]) && (details[kind] as unknown[]).length > 0)
  return found.length > 0 ? Object.fromEntries(found.map(kind => [kind, details?.[kind]])) : undefined
}

/** The fields of a line that a row's id can refer to. Usually it is the product's id, sometimes the package's or the line's own. */
const keys = ['goodsId', 'goodsItemId', 'id'] as const

/** Finds the lines that the rows refer to. Returns each of these lines with its row. */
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

/** Returns the lines with the current master data of their products. */
export function withMasterData(lines: readonly GoodsLine[], rows: readonly ExceptionRow[]): GoodsLine[] {
  const current = hitBy(lines, rows)
  return lines.map(line => {
    const row = current.get(line)
    if (!row) return line
    const { no, code, name, goodsSpec, unit } = row
    return { ...line, no, code, name, goodsSpec, unit }
  })
}

/** Returns the lines without those of invalid products. */
export function withoutGoods(lines: readonly GoodsLine[], ids: readonly string[]): GoodsLine[] {
  const invalid = hitBy(
    lines,
    ids.map(id => ({ id })),
  )
  return lines.filter(line => !invalid.has(line))
}
