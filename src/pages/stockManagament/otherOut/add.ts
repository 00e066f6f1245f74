import type { GoodsLine } from '@/common/voucher'
import { type Check, requireField } from '@/documents/editor/checks'
import { Batches } from '@/documents/goods/batches'
import { StockOutEdit } from '../stock-edit'
import { createStockOutHeaderRows } from '../stock-rows'

/** The editor for products that leave a warehouse for a reason that no other document type covers. */
export default class OtherOut extends StockOutEdit {
  override readonly countLabel = '出库数量'
  readonly batches = new Batches(this, {
    stockLimit: { popupError: '出库数量不能大于批次库存数量', saveError: '退出库量不能大于批次库存量' },
  })
  readonly headerRows = createStockOutHeaderRows('出库')

  readonly saveChecks: readonly Check[] = [
    requireField('merchantId', '请选择出库机构'),
    requireField('warehouseId', '请选择出库仓库'),
    requireField('orderTime', '请选择出库日期'),
  ]

  protected override findSaveError(line: GoodsLine) {
    return this.hasZeroQuantity(line) ? `商品[${line.name}],出库数量不能小于0` : super.findSaveError(line)
  }
}
