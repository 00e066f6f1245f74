import {
  $http,
  catchNoResponseError,
  isSuccess,
  judgeBySuccessField,
  loadWithSpinner,
  type PagedContent,
  type ResponseEnvelope,
  showFailure,
} from '@/common/http'
import { ReactiveObject } from '@/common/reactive-object'
import { PagedList, type PageReply } from '@/lists/paged-list'
import { SearchForm } from '@/lists/search-form'
import { openDialog } from '@/platform/dialogs'
import { toastFailure, toastSuccess } from '@/platform/overlay'
import { findBestMatchIndex } from '@/rules/best-match'
import { ALL_SUPPLIER_TYPES, type GoodsRow, SelectGoods } from '@/select-model'
import { createOrganisationField, createSupplierField, createWarehouseField } from '@/select-model/search-fields'
import { type DetailRow, type DetailTab, detailTabs } from './detail-tabs'

const LOADING_TEXT = '加载中...'
const NO_ROW = -1
/** Page size of lists whose rows the server sends all at once. */
const ALL_ROWS = 0

interface DetailResponse {
  goods?: DetailRow
  extendList?: DetailRow[]
}

/**
 * What has become of a request to show a product. "notShown": it has failed, or the user has requested another product since. "noResponse":
 * the user has already seen a message, or has cancelled the wait.
 */
type ShowResult = 'shown' | 'notShown' | 'noResponse'

/** The screen with all details of one product. Its tabs show the product's data in each organisation. */
export class GoodsDetail extends ReactiveObject {
  goods: DetailRow | undefined
  /** The rows of each tab. Every product gets new lists, so that a late response for one product can't fill the lists of the next. */
  tabLists: readonly PagedList<DetailRow>[] = []
  tabIndex = 0
  /** Index of the expanded row, the same on every tab; -1 if none is expanded. */
  expandedIndex = NO_ROW
  readonly searchForm = new SearchForm(this.createSearchFields(), { initialDatePreset: null })
  private lastRequestId = 0

  private createSearchFields() {
    const supplierField = createSupplierField({ types: ALL_SUPPLIER_TYPES, isHiddenWhenCollapsed: false })
    const warehouseField = createWarehouseField('仓库', { isHiddenWhenCollapsed: false })
    return [
      createOrganisationField('机构', { placeholder: '请选择机构门店' }),
      { ...supplierField, isShown: () => this.activeTab.filters.includes('supplierId') },
      { ...warehouseField, isShown: () => this.activeTab.filters.includes('warehouseId') },
    ]
  }

  get activeTab(): DetailTab {
    return detailTabs[this.tabIndex]!
  }
  get activeList(): PagedList<DetailRow> | undefined {
    return this.tabLists[this.tabIndex]
  }

  /** Shows the product with this number or barcode. Returns whether the server has responded. If not, the user can try again. */
  async findAndShowProduct(code: string): Promise<boolean> {
    const result = await this.showProductWithCode(code)
    return result !== 'noResponse'
  }
  /** Finds a product by its number or barcode, and shows it. If there is none, removes the previous product from the screen. */
  private async showProductWithCode(code: string): Promise<ShowResult> {
    const requestId = ++this.lastRequestId
    const reply = await loadWithSpinner(LOADING_TEXT, () => requestProductWithCode(code))
    const hasRequestedOtherProduct = requestId !== this.lastRequestId
    if (hasRequestedOtherProduct) return 'notShown'

    if (!reply) return 'noResponse'
    if (!isSuccess(reply)) {
      showFailure(reply, '请求失败')
      return 'notShown'
    }
    if (!reply.content) {
      this.removeShownProduct()
      toastFailure(`暂无此商品：${code}`)
      return 'notShown'
    }

    const result = await this.showProduct(reply.content.id)
    // the search's message only confirms its success, such as "操作成功"
    if (result === 'shown') toastSuccess(reply.message, 1000)
    return result
  }
  private removeShownProduct(): void {
    this.goods = undefined
    this.tabLists = []
  }

