import { Behaviour } from '@/common/behaviour'
import { byContent, type Parameters } from '@/common/http'
import { sameId } from '@/common/ids'
import { asSearched, PagedList, requestPage, rowsOf } from '@/lists/paged-list'
import { moved } from '@/platform/overlay'
import { fromSmallUnits, ifKnown } from '@/rules/amounts'
import { fetchCategories } from './category-tree'
import { inState, LOADING, named } from './picker'
import type { CategoryNode, GoodsRow, NamedRow } from './rows'

export interface GoodsPickerProps {
  /** The numbers of the goods that the document already holds. */
  tableMap?: Record<string, unknown>
  /** Further search fields; `orderSupplierId` and `orderSupplierName` are the supplier that the list starts with. */
  searchForm?: Parameters
  formType?: string
  /** The organisation whose categories are listed. */
  merchantId?: string
  /** "STOPBUY" and "STOPSALE" may not be picked when named here. */
  errorState?: string
  hiddenSupplier?: boolean
  /** Which suppliers the filter offers, and which of them it refuses. */
  supplierType?: string
  errorSupplier?: string
  /** "distribut" shows stock and delivery price. */
  goodsType?: string
  /** Where a row holds the stock of whoever gives the goods. */
  stock?: 'stockCount' | 'centreStockCount'
  /** A further figure to show. */
  stockValue?: keyof GoodsRow
  /** Where the goods come from when `hasUrl` is set. */
  goodsUrl?: string
  hasUrl?: boolean
  /** Whether a tapped goods ends the picker; it stays open otherwise. */
  accept?: (row: GoodsRow) => boolean | Promise<boolean>
}

/** The goods catalogue by category, supplier and search text. */
export class GoodsPicker extends Behaviour {
  keyword = ''
  supplier: NamedRow
  /** The top categories, and the ones below the chosen one. */
  tops: readonly CategoryNode[] = []
  chips: readonly CategoryNode[] = []
  categoryId = ''
  secondId = ''
  readonly list: PagedList<GoodsRow>
  private accepting = false

  constructor(private readonly given: GoodsPickerProps) {
    super()
    const { orderSupplierId, orderSupplierName } = given.searchForm ?? {}
    this.supplier = { id: String(orderSupplierId ?? ''), name: String(orderSupplierName ?? '') }
    const fetchPage = asSearched(
      () => this.keyword.trim(),
      (page, size, keyword) => this.fetchPage(page, size, keyword),
    )
    this.list = new PagedList<GoodsRow>(fetchPage, 30, LOADING)
  }

  async start(): Promise<void> {
    const tops = fetchCategories({ orgId: this.given.merchantId }, byContent)
    void this.chooseCategory('')
    this.tops = rowsOf(await tops)
  }

  private fetchPage(page: number, size: number, keyword: string) {
    const { hasUrl, goodsUrl, formType, searchForm } = this.given
    return requestPage<GoodsRow>((hasUrl && goodsUrl) || 'goods/goods/selectGoods', {
      'page.pn': page,
      'page.size': size,
      supplierId: this.supplier.id,
      categoryId: this.secondId || this.categoryId,
      keyword,
      type: formType,
      ...searchForm,
    })
  }

  async chooseCategory(id: string): Promise<void> {
    this.categoryId = id
    this.secondId = ''
    this.chips = []
    void this.list.reload()
    const chips = await fetchCategories({ parentId: id })
    if (!sameId(this.categoryId, id)) return
    this.chips = rowsOf(chips)
    // they push the goods down
    if (this.chips.length > 0) moved()
  }

  chooseChip(id: string): void {
    this.secondId = id
    void this.list.reload()
  }

  chooseSupplier({ id, name }: NamedRow): void {
    this.supplier = { id, name }
    void this.list.reload()
  }

  refuses(row: GoodsRow): boolean {
    const stopped = named(this.given.errorState).filter(state => state === 'STOPBUY' || state === 'STOPSALE')
    return row.enableSelect === false || inState(row, 'DISABLED', ...stopped)
  }

  isUsed(row: GoodsRow): boolean {
    return Boolean(row.no) && row.no in (this.given.tableMap ?? {})
  }

  /** How many there are, in the row's own unit: they come in small ones. */
  inStock(row: GoodsRow, field: keyof GoodsRow = this.given.stock ?? 'stockCount'): string {
    return ifKnown(row[field], small => fromSmallUnits(small, row.ratio))
  }

  /** Whether a tapped goods may be taken; further taps wait for the answer to the first. */
  async accepts(row: GoodsRow): Promise<boolean> {
    if (this.accepting) return false
    this.accepting = true
    try {
      return (await this.given.accept?.(row)) !== false
    } finally {
      this.accepting = false
    }
  }
}
