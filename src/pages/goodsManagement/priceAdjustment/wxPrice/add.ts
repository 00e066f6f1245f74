import { toNumber } from '@/common/number-format'
import { getEnumKey } from '@/common/voucher'
import { PriceAdjustment } from '../price-edit'
import {
  createMarginField,
  createMarkupField,
  createNewValueField,
  createOldValueField,
  type PriceFieldCreator,
} from '../price-popup'

/**
 * Defines a read-only field for the deduction rate, the percentage of the sales that the store keeps. Shows "--" for packages, for grades
 * (second-class apples), and for products whose supplier isn't a joint-venture partner.
 */
const createJointVentureRateField =
  (key: 'oldPointVal' | 'pointVal', label: string): PriceFieldCreator =>
  ({ goodMsg: { sellWay, smallGoodsId } }) => ({
    key,
    label,
    format: rate => (getEnumKey(sellWay) === 'JOINT_VENTURE' && !toNumber(smallGoodsId) ? `${rate || 0}%` : '--'),
  })

export default class WxPrice extends PriceAdjustment {
  protected override readonly priceKindField = 'haveWxPrice'
  readonly editableLineFields = ['wxPrice'] as const
  readonly fieldsWithOldValue = ['wxPrice', 'purchasePrice', 'deliveryPrice', 'pointVal'] as const
  readonly popupTitle = '设定商城价'
  readonly popupFields = [
    createOldValueField('原商城价', 'wxPrice'),
    createNewValueField('现商城价', 'wxPrice'),
    createJointVentureRateField('oldPointVal', '原扣点率'),
    createJointVentureRateField('pointVal', '现扣点率'),
    createMarginField('wxPrice'),
    createMarkupField('wxPrice'),
  ]
  override readonly titleList = ['商品/条码', '原商城价', '现商城价'] as const
  protected readonly listedPrices = [['', 'wxPrice']] as const

  protected override readonly alwaysListsOrganisations = true
  protected override get canToggleAllOrganisations() {
    return true
  }
  protected override get isEffectiveDateEditable() {
    return super.isEffectiveDateEditable && this.wasLoadedWithoutValidDate
  }
}
