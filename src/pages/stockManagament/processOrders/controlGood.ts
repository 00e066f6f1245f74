import { judgeBySuccessField, loadContentOrShowError, loadWithSpinner } from '@/common/http'
import { idToString, isSameId } from '@/common/ids'
import type { GoodsLine } from '@/common/voucher'
import { chooseWarehouse } from '@/documents/editor/organisation-rows'
import { createStockField } from '@/documents/goods/base-units'
import { createPriceField, createQuantityField } from '@/documents/goods/line-popup'
import { PricedPopup } from '@/documents/goods/priced-popup'
import { toWarehouseFields } from '@/documents/goods/warehouses'
import { toastFailure } from '@/platform/overlay'
import { removeLocationAndBatch } from '@/rules/locations'
import type { WarehouseRow } from '@/select-model'
import type ProductProcessing from './add'

export class MaterialPopup extends PricedPopup<ProductProcessing> {
  readonly title = '设置库存信息'
  override readonly baseUnitField = 'totalCount'

  getNumberFields() {
    return [
      createQuantityField('扣除数量'),
      createStockField('库存数量', 'stockCount', this.goodMsg),
      createPriceField('库存单价', 'price', { isEditable: false }),
    ]
  }

  override getLineTexts() {
    return [
      ...super.getLineTexts(),
      { label: '仓库', text: this.goodMsg.warehouseName ?? '', openPicker: () => this.chooseMaterialWarehouse() },
    ]
  }

  override setInitialValues() {
    this.setInitialPrice(this.goodMsg.stockCost)
    this.goodMsg.locationManage = this.page.getWarehouse(this.goodMsg).locationManage
  }

  /** The id of the warehouse that the user chose last, even if its stock is still loading or couldn't be loaded. */
  private lastChosenWarehouseId: unknown

  /** Lets the user choose the warehouse of the material. The line only changes once the stock and cost in that warehouse are loaded. */
  private async chooseMaterialWarehouse(): Promise<void> {
    const warehouse = await chooseWarehouse(this.page.form.merchantId)
    if (!warehouse) return

    this.lastChosenWarehouseId = warehouse.id
    if (isSameId(warehouse.id, this.goodMsg.warehouseId)) return

    const products = await loadWithSpinner('加载中', () => this.loadProductInWarehouse(warehouse.id))
    // if responses arrive late, only the last choice counts
    const hasChosenAnother = !isSameId(this.lastChosenWarehouseId, warehouse.id)
    if (!products || hasChosenAnother) return

    const [productInWarehouse] = products
    if (productInWarehouse) this.setMaterialWarehouse(warehouse, productInWarehouse)
    else toastFailure('查询失败')
  }
  /** Loads the material with its stock and cost in this warehouse. The server returns a list with one product. */
  private loadProductInWarehouse(warehouseId: WarehouseRow['id']): Promise<GoodsLine[] | undefined> {
    const query = { orgId: this.page.form.merchantId, warehouseId, goodsIdStr: this.goodMsg.goodsId }
    return loadContentOrShowError('goods/goods/selectGoods', query, { successRule: judgeBySuccessField })
  }

  private setMaterialWarehouse(warehouse: WarehouseRow, productInWarehouse: GoodsLine): void {
    const { stockCount, stockCost } = productInWarehouse
    this.page.materialWarehouses.set(idToString(warehouse.id), toWarehouseFields(warehouse))
    Object.assign(this.goodMsg, {
      ...removeLocationAndBatch(this.goodMsg),
      warehouseId: warehouse.id,
      warehouseName: warehouse.name,
      warehouseNo: warehouse.no,
      locationManage: warehouse.locationManage,
      productTime: '',
      stockCount,
      stockCost,
      price: stockCost,
      // the amount for the new price is calculated when the user confirms the line
      amount: undefined,
    })
  }
}
