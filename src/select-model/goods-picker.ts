import { ReactiveObject } from '@/common/behaviour'
import { type RequestData, successByContent } from '@/common/http'
import { isSameId } from '@/common/ids'
import { PagedList, requestPage, rowsOf, withFixedSearch } from '@/lists/paged-list'
import { ignoreStaleTaps } from '@/platform/overlay'
import { formatIfKnown, fromSmallUnits } from '@/rules/amounts'
import { fetchCategories } from './category-tree'
import { hasState, LOADING, splitStates } from './picker'
import type { CategoryNode, GoodsRow, NamedRow } from './rows'

export interface GoodsPickerProps {
  /** The products that the document already contains, by their numbers. They are highlighted. */
  tableMap?: Record<string, unknown>
  /** Further query parameters. `orderSupplierId` and `orderSupplierName` preselect a supplier. */
  searchForm?: RequestData
  formType?: string
  /** The organisation whose categories are listed. */
  merchantId?: string
  /** "STOPBUY", "STOPSALE" or both, separated by a comma: products in these states can't be chosen. */
  errorState?: string
  hiddenSupplier?: boolean
  /** The types of supplier that the supplier filter offers. */
  supplierType?: string
  /** The states in which a supplier can't be chosen in the filter. */
  errorSupplier?: string
  /** With "distribut", each product shows its stock and its delivery price. */
  goodsType?: string
  /** The field that contains the stock of the warehouse from which the products are taken. */
  stock?: 'stockCount' | 'centreStockCount'
  /** A field with a quantity in stock to show after the unit. */
  stockValue?: keyof GoodsRow
  /** The server path of the products. Only used if `hasUrl` is set. */
  goodsUrl?: string
  hasUrl?: boolean
  /** Handles the tapped product. If this returns false, the picker stays open. */
  accept?: (row: GoodsRow) => boolean | Promise<boolean>
}

/** A picker for products, with filters for category, supplier and search text. */
export class GoodsPicker extends ReactiveObject {
  keyword = ''
  supplier: NamedRow
  /** The top categories. */
  topCategories: readonly CategoryNode[] = []
  /** The subcategories of the chosen top category. */
  subcategories: readonly CategoryNode[] = []
  categoryId = ''
  secondId = ''
  readonly list: PagedList<GoodsRow>
  private isAccepting = false

  constructor(private readonly props: GoodsPickerProps) {
    super()
    const { orderSupplierId, orderSupplierName } = props.searchForm ?? {}
    this.supplier = { id: String(orderSupplierId ?? ''), name: String(orderSupplierName ?? '') }
    const fetchPage = withFixedSearch(
      () => this.keyword.trim(),
      (page, size, keyword) => this.fetchPage(page, size, keyword),
    )
    this.list = new PagedList<GoodsRow>(fetchPage, 30, LOADING)
  }

  async start(): Promise<void> {
    const tops = fetchCategories({ orgId: this.props.merchantId }, successByContent)
    void this.chooseCategory('')
    this.topCategories = rowsOf(await tops)
  }

  private fetchPage(page: number, size: number, keyword: string) {
    const { hasUrl, goodsUrl, formType, searchForm } = this.props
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
    this.subcategories = []
    void this.list.reload()
    const chips = await fetchCategories({ parentId: id })
    if (!isSameId(this.categoryId, id)) return
    this.subcategories = rowsOf(chips)
    // the row of subcategories pushes the products down, so prevent a tap on the wrong one
    if (this.subcategories.length > 0) ignoreStaleTaps()
  }

  chooseSubcategory(id: string): void {
    this.secondId = id
    void this.list.reload()
  }

  chooseSupplier({ id, name }: NamedRow): void {
    this.supplier = { id, name }
    void this.list.reload()
  }

  isDisabled(row: GoodsRow): boolean {
    const stopped = splitStates(this.props.errorState).filter(state => state === 'STOPBUY' || state === 'STOPSALE')
    return row.enableSelect === false || hasState(row, 'DISABLED', ...stopped)
  }

  isInDocument(row: GoodsRow): boolean {
    return Boolean(row.no) && row.no in (this.props.tableMap ?? {})
  }

  /** Returns the quantity in stock in the unit of the row. The server sends it in small units. */
  formatStock(row: GoodsRow, field: keyof GoodsRow = this.props.stock ?? 'stockCount'): string {
    return formatIfKnown(row[field], small => fromSmallUnits(small, row.ratio))
  }

  /** Returns whether a tapped product is accepted. Other taps are ignored until this is known. */
  async isAccepted(row: GoodsRow): Promise<boolean> {
    if (this.isAccepting) return false
    this.isAccepting = true
    try {
      return (await this.props.accept?.(row)) !== false
    } finally {
      this.isAccepting = false
    }
  }
}
