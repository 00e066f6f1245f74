import {
  batchSelectionMethodRow,
  createDateHeaderRow,
  createEmployeeRow,
  createTextHeaderRow,
  disablePickersAfterFirstSave,
} from '@/documents/editor/header-rows'
import { warehouseFields } from '@/documents/editor/organisation-rows'
import { Batches } from '@/documents/goods/batches'
import { DirectEdit } from '../direct-edit'

/**
 * The editor for direct returns: a store sends products back to the distribution centre without a prior request. The products are taken
 * from the store's batches.
 */
export default class DirectReturn extends DirectEdit {
  readonly movementKind = {
    actionName: '直退',
    centreWarehouseFields: ['centreWarehouseId', 'centreWarehouseName', 'centreLocationManage', 'centreHasBatch'],
    storeWarehouseFields: warehouseFields,
    stockField: 'merchantStockCount',
    senderName: '门店',
    negativeStockSetting: 'branchRefundNegativeStock',
    priceLabel: '直退单价',
    typedPriceSetting: 'directRefundUpdatePrice',
    typedAmountSetting: 'directRefundUpdateAmount',
  } as const
  override readonly titleList = ['商品/数量', '直退单价', '直退金额'] as const
  override readonly quantityWord = '直退'

  override readonly batches = new Batches(this, {
    stockLimit: { popupError: '直退数量不能大于批次库存', saveError: '退货数量不能大于批次库存量' },
  })

  private readonly organisationAndWarehouseRows = this.createOrganisationAndWarehouseRows()
  readonly headerRows = disablePickersAfterFirstSave([
    this.organisationAndWarehouseRows.centre,
    this.organisationAndWarehouseRows.centreWarehouse,
    this.organisationAndWarehouseRows.store,
    this.organisationAndWarehouseRows.storeWarehouse,
    batchSelectionMethodRow,
    createDateHeaderRow('配送日期'),
    createEmployeeRow({ type: 'DELIVERY', hasCentre: true }),
    createTextHeaderRow('取货信息', 'deliverer'),
  ])

  /** For the centre's warehouse, the server suggests a location in `outLocationId`, but expects the user's choice in `centreLocationId`. */
  protected override getLocationWarehouses() {
    return super.getLocationWarehouses().map(warehouse => {
      const isInCentre = warehouse.fieldPrefix === 'centre'
      return isInCentre ? { ...warehouse, suggestedFieldPrefix: 'out' as const } : warehouse
    })
  }
}
