import { getPriceDecimals, money } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import {
  createEmployeeRow,
  createPriceSettingRow,
  createSupplierRow,
  employeeFields,
  type SupplierTerms,
} from '@/documents/editor/header-rows'
import { createOrganisationRow, createWarehouseRow, warehouseFields } from '@/documents/editor/organisation-rows'
import { orderChecks, PurchaseEdit } from '@/documents/editor/purchase-edit'
import { PurchaseLinePopup } from '@/documents/editor/purchase-line'
import type { EditorEvent } from '@/documents/editor/voucher-protocol'
import { createStockField } from '@/documents/goods/base-units'
import { createAmountField, createPriceField, createQuantityField } from '@/documents/goods/line-popup'
import { mergeLines } from '@/rules/merging'

/** Base class of the editors for orders to a supplier: one-time orders and standing orders. */
export abstract class PurchaseOrder extends PurchaseEdit {
  override readonly titleList = ['商品信息/数量', '单价', '金额小计'] as const
  override readonly linesButtonLabel = '下一步： 录入单据明细'
  override readonly quantityWord = '订货'
  readonly supplierLockSetting = 'purchaseLockSupplierGoods'
  readonly documentTypeNumber = 5
  readonly missingFieldsMessage = '请选择供应商和订货仓库后操作'
  /** The line field for the quantity in base units, such as bottles instead of boxes. Undefined if the lines have none. */
  abstract readonly baseUnitField: 'totalCount' | undefined

  readonly headerChecks = orderChecks.next
  readonly saveChecks = orderChecks.save

  /** After a failed approval, the document must be saved again before the next attempt. */
  override updateEditorState(event: EditorEvent): void {
    super.updateEditorState(event === 'auditFailed' ? 'savedWithErrors' : event)
  }

  override readonly hasLocations = false

  /** Merges lines with the same product and price, if the settings say so. */
  protected override getLinesToSend(): readonly GoodsLine[] {
    if (!this.settingForm.purchaseOrderMerge) return this.tableData
    // compare prices as the user sees them, but with at least two decimals
    const decimals = Math.max(getPriceDecimals(), 2)
    const getProductAndPriceKey = ({ goodsItemId, price }: GoodsLine) => `${goodsItemId}-${money(price, decimals)}`
    return mergeLines(this.tableData, getProductAndPriceKey)
  }

  override readonly totalLabels = ['数量合计', '金额合计'] as const

  control(operation: LineOperation) {
    return new PurchaseOrderPopup(this, operation)
  }
}

const supplierFields = ['supplierId', 'supplierName', 'supplierNo'] as const

/** Returns the header rows that one-time orders and standing orders have in common. */
export const createOrderHeaderRows = (terms?: SupplierTerms) => [
  createOrganisationRow('订货机构', { fieldsToClear: [...warehouseFields, ...employeeFields, ...supplierFields] }),
  createWarehouseRow('订货仓库', { whenToDeleteLines: 'never', shouldShowLocationKind: false, shouldResetStock: true }),
  createSupplierRow(terms),
  createEmployeeRow(),
  createPriceSettingRow('订货单价'),
]

class PurchaseOrderPopup extends PurchaseLinePopup<PurchaseOrder> {
  readonly title = '设定订货商品'
  override readonly baseUnitField = this.page.baseUnitField
  override readonly canClearToZero = false

  getNumberFields() {
    const { purchaseOrderUpdatePrice, purchaseOrderUpdateAmount } = this.page.settingForm
    return [
      createStockField('库存数量', 'stockCount', this.goodMsg),
      createQuantityField('订货数量'),
      createPriceField('订货单价', 'price', { isEditable: Boolean(purchaseOrderUpdatePrice) }),
      createAmountField('金额小计', 'amount', { isEditable: Boolean(purchaseOrderUpdateAmount) }),
    ]
  }
}
