import { isSameId } from '@/common/ids'
import type { ExceptionDetails, ExceptionKind, ExceptionRow, GoodsLine } from '@/common/voucher'

/** The ids of the products and product groups that are no longer valid and must be removed from a document. */
export interface InvalidGoods {
  goods: readonly string[]
  groups: readonly string[]
}

const exceptionKinds: readonly ExceptionKind[] = [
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

/**
 * Returns the products in `details` that were changed, disabled or deleted after they had been added to the document, grouped by kind of
 * problem. Returns undefined if there are none.
 */
export function findProductExceptions(details: Record<string, unknown> | undefined): ExceptionDetails | undefined {
  const exceptions: ExceptionDetails = {}
  for (const kind of exceptionKinds) {
    const rows = details?.[kind]
    if (Array.isArray(rows) && rows.length > 0) exceptions[kind] = rows
  }
  return Object.keys(exceptions).length > 0 ? exceptions : undefined
}

/** Finds the lines that the rows refer to, and returns a map from each of these lines to its row. */
function mapLinesToExceptionRows<Row extends { id: string }>(
  lines: readonly GoodsLine[],
  rows: readonly Row[],
): Map<GoodsLine, Row> {
  const matches = new Map<GoodsLine, Row>()
  for (const row of rows) {
    for (const line of findLinesWithExceptionId(lines, row.id)) matches.set(line, row)
  }
  return matches
}

/**
 * Returns the lines to which the id of an exception row refers. Usually, this is the id of the product, sometimes that of the package or of
 * the line. The row doesn't tell which one, so these are tried in this order until there is a match.
 */
function findLinesWithExceptionId(lines: readonly GoodsLine[], id: string): readonly GoodsLine[] {
  for (const field of ['goodsId', 'goodsItemId', 'id'] as const) {
    const matchingLines = lines.filter(line => line[field] && isSameId(line[field], id))
    if (matchingLines.length > 0) return matchingLines
  }
  return []
}

/** Updates number, barcode, name, specification and unit of products that have changed in the catalogue. Returns the new lines. */
export function copyMasterDataToLines(lines: readonly GoodsLine[], rows: readonly ExceptionRow[]): GoodsLine[] {
  const rowsByLine = mapLinesToExceptionRows(lines, rows)
  return lines.map(line => {
    const row = rowsByLine.get(line)
    if (!row) return line
    const { no, code, name, goodsSpec, unit } = row
    return { ...line, no, code, name, goodsSpec, unit }
  })
}

/** Separates the lines of the invalid products with these ids from the other lines. */
export function separateInvalidProducts(lines: readonly GoodsLine[], ids: readonly string[]) {
  const rows = ids.map(id => ({ id }))
  const rowsByInvalidLine = mapLinesToExceptionRows(lines, rows)
  return {
    invalidLines: lines.filter(line => rowsByInvalidLine.has(line)),
    validLines: lines.filter(line => !rowsByInvalidLine.has(line)),
  }
}
