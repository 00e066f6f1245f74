import { toNumber } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import { AgreedPrices } from '@/documents/editor/agreement'
import { type Check, requireField } from '@/documents/editor/checks'
import {
  attachmentsRow,
  batchSelectionMethodRow,
  createDateHeaderRow,
  createEmployeeRow,
  createPriceSettingRow,
  createSupplierRow,
  remarkRow,
} from '@/documents/editor/header-rows'
import { createOrganisationRow, createWarehouseRow } from '@/documents/editor/organisation-rows'
import { PurchaseEdit, purchaseFilters } from '@/documents/editor/purchase-edit'
import { Batches } from '@/documents/goods/batches'
import { getExactPrice } from '@/rules/amounts'
import { getMergeKey, mergeLines } from '@/rules/merging'
import { getInitialPrice, getPurchasePriceBasis } from '@/rules/price-basis'
import { StockOutOrderPopup } from './controlGood'
import { receiptRow } from './stockIn'

/** Whether a line comes from a goods receipt (入库单). */
const isFromReceipt = ({ saleCount }: GoodsLine) => toNumber(saleCount) > 0

/** The editor for returning products to a supplier. The user can choose the goods receipt that recorded their arrival. */
export default class StockOutOrder extends PurchaseEdit {
  override readonly headerTitle = '采购退货单列表'
  override readonly readOnlyLinesButtonLabel = '单据明细'
  override readonly titleList = ['商品信息/数量', '单价', '小计金额'] as const
  override readonly quantityWord = '退货'
  override readonly batches = new Batches(this, {
    stockLimit: { popupError: '退货数量不能大于批次库存数量', saveError: '退货数量不能大于批次库存量' },
  })
  readonly supplierLockSetting = 'storeoutLockSupplierGoods'
  readonly documentTypeNumber = 4
  readonly missingFieldsMessage = '请选择供应商和退货仓库后操作'
  override readonly searchForm = { ...purchaseFilters, noState: 'DISABLED,STOPSALE' }
  override readonly sourceFields = ['storeInVoucherId', 'storeInVoucherNo'] as const

  readonly headerRows = [
    receiptRow,
    createOrganisationRow('退货机构', { question: '切换组织机构后会重新初始化单据，是否确认切换？' }),
    createWarehouseRow('退货仓库'),
    batchSelectionMethodRow,
    createSupplierRow({
      priceSettingField: 'storeOutPrice',
      question: '切换供应商会清空单据明细，是否确认切换？',
      getEffectOnLines: () => (this.isLockedToSupplier ? 'delete' : 'unlink'),
    }),
    createDateHeaderRow('退货日期', 'orderTime', { must: true }),
    createDateHeaderRow('退款日期', 'paymentTime', { must: true }),
    createPriceSettingRow('退货单价', '退货单价'),
    createEmployeeRow(),
    remarkRow,
    attachmentsRow,
  ]

  readonly headerChecks: readonly Check[] = [
    requireField('supplierId', '请选择供应商'),
    requireField('warehouseId', '请选择仓库'),
    requireField('purchaseId', '请选择经手人'),
    requireField('paymentTime', '请选择结算日期'),
  ]
  readonly saveChecks = []

  /** Ignores promotional prices, because they don't apply to returns. */
  override getInitialPrices(goods: GoodsLine) {
    const price = getInitialPrice(goods, getPurchasePriceBasis(this.settingForm), { ignoresPromotions: true })
    return { price, oldprice: price, salePrice2: goods.salePrice }
  }

  protected override controlGoodBefore({ item }: LineOperation) {
    return { ...item, sysStockCount: item.stockCount }
  }

  /** Whether the product picker is hidden: if a receipt was chosen, the settings can forbid the picker. Products can still be scanned. */
  override get isProductPickerHidden() {
    return Boolean(this.form.storeInVoucherId) && !this.settingForm.storeOutOrderInGoodsAdd
  }

  /** Whether a line comes from the receipt that is currently chosen in the header. */
  private isFromChosenReceipt(line: GoodsLine): boolean {
    return Boolean(this.form.storeInVoucherId) && isFromReceipt(line)
  }
  override readonly agreedPrices = new AgreedPrices(
    line => this.isFromChosenReceipt(line) && { price: getExactPrice(line) },
  )
  override canDeleteLine(line: GoodsLine) {
    return !this.isFromChosenReceipt(line) || Boolean(this.settingForm.storeOutOrderInGoodsDelete)
  }

  /**
   * Merges equal lines if the settings say so. Lines from the goods receipt aren't merged with each other, but lines that were added later
   * are merged into them.
   */
  protected override getLinesToSend() {
    if (!this.settingForm.storeOutOrderMerge) return this.tableData
    return mergeLines(this.tableData, getMergeKey, isFromReceipt)
  }

  control(operation: LineOperation) {
    return new StockOutOrderPopup(this, operation)
  }
}
