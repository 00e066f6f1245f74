import { type RequestData, treatContentAsSuccess } from '@/common/http'
import { isSameId } from '@/common/ids'
import { ReactiveObject } from '@/common/reactive-object'
import { getPageRows, PagedList, requestPage, reuseSearchForAllPages } from '@/lists/paged-list'
import { ignoreStaleTaps } from '@/platform/overlay'
import { formatIfKnown, toProductUnits } from '@/rules/amounts'
import { fetchCategories } from './category-tree'
import { hasOneOfStates, LOADING_TEXT, splitStates } from './picker'
import type { CategoryNode, GoodsRow, NamedRow } from './rows'

export interface GoodsPickerProps {
  /** The products that the document already contains, with their numbers as keys. The picker highlights them. */
  tableMap?: Record<string, unknown>
  /** Further query parameters. `orderSupplierId` and `orderSupplierName` preselect a supplier. */
  searchForm?: RequestData
  formType?: string
  /** The id of the organisation whose categories are listed. */
  merchantId?: string
  /** "STOPBUY", "STOPSALE" or both, separated by a comma: products in these states can't be chosen. */
  errorState?: string
  hiddenSupplier?: boolean
  /** The types of supplier that the supplier filter offers, separated by commas. */
  supplierType?: string
  /** "DJ_BUSINESS", "DJ_ACCOUNTS" or both, separated by a comma: suppliers in these states can't be chosen as a filter. */
  errorSupplier?: string
  /** With "distribut", each product shows its stock and its delivery price. */
  goodsType?: string
  /** The product field with the stock that "distribut" shows. It depends on the warehouse from which the products are taken. */
  stockField?: 'stockCount' | 'centreStockCount'
  /** The product field with the stock that is shown in brackets after the unit. By default, no stock is shown there. */
  stockValue?: keyof GoodsRow
  /** The server path of the products. Only used if `hasUrl` is set. */
  goodsUrl?: string
  hasUrl?: boolean
  /** Handles the tapped product. If this returns false, the picker stays open. */
  submitChoice?: (row: GoodsRow) => boolean | Promise<boolean>
}

/** The picker for products. The user can filter them by category, supplier and search text. */
export class GoodsPicker extends ReactiveObject {
  keyword = ''
  supplier: NamedRow
  topCategories: readonly CategoryNode[] = []
  /** The subcategories of the chosen top category. While "全部" is chosen, the top categories. */
  subcategories: readonly CategoryNode[] = []
  categoryId = ''
  /** The id of the chosen subcategory. */
  secondId = ''
  readonly list: PagedList<GoodsRow>
  private isAccepting = false

  constructor(private readonly props: GoodsPickerProps) {
    super()
    const { orderSupplierId, orderSupplierName } = props.searchForm ?? {}
    this.supplier = { id: String(orderSupplierId ?? ''), name: String(orderSupplierName ?? '') }
    const fetchPage = reuseSearchForAllPages(
      () => this.keyword.trim(),
      (page, size, keyword) => this.fetchPage(page, size, keyword),
    )
    this.list = new PagedList<GoodsRow>(fetchPage, 30, LOADING_TEXT)
  }

  async loadCategoriesAndProducts(): Promise<void> {
    const loadingCategories = fetchCategories({ orgId: this.props.merchantId }, treatContentAsSuccess)
    void this.chooseCategory('')
    this.topCategories = getPageRows(await loadingCategories)
  }

  private fetchPage(page: number, size: number, keyword: string) {
    const { hasUrl, goodsUrl, formType, searchForm } = this.props
    // without `hasUrl`, a `goodsUrl` is ignored
    const path = hasUrl && goodsUrl ? goodsUrl : 'goods/goods/selectGoods'
    const subcategoryId = this.secondId
    return requestPage<GoodsRow>(path, {
      'page.pn': page,
      'page.size': size,
      supplierId: this.supplier.id,
      categoryId: subcategoryId || this.categoryId,
      keyword,
      type: formType,
      ...searchForm,
    })
  }

  /** Lists the products of a top category, and offers its subcategories, of which none is chosen yet. */
  async chooseCategory(id: string): Promise<void> {
    this.categoryId = id
    this.secondId = ''
    this.subcategories = []
    void this.list.reload()

    const reply = await fetchCategories({ parentId: id })
    const hasChosenAnother = !isSameId(this.categoryId, id)
    if (hasChosenAnother) return
    this.subcategories = getPageRows(reply)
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
    if (row.enableSelect === false) return true
    const stoppedStates = splitStates(this.props.errorState).filter(
      state => state === 'STOPBUY' || state === 'STOPSALE',
    )
    return hasOneOfStates(row, 'DISABLED', ...stoppedStates)
  }

  isInDocument(row: GoodsRow): boolean {
    return Boolean(row.no) && row.no in (this.props.tableMap ?? {})
  }

  /** Formats a stock quantity in the product's own unit, such as boxes. The server sends it in base units, such as bottles. */
  formatStock(row: GoodsRow, field: keyof GoodsRow = this.props.stockField ?? 'stockCount'): string {
    return formatIfKnown(row[field], baseUnits => toProductUnits(baseUnits, row.ratio))
  }

  /**
   * Passes a tapped product to `submitChoice`, and returns whether to close the picker. It only stays open if the result is false. Further
   * taps are ignored in the meantime.
   */
  async submitChosenProduct(row: GoodsRow): Promise<boolean> {
    if (this.isAccepting) return false
    this.isAccepting = true
    try {
      const isAccepted = await this.props.submitChoice?.(row)
      return isAccepted !== false
    } finally {
      this.isAccepting = false
    }
  }
}