  async chooseProduct(): Promise<void> {
    const row = await openDialog(SelectGoods, {})
    if (row) await this.showProduct(row.id)
  }

  /** Loads a product and shows it. The previous product stays on the screen until then. */
  private async showProduct(goodsId: string): Promise<ShowResult> {
    const requestId = ++this.lastRequestId
    // the response with the rows of the first tab also contains the product itself
    const { path } = detailTabs[0]!
    const reply = await loadWithSpinner(LOADING_TEXT, () => $http.get<DetailResponse>(path, { goodsId }))
    const hasRequestedOtherProduct = requestId !== this.lastRequestId
    if (hasRequestedOtherProduct) return 'notShown'

    if (!reply) return 'noResponse'
    const { goods, extendList: firstTabRows = [] } = reply.content ?? {}
    if (!isSuccess(reply) || !goods) {
      showFailure(reply, '请求失败')
      return 'notShown'
    }

    this.goods = goods
    this.fillTabs(goodsId, firstTabRows)
    return 'shown'
  }

  /** Creates the lists of all tabs for a product. The rows of the first tab have arrived together with the product. */
  private fillTabs(goodsId: string, firstTabRows: DetailRow[]): void {
    this.expandRowIfOnlyOne(firstTabRows)
    this.tabLists = detailTabs.map(tab => this.createTabList(tab, goodsId))
    const firstTabList = this.tabLists[0]!
    firstTabList.rows = firstTabRows
    firstTabList.status = 'nomore'

    // `firstTabRows` are the rows of the first tab, not filtered by organisation
    const isOtherTabOpen = this.tabIndex !== 0
    const isSearchingOrganisation = Boolean(this.searchForm.values.orgId)
    const needsOtherRows = isOtherTabOpen || isSearchingOrganisation
    if (needsOtherRows) void this.activeList?.reload()
  }

  private createTabList(tab: DetailTab, goodsId: string): PagedList<DetailRow> {
    const fetchPage = async () => {
      const reply = await this.fetchTabRows(tab, goodsId)
      if ('rows' in reply) this.expandRowIfOnlyOne(reply.rows)
      return reply
    }
    return new PagedList(fetchPage, ALL_ROWS, LOADING_TEXT)
  }
  /** Fetches all rows of a tab that match the search. */
  private async fetchTabRows({ path, filters }: DetailTab, goodsId: string): Promise<PageReply<DetailRow>> {
    const query = Object.fromEntries(filters.map(filter => [filter, this.searchForm.values[filter]]))
    const reply = await catchNoResponseError($http.get<DetailRow[] | DetailResponse>(path, { goodsId, ...query }))
    if (!isSuccess(reply)) return { errorMessage: reply?.message || '请求失败' }

    // only the response for the first tab is an object that contains the rows
    const content = reply?.content
    const rows = Array.isArray(content) ? content : content?.extendList
    return { rows: rows ?? [], isLast: true }
  }

  /** Opens a tab and always reloads its rows, filtered by the current search. */
  selectTab(tab: number): void {
    this.tabIndex = tab
    void this.activeList?.reload()
  }

  private expandRowIfOnlyOne(rows: readonly DetailRow[]): void {
    if (rows.length === 1) this.expandedIndex = 0
  }

  toggleRowExpansion(index: number): void {
    this.expandedIndex = this.expandedIndex === index ? NO_ROW : index
  }
}

/** Requests the product with this number or barcode. The response has no content if the server has found none. */
async function requestProductWithCode(code: string): Promise<ResponseEnvelope<GoodsRow>> {
  // the server expects the code in both parameters
  const query = { word: code, keyword: code }
  const reply = await judgeBySuccessField($http.get<PagedContent<GoodsRow>>('goods/goods/selectGoods', query))
  const products = reply.content?.content ?? []
  const bestMatch = products[findBestMatchIndex(products, code)]
  // without a match, show the server's first result
  return { ...reply, content: bestMatch ?? products[0] }
}
