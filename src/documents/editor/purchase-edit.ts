import type { Parameters } from '@/common/http'
import { toNumber } from '@/common/number-format'
import type { Action, GoodsLine, LineOperation, VoucherSaveBody } from '@/common/voucher'
import SupNoEqGoods from '@/documents/goods/SupNoEqGoods.vue'
import { open } from '@/platform/dialogs'
import { toastFailure } from '@/platform/overlay'
import { hasQuantity } from '@/rules/amounts'
import { priceBasis, priceByBasis } from '@/rules/price-basis'
import type { Check } from './document-edit'
import { SupplierDocumentEdit } from './supplier-edit'

/** The goods that can be bought. */
export const goodsToBuy: Parameters = {
  noState: 'DISABLED,STOPSALE,STOPBUY',
  returnStock: true,
  returnSupplier: true,
  hasManageStock: true,
}

/** What an order needs before its goods are entered, and before it is saved. */
export const orderChecks: { readonly next: readonly Check[]; readonly save: readonly Check[] } = {
  next: [
    ['merchantId', '请选择组织机构'],
    ['supplierId', '请选择供货商'],
    ['warehouseId', '请选择订货仓库'],
    ['purchaseId', '请选择经手人'],
  ],
  save: [
    ['supplierId', '请选择供应商'],
    ['warehouseId', '请选择仓库'],
    ['type', '请选择单据类型'],
  ],
}

/** The editor of a purchase: an order, a receipt, a return. The settings may lock it to the supplier's own goods. */
export abstract class PurchaseEdit extends SupplierDocumentEdit {
  /** The setting that allows only the supplier's own goods. */
  abstract readonly lockSetting: string
  /** What the fetch of all the supplier's goods names itself by. */
  abstract readonly source: number
  /** Goods with an open order are asked about before a save. */
  readonly asksNoArrival: boolean = true
  /** A code finds only the supplier's own goods, also where the settings allow others. */
  readonly findsOwnOnly: boolean = false

  override readonly searchForm: Parameters = goodsToBuy

  get locked(): boolean {
    return Boolean(this.settingForm[this.lockSetting])
  }

  protected override lookupScope(): Parameters {
    const scope = super.lookupScope()
    if (this.findsOwnOnly) return scope
    const { supplierId } = scope
    return { ...scope, orderSupplierId: supplierId, supplierId: this.locked ? supplierId : '' }
  }

  override pickerOptions(): Record<string, unknown> {
    return { stockValue: 'stockCount', hiddenSupplier: this.locked }
  }

  priced(goods: GoodsLine): Partial<GoodsLine> {
    const price = priceByBasis(goods, priceBasis(this.settingForm))
    return { price, oldprice: price, salePrice2: goods.salePrice }
  }

  protected override async checkGoods(operation: LineOperation): Promise<boolean> {
    const { item, type } = operation
    if (!this.locked || type !== 'add' || item.hasSupplierGoods) return super.checkGoods(operation)
    toastFailure(`商品[${item.name}]，不属于当前供应商！`, 3000)
    return false
  }

  /** Once the user has gone on in spite of such goods, this editor doesn't ask the same again. */
  private readonly agreed = new Set<Action>()

  protected override async confirmSave({ details }: VoucherSaveBody, action: Action): Promise<boolean> {
    if (this.agreed.has(action)) return true
    const { supplierId = '' } = this.form
    // of all that a supplier has, it is about what the user has entered
    const entered = details.filter(hasQuantity)
    const [title, found] =
      action === 'AUDIT'
        ? ['本单存在于供应商不匹配的商品，是否确认审核', entered.filter(line => !suppliedBy(line, supplierId))]
        : [
            '下列商品存在未到货记录，您是否确认继续向此供应商订货',
            this.asksNoArrival ? entered.filter(line => toNumber(line.noArrival) === 1) : [],
          ]
    if (found.length === 0) return true
    if (!(await open(SupNoEqGoods, { title, tableData: found }))) return false
    this.agreed.add(action)
    return true
  }

  protected override get fetched(): Parameters {
    return { ...this.searchForm, bigType: '0', showType: 1, source: this.source }
  }
  protected override fetchedLine(goods: GoodsLine): GoodsLine {
    return { ...super.fetchedLine(goods), ...this.priced(goods), giftCount: 0 }
  }
}

const suppliedBy = (line: GoodsLine, supplierId: string): boolean =>
  String(line.supplierIds ?? '')
    .split(',')
    .includes(String(supplierId))
