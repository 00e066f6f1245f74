import { $http, getContent, judgeBySuccessField, loadWithSpinner, type RequestData, showFailure } from '@/common/http'
import type { GoodsLine, LineOperation, VoucherHeader } from '@/common/voucher'
import { ask } from '@/platform/dialogs'
import { toast } from '@/platform/overlay'
import { hasPaidOrFreeItems } from '@/rules/amounts'
import { DocumentEditMixin, type MenuEntry } from './document-edit'
import { ensureLinesFound } from './source-documents'
import type { EditorEvent } from './voucher-protocol'

/**
 * Base class for documents with one supplier, such as purchase orders. New lines start with the supplier's prices. The user is asked before
 * adding a product that the supplier doesn't sell, and can replace the lines with all products of the supplier.
 */
export abstract class SupplierDocumentEdit extends DocumentEditMixin {
  /** The message if the user wants to fetch all products of the supplier, but hasn't chosen both a supplier and a warehouse yet. */
  abstract readonly missingFieldsMessage: string

  /** Loads the document, but keeps the price setting that the user has chosen. Otherwise, each save would reset it. */
  override async init(event?: EditorEvent): Promise<boolean> {
    const { supPriceSetting } = this.settingForm
    const isLoaded = await super.init(event)
    if (isLoaded && supPriceSetting) this.settingForm.supPriceSetting = supPriceSetting
    return isLoaded
  }

  abstract getInitialPrices(goods: GoodsLine): Partial<GoodsLine>

  /** Limits the search for a scanned or typed code to the supplier's own products. */
  protected override getProductLookupFilters(): RequestData {
    return { ...super.getProductLookupFilters(), supplierId: this.form.supplierId }
  }

  protected override async checkGoods({ item, type }: LineOperation): Promise<boolean> {
    if (type !== 'add' || item.hasSupplierGoods) return true
    return ask('该商品不属于当前供应商，确认要添加吗？')
  }

  protected override getExtraHeaderFields(): Partial<VoucherHeader> {
    return { ...super.getExtraHeaderFields(), platform: 'XCX' }
  }

  protected override getExtraMenuEntries(): MenuEntry[] {
    return this.readonly ? [] : [{ text: '获取供应商商品', run: () => this.addTestData() }]
  }

  /** The search parameters for fetching all products of the supplier. */
  protected abstract get supplierProductFilters(): RequestData
  /** Returns a line for a fetched product. The user enters its quantity later. */
  protected createLineForFetchedProduct(goods: GoodsLine): GoodsLine {
    return { ...goods, count: 0, amount: 0 }
  }

  /** Replaces the document's lines with all products of its supplier. If the user has entered quantities, asks first. */
  async addTestData(): Promise<void> {
    const { supplierId, warehouseId } = this.form
    if (!supplierId || !warehouseId) {
      toast(this.missingFieldsMessage)
      return
    }

    const question = '获取供应商商品会清空单据明细，是否确认获取？'
    const hasEnteredLines = this.tableData.some(hasPaidOrFreeItems)
    const isConfirmed = !hasEnteredLines || (await ask(question, { isDestructive: true }))
    if (isConfirmed) await this.replaceLinesWithSupplierProducts(supplierId)
  }
  private async replaceLinesWithSupplierProducts(supplierId: string): Promise<void> {
    const { supplierName = '' } = this.form
    const products = await this.loadSupplierProductsOrShowError(supplierId)
    const lines = products?.map(product => this.createLineForFetchedProduct(product))
    if (lines && ensureLinesFound(lines, supplierName)) {
      await this.apply({ header: this.createEmptySourceDocumentFields(), lines })
    }
  }
  private async loadSupplierProductsOrShowError(supplierId: string): Promise<readonly GoodsLine[] | undefined> {
    const query = {
      ...this.supplierProductFilters,
      ...this.getProductPickerFilters(),
      // the document's supplier
      orderSupplierId: supplierId,
      // limits the products to those of this supplier
      supplierId,
      'page.pn': 1,
      'page.size': 10_000,
    }
    const fetchProducts = () =>
      judgeBySuccessField($http.get<{ content?: GoodsLine[] }>('goods/goods/selectGoods', query))
    const reply = await loadWithSpinner('加载中', fetchProducts)
    const found = getContent(reply)
    if (found) return found.content ?? []

    showFailure(reply, '查询失败')
    return undefined
  }
}
