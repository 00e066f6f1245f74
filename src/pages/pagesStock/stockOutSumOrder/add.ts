import { isIdSet } from '@/common/ids'
import type { GoodsLine } from '@/common/voucher'
import { type Check, requireField } from '@/documents/editor/checks'
import { BY_SUPPLIER, findDeliveryMode } from '@/rules/delivery-mode'
import { CollectEdit, createCommonHeaderRows } from '../collect-edit'

/** The editor in which an organisation lists the products that it wants to return from one of its warehouses. */
export default class StockOutSumOrder extends CollectEdit {
  readonly settingPrefix = 'refundCollect'
  override readonly quantityWord = '退货'
  override readonly titleList = ['商品信息/数量', '单价', '小计金额'] as const

  readonly headerRows = createCommonHeaderRows('never')
  readonly headerChecks: readonly Check[] = [
    requireField('merchantId', '请选择采集机构'),
    requireField('title', '请输入单据摘要'),
    requireField('warehouseId', '请选择仓库'),
    requireField('purchaseId', '请选择经手人'),
  ]
  readonly saveChecks: readonly Check[] = [requireField('warehouseId', '请选择采集仓库')]
  protected override readonly noLinesMessage = '单据明细不能为空'

  override readonly searchForm = { noState: 'DISABLED', hasManageStock: true, returnStock: true, returnCentre: true }
  override get isProductPickerHidden() {
    return Boolean(this.settingForm.purchaseStoreInGoodsAdd && this.form.orderNo)
  }

  protected override validateLine(line: GoodsLine) {
    const isForSupplier = findDeliveryMode(line.goodsDeliveryMode)?.value === BY_SUPPLIER
    const isMissingSupplier = isForSupplier && !isIdSet(line.supplierId)
    return isMissingSupplier ? '当前商品未选择供应商' : undefined
  }

  override readonly totalLabels = ['数量合计', '金额合计'] as const
}
