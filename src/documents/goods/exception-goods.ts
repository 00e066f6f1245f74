import { isSameId } from '@/common/ids'
import type { ExceptionDetails, ExceptionKind, ExceptionRow, GoodsLine } from '@/common/voucher'

/** The ids of the products and product collections that are no longer valid and must be removed from a document. */
export interface InvalidGoods {
  goods: readonly string[]
  /** The ids of the collections. */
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

/**
 * Returns the lines with a product that the server has reported as changed or invalid. The reported `id` is usually that of the product,
 * sometimes that of the package or of the line. The server doesn't tell which one, so these are tried in this order until there is a match.
 */
function findLinesOfReportedProduct(lines: readonly GoodsLine[], id: string): readonly GoodsLine[] {
  for (const field of ['goodsId', 'goodsItemId', 'id'] as const) {
    const matchingLines = lines.filter(line => line[field] && isSameId(line[field], id))
    if (matchingLines.length > 0) return matchingLines
  }
  return []
}

/** Updates the number, barcode, name, specification and unit in the lines of changed products. Returns all lines. */
export function copyMasterDataToLines(
  lines: readonly GoodsLine[],
  changedProducts: readonly ExceptionRow[],
): GoodsLine[] {
  const productsByLine = new Map<GoodsLine, ExceptionRow>()
  for (const product of changedProducts) {
    for (const line of findLinesOfReportedProduct(lines, product.id)) productsByLine.set(line, product)
  }

  return lines.map(line => {
    const product = productsByLine.get(line)
    if (!product) return line
    const { no, code, name, goodsSpec, unit } = product
    return { ...line, no, code, name, goodsSpec, unit }
  })
}

/** Separates the lines of the invalid products with these ids from the other lines. */
export function separateInvalidProducts(lines: readonly GoodsLine[], ids: readonly string[]) {
  const invalidLines = new Set(ids.flatMap(id => findLinesOfReportedProduct(lines, id)))
  return {
    invalidLines: lines.filter(line => invalidLines.has(line)),
    validLines: lines.filter(line => !invalidLines.has(line)),
  }
}
