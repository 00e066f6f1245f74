import { standardSuccessRule } from '@/common/http'
import { formatTwoToFourDecimals, HIDDEN_PRICE, toNumber } from '@/common/number-format'
import { isPriceHidden } from '@/common/session'
import { type GoodsLine, getEnumKey, type LineOperation } from '@/common/voucher'
import type { LabelledText, LineField, LineText, NumberField } from '@/documents/goods/line-popup'
import { createPercentField, formatPercent, PromotionLinePopup } from '../discount-popup'
import { quantityLimitFields } from '../promotion'
import { PromotionEditMixin } from '../promotion-edit'
import { createQuantityLimitRuleRow, defaultQuantityLimitRule, getLinesWithoutUnusedLimits } from '../rule-rows'

/** Whether the promotion can change the purchase price and the retail price: only if the supplier is paid a purchase price. */
const canChangePrices = ({ sellWay }: GoodsLine) => ['NORMAL', 'LEASE', 'CONSIGNMENT'].includes(getEnumKey(sellWay))
/**
 * Whether the supplier gets a share of the sales instead of a purchase price. The percentage that the store keeps is the deduction rate.
 */
const hasDeductionRate = ({ sellWay }: GoodsLine) =>
  ['JOINT_VENTURE', 'CONSIGNMENT_POINT'].includes(getEnumKey(sellWay))

const formatPurchasePrice = (value: unknown) =>
  isPriceHidden('PURCHASE_PRICE') ? HIDDEN_PRICE : formatTwoToFourDecimals(value)

/** Returns the prices that apply without the promotion. */
const getNormalPriceTexts = ({ oldPurchasePrice, oldPrice }: GoodsLine) => [
  { label: '原进货价', text: formatPurchasePrice(oldPurchasePrice) },
  { label: '现零售价', text: formatTwoToFourDecimals(oldPrice) },
]

const createPriceField = (label: string, key: LineField, options?: Pick<NumberField, 'priceKind'>): NumberField => ({
  key,
  label,
  format: formatTwoToFourDecimals,
  isEditable: true,
  ...options,
})

/**
 * The line popup, in which the user enters the purchase price and the retail price for the promotion. If the supplier gets a share of the
 * sales, the user enters the deduction rate instead of these prices.
 */
class SpecialPricePopup extends PromotionLinePopup<SpecialPrices> {
  override readonly title = '设定价格'
  protected override readonly percentFields = ['specialPointVal'] as const
  protected override readonly initialField = 'price'

  protected override getInitialPromotionValues({ purchasePrice, directPrice, pointVal, directPoint }: GoodsLine) {
    return {
      oldPoint: pointVal,
      oldPurchasePrice: purchasePrice,
      purchasePrice: toNumber(directPrice) ? directPrice : purchasePrice,
      specialPointVal: toNumber(directPoint) ? directPoint : pointVal,
    }
  }

  protected getNumberFields(): NumberField[] {
    const fields: NumberField[] = []
    if (canChangePrices(this.goodMsg)) {
      fields.push(createPriceField('活动进价', 'purchasePrice', { priceKind: 'PURCHASE_PRICE' }))
      fields.push(createPriceField('活动特价', 'price'))
    }
    if (hasDeductionRate(this.goodMsg)) fields.push(createPercentField('活动扣点率', 'specialPointVal'))
    return [...fields, ...this.getQuantityLimitFields()]
  }

  /** Returns the values that apply without the promotion. */
  override getLineTexts(): LineText[] {
    const { goodMsg: line } = this
    const texts = getNormalPriceTexts(line)
    if (hasDeductionRate(line)) texts.push({ label: '原扣点率', text: formatPercent(line.oldPoint) })
    return texts
  }
}

/** Editor for promotions that sell single products at special prices. */
export default class SpecialPrices extends PromotionEditMixin {
  override readonly type = 'PZJTJ'
  readonly editableLineFields = ['purchasePrice', 'price', 'specialPointVal', ...quantityLimitFields] as const
  protected override readonly lookupSuccessRule = standardSuccessRule
  override readonly saveAndApproveLabels = ['保存', ''] as const
  override readonly shouldReturnToHeader = true
  protected override readonly defaultRules = defaultQuantityLimitRule
  protected override getPromotionRuleRows() {
    return [createQuantityLimitRuleRow(this)]
  }
  protected override getLinesToSend() {
    return getLinesWithoutUnusedLimits(this)
  }

  control(operation: LineOperation) {
    return new SpecialPricePopup(this, operation)
  }
  /** Returns the normal values and those during the promotion: the deduction rates, or the purchase prices and the retail prices. */
  override getExtraColumnTexts(line: GoodsLine) {
    const { oldPurchasePrice, purchasePrice, oldPrice, price, oldPoint, specialPointVal } = line
    if (hasDeductionRate(line)) {
      return [{ left: '活动扣点率：', middle: formatPercent(oldPoint), right: formatPercent(specialPointVal) }]
    }
    // if the promotion can't change the line's prices, `getLineNotes` shows them
    if (!canChangePrices(line)) return []

    return [
      {
        left: '活动进价：',
        middle: formatPurchasePrice(oldPurchasePrice),
        right: formatPurchasePrice(purchasePrice),
      },
      { left: '活动特价：', middle: formatTwoToFourDecimals(oldPrice), right: formatTwoToFourDecimals(price) },
    ]
  }
  /** Returns the normal prices if the promotion can't change them. Otherwise, `getExtraColumnTexts` shows them beside the new prices. */
  override getLineNotes(line: GoodsLine): LabelledText[][] {
    return canChangePrices(line) ? [] : [getNormalPriceTexts(line)]
  }
  /** Two rows: for the purchase price and the retail price, or for the deduction rate and the notes. */
  protected override get extraRowsPerLine() {
    return 2
  }
}
