import { standardSuccessRule } from '@/common/http'
import { formatTwoToFourDecimals } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import type { NumberField } from '@/documents/goods/line-popup'
import { PromotionLinePopup } from '../discount-popup'
import { RangedPromotion } from '../ranged-edit'
import {
  createCombinationRow,
  createDefaultTierRules,
  createDiscountPerMultipleRow,
  createTierChecks,
  createTierRows,
  type TierDiscountTexts,
} from '../spend-rows'

const discountTexts: TierDiscountTexts = { label: '减', unit: '元', missingDiscountMessage: '减免金额必须大于0' }

/** The popup of a line. It only shows the product's prices, because the discount is set in the header for all lines. */
class PriceInfoPopup extends PromotionLinePopup<SpendAndReduce> {
  override readonly title = '设定价格和扣率'
  protected override readonly percentFields = []
  protected getNumberFields(): NumberField[] {
    return []
  }
  override getLineTexts() {
    return this.page.getRetailAndMemberPrices(this.goodMsg)
  }
}

/** Editor for promotions such as "10 off if you spend 100". */
export default class SpendAndReduce extends RangedPromotion {
  override readonly type = 'PMJ'
  protected override readonly lookupSuccessRule = standardSuccessRule
  protected override readonly defaultRules = { ...createDefaultTierRules(), hasIncrement: false }
  protected override readonly shouldAlwaysConfirmRangeChange = true
  protected override getPromotionRuleRows() {
    return [
      this.rangeRow,
      createCombinationRow(this),
      createDiscountPerMultipleRow(this),
      ...createTierRows(this, discountTexts),
    ]
  }
  protected override getPromotionRuleChecks() {
    return createTierChecks(this, discountTexts)
  }

  override readonly titleList: readonly [string, string, string] = ['商品信息', '', '']

  control(operation: LineOperation) {
    return new PriceInfoPopup(this, operation)
  }
  /** Returns the prices of a product. Returns an empty list if the line is a group of products, which has no price. */
  getRetailAndMemberPrices({ oldPrice, vipPrice }: GoodsLine) {
    if (!this.hasProductLines) return []
    return [
      { label: '零售价', text: formatTwoToFourDecimals(oldPrice) },
      { label: '会员价', text: formatTwoToFourDecimals(vipPrice) },
    ]
  }
  override getExtraColumnTexts(line: GoodsLine) {
    return this.getRetailAndMemberPrices(line).map(({ label, text }) => ({ left: `${label}：`, middle: text }))
  }
  override getProductDetails(line: GoodsLine): string[] {
    return this.range === 'BRAND' ? [] : super.getProductDetails(line)
  }
}
