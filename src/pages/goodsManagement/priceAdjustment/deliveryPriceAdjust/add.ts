import type { Check } from '@/documents/editor/checks'
import { getLevelFields } from '../adjustable-fields'
import { PriceAdjustment } from '../price-edit'
import { defineComparedPriceField } from '../price-popup'

export default class DeliveryPriceAdjust extends PriceAdjustment {
  protected override readonly priceKindField = 'haveDeliveryPrice'
  readonly editableLineFields = getLevelFields('deliveryPrice', 3)
  readonly fieldsWithOldValue = [...this.editableLineFields, 'deliveryPrice4', 'purchasePrice'] as const
  readonly popupTitle = '设定配送价'
  readonly popupFields = [
    defineComparedPriceField('现配送价1 （{old}）', 'deliveryPrice1'),
    defineComparedPriceField('现配送价2（ {old}）', 'deliveryPrice2'),
    defineComparedPriceField('现配送价3（{old}）', 'deliveryPrice3'),
  ]
  protected readonly pricesInLineList = [
    { caption: '现配送价1：', field: 'deliveryPrice1' },
    { caption: '现配送价2：', field: 'deliveryPrice2' },
    { caption: '现配送价3：', field: 'deliveryPrice3' },
  ] as const

  /** Missing lines are reported before missing organisations. In other price adjustments, the order is reversed. */
  override readonly saveChecks: readonly Check[] = [
    ...this.effectiveDateChecks,
    { isValid: () => this.tableData.length > 0, message: this.noLinesMessage },
    this.organisationCheck,
  ]
}
