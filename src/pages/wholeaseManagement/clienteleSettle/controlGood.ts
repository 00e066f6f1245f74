import { roundLikeToFixed, subtract } from '@/common/calculate'
import { money, type Numeric, toNumber } from '@/common/number-format'
import type { GoodsLine } from '@/common/voucher'
import { createAmountField, LinePopup } from '@/documents/goods/line-popup'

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

export const getDocumentTypeName = ({ type }: GoodsLine) => (type === 'SALE' ? '销售单' : '退货单')

/** Whether the amounts of a document are negative, as in some returns. The user can type them without the minus sign. */
const hasNegativeAmounts = ({ totalAmount }: GoodsLine) => toNumber(totalAmount) < 0
const addMissingMinusSign = (line: GoodsLine, value: unknown) =>
  hasNegativeAmounts(line) ? -Math.abs(toNumber(value)) : toNumber(value)

function subtractAll(amount: number, ...deductions: number[]): number {
  let rest = amount
  for (const deduction of deductions) rest = subtract(rest, deduction)
  return rest
}

const getUnpaidAmountBeforeSettlement = ({ totalAmount, paidAmount, giftAmount }: GoodsLine) =>
  roundLikeToFixed(subtractAll(toNumber(totalAmount), toNumber(paidAmount), toNumber(giftAmount)), 2)
/** Whether the document has been fully paid in other settlements. */
export const isFullySettled = (line: GoodsLine): boolean => getUnpaidAmountBeforeSettlement(line) === 0
/** Returns the payment that, together with the current discount, settles the whole document. */
export const calculateRemainingPayment = (line: GoodsLine): number =>
  roundLikeToFixed(
    subtractAll(getUnpaidAmountBeforeSettlement(line), addMissingMinusSign(line, line.currentGiftAmount)),
    2,
  )
export const getUnpaidAmountAfterSettlement = (line: GoodsLine): number =>
  subtractAll(
    getUnpaidAmountBeforeSettlement(line),
    addMissingMinusSign(line, line.currentGiftAmount),
    addMissingMinusSign(line, line.currentAmount),
  )

/** Whether a value is a number with at most four decimals. It can only have a minus sign if the document has negative amounts. */
function isValidAmount(line: GoodsLine, value: unknown): boolean {
  const pattern = hasNegativeAmounts(line) ? /^-?\d+(\.\d{1,4})?$/ : /^\d+(\.\d{1,4})?$/
  return pattern.test(String(value ?? 0))
}

export function findAmountError(line: GoodsLine): string | undefined {
  const unpaidAmount = getUnpaidAmountAfterSettlement(line)
  const isOverpaid = hasNegativeAmounts(line) ? unpaidAmount > 0 : unpaidAmount < 0
  if (isOverpaid) return '本次未付金额不能小于0'
  if (!isValidAmount(line, line.currentAmount)) return '请输入正确的结算金额,最多4位小数'
  if (!isValidAmount(line, line.currentGiftAmount)) return '请输入正确的优惠金额,最多4位小数'
  return undefined
}

/** The popup in which the user enters the payment and the discount for one sale or return. */
export class SettlementLinePopup extends LinePopup {
  readonly title = '设定结算金额'
  override readonly canClearToZero = false

  getNumberFields() {
    return [
      createAmountField('本次结算金额', 'currentAmount', { isEditable: true, priceKind: null }),
      createAmountField('本次优惠金额', 'currentGiftAmount', { isEditable: true, priceKind: null }),
    ]
  }
  override getLineTexts() {
    const { goodMsg: line } = this
    return [
      { label: '客户', text: line.customerName ?? '' },
      { label: '单据类型', text: getDocumentTypeName(line) },
      { label: '单据金额', text: money(line.totalAmount) },
      { label: '已结金额', text: money(line.paidAmount) },
      { label: '已优惠金额', text: money(line.giftAmount) },
      { label: '本次未付金额', text: money(getUnpaidAmountAfterSettlement(line)) },
    ]
  }

  override correctInconsistentValues(): void {
    const { goodMsg: line } = this
    if (!hasNegativeAmounts(line)) return
    for (const key of ['currentAmount', 'currentGiftAmount'] as const) {
      const text = String(line[key] ?? 0)
      if (toNumber(text) > 0) line[key] = `-${text}`
    }
  }
  protected override checkAndCorrectLineValues() {
    return findAmountError(this.goodMsg)
  }
}
