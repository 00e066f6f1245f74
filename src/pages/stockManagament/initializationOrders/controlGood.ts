import { toNumber } from '@/common/number-format'
import { createAmountField, createPriceField, createQuantityField } from '@/documents/goods/line-popup'
import { StockInPopup } from '../stock-line'

export class OpeningStockPopup extends StockInPopup {
  override readonly title = '设置库存信息'
  override readonly baseUnitField = 'totalCount'

  override getNumberFields() {
    return [
      createQuantityField('期初库存'),
      createQuantityField('小单位数量', 'totalCount'),
      createPriceField('成本价'),
      createAmountField('金额小计', 'amount', { isEditable: true }),
    ]
  }

  protected override checkAndCorrectLineValues() {
    return this.isProductionDateRequired && toNumber(this.goodMsg.count) <= 0 ? '期初库存不能小于等于0' : undefined
  }
}
