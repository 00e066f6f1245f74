import type { GoodsLine, LineOperation, LineWarehouse } from '@/common/voucher'
import { type Check, requireField } from '@/documents/editor/checks'
import { disablePickersAfterFirstSave, type HeaderRow } from '@/documents/editor/header-rows'
import { createWarehouseRow } from '@/documents/editor/organisation-rows'
import { Batches } from '@/documents/goods/batches'
import { createQuantityField } from '@/documents/goods/line-popup'
import { pickingStateRow } from '@/pages/delivery/picking-progress'
import { createDeliveryHeaderRows, DeliveryEdit, DeliveryLinePopup, deliveryInfoRows } from '../delivery-edit'

const requestKind = {
  label: '要货单',
  voucherType: 'SL_REQUIRE_APPLY',
  requestWord: '要货',
  extraCardRows: [pickingStateRow],
  extraHeaderFields: ['goodsManage', 'hasOpenLocation'] as const,
  getLineFields: ({ count }: GoodsLine) => ({ applyCount: count }),
}

/** Editor for deliveries from a distribution centre to one of its stores. */
export default class DistributionOrder extends DeliveryEdit {
  readonly requestKind = requestKind
  override readonly batches = new Batches(this, {
    chosenMethodField: 'centreBatchOut',
    savedMethodField: 'centreBatchOutWay',
    warehouseMethodField: 'centreWarehouseBatchOutWay',
    stockLimit: { popupError: '配送数量不能大于批次库存', saveError: '退货量不能大于批次库存量' },
  })

  readonly headerRows: readonly HeaderRow[] = [
    ...disablePickersAfterFirstSave(
      createDeliveryHeaderRows(
        this,
        '要货',
        createWarehouseRow('要货仓库', {
          fields: ['warehouseId', 'warehouseName'],
          whenToDeleteLines: 'ifWarehouseReplaced',
          question: '切换要货仓库后会重新初始化单据，是否确认切换？',
        }),
      ),
    ),
    ...deliveryInfoRows,
  ]

  readonly headerChecks: readonly Check[] = [
    requireField('centreId', '请选择配送中心'),
    requireField('centreWarehouseId', '请选择配送仓库'),
    requireField('merchantId', '请选择要货门店'),
    requireField('warehouseId', '请选择要货仓库'),
    requireField('purchaseId', '请选择经手人'),
    requireField('applyVouchers', '请选择要货单'),
  ]

  /** Returns the centre's warehouse, because the products are taken from its batches and locations. */
  override getWarehouse(): LineWarehouse {
    const { form } = this
    return {
      fieldPrefix: 'centre',
      merchantId: form.centreId,
      warehouseId: form.centreWarehouseId,
      locationManage: form.centreLocationManage,
      // a loaded delivery has this setting of the centre's warehouse in `hasBatch`
      hasBatch: form.centreHasBatch ?? form.hasBatch,
      warehouseBatchOutWay: form.centreWarehouseBatchOutWay,
    }
  }

  protected override validateLine(line: GoodsLine) {
    return this.hasZeroQuantity(line) ? '配送数量不能为0!' : super.validateLine(line)
  }

  override readonly totalLabels = ['配送数量', '配送金额'] as const

  control(operation: LineOperation) {
    return new DistributionOrderLinePopup(this, operation)
  }
}

class DistributionOrderLinePopup extends DeliveryLinePopup {
  readonly labelPrefix = '配送'

  override getNumberFields() {
    return [
      ...super.getNumberFields(),
      createQuantityField('要货数量', 'applyCount', { isEditable: false }),
      createQuantityField('验收数量', 'confirmCount', { isEditable: false }),
      this.distributionCentreStockField,
    ]
  }
}
