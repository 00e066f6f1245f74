import { getPriceDecimals, money } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import { handlerFields, handlerRow, priceSetting, type SupplierTerms, supplier } from '@/documents/editor/header-rows'
import { organisation, warehouse, warehouseFields } from '@/documents/editor/place-rows'
import { orderChecks, PurchaseEdit } from '@/documents/editor/purchase-edit'
import { PurchaseLinePopup } from '@/documents/editor/purchase-line'
import type { EditorEvent } from '@/documents/editor/voucher-protocol'
import { amount, price, quantity } from '@/documents/goods/line-popup'
import { createStockField } from '@/documents/goods/small-units'
import { mergeLines } from '@/rules/merging'

/** Base class of the editors for orders to a supplier: one-time orders and standing orders. */
export abstract class PurchaseOrder extends PurchaseEdit {
  override readonly titleList = ['商品信息/数量', '单价', '金额小计'] as const
  override readonly nextLabel = '下一步： 录入单据明细'
  override readonly quantityWord = '订货'
  readonly lockSetting = 'purchaseLockSupplierGoods'
  readonly source = 5
  readonly missingFieldsMessage = '请选择供应商和订货仓库后操作'
  /** The line field for the quantity in small units, such as bottles instead of boxes. Undefined if the lines have none. */
  abstract readonly smallUnit: 'totalCount' | undefined

  readonly nextChecks = orderChecks.next
  readonly saveChecks = orderChecks.save

  /** After a failed approval, the document must be saved again before the next attempt. */
  override updateState(event: EditorEvent): void {
    super.updateState(event === 'auditFailed' ? 'flawed' : event)
  }

  override readonly hasLocations = false

  /**
   * Merges lines with the same product and price, if the settings say so. Prices are compared with the decimals that the user sees, but
   * with at least two.
   */
  protected override getLinesToSend(): readonly GoodsLine[] {
    if (!this.settingForm.purchaseOrderMerge) return this.tableData
    const decimals = Math.max(getPriceDecimals(), 2)
    const getKey = ({ goodsItemId, price }: GoodsLine) => `${goodsItemId}-${money(price, decimals)}`
    return mergeLines(this.tableData, getKey)
  }

  override readonly totalLabels = ['数量合计', '金额合计'] as const

  control(operation: LineOperation) {
    return new PurchaseOrderPopup(this, operation)
  }
}

const supplierFields = ['supplierId', 'supplierName', 'supplierNo'] as const

/** Returns the header rows that one-time orders and standing orders have in common. */
export const createOrderRows = (terms?: SupplierTerms) => [
  organisation('订货机构', { dependentFields: [...warehouseFields, ...handlerFields, ...supplierFields] }),
  warehouse('订货仓库', { clearsLines: 'never', showsLocationKind: false, shouldResetStock: true }),
  supplier(terms),
  handlerRow(),
  priceSetting('订货单价'),
]

class PurchaseOrderPopup extends PurchaseLinePopup<PurchaseOrder> {
  readonly title = '设定订货商品'
  override readonly smallUnit = this.page.smallUnit
  override readonly canClearToZero = false

  getNumberFields() {
    const { purchaseOrderUpdatePrice, purchaseOrderUpdateAmount } = this.page.settingForm
    return [
      createStockField('库存数量', 'stockCount', this.goodMsg),
      quantity('订货数量'),
      price('订货单价', 'price', { typed: Boolean(purchaseOrderUpdatePrice) }),
      amount('金额小计', 'amount', { typed: Boolean(purchaseOrderUpdateAmount) }),
    ]
  }
}
