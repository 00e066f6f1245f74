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
    /** What the two stores have agreed on. */
    schemeId?: string
    schemeName?: string
    /** Who has dealt with an application, or accepted a delivery. */
    confirmName?: string
    confirmTime?: string
    linker?: string
    /** The delivery that an application has led to. */
    deliverVoucherId?: string
    deliverVoucherNo?: string
    /** The application that a delivery answers. */
    applyVoucherId?: string
    applyVoucherNo?: string
    confirmAmount?: Numeric
  }
  interface GoodsLine {
    index?: number
    applyAmount?: Numeric
    applyTotalCount?: Numeric
    /** What the sending store has, in small units, and what one of them has cost: in a delivery, and in an application. */
    outStockCount?: Numeric
    outStockCost?: Numeric
    realOutStockCount?: Numeric
    realStockCost?: Numeric
    /** What a line bears of the expenses, for one of its goods and for all. */
    payPrice?: Numeric
    payTotalAmount?: Numeric
    costPrice?: Numeric
    costTotalAmount?: Numeric
  }
}

/** What so many cost, by what all that were sent cost: the price may be a rounded one. */
export const acceptedFor = ({ count, price, amount }: GoodsLine, accepted: unknown) =>
  rounded($calculate.chu($calculate.cheng(accepted, amount), count) || $calculate.cheng(accepted, price), 2)

/** What the receiving store pays for a line: its share of what was sent, where nobody has told the amount. */
export const acceptedAmount = (line: GoodsLine) =>
  toNumber(line.confirmAmount) || acceptedFor(line, acceptedCount(line))

/** The goods that can go from one store to another. */
export const transferable: Parameters = {
  hasManageStock: true,
  noState: 'DISABLED,STOPSALE,STOPBUY',
  returnStock: true,
  returnTransfer: true,
  bigType: '0',
}

/** The two stores, their warehouses and their scheme. */
export const between = (header: VoucherHeader): Parameters => {
  const { schemeId: transferSchemeId, merchantId, warehouseId, outMerchantId, outWarehouseId } = header
  return { transferSchemeId, merchantId, warehouseId, outMerchantId, outWarehouseId }
}

/** What the goods' entry needs of the header, and what a save does. An acceptance leaves the scheme, which comes last, to others. */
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

/** What the application has settled between the two stores. The user's own warehouse says how it keeps its locations. */
export const settledRows = (row: typeof shownOnly, own: 'in' | 'out') => [
  row('调入机构', 'merchantName'),
  row('调入仓库', 'warehouseName', { mark: ({ form }) => (own === 'in' ? locationMark(form.locationManage) : '') }),
  row('调出机构', 'outMerchantName'),
  row('调出仓库', 'outWarehouseName', {
    mark: ({ form }) => (own === 'out' ? locationMark(form.outLocationManage) : ''),
  }),
  row('调拨分组', 'schemeName'),
]

/** The editor of what one store asks of another, or sends to it. */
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

/** The popup of a line that is asked for or sent: `stockCount` is its own quantity in small units. */
export abstract class TransferLine<Page extends TransferEdit = TransferEdit> extends PricedPopup<Page> {
  readonly title = '设定调拨信息'
  /** "申请" or "调拨" */
  abstract readonly word: string
  /** Whether an amount may be typed, and gives the price. */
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
