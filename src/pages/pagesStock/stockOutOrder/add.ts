import { toNumber } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import { Agreement } from '@/documents/editor/agreement'
import type { Check } from '@/documents/editor/document-edit'
import { attachments, batchOut, date, handler, priceSetting, remark, supplier } from '@/documents/editor/header-rows'
import { organisation, warehouse } from '@/documents/editor/place-rows'
import { goodsToBuy, PurchaseEdit } from '@/documents/editor/purchase-edit'
import { Batches } from '@/documents/goods/batches'
import { exactPrice } from '@/rules/amounts'
import { mergeLines, sameStock } from '@/rules/merging'
import { priceBasis, priceByBasis } from '@/rules/price-basis'
import { StockOutOrderLine } from './controlGood'
import { stockIn } from './stockIn'

/** Whether a line comes from the receipt. */
const isReceived = ({ saleCount }: GoodsLine) => toNumber(saleCount) > 0

/** The editor for products that are returned to a supplier, with or without the receipt of their delivery. */
export default class StockOutOrder extends PurchaseEdit {
  override readonly headerTitle = '采购退货单列表'
  override readonly viewLabel = '单据明细'
  override readonly titleList = ['商品信息/数量', '单价', '小计金额'] as const
  override readonly zeroTitle = '退货'
  override readonly batches = new Batches(this, {
    limit: { popup: '退货数量不能大于批次库存数量', save: '退货数量不能大于批次库存量' },
  })
  readonly lockSetting = 'storeoutLockSupplierGoods'
  readonly source = 4
  readonly fetchHint = '请选择供应商和退货仓库后操作'
  override readonly searchForm = { ...goodsToBuy, noState: 'DISABLED,STOPSALE' }
  override readonly sourceFields = ['storeInVoucherId', 'storeInVoucherNo'] as const

  readonly headerRows = [
    stockIn,
    organisation('退货机构', { ask: '切换组织机构后会重新初始化单据，是否确认切换？' }),
    warehouse('退货仓库'),
    batchOut,
    supplier({
      basis: 'storeOutPrice',
      ask: '切换供应商会清空单据明细，是否确认切换？',
      keepsLines: () => !this.locked,
    }),
    date('退货日期', 'orderTime', { must: true }),
    date('退款日期', 'paymentTime', { must: true }),
    priceSetting('退货单价', '退货单价'),
    handler(),
    remark,
    attachments,
  ]

  readonly nextChecks: readonly Check[] = [
    ['supplierId', '请选择供应商'],
    ['warehouseId', '请选择仓库'],
    ['purchaseId', '请选择经手人'],
    ['paymentTime', '请选择结算日期'],
  ]
  readonly saveChecks = []

  /** Ignores promotion prices, because products aren't returned at these. */
  override priced(goods: GoodsLine) {
    const price = priceByBasis(goods, priceBasis(this.settingForm), 'cost', false)
    return { price, oldprice: price, salePrice2: goods.salePrice }
  }

  protected override controlGoodBefore({ item }: LineOperation) {
    return { ...item, sysStockCount: item.stockCount }
  }

  /** Whether the product picker is hidden, because the settings only allow the products of the receipt. Others can still be scanned. */
  override get hidesPicker() {
    return Boolean(this.form.storeInVoucherId) && !this.settingForm.storeOutOrderInGoodsAdd
  }

  override readonly agreement = new Agreement(
    line => Boolean(this.form.storeInVoucherId) && isReceived(line) && { price: exactPrice(line) },
  )

  override mayDelete(line: GoodsLine) {
    return !this.form.storeInVoucherId || !isReceived(line) || Boolean(this.settingForm.storeOutOrderInGoodsDelete)
  }

  /**
   * Merges equal lines if the settings say so. Lines from the receipt stay separate, but lines that were added later are merged into them.
   */
  protected override sentLines() {
    if (!this.settingForm.storeOutOrderMerge) return this.tableData
    return mergeLines(this.tableData, sameStock, isReceived)
  }

  control(operation: LineOperation) {
    return new StockOutOrderLine(this, operation)
  }
}
