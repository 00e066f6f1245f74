import { type Check, requireField } from '@/documents/editor/checks'
import { purchaseSupplierOptions } from '@/select-model'
import { CollectEdit, createCommonHeaderRows } from '../collect-edit'

/** The editor in which an organisation lists the products that it wants to order for one of its warehouses. */
export default class StockBookingSumOrder extends CollectEdit {
  readonly settingPrefix = 'purchaseCollect'
  override readonly quantityWord = '订货'
  override readonly numericFields = ['count', 'price', 'amount'] as const
  override readonly supplierTypes = purchaseSupplierOptions.types
  override readonly sourceFields = ['orderId', 'orderName', 'orderNo'] as const

  readonly headerRows = createCommonHeaderRows('ifWarehouseReplaced')
  readonly headerChecks: readonly Check[] = [
    requireField('merchantId', '请选择采集机构'),
    requireField('title', '请输入单据摘要'),
    requireField('warehouseId', '请选择采集仓库'),
    requireField('purchaseId', '请选择经手人'),
  ]
  readonly saveChecks: readonly Check[] = [requireField('warehouseId', '请选择仓库')]

  override readonly searchForm = {
    noState: 'DISABLED,STOPBUY',
    hasManageStock: true,
    returnStock: true,
    returnCentre: true,
  }
  protected override getProductLookupFilters() {
    return { ...super.getProductLookupFilters(), 'page.size': 8 }
  }

  /**
   * Doesn't ask about lines without a quantity until the approval, because users may note down products before they know how many they
   * need.
   */
  protected override readonly canSaveZeroLines = true
}
