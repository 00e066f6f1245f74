import { byStatus } from '@/common/http'
import { whole } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import type { PopupField } from '@/documents/goods/line-popup'
import { TermsPopup } from '../discount-popup'
import { RangedPromotion } from '../ranged-edit'
import { againRow, newSpending, type Reward, spendChecks, spendRows } from '../spend-rows'

const reward: Reward = { label: '减', mark: '元', missing: '减免金额必须大于0' }

/** The line popup. It only shows prices, because the discount is set in the header and not line by line. */
class ShownLine extends TermsPopup<SpendAndReduce> {
  override readonly title = '设定价格和扣率'
  protected override readonly rates = []
  protected fields(): PopupField[] {
    return []
  }
  override choices() {
    return this.page.pricesOf(this.goodMsg).map(([label, text]) => ({ label, text }))
  }
}

/** Editor for promotions such as "10 off if you spend 100". */
export default class SpendAndReduce extends RangedPromotion {
  override readonly type = 'PMJ'
  protected override readonly judged = byStatus
  protected override readonly newRules = { ...newSpending(), hasIncrement: false }
  protected override readonly alwaysAsks = true
  protected override ruleRows() {
    const [overlay, ...tiers] = spendRows(this, reward)
    return [this.rangeRow, overlay!, againRow(this), ...tiers]
  }
  protected override ruleChecks() {
    return spendChecks(this, reward)
  }

  override readonly titleList: readonly [string, string, string] = ['商品信息', '', '']

  control(operation: LineOperation) {
    return new ShownLine(this, operation)
  }
  pricesOf({ oldPrice, vipPrice }: GoodsLine) {
    return this.ofGoods
      ? ([
          ['零售价', whole(oldPrice)],
          ['会员价', whole(vipPrice)],
        ] as const)
      : []
  }
  override moreFigures(line: GoodsLine) {
    return this.pricesOf(line).map(([label, price]) => [`${label}：`, price, ''] as const)
  }
  override lineIds(line: GoodsLine): string[] {
    return this.range === 'BRAND' ? [] : super.lineIds(line)
  }
}
