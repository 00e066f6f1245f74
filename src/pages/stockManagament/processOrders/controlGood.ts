import { bySuccess, read, reading } from '@/common/http'
import { idKey, sameId } from '@/common/ids'
import { toNumber } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import { pickWarehouse } from '@/documents/editor/place-rows'
import { price, quantity } from '@/documents/goods/line-popup'
import { PricedPopup } from '@/documents/goods/priced-popup'
import { takeWarehouse } from '@/documents/goods/warehouses'
import { withoutPlace } from '@/rules/locations'
import type GoodsProcess from './add'

export class MaterialLine extends PricedPopup<GoodsProcess> {
  readonly title = '设置库存信息'
  override readonly smallUnit = 'totalCount'

  fields() {
    return [
      quantity('扣除数量'),
      quantity('库存数量', 'stockCount', { typed: false }),
      price('库存单价', 'price', { typed: false }),
    ]
  }

  override choices() {
    return [
      ...super.choices(),
      { label: '仓库', text: this.goodMsg.warehouseName ?? '', pick: () => this.pickWarehouse() },
    ]
  }

  override start() {
    this.startPrice(this.goodMsg.stockCost)
    this.goodMsg.locationManage = this.page.placeOf(this.goodMsg).locationManage
  }

  /** Takes the material from another warehouse, at what it costs there. */
  private async pickWarehouse(): Promise<void> {
    const row = await pickWarehouse(this.page.form.merchantId)
    if (!row || sameId(row.id, this.goodMsg.warehouseId)) return
    this.page.places.set(idKey(row.id), takeWarehouse(row))
    const { id: warehouseId, name: warehouseName, no: warehouseNo, locationManage } = row
    const place = { warehouseId, warehouseName, warehouseNo, locationManage, productTime: '' }
    Object.assign(this.goodMsg, withoutPlace(this.goodMsg), place)

    const query = { orgId: this.page.form.merchantId, warehouseId, goodsIdStr: this.goodMsg.goodsId }
    const found = await reading('加载中', () => read<GoodsLine[]>('goods/goods/selectGoods', query, bySuccess))
    // the user may have chosen yet another one meanwhile
    if (!found?.[0] || !sameId(this.goodMsg.warehouseId, warehouseId)) return
    const { stockCount, stockCost } = found[0]
    Object.assign(this.goodMsg, { stockCount, stockCost, price: stockCost, amount: undefined })
  }

  /** A line's stored amount gives the price that it lacks. It says nothing of another quantity, batch or warehouse. */
  protected override recompute() {
    if (toNumber(this.goodMsg.price) > 0) this.goodMsg.amount = undefined
  }
}
