import { $calculate, fixed } from '@/common/calculate'
import { money, type Numeric, toNumber } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import { amount, LinePopup } from '@/documents/goods/line-popup'

declare module '@/common/voucher' {
  interface GoodsLine {
    /** The sale or return that a settlement's line is about, and which of the two it is. */
    originOrderId?: string
    type?: string
    customerName?: string
    totalAmount?: Numeric
    /** What was paid of it, and granted on it, before. */
    paidAmount?: Numeric
    giftAmount?: Numeric
    /** The same now. */
    currentAmount?: Numeric
    currentGiftAmount?: Numeric
  }
}

export const typeOf = ({ type }: GoodsLine) => (type === 'SALE' ? '销售单' : '退货单')

/** A return may come with negative amounts. What is typed for it has no sign of its own. */
const isNegative = ({ totalAmount }: GoodsLine) => toNumber(totalAmount) < 0
const signed = (line: GoodsLine, value: unknown) => (isNegative(line) ? -Math.abs(toNumber(value)) : toNumber(value))

const less = (amount: number, ...taken: number[]) =>
  taken.reduce<number>((left, one) => $calculate.jian(left, one), amount)

/** What is open of a document before this settlement. */
const open = ({ totalAmount, paidAmount, giftAmount }: GoodsLine) =>
  fixed(less(toNumber(totalAmount), toNumber(paidAmount), toNumber(giftAmount)), 2)
/** Somebody else has settled the document whole. */
export const isSettled = (line: GoodsLine): boolean => open(line) === 0
/** What has to be paid now, besides what is granted, so that nothing stays open. */
export const due = (line: GoodsLine): number => fixed(less(open(line), signed(line, line.currentGiftAmount)), 2)
/** What stays open after this settlement. */
export const unpaid = (line: GoodsLine): number =>
  less(open(line), signed(line, line.currentGiftAmount), signed(line, line.currentAmount))

const isAmount = (line: GoodsLine, value: unknown) =>
  (isNegative(line) ? /^-?\d+(\.\d{1,4})?$/ : /^\d+(\.\d{1,4})?$/).test(String(value ?? 0))

/** What is wrong with a line's amounts. */
export function refusalOf(line: GoodsLine): string | undefined {
  const rest = unpaid(line)
  if (isNegative(line) ? rest > 0 : rest < 0) return '本次未付金额不能小于0'
  if (!isAmount(line, line.currentAmount)) return '请输入正确的结算金额,最多4位小数'
  return isAmount(line, line.currentGiftAmount) ? undefined : '请输入正确的优惠金额,最多4位小数'
}

/** What is paid and granted now, of one sale or return. */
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
