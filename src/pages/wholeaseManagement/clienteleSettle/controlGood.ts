import { $calculate, fixed } from '@/common/calculate'
import { money, type Numeric, toNumber } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import { amount, LinePopup } from '@/documents/goods/line-popup'

declare module '@/common/voucher' {
  interface GoodsLine {
    /** In a settlement, the id of the sale or return that the line refers to. */
    originOrderId?: string
    /** In a settlement, "SALE" or "REFUND". */
    type?: string
    customerName?: string
    totalAmount?: Numeric
    /** The payments and discounts of earlier settlements. */
    paidAmount?: Numeric
    giftAmount?: Numeric
    /** The payment and discount of this settlement. */
    currentAmount?: Numeric
    currentGiftAmount?: Numeric
  }
}

export const typeOf = ({ type }: GoodsLine) => (type === 'SALE' ? '销售单' : '退货单')

/** Whether a document has negative amounts, as some returns do. The user can type its amounts without the minus sign. */
const isNegative = ({ totalAmount }: GoodsLine) => toNumber(totalAmount) < 0
const signed = (line: GoodsLine, value: unknown) => (isNegative(line) ? -Math.abs(toNumber(value)) : toNumber(value))

const less = (amount: number, ...taken: number[]) =>
  taken.reduce<number>((left, one) => $calculate.jian(left, one), amount)

/** Returns the unpaid amount of a document before this settlement. */
const open = ({ totalAmount, paidAmount, giftAmount }: GoodsLine) =>
  fixed(less(toNumber(totalAmount), toNumber(paidAmount), toNumber(giftAmount)), 2)
/** Whether other settlements have already settled the whole document. */
export const isSettled = (line: GoodsLine): boolean => open(line) === 0
/** Returns the payment that settles the whole document, after the current discount. */
export const due = (line: GoodsLine): number => fixed(less(open(line), signed(line, line.currentGiftAmount)), 2)
/** Returns the unpaid amount of a document after this settlement. */
export const unpaid = (line: GoodsLine): number =>
  less(open(line), signed(line, line.currentGiftAmount), signed(line, line.currentAmount))

const isAmount = (line: GoodsLine, value: unknown) =>
  (isNegative(line) ? /^-?\d+(\.\d{1,4})?$/ : /^\d+(\.\d{1,4})?$/).test(String(value ?? 0))

/** Returns the validation error for a line's amounts, if there is one. */
export function refusalOf(line: GoodsLine): string | undefined {
  const rest = unpaid(line)
  if (isNegative(line) ? rest > 0 : rest < 0) return '本次未付金额不能小于0'
  if (!isAmount(line, line.currentAmount)) return '请输入正确的结算金额,最多4位小数'
  return isAmount(line, line.currentGiftAmount) ? undefined : '请输入正确的优惠金额,最多4位小数'
}

/** The popup in which the user enters the payment and the discount for one sale or return. */
export class SettleLine extends LinePopup {
  readonly title = '设定结算金额'
  override readonly emptyIsNone = false

  fields() {
    return [
      amount('本次结算金额', 'currentAmount', { typed: true, kind: null }),
      amount('本次优惠金额', 'currentGiftAmount', { typed: true, kind: null }),
    ]
  }
  override choices() {
    const { goodMsg: line } = this
    return [
      { label: '客户', text: line.customerName ?? '' },
      { label: '单据类型', text: typeOf(line) },
      { label: '单据金额', text: money(line.totalAmount) },
      { label: '已结金额', text: money(line.paidAmount) },
      { label: '已优惠金额', text: money(line.giftAmount) },
      { label: '本次未付金额', text: money(unpaid(line)) },
    ]
  }

  override settle(): void {
    const { goodMsg: line } = this
    if (!isNegative(line)) return
    for (const key of ['currentAmount', 'currentGiftAmount'] as const) {
      const text = String(line[key] ?? 0)
      if (toNumber(text) > 0) line[key] = `-${text}`
    }
  }
  protected override ownRefusal() {
    return refusalOf(this.goodMsg)
  }
}
