import type { GoodsLine, Place } from '@/common/voucher'
import { ControlGoodMixin, type LineField, price, quantity } from '@/mixins/control-good'
import { pickWarehouse, takeWarehouse } from '@/mixins/header-rows'
import { read, readWarehouse } from '@/mixins/source-documents'
import { masked } from '@/platform/overlay'
import { withoutPlace } from '@/rules/locations'

export class MaterialLine extends ControlGoodMixin {
  readonly title = '设置库存信息'
  override readonly overBatch = '扣除数量不能大于批次库存数量'
  override readonly batchPrice = true
  override readonly smallUnit = 'totalCount'

  fields() {
    return [quantity('count', '扣除数量'), quantity('stockCount', '库存数量', false), price(false, 'price', '库存单价')]
  }

  override choices() {
    return [{ label: '仓库', text: this.goodMsg.warehouseName ?? '', pick: () => this.pickWarehouse() }]
  }

  override start() {
    const { stockCost, warehouseId, warehouseName, hasBatch } = this.goodMsg
    const { merchantId } = this.page.form
    this.startPrice(stockCost)
    if (!warehouseId) void this.takeFrom(this.page.placeOf())
    else if (hasBatch === undefined) void this.fill(readWarehouse({ merchantId, warehouseId, warehouseName }))
  }

  private async pickWarehouse(): Promise<void> {
    const row = await pickWarehouse(this.page)
    if (row) await this.takeFrom({ ...takeWarehouse(row), warehouseNo: row.no })
  }

  /** Takes the material from another warehouse, at what it costs there. */
  private async takeFrom({
    warehouseId,
    warehouseName,
    warehouseNo,
    locationManage,
    hasBatch,
    warehouseBatchOutWay,
  }: Place) {
    const place = { warehouseId, warehouseName, warehouseNo, locationManage, hasBatch, warehouseBatchOutWay }
    Object.assign(this.goodMsg, withoutPlace(this.goodMsg), place)
    const query = { orgId: this.page.form.merchantId, warehouseId, goodsIdStr: this.goodMsg.goodsId }
    await this.fill(
      read<GoodsLine[]>('goods/goods/selectGoods', query).then(rows => {
        const [found] = rows ?? []
        return found && { stockCount: found.stockCount, price: found.stockCost, amount: '' }
      }),
    )
  }

  /** Adds what the server knows of the line's warehouse, unless the user has chosen another one meanwhile. */
  private async fill(answer: Promise<GoodsLine | undefined>): Promise<void> {
    const { warehouseId } = this.goodMsg
    const found = await masked('加载中', () => answer)
    if (warehouseId === this.goodMsg.warehouseId) Object.assign(this.goodMsg, found)
  }

  /** A stored amount keeps its say over the price until the price itself is another one. */
  protected override recompute(changed: LineField) {
    if (changed === 'price') this.goodMsg.amount = ''
  }
}
