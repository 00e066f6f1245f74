import { successByStatus } from '@/common/http'
import { formatExact } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import type { PopupField } from '@/documents/goods/line-popup'
import { PromotionLinePopup } from '../discount-popup'
import { RangedPromotion } from '../ranged-edit'
import { createSpendingRules, createTierChecks, createTierRows, type Reward, repeatRow } from '../spend-rows'

const reward: Reward = { label: '减', unit: '元', missingMessage: '减免金额必须大于0' }

/** The popup of a line. It only shows the product's prices, because the discount is set in the header for all lines. */
class PriceInfoPopup extends PromotionLinePopup<SpendAndReduce> {
  override readonly title = '设定价格和扣率'
  protected override readonly percentFields = []
  protected getNumberFields(): PopupField[] {
    return []
  }
  override getChoiceFields() {
    return this.page.getPriceTexts(this.goodMsg).map(([label, text]) => ({ label, text }))
  }
}

/** Editor for promotions such as "10 off if you spend 100". */
export default class SpendAndReduce extends RangedPromotion {
  override readonly type = 'PMJ'
  protected override readonly judgeLookup = successByStatus
  protected override readonly defaultRules = { ...createSpendingRules(), hasIncrement: false }
  protected override readonly shouldAlwaysAsk = true
  protected override getRuleRows() {
    const [overlay, ...tiers] = createTierRows(this, reward)
    return [this.rangeRow, overlay!, repeatRow(this), ...tiers]
  }
  protected override getRuleChecks() {
    return createTierChecks(this, reward)
  }

  override readonly titleList: readonly [string, string, string] = ['商品信息', '', '']

  control(operation: LineOperation) {
    return new PriceInfoPopup(this, operation)
  }
  getPriceTexts({ oldPrice, vipPrice }: GoodsLine) {
    return this.isForProducts
      ? ([
          ['零售价', formatExact(oldPrice)],
          ['会员价', formatExact(vipPrice)],
        ] as const)
      : []
  }
  override getExtraLineValues(line: GoodsLine) {
    return this.getPriceTexts(line).map(([label, price]) => [`${label}：`, price, ''] as const)
  }
  override getProductIds(line: GoodsLine): string[] {
    return this.range === 'BRAND' ? [] : super.getProductIds(line)
  }
}
