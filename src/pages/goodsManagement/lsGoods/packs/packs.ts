import type { Numeric } from '@/common/number-format'
import { type PageReply, requestPage } from '@/lists/paged-list'
import { parseJson } from '@/platform/storage'
import { normaliseMissingPrices, type ProductPrices, priceFields } from '@/rules/goods-prices'

/** A package, such as a box of 24 bottles, or a grade, such as second-class apples. The bottle or apple is its base product. */
export interface BigPackGoods extends ProductPrices {
  id: string
  no: string
  name?: string
  /** The barcodes, separated by commas. */
  code?: string
  bigCodes?: readonly { code: string }[]
  unit?: string
  /** How many units of the base product this package or grade counts as. */
  ratio?: Numeric
  goodsSpec?: string
  goodsType?: string
  hasSale?: unknown
  ladderPriceContent?: object
  /** Whether the base product is usually ordered in this package. */
  defPack?: boolean
  /** Whether this package was made from an existing product. */
  isBind?: boolean
  [field: string]: unknown
}

export interface PackKind {
  bigType: 0 | 1
  title: string
  heading: string
  /** The code of the permission for the list. Users who have it can also change the entries. */
  permission: string
}

export const packages: PackKind = { bigType: 0, title: '大包装', heading: '包装管理', permission: 'bigPack' }
export const grades: PackKind = { bigType: 1, title: '价格分级', heading: '价格分级管理', permission: 'price' }

export const getPackEditorAddress = ({ bigType }: PackKind, baseProductId: string): string =>
  `/pages/goodsManagement/lsGoods/bigGoods/bigGoods?bigType=${bigType}&smallId=${encodeURIComponent(baseProductId)}`

/** Converts a package or grade from the server: splits the barcodes, parses `ladderPriceContent` and normalises missing prices. */
export const parsePackageOrGrade = (row: Record<string, unknown>): BigPackGoods => ({
  ...normaliseMissingPrices(row as BigPackGoods, priceFields),
  bigCodes: String(row.code ?? '')
    .split(',')
    .map(code => ({ code })),
  ladderPriceContent: parseJson<object>(row.ladderPriceContent) ?? {},
})

/** Fetches either the packages or the grades of a base product, depending on the given kind. */
export async function fetchPackagesOrGrades({ bigType }: PackKind, goodsId: string): Promise<PageReply<BigPackGoods>> {
  const reply = await requestPage<Record<string, unknown>>('goods/goods/getGoodsPacks', { goodsId, bigType })
  return 'rows' in reply ? { rows: reply.rows.map(parsePackageOrGrade), isLast: true } : reply
}
