import { toNumber } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import { AgreedPrices } from '@/documents/editor/agreement'
import type { Check } from '@/documents/editor/document-edit'
import { attachments, batchOut, date, handlerRow, priceSetting, remark, supplier } from '@/documents/editor/header-rows'
import { organisation, warehouse } from '@/documents/editor/place-rows'
import { PurchaseEdit, purchaseFilters } from '@/documents/editor/purchase-edit'
import { Batches } from '@/documents/goods/batches'
import { getExactPrice } from '@/rules/amounts'
import { getStockKey, mergeLines } from '@/rules/merging'
import { getInitialPrice, getPriceBasis } from '@/rules/price-basis'
import { StockOutOrderPopup } from './controlGood'
import { receiptRow } from './stockIn'

/** Whether a line comes from the chosen receipt (入库单). */
const isFromReceipt = ({ saleCount }: GoodsLine) => toNumber(saleCount) > 0

/** The editor for returning products to a supplier. The user can choose the receipt with which the products arrived. */
export default class StockOutOrder extends PurchaseEdit {
  override readonly headerTitle = '采购退货单列表'
  override readonly viewLabel = '单据明细'
  override readonly titleList = ['商品信息/数量', '单价', '小计金额'] as const
  override readonly quantityWord = '退货'
  override readonly batches = new Batches(this, {
    limit: { popup: '退货数量不能大于批次库存数量', save: '退货数量不能大于批次库存量' },
  })
  readonly lockSetting = 'storeoutLockSupplierGoods'
  readonly source = 4
  readonly missingFieldsMessage = '请选择供应商和退货仓库后操作'
  override readonly searchForm = { ...purchaseFilters, noState: 'DISABLED,STOPSALE' }
  override readonly sourceFields = ['storeInVoucherId', 'storeInVoucherNo'] as const

  readonly headerRows = [
    receiptRow,
    organisation('退货机构', { ask: '切换组织机构后会重新初始化单据，是否确认切换？' }),
    warehouse('退货仓库'),
    batchOut,
    supplier({
      priceField: 'storeOutPrice',
      ask: '切换供应商会清空单据明细，是否确认切换？',
      shouldKeepLines: () => !this.isLockedToSupplier,
    }),
    date('退货日期', 'orderTime', { must: true }),
    date('退款日期', 'paymentTime', { must: true }),
    priceSetting('退货单价', '退货单价'),
    handlerRow(),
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
  override getStartingPrices(goods: GoodsLine) {
    const price = getInitialPrice(goods, getPriceBasis(this.settingForm), 'cost', false)
    return { price, oldprice: price, salePrice2: goods.salePrice }
  }

  protected override controlGoodBefore({ item }: LineOperation) {
    return { ...item, sysStockCount: item.stockCount }
  }

  /** Whether the product picker is hidden: if a receipt was chosen, the settings can forbid the picker. Products can still be scanned. */
  override get isPickerHidden() {
    return Boolean(this.form.storeInVoucherId) && !this.settingForm.storeOutOrderInGoodsAdd
  }

  override readonly agreement = new AgreedPrices(
    line => Boolean(this.form.storeInVoucherId) && isFromReceipt(line) && { price: getExactPrice(line) },
  )

  override canDeleteLine(line: GoodsLine) {
    return !this.form.storeInVoucherId || !isFromReceipt(line) || Boolean(this.settingForm.storeOutOrderInGoodsDelete)
  }

  /**
   * Merges equal lines if the settings say so. Lines from the receipt stay separate, but lines that were added later are merged into them.
   */
  protected override getLinesToSend() {
    if (!this.settingForm.storeOutOrderMerge) return this.tableData
    return mergeLines(this.tableData, getStockKey, isFromReceipt)
  }

  control(operation: LineOperation) {
    return new StockOutOrderPopup(this, operation)
  }
}
