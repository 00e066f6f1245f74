import type { Check } from '@/documents/editor/document-edit'
import { batchOut, handler, remark, text } from '@/documents/editor/header-rows'
import { organisation, warehouse } from '@/documents/editor/place-rows'
import { Batches } from '@/documents/goods/batches'
import { customer, plan, salesman, WholesaleEdit } from '../wholesale-edit'

/** Goods that a wholesale customer buys. */
export default class WholesaleSale extends WholesaleEdit {
  override readonly zeroTitle = '批发'
  override readonly batches = new Batches(this, {
    limit: { popup: '批发数量不能大于批次库存数量', save: '批发数量不能大于批次库存量' },
    keepsPrice: true,
  })

  readonly headerRows = [
    organisation('批发机构'),
    warehouse('出货仓库'),
    batchOut,
    customer,
    handler(),
    plan,
    salesman,
    text('送货人', 'sender'),
    remark,
  ]

  readonly saveChecks: readonly Check[] = [
    ['merchantId', '请选择批发机构'],
    ['warehouseId', '请选择仓库'],
  ]
  readonly nextChecks: readonly Check[] = [
    ['merchantId', '请选择批发机构'],
    ['customerId', '请选择大客户'],
    ['warehouseId', '请选择仓库'],
    ['purchaseId', '请选择经手人'],
  ]

  protected override extras() {
    return { ...super.extras(), type: 'SALE' }
  }
}
