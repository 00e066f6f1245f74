import type { Check } from '@/documents/editor/document-edit'
import { levels } from '../adjusted'
import { PriceAdjustment } from '../price-edit'
import { priced } from '../price-popup'

export default class DeliveryPriceAdjust extends PriceAdjustment {
  protected override readonly flag = 'haveDeliveryPrice'
  readonly lineFields = levels('deliveryPrice', 3)
  readonly kept = [...this.lineFields, 'deliveryPrice4', 'purchasePrice'] as const
  readonly popupTitle = '设定配送价'
  readonly popupRows = [
    priced('现配送价1 （', 'deliveryPrice1'),
    priced('现配送价2（ ', 'deliveryPrice2'),
    priced('现配送价3（', 'deliveryPrice3'),
  ]
  protected readonly cardRows = [
    ['现配送价1：', 'deliveryPrice1'],
    ['现配送价2：', 'deliveryPrice2'],
    ['现配送价3：', 'deliveryPrice3'],
  ] as const

  /** Checks whether there are lines before it checks the organisations. In the other price adjustments, the organisations come first. */
  override readonly saveChecks: readonly Check[] = [
    ...this.times,
    [() => this.tableData.length > 0, this.noLines],
    this.organisations,
  ]
}
