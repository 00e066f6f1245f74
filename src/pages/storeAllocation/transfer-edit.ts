import { divide, multiply, roundHalfUp } from '@/common/calculate'
import type { RequestData } from '@/common/http'
import { type Numeric, toNumber } from '@/common/number-format'
import type { GoodsLine, VoucherHeader } from '@/common/voucher'
import { getAcceptedCount } from '@/documents/editor/acceptance-edit'
import { type Check, requireField } from '@/documents/editor/checks'
import { DocumentEditMixin } from '@/documents/editor/document-edit'
import type { createReadOnlyRow } from '@/documents/editor/header-rows'
import { createBaseUnitQuantityField } from '@/documents/goods/base-units'
import { createAmountField, createPriceField, createQuantityField } from '@/documents/goods/line-popup'
import { PricedPopup } from '@/documents/goods/priced-popup'
import { toBaseUnits } from '@/rules/amounts'
import { getLocationKindSuffix } from '@/rules/locations'

declare module '@/common/voucher' {
  interface VoucherHeader {
    /** The transfer scheme (调拨分组), an agreement between the two stores. */
    schemeId?: string
    schemeName?: string
    /** The user who processed the transfer application or accepted the delivery, and when. */
    confirmName?: string
    confirmTime?: string
    linker?: string
    /** In a transfer application, the delivery that was created for it. */
    deliverVoucherId?: string
    deliverVoucherNo?: string
    /** In a delivery, the transfer application for which it was created. */
    applyVoucherId?: string
    applyVoucherNo?: string
    confirmAmount?: Numeric
  }
  interface GoodsLine {
    index?: number
    applyAmount?: Numeric
    applyTotalCount?: Numeric
    /** In deliveries, the sending store's stock of the product in base units, and the product's cost price there. */
    outStockCount?: Numeric
    outStockCost?: Numeric
    /** In transfer applications, the same two values: stock and cost price in the sending store. */
    realOutStockCount?: Numeric
    realStockCost?: Numeric
    /** The line's share of additional expenses such as freight, per unit and in total. */
    payPrice?: Numeric
    payTotalAmount?: Numeric
    /** The price and the amount, including the share of the expenses. */
    costPrice?: Numeric
    costTotalAmount?: Numeric
  }
}

/** Returns the accepted quantity's share of the line's amount. Multiplying by the price, which can be rounded, would be less exact. */
export function calculateAmountForAcceptedCount({ count, price, amount }: GoodsLine, acceptedCount: unknown): number {
  const partOfAmount = divide(multiply(acceptedCount, amount), count)
  // without an amount or a quantity, use the price instead
  return roundHalfUp(partOfAmount || multiply(acceptedCount, price), 2)
}

/** Returns the amount that the receiving store pays for a line. A missing amount is calculated from the accepted quantity. */
export const getAcceptedAmount = (line: GoodsLine) =>
  toNumber(line.confirmAmount) || calculateAmountForAcceptedCount(line, getAcceptedCount(line))

/** The search parameters for products that can be transferred between stores. */
export const transferProductFilters: RequestData = {
  hasManageStock: true,
  noState: 'DISABLED,STOPSALE,STOPBUY',
  returnStock: true,
  returnTransfer: true,
  bigType: '0',
}

export const getTransferSearchParameters = (header: VoucherHeader): RequestData => {
  const { schemeId: transferSchemeId, merchantId, warehouseId, outMerchantId, outWarehouseId } = header
  return { transferSchemeId, merchantId, warehouseId, outMerchantId, outWarehouseId }
}

/** The header fields that are required before the user goes to the lines. */
export const transferHeaderChecks: readonly Check[] = [
  requireField('merchantId', '请选择调入机构'),
  requireField('warehouseId', '请选择调入仓库'),
  requireField('outMerchantId', '请先选择调出门店'),
  requireField('outWarehouseId', '请先选择调出仓库'),
  requireField('purchaseId', '请选择经手人'),
  requireField('schemeId', '请先选择门店调拨分组方案'),
]
/** The header fields that are required for a save. */
export const transferSaveChecks: readonly Check[] = [
  requireField('merchantId', '请先选择调入门店'),
  requireField('warehouseId', '请选择调入仓库'),
  requireField('outMerchantId', '请先选择调出门店'),
  requireField('outWarehouseId', '请选择调出仓库'),
  requireField('schemeId', '请选择调拨分组'),
]

/**
 * Creates the header rows for stores, warehouses and scheme, which the user can't change. `createRow` can also mark them as required. Only
 * the warehouse of the user's own store shows its kind of locations.
 */
export const createStoreAndWarehouseRows = (createRow: typeof createReadOnlyRow, userSide: 'in' | 'out') => [
  createRow('调入机构', 'merchantName'),
  createRow('调入仓库', 'warehouseName', {
    getSuffix: ({ form }) => (userSide === 'in' ? getLocationKindSuffix(form.locationManage) : ''),
  }),
  createRow('调出机构', 'outMerchantName'),
  createRow('调出仓库', 'outWarehouseName', {
    getSuffix: ({ form }) => (userSide === 'out' ? getLocationKindSuffix(form.outLocationManage) : ''),
  }),
  createRow('调拨分组', 'schemeName'),
]

/**
 * Base class of two editors: for transfer applications, in which a store asks another store for products, and for deliveries, in which the
 * other store sends them.
 */
export abstract class TransferEdit extends DocumentEditMixin {
  override readonly hasKeypadSearch: boolean = true
  override readonly searchForm = transferProductFilters
  override readonly numericFields = ['price', 'amount', 'stockCount'] as const
  readonly headerChecks = transferHeaderChecks
  readonly saveChecks = transferSaveChecks

  protected override getProductLookupQuery(code: string) {
    return { code, type: this.voucherType, ...getTransferSearchParameters(this.form) }
  }
  override getProductPickerFilters() {
    return { ...super.getProductPickerFilters(), ...getTransferSearchParameters(this.form) }
  }
}

/** Base class of the line popups. In these lines, `stockCount` isn't the stock, but the line's quantity in base units. */
export abstract class TransferLinePopup<Page extends TransferEdit = TransferEdit> extends PricedPopup<Page> {
  readonly title = '设定调拨信息'
  /** The word in the label of the quantity: "申请" (applied for) or "调拨" (transferred). */
  abstract readonly quantityLabelPrefix: string
  /** Whether the user can enter an amount, from which the price is calculated. */
  protected abstract readonly canTypeAmount: boolean

  override setInitialValues() {
    this.setInitialPrice(this.goodMsg.deliveryPrice)
  }

  getNumberFields() {
    return [
      createQuantityField(`${this.quantityLabelPrefix}数量`),
      createBaseUnitQuantityField('小单位数量', 'stockCount', this.goodMsg),
      createPriceField('调拨单价'),
      createAmountField('金额小计', 'amount', { isEditable: this.canTypeAmount }),
    ]
  }

  override correctInconsistentValues() {
    super.correctInconsistentValues()
    this.goodMsg.stockCount = toBaseUnits(this.goodMsg.count, this.goodMsg.ratio)
  }
}
