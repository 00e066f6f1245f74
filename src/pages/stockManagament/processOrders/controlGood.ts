import type { GoodsLine } from '@/common/voucher'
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
    if (hasBatch === undefined) void this.fill(readWarehouse({ merchantId, warehouseId, warehouseName }))
  }

  /** Takes the material from another warehouse, at what it costs there. */
  private async pickWarehouse(): Promise<void> {
    const row = await pickWarehouse(this.page)
    if (!row) return
    Object.assign(this.goodMsg, withoutPlace(this.goodMsg), takeWarehouse(row), { warehouseNo: row.no })
    const query = { orgId: this.page.form.merchantId, warehouseId: row.id, goodsIdStr: this.goodMsg.goodsId }
    const stock = read<GoodsLine[]>('goods/goods/selectGoods', query)
    await this.fill(
      stock.then(([found] = []) => found && { stockCount: found.stockCount, price: found.stockCost, amount: '' }),
    )
  }

  /** Adds what the server knows of the line's warehouse, unless the user has chosen another one meanwhile. */
  private async fill(answer: Promise<GoodsLine | undefined>): Promise<void> {
    const { warehouseId } = this.goodMsg
    const found = await masked('加载中', () => answer)
    if (warehouseId === this.goodMsg.warehouseId) Object.assign(this.goodMsg, found)
  }

  /** A stored amount has its say over the price until there is a new price. */
  protected override recompute(changed: LineField) {
    if (changed === 'price') this.goodMsg.amount = ''
  }
}
