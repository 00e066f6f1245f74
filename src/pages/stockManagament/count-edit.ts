import { countFormat } from '@/common/number-format'
import type { GoodsLine, LineOperation } from '@/common/voucher'
import { DocumentEditMixin } from '@/documents/editor/document-edit'
import { createBaseUnitQuantityField } from '@/documents/goods/base-units'
import { Batches } from '@/documents/goods/batches'
import { createQuantityField, LinePopup } from '@/documents/goods/line-popup'

/** The popup for a counted quantity. Production date and batch are optional, because they aren't printed on every product. */
export class CountPopup extends LinePopup {
  readonly title = '设定盘点数量'
  override readonly hasProductionDate = true

  override get isProductionDateRequired() {
    return false
  }
  override get hasFixedProductionDate() {
    return Boolean(this.goodMsg.batchNo)
  }

  getNumberFields() {
    return [
      createQuantityField('盘点数量'),
      createBaseUnitQuantityField('盘点数量（小单位）', 'adjustCount', this.goodMsg),
    ]
  }
}

/** Handles the batches of counted products. Lines don't need a batch. */
class CountedBatches extends Batches {
  protected override readonly isBatchRequired = false

  override canUserChooseBatch(line?: GoodsLine): boolean {
    return Boolean(this.owner.getWarehouse(line).hasBatch && this.owner.settingForm.batchOut)
  }
  /** Whether a line shows its batch. A line of a saved document can have a batch even if the settings don't let the user choose one. */
  override isBatchShown(line?: GoodsLine): boolean {
    if (!this.owner.form.hasBatch) return false
    return !line || Boolean(line.batchNo)
  }
}

/** Base class of the editors for stock counts. The server compares the counted quantities with the recorded stock. */
export abstract class CountEdit extends DocumentEditMixin {
  override readonly titleList = ['商品/盘点数量', '', ''] as const
  override readonly hasKeypadSearch = true
  override readonly showsProductionDate = true

  override readonly batches = new CountedBatches(this)

  protected override getProductLookupQuery(code: string) {
    return { code, 'page.pn': 1, type: this.voucherType, ...this.getProductLookupFilters() }
  }

  control(operation: LineOperation) {
    return new CountPopup(this, operation)
  }

  override getColumnTexts({ count }: GoodsLine) {
    return { left: countFormat(count) }
  }
  override readonly totalLabels: DocumentEditMixin['totalLabels'] = ['数量']
}
