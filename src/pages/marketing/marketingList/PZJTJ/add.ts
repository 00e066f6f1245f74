import { byStatus } from '@/common/http'
import { HIDDEN, toNumber, whole } from '@/common/number-format'
import { hidesPrice, type PriceKind } from '@/common/session'
import { type GoodsLine, keyOf, type LineOperation } from '@/common/voucher'
import type { LineField, Note, PopupChoice, PopupField } from '@/documents/goods/line-popup'
import { percent, rate, TermsPopup } from '../discount-popup'
import { limits } from '../promotion'
import { PromotionEditMixin } from '../promotion-edit'
import { limitRow, usualLimit, withinLimits } from '../rule-rows'

/** Whether the supplier is paid a purchase price for the product. */
const isPriced = ({ sellWay }: GoodsLine) => ['NORMAL', 'LEASE', 'CONSIGNMENT'].includes(keyOf(sellWay))
/** Whether the supplier is paid by a deduction rate on the sales instead. */
const isRated = ({ sellWay }: GoodsLine) => ['JOINT_VENTURE', 'CONSIGNMENT_POINT'].includes(keyOf(sellWay))

const bought = (value: unknown) => (hidesPrice('PURCHASE_PRICE') ? HIDDEN : whole(value))

/** The line popup for the prices during the promotion: the product's purchase price and retail price, or its deduction rate. */
class SpecialPricePopup extends TermsPopup<SpecialPrices> {
  override readonly title = '设定价格'
  protected override readonly rates = ['specialPointVal'] as const
  protected override readonly leading = 'price'

  protected override begin({ purchasePrice, directPrice, pointVal, directPoint }: GoodsLine) {
    return {
      oldPoint: pointVal,
      oldPurchasePrice: purchasePrice,
      purchasePrice: toNumber(directPrice) ? directPrice : purchasePrice,
      specialPointVal: toNumber(directPoint) ? directPoint : pointVal,
    }
  }

  protected fields(): PopupField[] {
    const price = (label: string, key: LineField, kind?: PriceKind): PopupField => ({
      key,
      label,
      kind,
      show: whole,
      typed: true,
    })
    return [
      ...(isPriced(this.goodMsg)
        ? [price('活动进价', 'purchasePrice', 'PURCHASE_PRICE'), price('活动特价', 'price')]
        : []),
      ...(isRated(this.goodMsg) ? [rate('活动扣点率', 'specialPointVal')] : []),
      ...this.limits(),
    ]
  }

  override choices(): PopupChoice[] {
    const { oldPurchasePrice, oldPrice, oldPoint } = this.goodMsg
    return [
      { label: '原进货价', text: bought(oldPurchasePrice) },
      { label: '现零售价', text: whole(oldPrice) },
      ...(isRated(this.goodMsg) ? [{ label: '原扣点率', text: percent(oldPoint) }] : []),
    ]
  }
}

/** Editor for promotions that sell single products at special prices. */
export default class SpecialPrices extends PromotionEditMixin {
  override readonly type = 'PZJTJ'
  readonly lineFields = ['purchasePrice', 'price', 'specialPointVal', ...limits] as const
  protected override readonly judged = byStatus
  override readonly buttons = ['保存', ''] as const
  override readonly leavesToHeader = true
  protected override readonly newRules = usualLimit
  protected override ruleRows() {
    return [limitRow(this)]
  }
  protected override sentLines() {
    return withinLimits(this)
  }

  control(operation: LineOperation) {
    return new SpecialPricePopup(this, operation)
  }
  override moreFigures(line: GoodsLine) {
    const { oldPurchasePrice, purchasePrice, oldPrice, price, oldPoint, specialPointVal } = line
    if (isRated(line)) return [['活动扣点率：', percent(oldPoint), percent(specialPointVal)] as const]
    if (!isPriced(line)) return []
    return [
      ['活动进价：', bought(oldPurchasePrice), bought(purchasePrice)] as const,
      ['活动特价：', whole(oldPrice), whole(price)] as const,
    ]
  }
  /** Shows the current prices of a product if the promotion can't change them, because its supplier isn't paid a purchase price. */
  override lineNotes(line: GoodsLine): Note[][] {
    const { oldPurchasePrice, oldPrice } = line
    if (isPriced(line)) return []
    return [
      [
        { label: '原进货价', text: bought(oldPurchasePrice) },
        { label: '现零售价', text: whole(oldPrice) },
      ],
    ]
  }
  override get rowHeight() {
    return 186
  }
}
