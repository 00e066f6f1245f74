import { createBaseUnitQuantityField } from '@/documents/goods/base-units'
import { createAmountField, createPriceField, createQuantityField } from '@/documents/goods/line-popup'
import { PricedPopup } from '@/documents/goods/priced-popup'

export class WarehouseTransferPopup extends PricedPopup {
  readonly title = '设定调拨信息'
  override readonly hasProductionDate = true

  getNumberFields() {
    return [
      createQuantityField('调拨数量'),
      createBaseUnitQuantityField('小单位数量', 'adjustCount', this.goodMsg),
      createPriceField('调拨单价', 'price', { isEditable: false }),
      createAmountField(),
    ]
  }

  override setInitialValues() {
    this.setInitialPrice(this.goodMsg.stockCost)
  }
}
