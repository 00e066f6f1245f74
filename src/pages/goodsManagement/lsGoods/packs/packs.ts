import type { Numeric } from '@/common/number-format'
import { type PageReply, requestPage } from '@/lists/paged-list'
import { parseJson } from '@/platform/storage'
import { type Prices, plainZeros, priceFields } from '@/rules/goods-prices'

/** A goods that holds a fixed number of units of a small one: a big package of it, or one of its price levels. */
export interface BigPackGoods extends Prices {
  id: string
  no: string
  name?: string
  /** The barcodes, joined by commas. */
  code?: string
  bigCodes?: readonly { code: string }[]
  unit?: string
  /** So many units of the small goods. */
  ratio?: Numeric
  goodsSpec?: string
  goodsType?: string
  hasSale?: unknown
  ladderPriceContent?: object
  /** The package that the small goods is usually ordered in. */
  defPack?: boolean
  /** A goods that was there before was made a package. */
  isBind?: boolean
  [field: string]: unknown
}

export interface PackKind {
  bigType: 0 | 1
  title: string
  heading: string
  /** Who may open the list may change it. */
  permission: string
}

export const packages: PackKind = { bigType: 0, title: '大包装', heading: '包装管理', permission: 'bigPack' }
export const priceLevels: PackKind = { bigType: 1, title: '价格分级', heading: '价格分级管理', permission: 'price' }

/** The address of the form for a goods' packages, or for its price levels. */
export const editorOf = ({ bigType }: PackKind, smallId: string): string =>
  `/pages/goodsManagement/lsGoods/bigGoods/bigGoods?bigType=${bigType}&smallId=${encodeURIComponent(smallId)}`

/** A package as the server sends it, with its texts of lists and records read. */
export const readPack = (row: Record<string, unknown>): BigPackGoods => ({
  ...plainZeros(row as BigPackGoods, priceFields),
  bigCodes: String(row.code ?? '')
    .split(',')
    .map(code => ({ code })),
  ladderPriceContent: parseJson<object>(row.ladderPriceContent) ?? {},
})

export async function fetchPacks({ bigType }: PackKind, goodsId: string): Promise<PageReply<BigPackGoods>> {
  const reply = await requestPage<Record<string, unknown>>('goods/goods/getGoodsPacks', { goodsId, bigType })
  return 'rows' in reply ? { rows: reply.rows.map(readPack), last: true } : reply
}
