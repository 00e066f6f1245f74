import { money, priceAccuracy } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import { handler, handlerFields, priceSetting, type SupplierTerms, supplier } from '@/documents/editor/header-rows'
import { organisation, warehouse, warehouseFields } from '@/documents/editor/place-rows'
import { orderChecks, PurchaseEdit } from '@/documents/editor/purchase-edit'
import { PurchaseLine } from '@/documents/editor/purchase-line'
import type { Happening } from '@/documents/editor/voucher-protocol'
import { amount, price, quantity } from '@/documents/goods/line-popup'
import { inStock } from '@/documents/goods/small-units'
import { mergeLines } from '@/rules/merging'

/** The editor of an order to a supplier, whether it is received once or again and again. */
export abstract class PurchaseOrder extends PurchaseEdit {
  override readonly titleList = ['商品信息/数量', '单价', '金额小计'] as const
  override readonly nextLabel = '下一步： 录入单据明细'
  override readonly zeroTitle = '订货'
  readonly lockSetting = 'purchaseLockSupplierGoods'
  readonly source = 5
  readonly fetchHint = '请选择供应商和订货仓库后操作'
  /** The lines' field for their quantity in small units, where they have one. */
  abstract readonly smallUnit: 'totalCount' | undefined

  readonly nextChecks = orderChecks.next
  readonly saveChecks = orderChecks.save

  /** An order that could not be approved is saved once more before the next try. */
  override happened(happening: Happening): void {
    super.happened(happening === 'auditFailed' ? 'flawed' : happening)
  }

  override readonly hasLocations = false

  /** Lines of one goods at the same price, to the cent at least, go out as one, where the settings want it. */
  protected override sentLines(): readonly GoodsLine[] {
    if (!this.settingForm.purchaseOrderMerge) return this.tableData
    const decimals = Math.max(priceAccuracy(), 2)
    const key = ({ goodsItemId, price }: GoodsLine) => `${goodsItemId}-${money(price, decimals)}`
    return mergeLines(this.tableData, key)
  }

  override readonly totalLabels = ['数量合计', '金额合计'] as const

  control(operation: LineOperation) {
    return new PurchaseOrderLine(this, operation)
  }
}

const supplierFields = ['supplierId', 'supplierName', 'supplierNo'] as const

/** Who orders, where to, from whom, and at what price. */
export const orderedFrom = (terms?: SupplierTerms) => [
  organisation('订货机构', { clears: [...warehouseFields, ...handlerFields, ...supplierFields] }),
  warehouse('订货仓库', { clearsLines: 'never', marked: false, tellsStock: true }),
  supplier(terms),
  handler(),
  priceSetting('订货单价'),
]

class PurchaseOrderLine extends PurchaseLine<PurchaseOrder> {
  readonly title = '设定订货商品'
  override readonly smallUnit = this.page.smallUnit
  override readonly emptyIsNone = false

  fields() {
    const { purchaseOrderUpdatePrice, purchaseOrderUpdateAmount } = this.page.settingForm
    return [
      inStock('库存数量', 'stockCount', this.goodMsg),
      quantity('订货数量'),
      price('订货单价', 'price', { typed: Boolean(purchaseOrderUpdatePrice) }),
      amount('金额小计', 'amount', { typed: Boolean(purchaseOrderUpdateAmount) }),
    ]
  }
}
