import { toNumber } from '@/common/number-format'
import { getEnumKey } from '@/common/voucher'
import { PriceAdjustment } from '../price-edit'
import { marginRow, markupRow, oldValueRow, type PriceRow, value } from '../price-popup'

/**
 * Creates a read-only field for the deduction rate, the percentage of the sales that the store keeps. Shows "--" for packages,
 * price levels, and products whose supplier isn't a joint-venture partner.
 */
const partnerRateRow =
  (key: 'oldPointVal' | 'pointVal', label: string): PriceRow =>
  ({ goodMsg: { sellWay, smallGoodsId } }) => ({
    key,
    label,
    show: rate => (getEnumKey(sellWay) === 'JOINT_VENTURE' && !toNumber(smallGoodsId) ? `${rate || 0}%` : '--'),
  })

export default class WxPrice extends PriceAdjustment {
  protected override readonly flag = 'haveWxPrice'
  readonly lineFields = ['wxPrice'] as const
  readonly rememberedFields = ['wxPrice', 'purchasePrice', 'deliveryPrice', 'pointVal'] as const
  readonly popupTitle = '设定商城价'
  readonly popupRows = [
    oldValueRow('原商城价', 'wxPrice'),
    value('现商城价', 'wxPrice'),
    partnerRateRow('oldPointVal', '原扣点率'),
    partnerRateRow('pointVal', '现扣点率'),
    marginRow('wxPrice'),
    markupRow('wxPrice'),
  ]
  override readonly titleList = ['商品/条码', '原商城价', '现商城价'] as const
  protected readonly cardPrices = [['', 'wxPrice']] as const

  protected override readonly alwaysListsOrganisations = true
  protected override get canSwitchToAll() {
    return true
  }
  protected override get isDateEditable() {
    return super.isDateEditable && this.lacksSavedDate
  }
}
