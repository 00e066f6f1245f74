import { $calculate, rounded } from '@/common/calculate'
import type { Parameters } from '@/common/http'
import { type Numeric, toNumber } from '@/common/number-format'
import type { GoodsLine, VoucherHeader } from '@/common/voucher'
import { acceptedCount } from '@/documents/editor/acceptance-edit'
import { type Check, DocumentEditMixin } from '@/documents/editor/document-edit'
import type { shownOnly } from '@/documents/editor/header-rows'
import { amount, price, quantity } from '@/documents/goods/line-popup'
import { PricedPopup } from '@/documents/goods/priced-popup'
import { inSmallUnits } from '@/documents/goods/small-units'
import { smallUnits } from '@/rules/amounts'
import { locationMark } from '@/rules/locations'

declare module '@/common/voucher' {
  interface VoucherHeader {
    /** The transfer scheme on which the two stores have agreed. */
    schemeId?: string
    schemeName?: string
    /** The user who has processed an application or accepted a delivery, and when. */
    confirmName?: string
    confirmTime?: string
    linker?: string
    /** The delivery that was created for an application. */
    deliverVoucherId?: string
    deliverVoucherNo?: string
    /** The application for which a delivery was created. */
    applyVoucherId?: string
    applyVoucherNo?: string
    confirmAmount?: Numeric
  }
  interface GoodsLine {
    index?: number
    applyAmount?: Numeric
    applyTotalCount?: Numeric
    /** The stock of the sending store in small units, and the cost of one small unit. In deliveries only. */
    outStockCount?: Numeric
    outStockCost?: Numeric
    /** The same two values in applications. */
    realOutStockCount?: Numeric
    realStockCost?: Numeric
    /** The line's share of the expenses, per unit and in total. */
    payPrice?: Numeric
    payTotalAmount?: Numeric
    /** The price and the amount including this share. */
    costPrice?: Numeric
    costTotalAmount?: Numeric
  }
}

/**
 * Returns the amount for the accepted part of a line. It is calculated from the amount of the whole line, because the price can be rounded.
 */
export const acceptedFor = ({ count, price, amount }: GoodsLine, accepted: unknown) =>
  rounded($calculate.chu($calculate.cheng(accepted, amount), count) || $calculate.cheng(accepted, price), 2)

/** Returns what the receiving store pays for a line. If the line has no accepted amount, it is calculated from the accepted quantity. */
export const acceptedAmount = (line: GoodsLine) =>
  toNumber(line.confirmAmount) || acceptedFor(line, acceptedCount(line))

/** The search parameters for products that can be transferred between stores. */
export const transferable: Parameters = {
  hasManageStock: true,
  noState: 'DISABLED,STOPSALE,STOPBUY',
  returnStock: true,
  returnTransfer: true,
  bigType: '0',
}

/** Returns the search parameters for the two stores, their warehouses and their transfer scheme. */
export const between = (header: VoucherHeader): Parameters => {
  const { schemeId: transferSchemeId, merchantId, warehouseId, outMerchantId, outWarehouseId } = header
  return { transferSchemeId, merchantId, warehouseId, outMerchantId, outWarehouseId }
}

/**
 * The header fields that the user must fill in before opening the lines, and before saving. The scheme must come last in both lists:
 * acceptances leave out the last check.
 */
export const nextChecks: readonly Check[] = [
  ['merchantId', '请选择调入机构'],
  ['warehouseId', '请选择调入仓库'],
  ['outMerchantId', '请先选择调出门店'],
  ['outWarehouseId', '请先选择调出仓库'],
  ['purchaseId', '请选择经手人'],
  ['schemeId', '请先选择门店调拨分组方案'],
]
export const saveChecks: readonly Check[] = [
  ['merchantId', '请先选择调入门店'],
  ['warehouseId', '请选择调入仓库'],
  ['outMerchantId', '请先选择调出门店'],
  ['outWarehouseId', '请选择调出仓库'],
  ['schemeId', '请选择调拨分组'],
]

/**
 * Creates the read-only rows for what the application has fixed: stores, warehouses and scheme. Only the user's own warehouse shows its
 * kind of locations.
 */
export const settledRows = (row: typeof shownOnly, own: 'in' | 'out') => [
  row('调入机构', 'merchantName'),
  row('调入仓库', 'warehouseName', { mark: ({ form }) => (own === 'in' ? locationMark(form.locationManage) : '') }),
  row('调出机构', 'outMerchantName'),
  row('调出仓库', 'outWarehouseName', {
    mark: ({ form }) => (own === 'out' ? locationMark(form.outLocationManage) : ''),
  }),
  row('调拨分组', 'schemeName'),
]

/** Base class of the editors in which a store applies for products of another store, or sends them. */
export abstract class TransferEdit extends DocumentEditMixin {
  override readonly searches: boolean = true
  override readonly searchForm = transferable
  override readonly numbers = ['price', 'amount', 'stockCount'] as const
  readonly nextChecks = nextChecks
  readonly saveChecks = saveChecks

  protected override lookup(code: string) {
    return { code, type: this.voucherType, ...between(this.form) }
  }
  override pickerScope() {
    return { ...super.pickerScope(), ...between(this.form) }
  }
}

/** Base class of the line popups. In these lines, `stockCount` isn't a stock, but the line's quantity in small units. */
export abstract class TransferLine<Page extends TransferEdit = TransferEdit> extends PricedPopup<Page> {
  readonly title = '设定调拨信息'
  /** The word in the label of the quantity: "申请" (application) or "调拨" (transfer). */
  abstract readonly word: string
  /** Whether the user can enter an amount, from which the price is calculated. */
  protected abstract readonly typesAmount: boolean

  override start() {
    this.startPrice(this.goodMsg.deliveryPrice)
  }

  fields() {
    return [
      quantity(`${this.word}数量`),
      inSmallUnits('小单位数量', 'stockCount', this.goodMsg),
      price('调拨单价'),
      amount('金额小计', 'amount', { typed: this.typesAmount }),
    ]
  }

  override settle() {
    super.settle()
    this.goodMsg.stockCount = smallUnits(this.goodMsg.count, this.goodMsg.ratio)
  }
}
