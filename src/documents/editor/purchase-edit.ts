import type { RequestData } from '@/common/http'
import { toNumber } from '@/common/number-format'
import {
  APPROVE,
  type DocumentAction,
  type GoodsLine,
  type LineOperation,
  SAVE,
  type VoucherSaveBody,
} from '@/common/voucher'
import ConfirmProductsDialog from '@/documents/goods/SupNoEqGoods.vue'
import { openDialog } from '@/platform/dialogs'
import { toastFailure } from '@/platform/overlay'
import { hasPaidOrFreeItems } from '@/rules/amounts'
import { getInitialPrice, getPurchasePriceBasis } from '@/rules/price-basis'
import { type Check, requireField } from './checks'
import { SupplierDocumentEdit } from './supplier-edit'

/** The search parameters that limit a search to products that can be purchased. */
export const purchaseFilters: RequestData = {
  noState: 'DISABLED,STOPSALE,STOPBUY',
  returnStock: true,
  returnSupplier: true,
  hasManageStock: true,
}

/** The header fields that an order needs before the user can go on to the lines (`next`), and before a save (`save`). */
export const orderChecks: { readonly next: readonly Check[]; readonly save: readonly Check[] } = {
  next: [
    requireField('merchantId', '请选择组织机构'),
    requireField('supplierId', '请选择供货商'),
    requireField('warehouseId', '请选择订货仓库'),
    requireField('purchaseId', '请选择经手人'),
  ],
  save: [
    requireField('supplierId', '请选择供应商'),
    requireField('warehouseId', '请选择仓库'),
    requireField('type', '请选择单据类型'),
  ],
}

/** Base class for purchase documents: orders, receipts and returns. A setting can limit them to the supplier's own products. */
export abstract class PurchaseEdit extends SupplierDocumentEdit {
  /** The name of the setting that allows only the supplier's own products. */
  abstract readonly supplierLockSetting: string
  /** The server's number for this kind of document. Sent with the request for all products of a supplier. */
  abstract readonly documentTypeNumber: number
  /** Whether to ask the user before a save if products from earlier orders haven't arrived yet. */
  readonly shouldAskAboutOpenOrders: boolean = true
  /** Whether a scanned or typed code finds only the supplier's own products, even if the settings allow others. */
  readonly isLookupLimitedToSupplier: boolean = false

  override readonly searchForm: RequestData = purchaseFilters

  get isLockedToSupplier(): boolean {
    return Boolean(this.settingForm[this.supplierLockSetting])
  }

  protected override getProductLookupFilters(): RequestData {
    const scope = super.getProductLookupFilters()
    if (this.isLookupLimitedToSupplier) return scope
    const { supplierId } = scope
    return { ...scope, orderSupplierId: supplierId, supplierId: this.isLockedToSupplier ? supplierId : '' }
  }

  override getProductPickerProps(): Record<string, unknown> {
    return { stockValue: 'stockCount', hiddenSupplier: this.isLockedToSupplier }
  }

  getInitialPrices(goods: GoodsLine): Partial<GoodsLine> {
    const price = getInitialPrice(goods, getPurchasePriceBasis(this.settingForm))
    return { price, oldprice: price, salePrice2: goods.salePrice }
  }

  protected override async checkGoods(operation: LineOperation): Promise<boolean> {
    const { item, type } = operation
    const isRejected = this.isLockedToSupplier && type === 'add' && !item.hasSupplierGoods
    if (!isRejected) return super.checkGoods(operation)

    toastFailure(`商品[${item.name}]，不属于当前供应商！`, 3000)
    return false
  }

  /**
   * The actions, save or approve, that the user has already confirmed in `confirmSaveOrApproval`. The user isn't asked about them again.
   */
  private readonly confirmedActions = new Set<DocumentAction>()

  /** Asks about products that the supplier doesn't sell, or that are still due from earlier orders. Returns whether to continue. */
  protected override async confirmSaveOrApproval(
    { details }: VoucherSaveBody,
    action: DocumentAction,
  ): Promise<boolean> {
    if (this.confirmedActions.has(action)) return true
    const linesToConfirm = this.findLinesToConfirm(details, action)
    if (linesToConfirm.length === 0) return true

    const titles = {
      [APPROVE]: '本单存在于供应商不匹配的商品，是否确认审核',
      [SAVE]: '下列商品存在未到货记录，您是否确认继续向此供应商订货',
    }
    const isConfirmed = await openDialog(ConfirmProductsDialog, { title: titles[action], tableData: linesToConfirm })
    if (isConfirmed) this.confirmedActions.add(action)
    return Boolean(isConfirmed)
  }
  /**
   * Returns the products to ask about: before an approval, those that the supplier doesn't sell. Before a save, those that the supplier
   * still has to deliver from earlier orders.
   */
  private findLinesToConfirm(lines: readonly GoodsLine[], action: DocumentAction): GoodsLine[] {
    const { supplierId = '' } = this.form
    // only ask about lines with a quantity: after the user has fetched all products of the supplier, most lines have none
    const enteredLines = lines.filter(hasPaidOrFreeItems)
    if (action === APPROVE) return enteredLines.filter(line => !isSuppliedBy(line, supplierId))
    if (!this.shouldAskAboutOpenOrders) return []

    const hasNotArrived = ({ noArrival }: GoodsLine) => toNumber(noArrival) === 1
    return enteredLines.filter(hasNotArrived)
  }

  protected override get supplierProductFilters(): RequestData {
    return { ...this.searchForm, bigType: '0', showType: 1, source: this.documentTypeNumber }
  }
  protected override createLineForFetchedProduct(goods: GoodsLine): GoodsLine {
    return { ...super.createLineForFetchedProduct(goods), ...this.getInitialPrices(goods), giftCount: 0 }
  }
}

const isSuppliedBy = (line: GoodsLine, supplierId: string): boolean =>
  String(line.supplierIds ?? '')
    .split(',')
    .includes(String(supplierId))
