import { toNumber } from '@/common/number-format'
import { keyOf } from '@/common/voucher'
import { PriceAdjustment } from '../price-edit'
import { before, margin, markup, type PriceRow, value } from '../price-popup'

/** Creates the field for a deduction rate. Only products of joint-venture suppliers have one; packages and other products show "--". */
const partnerRate =
  (key: 'oldPointVal' | 'pointVal', label: string): PriceRow =>
  ({ goodMsg: { sellWay, smallGoodsId } }) => ({
    key,
    label,
    show: rate => (keyOf(sellWay) === 'JOINT_VENTURE' && !toNumber(smallGoodsId) ? `${rate || 0}%` : '--'),
  })

export default class WxPrice extends PriceAdjustment {
  protected override readonly flag = 'haveWxPrice'
  readonly lineFields = ['wxPrice'] as const
  readonly kept = ['wxPrice', 'purchasePrice', 'deliveryPrice', 'pointVal'] as const
  readonly popupTitle = '设定商城价'
  readonly popupRows = [
    before('原商城价', 'wxPrice'),
    value('现商城价', 'wxPrice'),
    partnerRate('oldPointVal', '原扣点率'),
    partnerRate('pointVal', '现扣点率'),
    margin('wxPrice'),
    markup('wxPrice'),
  ]
  override readonly titleList = ['商品/条码', '原商城价', '现商城价'] as const
  protected readonly cardRows = [['', 'wxPrice']] as const

  protected override readonly listsChosen = true
  protected override get rangeOpen() {
    return true
  }
  protected override get dateOpen() {
    return super.dateOpen && this.undated
  }
}
