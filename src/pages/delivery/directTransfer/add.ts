import type { LineWarehouse } from '@/common/voucher'
import {
  batchSelectionMethodRow,
  costsRow,
  createDateHeaderRow,
  createEmployeeRow,
  createTextHeaderRow,
} from '@/documents/editor/header-rows'
import { Batches } from '@/documents/goods/batches'
import { DirectEdit } from '../direct-edit'

/** The editor for direct deliveries: a distribution centre sends products to a store without a prior request. */
export default class DirectDelivery extends DirectEdit {
  readonly movementKind = {
    actionName: '直配',
    centreWarehouseFields: [
      'centreWarehouseId',
      'centreWarehouseName',
      'centreLocationManage',
      'centreHasBatch',
      'warehouseBatchOutWay',
    ],
    storeWarehouseFields: ['warehouseId', 'warehouseName', 'locationManage', 'hasBatch'],
    stockField: 'stockCount',
    senderName: '配送中心',
    negativeStockSetting: 'deliveryOrderNegativeStock',
    priceLabel: '配送单价',
    typedPriceSetting: 'directDeliveryUpdatePrice',
    typedAmountSetting: 'directDeliveryUpdateAmount',
  } as const
  override readonly titleList = ['商品/数量', '直配单价', '直配金额'] as const
  override readonly quantityWord = '直配'

  override readonly batches = new Batches(this, {
    chosenMethodField: 'centreBatchOut',
    stockLimit: { popupError: '直配数量不能大于批次库存', saveError: '直配数量不能大于批次库存' },
  })

  private readonly organisationAndWarehouseRows = this.createOrganisationAndWarehouseRows()
  readonly headerRows = [
    this.organisationAndWarehouseRows.centre,
    this.organisationAndWarehouseRows.centreWarehouse,
    batchSelectionMethodRow,
    this.organisationAndWarehouseRows.store,
    this.organisationAndWarehouseRows.storeWarehouse,
    createDateHeaderRow('配送日期'),
    createEmployeeRow({ type: 'DELIVERY', hasCentre: true }),
    createTextHeaderRow('送货信息', 'deliverer'),
    costsRow,
  ]

  /** Returns the centre's warehouse, because the products and their batches are taken from there. */
  override getWarehouse(): LineWarehouse {
    const { centreId, centreWarehouseId, centreLocationManage, centreHasBatch, warehouseBatchOutWay } = this.form
    return {
      // the line fields for batch and location are called `centreBatchNo`, `centreLocationId` and so on
      fieldPrefix: 'centre',
      merchantId: centreId,
      warehouseId: centreWarehouseId,
      locationManage: centreLocationManage,
      hasBatch: centreHasBatch,
      warehouseBatchOutWay,
    }
  }
}
