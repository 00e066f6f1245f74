import type { GoodsLine, LineOperation, LineWarehouse } from '@/common/voucher'
import type { Check } from '@/documents/editor/document-edit'
import { disableOnceNumbered } from '@/documents/editor/header-rows'
import { warehouse } from '@/documents/editor/place-rows'
import { Batches } from '@/documents/goods/batches'
import { quantity } from '@/documents/goods/line-popup'
import { pickingRow } from '@/pages/delivery/picking-progress'
import { createPartyRows, DeliveryEdit, DeliveryLinePopup, deliveryInfoRows, requestRow } from '../delivery-edit'

const requestKind = {
  label: '要货单',
  voucherType: 'SL_REQUIRE_APPLY',
  word: '要货',
  rows: [pickingRow],
  brings: ['goodsManage', 'hasOpenLocation'] as const,
  line: ({ count }: GoodsLine) => ({ applyCount: count }),
}

/** Editor for deliveries from a distribution centre to one of its stores. */
export default class DistributionOrder extends DeliveryEdit {
  readonly requests = requestKind
  override readonly batches = new Batches(this, {
    choice: 'centreBatchOut',
    ways: ['centreBatchOutWay', 'centreWarehouseBatchOutWay'],
    limit: { popup: '配送数量不能大于批次库存', save: '退货量不能大于批次库存量' },
  })

  readonly headerRows = [
    ...disableOnceNumbered(
      createPartyRows(
        '要货',
        requestRow(requestKind),
        warehouse('要货仓库', {
          fields: ['warehouseId', 'warehouseName'],
          clearsLines: 'another',
          ask: '切换要货仓库后会重新初始化单据，是否确认切换？',
        }),
      ),
    ),
    ...deliveryInfoRows,
  ]

  readonly nextChecks: readonly Check[] = [
    ['centreId', '请选择配送中心'],
    ['centreWarehouseId', '请选择配送仓库'],
    ['merchantId', '请选择要货门店'],
    ['warehouseId', '请选择要货仓库'],
    ['purchaseId', '请选择经手人'],
    ['applyVouchers', '请选择要货单'],
  ]

  /** Returns the centre's warehouse, because the products are taken from its batches and locations. */
  override placeOf(): LineWarehouse {
    const { form } = this
    return {
      side: 'centre',
      merchantId: form.centreId,
      warehouseId: form.centreWarehouseId,
      locationManage: form.centreLocationManage,
      hasBatch: form.centreHasBatch ?? form.hasBatch,
      warehouseBatchOutWay: form.centreWarehouseBatchOutWay,
    }
  }

  protected override validateLine(line: GoodsLine) {
    return this.hasZeroQuantity(line) ? '配送数量不能为0!' : super.validateLine(line)
  }

  override readonly totalLabels = ['配送数量', '配送金额'] as const

  control(operation: LineOperation) {
    return new DistributionLine(this, operation)
  }
}

class DistributionLine extends DeliveryLinePopup {
  readonly word = '配送'

  override getNumberFields() {
    return [
      ...super.getNumberFields(),
      quantity('要货数量', 'applyCount', { typed: false }),
      quantity('验收数量', 'confirmCount', { typed: false }),
      this.centreStock,
    ]
  }
}
