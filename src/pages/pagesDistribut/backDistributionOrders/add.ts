import { toNumber } from '@/common/number-format'
import {
  type DocumentAction,
  type GoodsLine,
  type LineOperation,
  type LocationWarehouse,
  SAVE,
  type VoucherSaveBody,
} from '@/common/voucher'
import { type Check, requireField } from '@/documents/editor/checks'
import { disablePickersAfterFirstSave, type HeaderRow } from '@/documents/editor/header-rows'
import { createWarehouseRow } from '@/documents/editor/organisation-rows'
import { Batches } from '@/documents/goods/batches'
import { createAmountField } from '@/documents/goods/line-popup'
import { loadWarehouse } from '@/documents/goods/warehouses'
import { ask } from '@/platform/dialogs'
import { isMissing } from '@/rules/amounts'
import {
  createDeliveryHeaderRows,
  DeliveryEdit,
  DeliveryLinePopup,
  deliveryInfoRows,
  type RequestedLineOptions,
} from '../delivery-edit'

const requestKind = {
  label: '退货申请单',
  voucherType: 'SL_REFUND_APPLY',
  requestWord: '退货',
  loadStoreWarehouse: loadWarehouse,
  // `applyCount` keeps the user from deleting a line
  getLineFields: ({ count }: GoodsLine, { canDeleteLines }: RequestedLineOptions) =>
    canDeleteLines ? { requireCount: count } : { requireCount: count, applyCount: count },
}

/**
 * Editor for returns from a store to its distribution centre. Each line names the batch and the location from which the store takes the
 * product, and the location to which it goes in the centre.
 */
export default class DistributionReturn extends DeliveryEdit {
  readonly requestKind = requestKind
  override readonly batches = new Batches(this, {
    stockLimit: { popupError: '退货数量不能大于批次库存数量', saveError: '退货量不能大于批次库存量' },
  })

  readonly headerRows: readonly HeaderRow[] = [
    ...disablePickersAfterFirstSave(
      createDeliveryHeaderRows(
        this,
        '退货',
        createWarehouseRow('退货仓库', { whenToDeleteLines: 'ifWarehouseReplaced' }),
      ),
    ),
    ...deliveryInfoRows,
  ]

  readonly headerChecks: readonly Check[] = [
    requireField('centreId', '请选择配送中心'),
    requireField('centreWarehouseId', '请选择配送仓库'),
    requireField('merchantId', '请选择退货门店'),
    requireField('warehouseId', '请选择退货仓库'),
    requireField('purchaseId', '请选择经手人'),
    requireField('applyVouchers', '请选择退货申请单'),
  ]

  protected override getLocationWarehouses(): LocationWarehouse[] {
    const { centreWarehouseId, centreLocationManage, warehouseId, locationManage } = this.form
    return [
      {
        label: '配送库位',
        fieldPrefix: 'centre',
        warehouseId: centreWarehouseId,
        locationManage: centreLocationManage,
      },
      { label: '门店库位', fieldPrefix: '', warehouseId, locationManage },
    ]
  }

  override get wouldReloadLoseChanges() {
    return true
  }

  /**
   * Lines with an `applyCount` can't be deleted. The only exceptions are products that the store has run out of, because the return
   * couldn't be saved with them.
   */
  override canDeleteLine({ applyCount, merchantStockCount }: GoodsLine) {
    const isOutOfStock = !isMissing(merchantStockCount) && toNumber(merchantStockCount) <= 0
    return !toNumber(applyCount) || isOutOfStock
  }

  protected override validateLine(line: GoodsLine) {
    return this.hasZeroQuantity(line) ? '退货数量不能为0!' : super.validateLine(line)
  }
  protected override findSaveError(line: GoodsLine) {
    const { count, merchantStockCount } = line
    const exceedsStock = !isMissing(merchantStockCount) && toNumber(count) > toNumber(merchantStockCount)
    if (!exceedsStock) return super.findSaveError(line)
    return `请检查单据第${this.tableData.indexOf(line) + 1}行，退货数量不能大于库存数量！`
  }
  protected override async confirmSaveOrApproval(_: VoucherSaveBody, action: DocumentAction) {
    if (action === SAVE) return true
    return ask('审核后单据不可编辑,确定继续吗?')
  }

  override readonly totalLabels = ['退货数量合计'] as const

  control(operation: LineOperation) {
    return new DistributionReturnLinePopup(this, operation)
  }
}

class DistributionReturnLinePopup extends DeliveryLinePopup {
  readonly labelPrefix = '退货'
  override readonly hasProductionDate = true

  override getNumberFields() {
    return [
      ...super.getNumberFields(),
      createAmountField('退货申请数量', 'requireCount', { priceKind: null }),
      this.distributionCentreStockField,
    ]
  }
}
