import { type Check, requireField } from '@/documents/editor/checks'
import { StockInEdit } from '../stock-edit'
import { createStockInHeaderRows } from '../stock-rows'

/** The editor for products that enter a warehouse for a reason that no other document type covers. */
export default class OtherIn extends StockInEdit {
  override readonly countLabel = '入库数量'
  override readonly quantityWord = '入库'
  readonly headerRows = createStockInHeaderRows('入库', { whenToDeleteLines: 'ifDynamicOrSourced' })

  readonly headerChecks: readonly Check[] = [
    requireField('merchantId', '请选择入库机构'),
    requireField('warehouseId', '请选择入库仓库'),
    requireField('orderTime', '请选择日期'),
    requireField('purchaseId', '请选择经手人'),
  ]
  readonly saveChecks = []

  protected override getProductLookupFilters() {
    const { merchantId, warehouseId } = this.form
    return { 'page.size': 10, merchantId, warehouseId }
  }
}
