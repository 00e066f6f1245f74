import type { Check } from '@/documents/editor/document-edit'
import { getLevelFields } from '../adjusted'
import { PriceAdjustment } from '../price-edit'
import { changedPriceRow } from '../price-popup'

export default class DeliveryPriceAdjust extends PriceAdjustment {
  protected override readonly flag = 'haveDeliveryPrice'
  readonly lineFields = getLevelFields('deliveryPrice', 3)
  readonly rememberedFields = [...this.lineFields, 'deliveryPrice4', 'purchasePrice'] as const
  readonly popupTitle = '设定配送价'
  readonly popupRows = [
    changedPriceRow('现配送价1 （', 'deliveryPrice1'),
    changedPriceRow('现配送价2（ ', 'deliveryPrice2'),
    changedPriceRow('现配送价3（', 'deliveryPrice3'),
  ]
  protected readonly cardPrices = [
    ['现配送价1：', 'deliveryPrice1'],
    ['现配送价2：', 'deliveryPrice2'],
    ['现配送价3：', 'deliveryPrice3'],
  ] as const

  /** Unlike in other price adjustments, the check for missing lines comes before the one for missing organisations. */
  override readonly saveChecks: readonly Check[] = [
    ...this.times,
    [() => this.tableData.length > 0, this.noLinesMessage],
    this.organisationCheck,
  ]
}
