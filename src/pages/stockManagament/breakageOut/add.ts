import { type Check, requireField } from '@/documents/editor/checks'
import { offerToUpdateDefaultPrices } from '@/documents/editor/price-question'
import { Batches } from '@/documents/goods/batches'
import { StockOutEdit } from '../stock-edit'
import { createStockOutHeaderRows } from '../stock-rows'

/** The editor for damaged and spoilt products, which are removed from the stock. */
export default class DamagedStock extends StockOutEdit {
  override readonly countLabel = '报损数量'
  override readonly quantityWord = '报损'
  readonly batches = new Batches(this, {
    stockLimit: {
      popupError: '报损数量不能大于批次库存数量',
      saveError: '报损货量不能大于批次库存量',
      isOnlyForPerishable: true,
    },
  })
  readonly headerRows = createStockOutHeaderRows('报损')

  readonly saveChecks: readonly Check[] = [
    requireField('warehouseId', '请选择仓库'),
    requireField('orderTime', '请选择日期'),
  ]

  protected override onServerTaskSuccess() {
    void offerToUpdateDefaultPrices(this)
  }
}
