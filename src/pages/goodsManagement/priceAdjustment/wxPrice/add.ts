import { toNumber } from '@/common/number-format'
import { getEnumKey } from '@/common/voucher'
import { PriceAdjustment } from '../price-edit'
import {
  defineMarginField,
  defineMarkupField,
  defineNewValueField,
  defineOldValueField,
  type PriceFieldDefinition,
} from '../price-popup'

/**
 * Defines a read-only field for the deduction rate, the percentage of the sales that the store keeps. Shows "--" for packages, for grades
 * (second-class apples), and for products whose supplier isn't a joint-venture partner.
 */
const defineJointVentureRateField =
  (key: 'oldPointVal' | 'pointVal', label: string): PriceFieldDefinition =>
  ({ goodMsg: line }) => {
    const isPackageOrGrade = toNumber(line.smallGoodsId) !== 0
    const hasRate = !isPackageOrGrade && getEnumKey(line.sellWay) === 'JOINT_VENTURE'
    return { key, label, format: rate => (hasRate ? `${rate || 0}%` : '--') }
  }

export default class WxPrice extends PriceAdjustment {
  protected override readonly priceKindField = 'haveWxPrice'
  readonly editableLineFields = ['wxPrice'] as const
  readonly fieldsWithOldValue = ['wxPrice', 'purchasePrice', 'deliveryPrice', 'pointVal'] as const
  readonly popupTitle = '设定商城价'
  readonly popupFields = [
    defineOldValueField('原商城价', 'wxPrice'),
    defineNewValueField('现商城价', 'wxPrice'),
    defineJointVentureRateField('oldPointVal', '原扣点率'),
    defineJointVentureRateField('pointVal', '现扣点率'),
    defineMarginField('wxPrice'),
    defineMarkupField('wxPrice'),
  ]
  override readonly titleList = ['商品/条码', '原商城价', '现商城价'] as const
  protected readonly pricesInLineList = [{ caption: '', field: 'wxPrice' }] as const

  protected override readonly alwaysListsOrganisations = true
  protected override get isOrganisationRangeEditable() {
    return true
  }
  protected override get isEffectiveDateEditable() {
    return super.isEffectiveDateEditable && this.wasEffectiveDateUnusable
  }
}
